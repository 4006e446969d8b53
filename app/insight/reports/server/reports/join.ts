import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { _rowVal, namesOf } from '#book/records/shared/cell-value.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { addMeasures } from './measures.ts';
import { fieldsOffered, referencesOf } from './schema.ts';

export interface Joined {
  field: string;
  target: string;
  /** The names that the rows gained. */
  fields: string[];
  /** How many rows found their record. */
  matched: number;
}

/** Gives the rows of a type the fields of the records that they refer to; those of the user's own life stay out. */
export async function _rptJoin(app: App, type: string, rows: AnyRecord[], types: ReadonlyMap<string, TypeDefinition>): Promise<Joined[]> {
  const definition = types.get(type);
  const joined: Joined[] = [];
  for (const { field, target } of definition ? referencesOf(definition) : []) {
    if (!isTableName(target) || !app.store.count(target)) continue;
    const fields = fieldsOffered(app, target);
    const records = await app.use(wall).ofWork(target, await app.use(recordRows).read(target, fields));
    // Many accounts name no manager themselves: theirs is worked out as in a report on accounts.
    if (target === 'company') await addMeasures(app, target, records, { counted: ['nam'], isInWindow: () => true });
    const matched = await joinRecords(rows, records, { field, idIn: field, fields });
    joined.push({ field, target, fields: fields.map((inner) => `${field}.${inner}`), matched });
  }
  return joined;
}

interface Reference {
  /** Begins the names of what is joined. */
  field: string;
  /** The field that names the record, by its id or with a reference beside it. */
  idIn: string;
  fields: readonly string[];
  /** Lists stay lists, so that a row counts in the group of each member; else they become text. */
  keepsLists?: boolean;
}

/** Writes the records' fields onto the rows that name them; gives the number of those. */
export async function joinRecords(
  rows: AnyRecord[],
  records: AnyRecord[],
  { field, idIn, fields, keepsLists = false }: Reference,
): Promise<number> {
  const byId = new Map(records.map((record) => [record.id, record]));
  let matched = 0;
  await eachInSteps(rows, (row) => {
    const record = byId.get(readRef(row[`${idIn}Ref`])?.[1] ?? idOf(_rowVal(row, idIn)));
    if (!record) return;
    matched += 1;
    for (const inner of fields) {
      const value = joinable(record[inner], keepsLists);
      if (value !== undefined) row[`${field}.${inner}`] = value;
    }
  });
  return matched;
}

/** Some references hold the record's name beside its id. */
function idOf(reference: unknown): string {
  const id = reference && typeof reference === 'object' ? (reference as { id?: unknown }).id : reference;
  return String(id ?? '');
}

function joinable(value: unknown, keepsLists: boolean): unknown {
  if (value === null || value === '') return undefined;
  if (Array.isArray(value)) return keepsLists ? namesOf(value) : namesOf(value).join(', ');
  return typeof value === 'object' ? undefined : value;
}
