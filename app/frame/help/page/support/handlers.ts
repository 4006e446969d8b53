export * from './dock-view.ts';
export { _zvErrSend } from './reports.ts';
export * from './support-page.ts';
export * from './whats-new.ts';
