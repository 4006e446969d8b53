import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';

export interface Done {
  ok: true;
}
export interface Saved extends Done {
  id: string;
  /** As it is stored now. */
  record: AnyRecord;
}
/** A new record that was not made, because it is on file already. */
export interface Repeated extends Refused {
  dupe: { id: string; name: string };
}

/** Every record of a type, in no promised order. */
export const recordList: Route<{ type: Table }, { records: AnyRecord[] }> = route('GET', '/api/entity/:type');
/** The notes filed on a record, on its people and deals, or naming it; all of them without `about`. */
export const noteList: Route<{ about?: string }, { records: AnyRecord[] }> = route('GET', '/api/entity/note');
/** The answer about a record that was deleted, or merged into another. */
export const noRecord = 'This record is not there any more.';
export interface Gone extends Refused {
  /** The record that it was merged into. */
  into?: string;
}
export const oneRecord: Route<{ type: Table; id: string }, (Done & { record: AnyRecord }) | Gone> = route('GET', '/api/entity/:type/:id');
/** The same, for callers that hold the type and the id as separate values. */
export const recordByQuery: Route<{ type: Table; id: string }, Done & { record: AnyRecord }> = route('GET', '/api/entity/record');

// One address takes these three; what the body holds tells them apart.
/**
 * Creates a record, or changes the fields given of the one that has its id. With `existing` it only changes: a page may
 * still show a record that was deleted meanwhile, and its fields alone make no new one. `before` holds what its long texts
 * said when somebody began to change them: one that says something else by now is not replaced.
 */
export const saveRecord: Route<
  { type: Table; record: Partial<AnyRecord>; existing?: true | undefined; before?: { [field: string]: string } | undefined },
  Saved | Repeated
> = route('POST', '/api/entity/:type');
/** Joins two records, or parts them; `type` may be that of either. */
export const linkRecords: Route<{ type: Table; action: 'link' | 'unlink'; fromId: string; toId: string }, Done> = route(
  'POST',
  '/api/entity/:type',
);
/** Refuses with "not found" what is gone already. */
export const removeRecord: Route<{ type: Table; action: 'delete'; id: string }, Done> = route('POST', '/api/entity/:type');

export interface FieldEdit {
  entityType: Table;
  entityId: string;
}
/** What happened to a person's queued mails because of their new status. */
export interface StatusEffects {
  cancelled: number;
  held: number;
}
/** Sets one field to the text that was typed into its cell; answers what is stored now, which may be a number or a day. */
export const saveField: Route<FieldEdit & { field: string; value: string }, Done & { value: unknown } & Partial<StatusEffects>> = route(
  'POST',
  '/api/entity-field',
);
/**
 * Sets one field to any value; an empty text clears it. `before` is what it held when somebody began to change it: what
 * others added to a list since stays, and a text that they changed is not replaced.
 */
export const saveFieldValue: Route<
  FieldEdit & { key: string; value: unknown; before?: unknown[] | string | undefined },
  Done & { value?: unknown }
> = route('POST', '/api/entity/field-value');
export const deleteRecord: Route<FieldEdit, Done> = route('POST', '/api/entity-delete');

/** Puts the values of money, number and percentage fields in the form that their definitions ask for now. */
export const normalizeFields: Route<object, Done & { rowsFixed: number; valsFixed: number }> = route(
  'POST',
  '/api/field-formats/normalize',
);
