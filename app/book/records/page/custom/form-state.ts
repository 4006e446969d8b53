export { _ceCollectModalRecord, _ceModalFieldList, _ceModalTimeKey } from './modal.ts';
