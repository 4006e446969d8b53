import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Done } from './record-routes.ts';

/** A link as seen from one of its two records: it shows the other. */
export interface LinkEntry {
  id: string;
  /** The same id. */
  entityId: string;
  entityType: string;
  /** What one record of that type is called. */
  entityLabel: string;
  name: string;
  record: AnyRecord;
}
/** `dangling` counts the links whose other record is gone. */
export const recordLinks: Route<{ id: string }, Done & { links: LinkEntry[]; dangling: number }> = route('GET', '/api/entity-links/:id');
/** Removes a record's dangling links. */
export const pruneLinks: Route<{ id: string }, Done & { pruned: number }> = route('POST', '/api/entity-links/prune');
/** The deals of an account or a person, and those linked to any other record. */
export const recordDeals: Route<{ id: string; type?: Table }, Done & { links: LinkEntry[] }> = route(
  'GET',
  '/api/entity-opportunities/:id',
);
