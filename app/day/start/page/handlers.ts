export { _zvsPick } from './home/home.ts';
export { _zvsNeed, _zvsNeedClear, _zvsNeedsRefresh, _zvsSetupDone } from './home/needs.ts';
export { _zvsChip } from './stage/actions.ts';
export { ai as _zvsAi, _zvsAsk, _zvsFocus, _zvsSend } from './stage/ask.ts';
export { _zvsRec } from './stage/records.ts';
export { _zvsBack, _zvsHome, _zvsShown, _zvsStartOff, _zvsStartOn } from './stage/stage.ts';
export { _zvsWizard, _zvsWizCtx, _zvsWizOpen } from './stage/walkthroughs.ts';
export { _zvsDayOnly, _zvsLink, _zvsMeetDone } from './views/day.ts';
