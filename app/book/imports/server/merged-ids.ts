/** A record that was merged here may go on as several in the CRM that it came from. */
import type { App } from '#core/server/app.ts';
import type { Store, Write } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const fields = ['hubspotId', 'pipelineCrmId', 'sfId'] as const;
type IdField = (typeof fields)[number];

const nameOf = (field: IdField, type: string, id: string): string => `${field}:${type}:${id}`;

/** Leaves word of what a record that is merged into another was called in other CRMs. One that came back stands for itself again. */
export async function noteMergedIds({ action, table, record, into }: Write, { store }: App): Promise<void> {
  const staying = action === 'create' ? record : action === 'delete' && into && isTableName(table) ? store.get(table, into) : null;
  for (const field of staying ? fields : []) {
    const [gone, kept] = [record, staying ?? {}].map((one) => firstText(one, field));
    if (!gone || !kept) continue;
    const name = nameOf(field, table, kept);
    // First, so that no two ever stand for each other.
    if (store.get('merged_record', name)) await store.remove('merged_record', name);
    if (gone !== kept) await store.put('merged_record', { id: nameOf(field, table, gone), into: name });
  }
}

/** The id there of the record that stands for one here: its own, unless it was merged. */
export function stayingId(store: Store, field: IdField, type: string, id: string): string {
  let name = nameOf(field, type, id);
  for (;;) {
    const into = store.get('merged_record', name)?.into;
    if (!into || into === name) return name.slice(nameOf(field, type, '').length);
    name = into;
  }
}

/** Turns two such records round: the one that stayed here is gone there, and the other goes on for both. */
export async function standFor(store: Store, field: IdField, type: string, id: string, gone: string): Promise<void> {
  const [name, before] = [nameOf(field, type, id), nameOf(field, type, gone)];
  await store.remove('merged_record', name);
  await store.put('merged_record', { id: before, into: name });
}

/** By the id there of each record that was merged here, that of the one that stays. */
export function mergedIds(store: Store, field: IdField, type: string): ReadonlyMap<string, string> {
  const begins = nameOf(field, type, '');
  const merged = store.getAll('merged_record').flatMap(({ id }) => (id.startsWith(begins) ? id.slice(begins.length) : []));
  return new Map(merged.map((id) => [id, stayingId(store, field, type, id)]));
}

/** After a wipe each of them comes in again for itself. */
export async function forgetMergedIds(store: Store, types: readonly string[]): Promise<void> {
  const begins = types.flatMap((type) => fields.map((field) => nameOf(field, type, '')));
  for (const { id } of store.getAll('merged_record'))
    if (begins.some((start) => id.startsWith(start))) await store.remove('merged_record', id);
}
