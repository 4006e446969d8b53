import { route, type Route } from '#core/shared/route.ts';
import type { Table } from '#core/shared/records.ts';
import type { Standing } from '#book/deals/shared/deal-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';

export type CloseReasons = Pick<Opportunity, 'wonReason' | 'lostReason' | 'closeReason'>;
export interface BulkUpdate {
  type: Table;
  ids: string[];
  field: string;
  mode: 'set' | 'clear';
  value: string;
  /** Why the deals closed that this closes. */
  why?: CloseReasons;
}
export interface BulkResult {
  ok: true;
  total: number;
  succeeded: number;
  failed: number;
  /** One for each id, in order; with what the field held before, where that can be typed again as it stands, and where a moved deal stood. */
  results: { ok: boolean; error?: string; was?: string; stood?: Standing }[];
}
/** Sets or empties one field of many records; one that fails stops none of the others. */
export const bulkUpdate: Route<BulkUpdate, BulkResult> = route('POST', '/api/entity/:type/bulk-update');

export interface BulkTags {
  type: Table;
  ids: string[];
  /** As typed. */
  add: string[];
  /** In lower case. */
  remove: string[];
}
export const bulkTags: Route<BulkTags, { ok: true; updated: number }> = route('POST', '/api/tags/bulk');

/** Sends the last mail again to the next address that each contact may have. */
export const retryBounced: Route<{ contactIds: string[] }, { ok: true; results: { ok: boolean; exhausted?: boolean; error?: string }[] }> =
  route('POST', '/api/contacts/retry-bounced');
