import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Done, FieldEdit } from './record-routes.ts';

export interface Duplicate {
  id: string;
  /** In lower case. */
  name: string;
  /** A whole percentage. */
  score: number;
  record: AnyRecord;
}
/** From this score on, a new record is asked about that a person types in: below it, a large book has somebody like nearly everybody. */
export const likelyScore = 92;
/** Records that one about to be created may repeat, the surest first. */
export const preCheck: Route<{ entityType: Table; record: Partial<AnyRecord> }, Done & { duplicates: Duplicate[] }> = route(
  'POST',
  '/api/entity/pre-check',
);

export interface Confirmation extends FieldEdit {
  /** The staged record as the screen holds it. */
  record: Partial<AnyRecord>;
  /** What the user typed over its fields. */
  edits: { [field: string]: string };
}
/** Takes a record into the book that waited for its review. */
export const confirmRecord: Route<Confirmation, Done & { record: AnyRecord }> = route('POST', '/api/entity/confirm');
/** Removes it. */
export const rejectRecord: Route<FieldEdit, Done> = route('POST', '/api/entity/reject');
