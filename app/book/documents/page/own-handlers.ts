/** What is called only once documents are on screen. */
export { _zvFileKey } from '../shared/files.ts';
export {
  _docReveal,
  _docsAdd,
  _docsChosen,
  _entityUploadDocs,
  _entityUploadDocs as _ceDvUploadDocs,
  _shareEntityDoc,
  _zvDocAddToList,
  _zvDocReextract,
  _zvDocRename,
  _zvFileCatNew,
  _zvFileCatSet,
  _zvFilesListLink,
  deleteCompanyDoc,
  deleteContactDoc,
  loadCompanyDocs,
  loadCompanyDocs as _ceDvLoadDocs,
  loadContactDocs,
  reextractCompanyDoc,
  reextractContactDoc,
  uploadCompanyDocs,
  uploadContactDocs,
} from './documents/actions.ts';
export { _zvDocRowCtx, _zvFileCatMenu, _zvFilesDelete, _zvTlDocCtx } from './documents/menu.ts';
export { _filesFileDoc } from './documents/moving.ts';
export { _roomDocChoose, _roomDocChosen } from './documents/room.ts';
export { _docIconSvg, _renderDocRow } from './documents/rows.ts';
export {
  _docShowTextModal,
  _docSummarize,
  _saveDocSummaryAsNote,
  _zvDocCopyTextById,
  _zvDocHtmlClean,
  _zvDocNoteAll,
  _zvDocTextCopy,
  _zvDocTextGet,
  _zvFilesSelCommit,
  _zvFilesSelSave,
  _zvImgLightbox,
  _zvNoteSrcCtx,
} from './documents/text.ts';
export { _zvFilePath } from './drop/file.ts';
export {
  _zvOtherSideBadge,
  _zvFilesPickDest,
  _dropCancel,
  _dropFindAgain,
  _dropPick,
  _dropCreateFolder,
  _dropCreateCompany,
} from './drop/picker.ts';
export { _docSuggestRun } from './drop/suggestions.ts';
export { _dropOpenPicker, _zvPastedFile } from './drop/window-drop.ts';
export {
  _zvFolderNew,
  _zvFolderRename,
  _zvFolderDelete,
  _zvFolderUpload,
  _zvOrgUpload,
  _zvFolderDragOver,
  _zvFolderDragOut,
  _zvFolderDrop,
  _zvOrgDrop,
  _zvFolderTotals,
  _zvFolderTotalsAll,
  _zvExpSet,
} from './files/folders.ts';
export { _zvFilesMarkFailed, _zvFilesAdd } from './files/group.ts';
export {
  _inboxClearAllFiles,
  _inboxFilesSortSet,
  _zvFilesArchiveSet,
  _zvFilesGroupMenu,
  _zvFilesMoreGroups,
  _zvFilesPageMenu,
} from './files/landing.ts';
export {
  _filesOpenMsg,
  _zvFilesAddToList,
  _zvFilesCopyText,
  _zvFilesCtx,
  _zvFilesFileToAccount,
  _zvFilesNoteAll,
  _zvFilesPreview,
  _zvFilesSelNote,
  _zvFilesShareRoom,
  closeViewer as _zvFilesCloseViewer,
} from './files/preview.ts';
export { _zvFilesEl, _zvFilesFind, _zvFilesFindAnywhere, _zvFilesGroupOn } from './files/state.ts';
export {
  _inboxFilesRedraw,
  _zvFilesChoose,
  _zvFilesDrag,
  _zvFilesMore,
  _zvFilesMoveKeys,
  _zvFilesRowClick,
  _zvFilesSelClear,
  _zvFilesSelToggle,
  _zvFilesVersions,
} from './files/tree.ts';
export { _vaultSettingsLoad, _vaultRootSave } from './vault-card.ts';
export { _entityDocsCache, _zvDocPaneClose, _zvDocPaneDocId, _zvDocPaneEl, _zvDocPaneLast, _zvDocPaneLeave } from './viewer/pane.ts';
export { _zvSheetEditSave, _zvSheetTyped } from './viewer/sheet-editor.ts';
export { showAgain as _zvDocEditCancel, _zvDocEditOpen, _zvDocEditSave } from './viewer/text-editor.ts';
export { _mailFileShow } from './viewer/viewer.ts';
export { _filesRevealCoFolder, _zvFilesStrip, _zvFilesStripDrill } from './files/strip.ts';
