import { type HeldList, readAgain } from '#core/page/long-list.ts';
import { request } from '#core/shared/route.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import { gridRows, type GridRow, type GridRows } from '../../shared/grid-rows.ts';

/** Every record of a type, with the fields that its list needs. */
interface Held extends HeldList<AnyRecord> {
  fields: string[];
}
const held = new Map<string, Held>();

/**
 * Each record begins as a copy of one that has all fields, so that the browser keeps them alike. One that got them one by
 * one would become a table of its own, several times as large and as slow.
 */
function makeRecordOf(fields: readonly string[]): (row: GridRow) => AnyRecord {
  const blank = JSON.parse(JSON.stringify(Object.fromEntries(['id', ...fields].map((field) => [field, null])))) as AnyRecord;
  return (row) => {
    const record: AnyRecord = { ...blank };
    record.id = row[0];
    for (let at = 0; at < fields.length; at++) record[fields[at] as string] = row[at + 1];
    return record;
  };
}

async function readAll(type: Table, fields: string[], before: Held | undefined): Promise<Held> {
  const { path } = request(gridRows, { type, fields: JSON.stringify(fields) });
  let recordOf: ((row: GridRow) => AnyRecord) | undefined;
  const itemOf = (row: GridRow, { fields: order }: GridRows): AnyRecord => (recordOf ??= makeRecordOf(order))(row);
  const read = await readAgain(path, 'rows', itemOf, before);
  return read === before ? before : { fields, ...read };
}

const reading = new Map<string, Promise<Held>>();
const latest = new Map<string, Promise<Held>>();

/** What is being read of a type was asked for before it changed: the next to want its rows asks again. */
export function outdate(type: Table): void {
  for (const key of reading.keys()) if ((JSON.parse(key) as [type: string])[0] === type) reading.delete(key);
}

/** All records of a type with at least these fields: the same array as before while none of them changed. */
export async function readRows(type: Table, fields: readonly string[]): Promise<AnyRecord[]> {
  const before = held.get(type);
  const isCovered = before && fields.every((field) => field === 'id' || before.fields.includes(field));
  const wanted = isCovered ? before.fields : [...new Set([...(before?.fields ?? []), ...fields])].filter((field) => field !== 'id');
  const key = JSON.stringify([type, wanted]);
  const read = reading.get(key) ?? readAll(type, wanted, isCovered ? before : undefined);
  reading.set(key, read);
  latest.set(type, read);
  const now = await read.finally(() => reading.get(key) === read && reading.delete(key));
  if (latest.get(type) === read) held.set(type, now);
  return now.rows;
}
