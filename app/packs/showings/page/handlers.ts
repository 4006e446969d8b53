export { _sdSetStatus } from './status.ts';
