export { _ccmDone, _ccmQueue, _ccmQueueNext, _ccmState } from './state.ts';
