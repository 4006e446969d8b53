export * from './account.ts';
export {
  _zvSelCapAddDest,
  _zvSelCapAiPass,
  _zvSelCapBusy,
  _zvSelCapDestSet,
  _zvSelCapDismiss,
  _zvSelCapInstall,
  _zvSelCapNameGuess,
  _zvSelCapPoll,
  _zvSelCapResolve,
  _zvSelCapShapePaint,
  _zvSelCapShow,
  _zvSelCapSuggest,
  _zvSelCapTabsPaint,
} from './chooser.ts';
export { _zvSelCapApply, _zvSelCapFile } from './filing.ts';
export { _zvSelCapContactFollowAcct, _zvSelCapDestPanels, _zvSelCapSuggPaint } from './panels.ts';
export { _zvListActPrime, _zvListActRun, _zvListOnlyKnownSync } from './list.ts';
export { _zvMeetTypeSelect, _zvMeetTypeSync } from './meeting.ts';
export { _zvSelCapAcct, _zvSelCapDest, _zvSelCapPerson, _zvSelCapPpl, _zvSelCapSugg } from './state.ts';
