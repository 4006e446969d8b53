import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The records of a type that belong to the shared account which a record is, or which it leads to. */
export const relatedIds: Route<{ targetId: string; type: Table }, { ok: true; ids: string[] }> = route('GET', '/api/entity-related-ids');
