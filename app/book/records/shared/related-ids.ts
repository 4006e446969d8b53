import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The records of a type that belong to a record without a link: to the shared account that it is or leads to, or to a list by its saved view. */
export const relatedIds: Route<{ targetId: string; type: Table }, { ok: true; ids: string[] }> = route('GET', '/api/entity-related-ids');
