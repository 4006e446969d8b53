import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ColumnRegistry, FieldDef, ListKey } from './column-registry.ts';
import type { Column } from './columns.ts';
import type { Done } from './record-routes.ts';

export interface Columns {
  columns: Column[];
  /** Every field that the type offers. */
  availableFields: string[];
  /** Those that are worked out and can't be written. */
  readonlyFields: string[];
  /** Those that can be changed on many records at once. */
  bulkFields: string[];
}
export const columnConfig: Route<{ type: Table }, Done & Columns> = route('GET', '/api/entity-columns');
/** Takes the place of the type's columns. */
export const saveColumns: Route<{ type: Table; columns: Partial<Column>[] }, Done & { columns: Column[] }> = route(
  'POST',
  '/api/entity-columns',
);
export const resetColumns: Route<{ type: Table }, Done & { columns: Column[] }> = route('POST', '/api/entity-columns/reset');

/** The fields that users added to the built-in types; `columns` repeats those of contacts. */
export const customColumns: Route<object, ColumnRegistry & Done & { columns: string[] }> = route('GET', '/api/custom-columns');
/** Each list that is sent takes the place of the stored one. */
export const saveCustomColumns: Route<{ replace: true } & { [Key in ListKey]?: string[] }, Done> = route('POST', '/api/custom-columns');

export type FieldDefs = { [typeAndField: string]: FieldDef };
export const fieldDefs: Route<object, Done & { fieldDefs: FieldDefs }> = route('GET', '/api/field-defs');
export const saveFieldDefs: Route<{ set?: FieldDefs; remove?: string[] }, Done & { fieldDefs: FieldDefs }> = route(
  'POST',
  '/api/field-defs',
);

/** Where the values of a field come from, on all records of its type. */
export interface FieldSource {
  label: string;
  /** When the field was brought in. */
  at?: string;
}
export type FieldSources = { [type: string]: { [field: string]: FieldSource } };
export const fieldSource: Route<object, Done & { types: FieldSources }> = route('GET', '/api/field-source');
