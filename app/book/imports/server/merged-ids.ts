/** A record that was merged here may go on as several in the CRM that it came from. */
import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const fields = ['hubspotId', 'pipelineCrmId', 'sfId'] as const;
type IdField = (typeof fields)[number];

const nameOf = (field: IdField, type: string, id: string): string => `${field}:${type}:${id}`;

/** What a record is called in other CRMs, so that a merge leaves word of it. */
export function outsideNames(type: Table, id: string, { store }: App): string[] {
  const record = isTableName(type) ? (store.get(type, id) ?? {}) : {};
  return fields.map((field) => firstText(record, field) && nameOf(field, type, firstText(record, field)));
}

/** The id there of the record that stands for one here: its own, unless it was merged. */
export function stayingId(store: Store, field: IdField, type: string, id: string): string {
  const into = store.get('merged_record', nameOf(field, type, id))?.into ?? '';
  const begins = nameOf(field, type, '');
  return into.startsWith(begins) ? into.slice(begins.length) : id;
}

/** By the id there of each record that was merged here, that of the one that stays. */
export function mergedIds(store: Store, field: IdField, type: string): ReadonlyMap<string, string> {
  const begins = nameOf(field, type, '');
  const merged = store.getAll('merged_record').filter(({ id, into }) => id.startsWith(begins) && into.startsWith(begins));
  return new Map(merged.map(({ id, into }) => [id.slice(begins.length), into.slice(begins.length)]));
}

/** After a wipe each of them comes in again for itself. */
export async function forgetMergedIds(store: Store, types: readonly string[]): Promise<void> {
  const begins = types.flatMap((type) => fields.map((field) => nameOf(field, type, '')));
  for (const { id } of store.getAll('merged_record'))
    if (begins.some((start) => id.startsWith(start))) await store.remove('merged_record', id);
}
