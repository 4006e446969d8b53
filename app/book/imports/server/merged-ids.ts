/** A record here may be several in the CRM that it came from: they were merged here, or are there twice. */
import type { App } from '#core/server/app.ts';
import type { Store, Write } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const fields = ['hubspotId', 'pipelineCrmId', 'sfId'] as const;
type IdField = (typeof fields)[number];

const nameOf = (field: IdField, type: string, id: string): string => `${field}:${type}:${id}`;

/** Leaves word of what a record that is merged into another was called in other CRMs. One that came back, or got an id, stands for itself. */
export async function noteMergedIds({ action, table, record, previous, into }: Write, { store }: App): Promise<void> {
  const staying = action !== 'delete' ? record : into && isTableName(table) ? store.get(table, into) : null;
  for (const field of staying ? fields : []) {
    const [gone, kept] = [record, staying ?? {}].map((one) => firstText(one, field));
    const isKnown = action === 'update' && gone === firstText(previous ?? {}, field);
    if (gone && kept && !isKnown) await standFor(store, field, table, kept, gone);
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

/** Lets the record that is known here by one id stand for another one there, too. */
export async function standFor(store: Store, field: IdField, type: string, id: string, other: string): Promise<void> {
  const name = nameOf(field, type, id);
  // First, so that no two ever stand for each other.
  if (store.get('merged_record', name)) await store.remove('merged_record', name);
  if (other !== id) await store.put('merged_record', { id: nameOf(field, type, other), into: name });
}

/** Notes that a record there is one that has come already: it is found again by its id, whatever the one here is called by then. */
export async function noteDouble(store: Store, field: IdField, type: string, record: object, id: string): Promise<void> {
  const own = firstText(record, field);
  if (own && id && stayingId(store, field, type, id) !== own) await standFor(store, field, type, own, id);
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
