// What the picker's own controls call by name.
export { _pzFind, _pzTake } from './pick.ts';
