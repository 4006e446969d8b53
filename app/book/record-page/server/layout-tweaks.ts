import type { LayoutEntry } from '../shared/layout.ts';
import { shippedPages } from '../shared/shipped-layouts.ts';
import { isSamePage, pagesOf } from './lane-layout.ts';

/** A changed layout, or undefined where the arrangement is another than the one that is to be changed. */
export type Tweak = (layout: readonly LayoutEntry[]) => LayoutEntry[] | undefined;

function stands(
  entry: LayoutEntry | undefined,
  first: string,
  at: { x?: number; y?: number; w?: number; h?: number },
): entry is LayoutEntry {
  if (!entry?.enabled || (entry.page ?? first) !== first) return false;
  return Object.entries(at).every(([side, value]) => Number(entry[side as 'x']) === value);
}

/** A deal's page shows its pricing where its mail stood. */
export const dealTweak: Tweak = (layout) => {
  const first = pagesOf(layout)[0]!.id;
  const mail = layout.find(({ type }) => type === 'email_history');
  const pricing = layout.find(({ type }) => type === 'pricing_metrics');
  const freesPlace = stands(mail, first, { x: 1, y: 4 });
  if (!freesPlace && pricing?.enabled) return undefined;
  const changed = layout.map((entry): LayoutEntry => {
    if (entry === mail && freesPlace) return { ...entry, enabled: false };
    if (entry !== pricing || entry.enabled) return entry;
    const { alsoPages: _also, pos: _pos, _hWas, ...own } = entry;
    return { ...own, enabled: true, page: first, x: 1, y: 4, w: (freesPlace && mail.w) || 7, h: 1 };
  });
  return pricing ? changed : [...changed, { type: 'pricing_metrics', enabled: true, page: first, x: 1, y: 4, w: 7, h: 1 }];
};

/** On an account's page the notes stand above the mail. */
export const notesTweak: Tweak = (layout) => {
  const first = pagesOf(layout)[0]!.id;
  const mail = layout.find(({ type }) => type === 'email_history');
  const notes = layout.find(({ type }) => type === 'notes');
  if (!stands(mail, first, { x: 1, y: 4, w: 7, h: 1 }) || !stands(notes, first, { x: 1, y: 5, w: 7, h: 1 })) return undefined;
  return layout.map((entry) => (entry === mail ? { ...entry, y: 5 } : entry === notes ? { ...entry, y: 4 } : entry));
};

/** The other pages of a type get their full size where their cards still stand as plain rows. */
export function pagesTweak(type: string): Tweak {
  return (layout) => {
    let changed: LayoutEntry[] | undefined;
    if (!layout.some((entry) => entry.type === '__pages')) return undefined;
    for (const tab of shippedPages[type]?.slice(1) ?? []) {
      const page = pagesOf(layout).find((one) => isSamePage(one, tab));
      const names = Object.keys(tab.cards);
      const cards = names.map((name) => layout.find((entry) => entry.type === name));
      const isUntouched =
        page && cards.every((card, at) => card?.page === page.id && stands(card, page.id, { x: 1, y: at + 1, w: 12, h: 1 }));
      if (!isUntouched) continue;
      changed = (changed ?? [...layout]).map((entry) => {
        const [x, y, w, h] = (cards.includes(entry) && tab.cards[entry.type]) || [];
        return x ? { ...entry, x, y, w, h } : entry;
      });
    }
    return changed;
  };
}
