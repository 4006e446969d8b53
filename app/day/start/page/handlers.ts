export { _zvsFindOpen } from './box/find.ts';
export { _zvsBlocks, _zvsLayout } from './blocks/blocks.ts';
export { _zvsFocus } from './box/hint.ts';
export { _zvsHelloGo } from './box/signal.ts';
export { _zvsPick } from './home/home.ts';
export { _zvsNeed, _zvsNeedClear, _zvsNeedsRefresh, _zvsSetupDone } from './home/needs.ts';
export { _zvPowerAsk, _zvPowerGo, _zvPowerStay, shutdownServer } from './power.ts';
export {
  _ZV_SIG,
  _zvSigAgo,
  _zvSigCollect,
  _zvSigGo,
  _zvSigMount,
  _zvSignals,
  _zvSignalsInit,
  _zvSignalsLine,
  _zvSigRender,
  _zvSigToggle,
} from './signals.ts';
export { _zvsChip, addAction as _zvsAction } from './stage/actions.ts';
export { ai as _zvsAi, _zvsAsk, _zvsSend } from './stage/ask.ts';
export { _zvsDo, _zvsGlance, _zvsGlanceDo } from './record/glance.ts';
export { _zvsRecFull, _zvsRecHome, _zvsRecMenu, _zvsRecMenuGo } from './record/simple.ts';
export { onAnswer as _zvsAnswers } from './stage/openers.ts';
export { addView as _zvsView } from './stage/state.ts';
export { _zvsOpens, _zvsPicked, _zvsRec } from './stage/records.ts';
export { _zvsBack, _zvsHome, _zvsShown, _zvsStartOff, _zvsStartOn } from './stage/stage.ts';
export { _zvsUpdEnter, _zvsUpdGo, _zvsUpdIn, _zvsUpdNotify, _zvsUpdPick } from './stage/update.ts';
export { _zvsWizard, _zvsWizCtx, _zvsWizOpen } from './stage/walkthroughs.ts';
export { _zvsDayOnly, _zvsLink, _zvsMeetDone } from './views/day.ts';
export { _zvsTlDay, _zvsTlOpen } from './work/day.ts';
export { _zvsTasksChat, _zvsTdDo, _zvsTdOpen, _zvsTdRead, _zvsTdStep } from './work/tasks.ts';
export { _zvStartOneLine } from '../shared/one-line.ts';
