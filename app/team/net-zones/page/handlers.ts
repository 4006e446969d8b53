export {
  _zvNzAgreeEdit,
  _zvNzAgreeEditSave,
  _zvNzAgreeForm,
  _zvNzAgreeMount,
  _zvNzAgreeNew,
  _zvNzAgreeSign,
  _zvNzAgreeToggle,
} from './agreements.ts';
export { _zvNzNew } from './connect.ts';
export { _zvNz } from './state.ts';
export { _zvNzBack, _zvNzOpen } from './view.ts';
export { _zvNzAllow, _zvNzAnswer, _zvNzDisconnect, _zvNzLoad, _zvNzUpdate } from './zones.ts';
