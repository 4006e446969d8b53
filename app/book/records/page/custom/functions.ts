import { expose } from '#core/page/handlers.ts';
import * as state from './form-state.ts';

export { _ceAddRecordsToSelected } from './add-records.ts';
export {
  _ceDvLoadShared,
  _ceDvNewContactSave,
  _ceDvSaveInline,
  _ceDvShowEdit,
  _customEntityLoadNotes,
  _customEntityRenderFields,
  _customEntitySaveNote,
} from './by-cards.ts';
export { _ceDrillLinkSelect, _ceDrillSearchInput } from './drill-search.ts';
export { _ceGatherRecordsOfType } from './gather.ts';
export { _customEntityLinkOpen, _customEntityLinkSearchInput, _customEntityLinkSelect } from './link-search.ts';
export { _ceDvLoadByType } from './linked-rows.ts';
export { _customEntityModalClose, _customEntityModalOpen } from './modal.ts';
export { _ceNewLinked } from './new-linked.ts';
export { _customEntityDeleteCurrent } from './delete.ts';
export {
  _ceCustomCardLink,
  _ceRemoveCustomCard,
  _ceRenderCustomCards,
  _ceRenderDrillCards,
  _ceSaveRelatedCards,
  _customEntityLoadRelated,
  _customEntityUnlink,
  withCards,
} from './relationship-cards.ts';
export { _ceFindRef } from './ref-field.ts';
export { _customEntitySave, _customEntitySaveForce, _customEntityToPartner } from './save.ts';

type State = typeof state;
declare module '#core/page/handlers.ts' {
  interface Handlers extends State {}
}
expose(state);
