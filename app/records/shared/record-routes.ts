import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Every record of a type, in no promised order. */
export const recordList: Route<{ type: Table }, { records: AnyRecord[] }> = route('GET', '/api/entity/:type');
export const oneRecord: Route<{ type: Table; id: string }, { ok: true; record: AnyRecord }> = route('GET', '/api/entity/:type/:id');
/** Creates a record, or changes the fields given of the one that has its id. */
export const saveRecord: Route<{ type: Table; record: Partial<AnyRecord> }, { ok: true; id: string; record: AnyRecord }> = route('POST', '/api/entity/:type');

/** Puts the values of money, number and percentage fields in the form that their definitions ask for now. */
export const normalizeFields: Route<object, { ok: true; rowsFixed: number; valsFixed: number }> = route('POST', '/api/field-formats/normalize');
