import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { QueryField, QueryFilter, QueryType } from '#ai/tools/shared/query.ts';

export const aggregations = ['count', 'sum', 'avg', 'min', 'max'] as const;
export type Aggregation = (typeof aggregations)[number];

/** Chooses records of one type. */
export interface RecordQuery {
  type: string;
  filters?: QueryFilter[] | undefined;
  /** Whether every filter must pass, as usual, or one is enough. */
  match?: 'all' | 'any' | undefined;
  sort?: { field: string; dir?: 'asc' | 'desc' | undefined } | null | undefined;
  /** 50 when absent; 0 asks for no records, only for how many there are. */
  limit?: number | undefined;
  /** All that a record has when there are none. */
  fields?: string[] | undefined;
}
export interface Aggregate {
  agg: Aggregation;
  field: string;
}

export interface QueryAnswer {
  ok: true;
  rows: AnyRecord[];
  /** The rows returned; for an aggregate, the records that match. */
  count: number;
  /** The records that match. */
  total: number;
  /** `of` so many records that have a value. */
  aggregate?: { value: number; of: number };
}
export const queryRecords: Route<RecordQuery & { aggregate?: Aggregate | undefined }, QueryAnswer> = route('POST', '/api/entity-query');
/** The types that can be queried, and the fields of one. */
export const queryMeta: Route<{ type?: string | undefined }, { ok: true; types: QueryType[]; fields: QueryField[] }> = route(
  'GET',
  '/api/query-meta',
);
export const summarizeRecords: Route<Omit<RecordQuery, 'fields'> & { prompt: string }, { ok: true; summary: string; count: number }> =
  route('POST', '/api/summary-ai');
