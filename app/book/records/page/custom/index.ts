import { expose, later, type LaterOf, type Loader, loader, on, wrap } from '#core/page/handlers.ts';
import { _refTypesOf, isRefType } from '../../shared/ref-routes.ts';
import { saysWhose, type RelatedCard, type TypeDefinition } from '../../shared/type-definition.ts';
import { _edtDef, _edtDefByType, knowTypes } from '../types.ts';
import * as handlers from './handlers.ts';
import { namingCard } from './naming-card.ts';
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
  '_ceNewLinked',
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

/**
 * The cards that list records of one type each: those that the type's definition asks for, and one for each type of the
 * user's own, or of a pack, whose records belong to those that they name.
 */
function cardsOf(type: string): RelatedCard[] {
  const asked = _edtDef(type)?.relatedCards ?? [];
  const names = (definition: TypeDefinition): boolean =>
    Object.entries(definition.fieldTypes ?? {}).some(
      ([field, kind]) => isRefType(kind) && _refTypesOf(kind).includes(type) && saysWhose(definition, field),
    );
  const naming = Object.entries(_edtDefByType).flatMap(([targetType, definition]) => {
    const isAsked = targetType === type || asked.some((card) => card.targetType === targetType);
    return definition && !isAsked && names(definition) ? [{ id: namingCard(targetType), label: '', targetType }] : [];
  });
  return [...asked, ...naming];
}

/** Each of these cards is one of the records' own page, also where that is asked for by its scope. */
wrap('loadEntityLayout', 'relationship cards', (before) => async (type, scope) => {
  const [layout] = await Promise.all([before(type, scope), knowTypes()]);
  const cards = scope && on._zvLayoutScope(scope) ? [] : cardsOf(type);
  const has = cards.length > 0 || layout.some((entry) => entry.type.startsWith('rc-'));
  return has ? (await functions()).withCards(type, layout, cards) : layout;
});
