export * from './account.ts';
export {
  _zvSelCapAddDest,
  _zvSelCapAiPass,
  _zvSelCapApply,
  _zvSelCapBusy,
  _zvSelCapContactFollowAcct,
  _zvSelCapDestPanels,
  _zvSelCapDestSet,
  _zvSelCapDismiss,
  _zvSelCapFile,
  _zvSelCapInstall,
  _zvSelCapNameGuess,
  _zvSelCapPoll,
  _zvSelCapResolve,
  _zvSelCapShapePaint,
  _zvSelCapShow,
  _zvSelCapSuggest,
  _zvSelCapSuggPaint,
  _zvSelCapTabsPaint,
} from './chooser.ts';
export { _zvListActPrime, _zvListActRun, _zvListOnlyKnownSync } from './list.ts';
export { _zvMeetTypeSelect, _zvMeetTypeSync } from './meeting.ts';
export { _zvSelCapAcct, _zvSelCapDest, _zvSelCapPerson, _zvSelCapPpl, _zvSelCapSugg } from './state.ts';
