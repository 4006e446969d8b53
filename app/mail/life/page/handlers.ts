export { _zvPlaceEditSave } from './details/form.ts';
export { _spacePick, _zvSideChip } from './details/side.ts';
