export * from './errors.ts';
export { _INTRO_COPY } from './intro-copy.ts';
export { _hintDismiss, _hintOnce, _introAudit, _introKeyFor, _introsOn, _introsSet } from './intros.ts';
