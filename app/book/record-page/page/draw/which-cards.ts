import type { Signals } from '../../shared/layout-routes.ts';
import { cardKey, isPages, type LayoutEntry } from '../../shared/layout.ts';

/** Whether the record has what the card waits for. */
export function _zvCardWhen({ when }: LayoutEntry, signals: Signals | null | undefined): boolean {
  return !when || Boolean(signals?.[when as keyof Signals]);
}

/**
 * The cards to draw, in the order of the layout: each once a page, and never beside the combined card that holds it.
 * While they are arranged, those that this record has no use for show too, for they take their cells.
 */
export function cardsToDraw(layout: readonly LayoutEntry[], signals: Signals | null | undefined, arranging = false): LayoutEntry[] {
  const combined = new Set(layout.flatMap(({ type, enabled, tabs }) => (type === 'group' && enabled === true ? (tabs ?? []) : [])));
  const seen = new Set<string>();
  return layout.filter((entry) => {
    if (isPages(entry) || entry.enabled !== true || combined.has(entry.type)) return false;
    if (!arranging && !_zvCardWhen(entry, signals)) return false;
    const place = JSON.stringify([cardKey(entry), entry.page ?? '']);
    return !seen.has(place) && seen.add(place);
  });
}

/** The sections whose data the cards need, each once. */
export function sectionsOf(cards: readonly LayoutEntry[]): string[] {
  return [...new Set(cards.flatMap((card) => (card.type === 'group' ? (card.tabs ?? []) : [card.type])))];
}
