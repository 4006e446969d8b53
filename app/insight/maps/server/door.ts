export { _acsRead } from './census.ts';
