export { _saDigestOpen, _zdAdd, _zdKey, _zdRemove, _zdRender, _zdSave, _zdSet, _zdState, _zdTurn } from './digest-dialog.ts';
