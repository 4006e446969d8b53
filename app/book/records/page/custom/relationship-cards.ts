import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { registerSection, type Section, SECTION_REGISTRY } from '#core/page/sections.ts';
import { showToast } from '#core/page/toast.ts';
import { unread } from '#core/page/unread-card.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { isTableName, linksChanged } from '#core/shared/records.ts';
import { _lmRect, type Rect } from '#book/record-page/shared/grid.ts';
import { isPages, isPlaced, type LayoutEntry } from '#book/record-page/shared/layout.ts';
import { type LinkEntry, recordLinks } from '../../shared/link-routes.ts';
import type { RelatedCard, TypeDefinition } from '../../shared/type-definition.ts';
import { pluralLabel, singularInSentence } from '../../shared/type-label.ts';
import { saveTypeFields } from '../../shared/type-routes.ts';
import { _etShowPickerModal } from '../bulk/picker.ts';
import { _edtDef, _edtDefByType } from '../types.ts';
import { drillSearch } from './drill-search.ts';
import { _ceGatherRecordsOfType } from './gather.ts';
import { joinOpen } from './link-to-open.ts';
import { linkedRows } from './linked-rows.ts';
import { namingCard } from './naming-card.ts';
import { openRecord, recordOnPage } from './state.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Everything that is linked to the record, for the cards that list one type of it; absent when it could not be read. */
    linkedRecords?: LinkEntry[];
  }
}

const cardHeight = 3;
const titleOf = ({ label, targetType }: RelatedCard): string => label || pluralLabel(targetType, _edtDef(targetType));
const listId = (card: string): string => `ceCustomList_${card}`;

function sectionFor(type: string, card: RelatedCard): Section {
  const { id, targetType } = card;
  const isByItself = id === namingCard(targetType);
  return {
    type: id,
    label: titleOf(card),
    desc: `${pluralLabel(targetType, _edtDef(targetType))} that are linked to the record`,
    defaultSize: { w: 6, h: 3 },
    fits: [type],
    tables: [targetType, linksChanged],
    async loadEntity(context) {
      const answer = await ask(recordLinks, { id: context.id });
      return answer.ok ? { linkedRecords: answer.links } : {};
    },
    count: ({ linkedRecords = [] }) => linkedRecords.filter(({ entityType }) => entityType === targetType).length,
    headerActions: () => html`${button({ label: '+ Link', small: true, press: call('_ceCustomCardLink', targetType, listId(id)) })}
      ${!isByItself && iconButton({ label: 'Remove this card', icon: 'close', small: true, press: call('_ceRemoveCustomCard', id) })}`,
    renderEntity({ linkedRecords }) {
      if (!linkedRecords) return unread(titleOf(card), id);
      if (isByItself && !linkedRecords.some(({ entityType }) => entityType === targetType)) return '';
      return html`<div id="${listId(id)}">${linkedRows(linkedRecords, targetType)}</div>${drillSearch(targetType)}`;
    },
  };
}

/** Places for new cards: each under the column that ends first, and as wide. None where the columns of the page overlap. */
function placesUnder(layout: readonly LayoutEntry[], count: number): Rect[] {
  const home = layout.find(isPages)?.pages?.[0]?.id;
  const placed = layout.filter((entry) => isPlaced(entry) && entry.x && entry.y && (!home || !entry.page || entry.page === home));
  const ends = new Map<number, Rect>();
  for (const rect of placed.map((entry) => _lmRect(entry))) if (rect.y2 > (ends.get(rect.x)?.y2 ?? 0)) ends.set(rect.x, rect);
  const columns = [...ends.values()].toSorted((a, b) => a.x - b.x);
  if (!columns.length || columns.some(({ x }, at) => at > 0 && x < columns[at - 1]!.x2)) return [];
  return Array.from({ length: count }, () => {
    const first = columns.reduce((one, other) => (other.y2 < one.y2 ? other : one));
    const place = { ...first, y: first.y2, h: cardHeight, y2: first.y2 + cardHeight };
    columns[columns.indexOf(first)] = place;
    return place;
  });
}

