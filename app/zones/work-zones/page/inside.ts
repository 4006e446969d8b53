// What the controls of the screens call by name.
export { guessRole } from '../shared/role.ts';
export {
  _wzAdd,
  _wzDropSave,
  _wzDropShow,
  _wzFind,
  _wzInvite,
  _wzLink,
  _wzNotify,
  _wzRemove,
  _wzSlack,
  _wzUnpublish,
  _wzUpdate,
} from './panel/actions.ts';
export { reopen as _wzReopen } from './panel/panel.ts';
export { _zvWorkAcksHtml } from './panel/from-reader.ts';
export { _zvAzAgain, _zvAzDirty, _zvAzOff, _zvAzSave, _zvAzUpdate, _zvAzUpdateAll } from './files/account-zones.ts';
export { _zvWorkAskAgain, _zvWorkAskRow, _zvWorkAskSet } from './files/chat-row.ts';
export { _zvWorkAskDocs, _zvWorkAskDocsCount, _zvWorkAskDocsFilter, _zvWorkAskDocsSave } from './files/picker.ts';
export { _tzAddFree, _tzPick, _tzReaders, _tzSearch, _tzShare } from './sheet/sheet.ts';
export { _zvWtBulkRemove, _zvWtBulkState, _zvWtExport, _zvWtRemove, _zvWtState, _zvWtTicked, load as _zvWtLoad } from './targets/card.ts';
export { _zvWtAdd, _zvWtCheck, _zvWtDialog } from './targets/dialog.ts';
export * from './written/about.ts';
export * from './written/demo-plan.ts';
export {
  _wzwAccount,
  _wzwFind,
  _wzwGo,
  _wzwInvite,
  _wzwOther,
  _wzwPick,
  _wzwPut,
  _wzwSet,
  _wzwSift,
  _wzwTell,
  _wzwTick,
} from './walk/walk.ts';
