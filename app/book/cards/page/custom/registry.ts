import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { blocksOf, customCards, isCustomCard, noteCards, type CardDefinition, type Definitions } from '../../shared/custom-card.ts';

/** The custom cards of this install, by id; null until they are read. */
export let _ccRegCache: Definitions | null = null;

/** Reads the registry. One that can't be read leaves what was known. */
export async function _ccRegistryLoad(): Promise<void> {
  const answer = await ask(customCards, {});
  if (answer.ok) _ccRegCache = answer.cards;
}

function _ccRegistryDefFromEntry(entry: LayoutEntry): CardDefinition {
  const { type, ccTitle, ccKind, w, h } = entry;
  return { id: type, title: ccTitle, kind: ccKind, blocks: blocksOf(entry), w, h };
}

/** A card for a layout of its own: changing it changes no other. */
export function _ccEntryFromRegDef(type: string, { title, kind, blocks, w, h }: CardDefinition): LayoutEntry {
  const isFields = kind === 'blocks';
  const own = isFields
    ? { ccKind: 'blocks' as const, ccBlocks: structuredClone(Array.isArray(blocks) ? blocks : []) }
    : { ccKind: 'text' as const };
  return { type, ccTitle: title || 'Custom card', enabled: true, w: w || 6, h: h || (isFields ? 3 : 2), ...own };
}

/** Notes the custom cards of a layout that is being saved, so that other pages can have them too. */
export function _ccRegistrySyncFromLayout(layout: readonly LayoutEntry[]): void {
  if (!Array.isArray(layout)) return;
  const cards = layout
    .filter(isCustomCard)
    .filter(({ ccKind }) => ccKind)
    .map(_ccRegistryDefFromEntry);
  if (!cards.length) return;
  if (_ccRegCache) for (const card of cards) _ccRegCache[card.id] = { ..._ccRegCache[card.id], ...card };
  void ask(noteCards, { cards }).then((answer) => {
    if (!answer.ok) console.warn('[cards] the custom cards were not noted:', answer.error);
  });
}

/** A layout that only names a custom card gets it whole. */
export async function completed(layout: LayoutEntry[]): Promise<LayoutEntry[]> {
  const isBare = (entry: LayoutEntry): boolean => isCustomCard(entry) && !entry.ccKind;
  if (!layout.some(isBare)) return layout;
  if (!_ccRegCache) await _ccRegistryLoad();
  return layout.map((entry) => {
    const known = isBare(entry) ? _ccRegCache?.[entry.type] : undefined;
    return known ? { ..._ccEntryFromRegDef(entry.type, known), ...entry } : entry;
  });
}

export function openRecord(type: string, id: string): typeof on._entityDetailState {
  const open = on._entityDetailState;
  return open?.type === type && open.id === id ? open : null;
}
