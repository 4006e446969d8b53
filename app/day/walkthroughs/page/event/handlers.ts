export { _zvsAe, _zvsAeDrop, _zvsAeGo, _zvsAeMark, _zvsAeMarkAll, _zvsAePick, _zvsAeStep } from './after-event.ts';
