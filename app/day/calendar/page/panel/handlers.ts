export { _ACT_MO, _ACT_SPAN_MAX, _ACT_WD, _actDateKeyLocal, _actDaySpan, _actFmtTime, _actPad } from './days.ts';
export { _actActivityColor, _actBucket, _actBuildEvents, _actState, _actVisible } from './entries.ts';
export { _actCellClick, _actDayClick, _actEventClick, _actOpenRecord } from './entry-windows.ts';
export * from './feeds-window.ts';
export * from './screen.ts';
export { _actTaskCtx, _actTaskForClear, _actTaskForKey, _actTaskForPick, _actTaskForSearch, _actTaskForTyped } from './task-for.ts';
export * from './tasks.ts';
export { _actEvChip, _actRenderAgenda, _actRenderLegend, _actRenderList, _actRenderMonth, _actRenderWeek, _actSelToggle } from './views.ts';
