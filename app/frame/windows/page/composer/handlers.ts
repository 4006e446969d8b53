export { _composeMinimize, _composeMinimizeInline, _composeRestore, _zvDockOpenDraft } from './minimise.ts';
export { _composeGoBig } from './size.ts';
export { _zvComposePopOut, _zvComposeReplyPopOut } from './window.ts';
