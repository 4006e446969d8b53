import type { LayoutEntry, LayoutPage } from './layout.ts';

/** A card's place on its page: column and row of its top left cell, columns and rows it takes. */
export type Place = readonly [x: number, y: number, w: number, h: number];

export interface ShippedPage extends LayoutPage {
  /** By section, in the order of the layout. */
  cards: { readonly [section: string]: Place };
}

/**
 * The record pages that the product ships. Cards stand in lanes: what happens on the left, who and what it is about in
 * the middle, the record's own facts on the right.
 */
export const shippedPages: { readonly [type: string]: readonly ShippedPage[] } = {
  company: [
    {
      id: 'pg_main',
      label: 'Overview',
      cards: {
        needs_doing: [1, 1, 5, 2],
        notes: [1, 3, 5, 9],
        opportunities: [6, 1, 4, 4],
        contacts: [6, 5, 4, 5],
        owned_products: [6, 10, 4, 2],
        company_details: [10, 1, 3, 6],
        activities: [10, 7, 3, 3],
        documents: [10, 10, 3, 3],
      },
    },
    { id: 'pg_mail', label: 'Mail', cards: { email_history: [1, 1, 12, 8] } },
    { id: 'pg_outreach', label: 'Outreach', cards: { notes_timeline: [1, 1, 7, 10], outreach: [8, 1, 5, 6], notes_rollup: [8, 7, 5, 4] } },
    {
      id: 'pg_analysis',
      label: 'Analysis',
      cards: {
        account_brief: [1, 1, 7, 11],
        ai_insights: [8, 1, 5, 4],
        ai_analysis: [8, 5, 5, 4],
        internal_activity: [8, 9, 5, 3],
      },
    },
    { id: 'pg_orgmap', label: 'Org Map', cards: { org_map: [1, 1, 12, 8] } },
  ],
  contact: [
    {
      id: 'pg_main',
      label: 'Overview',
      cards: {
        needs_doing: [1, 1, 5, 2],
        notes: [1, 3, 5, 9],
        contact_relationship: [6, 1, 4, 4],
        opportunities: [6, 5, 4, 3],
        sequences: [6, 8, 4, 3],
        contact_details: [10, 1, 3, 6],
        activities: [10, 7, 3, 3],
        documents: [10, 10, 3, 3],
        lead_origin: [10, 13, 3, 2],
      },
    },
    { id: 'pg_mail', label: 'Mail', cards: { email_history: [1, 1, 12, 8] } },
    { id: 'pg_outreach', label: 'Outreach', cards: { notes_timeline: [1, 1, 7, 8], outreach: [8, 1, 5, 8] } },
    { id: 'pg_analysis', label: 'Analysis', cards: { ai_insights: [1, 1, 6, 6], ai_analysis: [7, 1, 6, 6] } },
  ],
  opportunity: [
    {
      id: 'pg_main',
      label: 'Overview',
      cards: {
        needs_doing: [1, 1, 5, 2],
        notes: [1, 3, 5, 9],
        opp_stage: [6, 1, 4, 2],
        proposals: [6, 3, 4, 2],
        pricing_metrics: [6, 5, 4, 4],
        contacts: [6, 9, 4, 3],
        opportunity_details: [10, 1, 3, 6],
        activities: [10, 7, 3, 3],
        documents: [10, 10, 3, 3],
      },
    },
    { id: 'pg_mail', label: 'Mail', cards: { email_history: [1, 1, 12, 8] } },
    { id: 'pg_analysis', label: 'Analysis', cards: { ai_insights: [1, 1, 6, 6], ai_analysis: [7, 1, 6, 6] } },
    { id: 'pg_orgmap', label: 'Org Map', cards: { org_map: [1, 1, 12, 8] } },
    {
      id: 'pg_desk',
      label: 'Deal desk',
      cards: { battle_cards: [1, 1, 8, 4], opp_activity: [1, 5, 8, 4], deal_people: [9, 1, 4, 4], opp_linked: [9, 5, 4, 4] },
    },
  ],
  lead: [
    {
      id: 'pg_main',
      label: 'Overview',
      cards: {
        needs_doing: [1, 1, 7, 2],
        notes: [1, 3, 7, 8],
        entity_details: [8, 1, 5, 5],
        activities: [8, 6, 5, 2],
        sequences: [8, 8, 5, 3],
        related_records: [8, 11, 5, 3],
      },
    },
    { id: 'pg_mail', label: 'Mail', cards: { email_history: [1, 1, 12, 8] } },
  ],
};

/** The shipped pages of a type as a layout; undefined for a type that has none. */
export function shippedLayout(type: string): LayoutEntry[] | undefined {
  const pages = Object.hasOwn(shippedPages, type) ? shippedPages[type] : undefined;
  return pages && layoutOf(pages);
}

export function layoutOf(pages: readonly ShippedPage[]): LayoutEntry[] {
  const cards = pages.flatMap(({ id: page, cards: placed }) =>
    Object.entries(placed).map(([section, [x, y, w, h]]): LayoutEntry => ({ type: section, enabled: true, page, x, y, w, h })),
  );
  return [...cards, { type: '__pages', pages: pages.map(({ id, label }) => ({ id, label })) }];
}
