import type { LayoutEntry } from '#book/record-page/shared/layout.ts';

type Card = readonly [section: string, rows: number];

/** A wide lane for what goes on, and a narrow one for the record's facts. */
function lanes(wide: readonly Card[], narrow: readonly Card[]): LayoutEntry[] {
  const lane = (cards: readonly Card[], x: number, w: number): LayoutEntry[] => {
    let y = 1;
    return cards.map(([type, h]) => {
      const entry = { type, enabled: true, x, y, w, h };
      y += h;
      return entry;
    });
  };
  return [...lane(wide, 1, 7), ...lane(narrow, 8, 5)];
}

const notes: Card = ['notes', 5];
const related: Card = ['related_records', 5];
const people: Card = ['contacts', 3];
const documents: Card = ['documents', 3];
const activities: Card = ['activities', 3];
const details = (rows: number): Card => ['entity_details', rows];

/** The record pages of the pack's types, where the user has arranged none. */
export const pageLayouts: { [type: string]: LayoutEntry[] } = {
  on_market: lanes([['offer_compare', 3], notes, related, activities], [details(7), ['net_sheet', 5], documents, people]),
  property: lanes([notes, related, activities], [details(7), documents, people]),
  area: lanes([details(8), notes], [documents, related]),
  buyer_need: lanes([notes, activities], [details(7), people, related]),
  buyer_zone: lanes([['buyer_zone_page', 5], notes, related], [details(3), people, documents]),
  showing_day: lanes([['sd_stops', 7], notes], [details(3), ['zevir_questions', 5], documents, related]),
  showing: lanes([notes], [details(5), people]),
  offer: lanes([notes, documents], [details(7), people]),
  transaction: lanes([['transaction_timeline', 3], notes, activities, documents], [details(8), people, related]),
};
