import { expose, later, type LaterOf, type Loader, loader, wrap } from '#core/page/handlers.ts';
import { _edtDef } from '../types.ts';
import * as handlers from './handlers.ts';
import { type CustomState, exposeState } from './state.ts';

const functions: Loader<typeof import('./functions.ts')> = loader(() => import('./functions.ts'));
const loaded = [
  '_ceAddRecordsToSelected',
  '_ceCustomCardLink',
  '_ceDrillLinkSelect',
  '_ceDrillSearchInput',
  '_ceDvLoadByType',
  '_ceDvLoadShared',
  '_ceDvNewContactSave',
  '_ceDvSaveInline',
  '_ceDvShowEdit',
  '_ceFindRef',
  '_ceGatherRecordsOfType',
  '_ceRemoveCustomCard',
  '_ceRenderCustomCards',
  '_ceRenderDrillCards',
  '_ceSaveRelatedCards',
  '_customEntityDeleteCurrent',
  '_customEntityLinkOpen',
  '_customEntityLinkSearchInput',
  '_customEntityLinkSelect',
  '_customEntityLoadNotes',
  '_customEntityLoadRelated',
  '_customEntityModalClose',
  '_customEntityModalOpen',
  '_customEntityRenderFields',
  '_customEntitySave',
  '_customEntitySaveForce',
  '_customEntitySaveNote',
  '_customEntityToPartner',
  '_customEntityUnlink',
] as const;

type Own = typeof handlers;
type Loaded = LaterOf<typeof functions, (typeof loaded)[number]>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own, Loaded, CustomState {}
}
expose(handlers);
expose(later(functions, loaded));
exposeState();

/** Each card that a type's definition asks for is one of its records' page. */
wrap('loadEntityLayout', 'relationship cards', (before) => async (type, scope) => {
  const layout = await before(type, scope);
  const cards = (!scope && _edtDef(type)?.relatedCards) || [];
  const has = cards.length > 0 || layout.some((entry) => entry.type.startsWith('rc-'));
  return has ? (await functions()).withCards(type, layout, cards) : layout;
});
