import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { layoutOf, type ShippedPage } from '#book/record-page/shared/shipped-layouts.ts';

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
const details = (rows: number): Card => ['entity_details', rows];

/** The record pages of the pack's types, where the user has arranged none. */
export const pageLayouts: { [type: string]: LayoutEntry[] } = {
  on_market: layoutOf([
    {
      id: 'pg_main',
      label: 'Overview',
      cards: {
        matched_buyers: [1, 1, 7, 5],
        notes: [1, 6, 7, 5],
        activities: [1, 11, 7, 3],
        related_records: [1, 14, 7, 5],
        home_photos: [8, 1, 5, 3],
        entity_details: [8, 4, 5, 7],
        home_inspections: [8, 11, 5, 3],
        documents: [8, 14, 5, 3],
        contacts: [8, 17, 5, 3],
      },
    },
    {
      id: 'pg_showings',
      label: 'Showings',
      cards: {
        listing_feedback: [1, 1, 7, 4],
        listing_showings: [1, 5, 7, 6],
        listing_faq: [1, 11, 7, 4],
        contact_zone_questions: [1, 15, 7, 4],
        seller_zone: [8, 1, 5, 6],
        contact_favorites: [8, 7, 5, 4],
      },
    },
    {
      id: 'pg_price',
      label: 'Price',
      cards: {
        offer_read: [1, 1, 7, 5],
        deal_read: [1, 6, 7, 5],
        offer_compare: [1, 11, 7, 3],
        price_check: [8, 1, 5, 4],
        net_sheet: [8, 5, 5, 5],
      },
    },
    { id: 'pg_place', label: 'Place', cards: { local_insights: [1, 1, 12, 8] } },
  ]),
  property: lanes(
    [buyers, ['local_insights', 5], ['neighbourhood', 6], notes, related, activities],
    [photos, details(7), ['price_check', 4], inspections, documents, people],
  ),
  area: lanes([['area_page', 8], notes], [details(5), photos, documents, related]),
  buyer_need: lanes([['buyer_profile', 9], notes], [people, activities, related]),
  buyer_zone: lanes([['buyer_zone_page', 5], notes, related], [details(3), people, documents]),
  showing_day: lanes([['sd_stops', 8], ['sd_feedback', 7], notes], [details(3), ['zevir_questions', 5], documents, related]),
  showing: lanes([notes], [details(5), people]),
  open_house: lanes(
    [['event_registered', 5], ['event_emails', 5], notes],
    [['event_page', 5], details(5), ['event_attendees', 3], related],
  ),
  offer: lanes([notes, documents], [details(7), people]),
  transaction: lanes([['transaction_timeline', 3], notes, activities, documents], [details(8), people, related]),
};

/** What a buyer looks for and where it stands, and what a seller sells, on a page of its own beside those that every contact has. */
export const addedPages: { [type: string]: ShippedPage } = {
  contact: {
    id: 'pg_homes',
    label: 'Homes',
    cards: {
      buyer_profile: [1, 1, 7, 9],
      contact_zone_questions: [1, 10, 7, 4],
      listing_showings: [1, 14, 7, 5],
      related_records: [1, 19, 7, 5],
      home_inspections: [8, 1, 5, 4],
      contact_favorites: [8, 5, 5, 5],
      sd_feedback: [8, 10, 5, 7],
    },
  },
  company: { id: 'pg_homes', label: 'Homes', cards: { listing_showings: [1, 1, 7, 6] } },
};
