export * from './prep-acts.ts';
export { _zvsAmDo, _zvsAmPick, _zvsAmRead, _zvsAmSet, _zvsAmStep } from './after.ts';
