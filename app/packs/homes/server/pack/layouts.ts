import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import type { ShippedPage } from '#book/record-page/shared/shipped-layouts.ts';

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
const photos: Card = ['home_photos', 3];
const inspections: Card = ['home_inspections', 3];
const buyers: Card = ['matched_buyers', 5];
const seller: Card = ['seller_zone', 6];
const fromBuyers: readonly Card[] = [
  ['listing_feedback', 4],
  ['listing_faq', 4],
  ['contact_zone_questions', 4],
  ['listing_showings', 6],
];
const details = (rows: number): Card => ['entity_details', rows];

/** The record pages of the pack's types, where the user has arranged none. */
export const pageLayouts: { [type: string]: LayoutEntry[] } = {
  on_market: lanes(
    [buyers, ['offer_read', 5], ['deal_read', 5], ['local_insights', 5], ['offer_compare', 3], ...fromBuyers, notes, related, activities],
    [photos, seller, details(7), ['price_check', 4], ['contact_favorites', 4], inspections, ['net_sheet', 5], documents, people],
  ),
  property: lanes(
    [buyers, ['local_insights', 5], ['neighbourhood', 5], notes, related, activities],
    [photos, details(7), ['price_check', 4], inspections, documents, people],
  ),
  area: lanes([['area_page', 8], notes], [details(5), photos, documents, related]),
  buyer_need: lanes([['buyer_profile', 9], notes], [people, activities, related]),
  buyer_zone: lanes([['buyer_zone_page', 5], notes, related], [details(3), people, documents]),
  showing_day: lanes([['sd_stops', 8], ['sd_feedback', 7], notes], [details(3), ['zevir_questions', 5], documents, related]),
  showing: lanes([notes], [details(5), people]),
  offer: lanes([notes, documents], [details(7), people]),
  transaction: lanes([['transaction_timeline', 3], notes, activities, documents], [details(8), people, related]),
};

/** What a buyer looks for and where it stands, on a page of its own beside those that every contact has. */
export const addedPages: { [type: string]: ShippedPage } = {
  contact: {
    id: 'pg_homes',
    label: 'Homes',
    cards: {
      buyer_profile: [1, 1, 7, 9],
      contact_zone_questions: [1, 10, 7, 4],
      listing_showings: [1, 14, 7, 5],
      home_inspections: [8, 1, 5, 4],
      contact_favorites: [8, 5, 5, 5],
      sd_feedback: [8, 10, 5, 7],
    },
  },
  company: { id: 'pg_homes', label: 'Homes', cards: { listing_showings: [1, 1, 7, 6] } },
};
