/** What may be called before the second half has come; `own-handlers.ts` has the rest. */
export { _docAction, _zvDocShareRecord } from './documents/actions.ts';
export { _mailFileOpen, _zvTlDocOpen } from './documents/open.ts';
export { _fileToBase64, _zvDocFile } from './drop/file.ts';
export { _zvDropOverlayReset } from './drop/window-drop.ts';
export { _inboxFilesOpenCo, _inboxLoadFiles, _zvFilesReload } from './files/group.ts';
export { _vaultCardOpen, _vaultOpenFolder } from './vault-card.ts';
export { _zvDocOpenViewer } from './viewer/viewer.ts';
