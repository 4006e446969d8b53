import { labelOf, type Column, type ColumnConfig } from '#book/records/shared/columns.ts';
import type { LayoutEntry } from './layout.ts';

type Place = readonly [section: string, x: number, y: number, w: number, h: number];

function page(places: readonly Place[]): LayoutEntry[] {
  return places.map(([type, x, y, w, h]) => ({ type, enabled: true, x, y, w, h }));
}

function columns(entityType: string, shown: readonly string[], hidden: readonly string[]): Omit<ColumnConfig, 'id'> {
  const column = (key: string, order: number): Column => ({
    key,
    label: labelOf(key),
    visible: order < shown.length,
    width: key === 'name' ? 240 : 140,
    order,
  });
  return { entityType, columns: [...shown, ...hidden].map(column), colSchemaV: 2, customColsV: 1 };
}

/** The pages and columns that the product ships for events and lists, whichever pack brought them. */
export const CORE_LAYOUTS: {
  readonly pageLayouts: { readonly [type: string]: LayoutEntry[] };
  readonly columns: { readonly [type: string]: Omit<ColumnConfig, 'id'> };
} = {
  pageLayouts: {
    marketing_event: page([
      ['event_page', 1, 1, 7, 4],
      ['event_emails', 1, 5, 7, 4],
      ['event_invited', 1, 9, 7, 4],
      ['notes', 1, 13, 7, 4],
      // Its sponsors and vendors.
      ['related_records', 1, 17, 7, 4],
      ['entity_details', 8, 1, 5, 4],
      ['event_preview', 8, 5, 5, 4],
      ['event_registered', 8, 9, 5, 3],
      ['event_attendees', 8, 12, 5, 3],
      ['event_performance', 8, 15, 5, 2],
      ['activities', 8, 17, 5, 3],
    ]),
    list: page([
      ['list_members', 1, 1, 7, 8],
      ['related_records', 1, 9, 7, 4],
      ['entity_details', 8, 1, 5, 3],
      ['list_rules', 8, 4, 5, 5],
      ['notes', 8, 9, 5, 4],
    ]),
  },
  columns: {
    marketing_event: columns('marketing_event', ['name', 'date', 'time', 'location', 'status'], ['endDate', 'description', 'url']),
  },
};

/** The pages that earlier releases shipped: one that still stands as it did gives way to the present one. */
export const SUPERSEDED: { readonly [type: string]: readonly LayoutEntry[][] } = {};
