export { _docAction, _docsAdd, _zvDocFile } from './documents/actions.ts';
export { _zvFileKey, _zvFilesDelete, _zvTlDocCtx } from './documents/file-ways.ts';
export { _mailFileOpen, _zvTlDocOpen } from './documents/open.ts';
export { _roomDocChoose, _roomDocChosen } from './documents/room.ts';
export { _entityDocsCache, _zvDocPaneClose, _zvDocPaneDocId, _zvDocPaneEl, _zvDocPaneLast } from './viewer/pane.ts';
export { _zvSheetEditSave, _zvSheetTyped } from './viewer/sheet-editor.ts';
export { _zvDocEditOpen, _zvDocEditSave } from './viewer/text-editor.ts';
export { _mailFileShow, _zvDocOpenViewer } from './viewer/viewer.ts';
