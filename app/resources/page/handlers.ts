export { _mailFileSave, _zvTlDocOpen } from './documents/open.ts';
