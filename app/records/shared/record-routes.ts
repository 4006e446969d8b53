import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Every record of a type, in no promised order. */
export const recordList: Route<{ type: Table }, { records: AnyRecord[] }> = route('GET', '/api/entity/:type');
export const oneRecord: Route<{ type: Table; id: string }, { ok: true; record: AnyRecord }> = route('GET', '/api/entity/:type/:id');
