export { _clDrag, _clDragOver, _clDrop, _clPull } from './drag.ts';
export { _clFieldKey, _clFieldMenu, _clPlaceMenu } from './field-menu.ts';
export { _clGroupAct, _clGroupName, _clSet, _clTheme } from './settings.ts';