/** The layout with the type's own cards: new ones come last, and those that were removed are gone. */
export function withCards(type: string, layout: readonly LayoutEntry[], cards: readonly RelatedCard[]): LayoutEntry[] {
  for (const card of cards) {
    const known = SECTION_REGISTRY[card.id];
    if (known?.label !== titleOf(card) || known.tables?.[0] !== card.targetType) registerSection(sectionFor(type, card));
  }
  const known = new Set(cards.map(({ id }) => id));
  const kept = layout.filter((entry) => !entry.type.startsWith('rc-') || known.has(entry.type));
  const missing = cards.filter(({ id }) => !layout.some((entry) => entry.type === id));
  const places = placesUnder(kept, missing.length);
  const w = layout.find(({ enabled, x = 1 }) => enabled && x === 1)?.w ?? 6;
  return [
    ...kept,
    ...missing.map(({ id }, at): LayoutEntry => {
      const place = places[at];
      return { type: id, enabled: true, h: cardHeight, ...(place ? { x: place.x, y: place.y, w: place.w } : { w }) };
    }),
  ];
}

/** Draws the cards of the open record anew that list records of one type each. */
export async function _ceRenderCustomCards(
  _record?: object | null,
  def: TypeDefinition | null | undefined = _edtDef(openRecord()?.type ?? ''),
): Promise<void> {
  if (def?.relatedCards?.length) await on._zvCardRefresh(def.relatedCards.map(({ id }) => id));
}
export { _ceRenderCustomCards as _ceRenderDrillCards };

/** What is linked to the open record is read and drawn anew. */
export async function _customEntityLoadRelated(): Promise<void> {
  const cards = Object.keys(SECTION_REGISTRY).filter((type) => type.startsWith('rc-'));
  await on._zvCardRefresh(['related_records', 'contacts', 'opportunities', ...cards]);
}

/** Stores which such cards the pages of the open record's type have; whether it could. */
export async function _ceSaveRelatedCards(cards: Partial<RelatedCard>[]): Promise<boolean> {
  const type = openRecord()?.type ?? '';
  const def = _edtDef(type);
  if (!def || !isTableName(type)) return false;
  const answer = await ask(saveTypeFields, { type, relatedCards: cards });
  if (answer.ok) _edtDefByType[type] = answer.typeDef ?? { ...def, relatedCards: cards as RelatedCard[] };
  else showToast({ kind: 'error', title: 'The cards were not saved', msg: answer.error });
  await on._entityDetailRefresh();
  return answer.ok;
}

export async function _ceRemoveCustomCard(id: string): Promise<void> {
  const type = openRecord()?.type ?? '';
  const cards = (): RelatedCard[] => _edtDef(type)?.relatedCards ?? [];
  const at = cards().findIndex((card) => card.id === id);
  const card = cards()[at];
  if (!card || !(await _ceSaveRelatedCards(cards().toSpliced(at, 1)))) return;
  offerUndo({ kind: 'info', title: `${titleOf(card)} removed`, msg: 'The records stay linked.' }, () => {
    if (openRecord()?.type === type) return _ceSaveRelatedCards(cards().toSpliced(at, 0, card));
    return showToast({ kind: 'error', title: 'It can’t come back', msg: 'Open a record of the same type first.' });
  });
}

export async function _customEntityUnlink(id: string): Promise<void> {
  if (!(await joinOpen(id, 'unlink'))) showToast({ kind: 'error', title: 'Unlink failed' });
  await _customEntityLoadRelated();
}

/** Lets the user pick a record of a type and links it to the open one. */
export async function _ceCustomCardLink(targetType: string, _listElementId?: string): Promise<void> {
  const open = recordOnPage();
  if (!open) return;
  const options = (await _ceGatherRecordsOfType(targetType)).filter(({ id }) => id !== open.id);
  if (!options.length) return void showToast(`No ${singularInSentence(targetType, _edtDef(targetType))} records exist yet.`);
  const singular = singularInSentence(open.type, _edtDef(open.type));
  _etShowPickerModal('Link a record', `Pick a record to link to this ${singular}.`, options, async ({ id }) => {
    if (!(await joinOpen(id))) return void showToast({ kind: 'error', title: 'Link failed' });
    await _customEntityLoadRelated();
  });
}
