export { _reCtyGoRun, _reCtyPicked } from './dialog.ts';
export * from './finder.ts';
export {
  _reCtyMakeRecord,
  _reCtyOpenHome,
  _reCtyOwnersFill,
  _reCtyOwnersWatch,
  _reCtySourceAuto,
  _reCtySourceRemove,
  _reCtySourceRun,
  _reCtySourceSet,
  _reCtyWatch,
} from './reading.ts';
