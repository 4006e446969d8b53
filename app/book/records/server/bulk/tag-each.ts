import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { tagsIn, uniqueTags } from '../../shared/tags.ts';

/** Takes tags off each record, whatever their capitals, and adds those that it then lacks; gives the number changed. */
export async function tagEach(
  { store }: App,
  table: Table,
  ids: readonly string[],
  add: readonly string[],
  remove: readonly string[],
): Promise<number> {
  const type = tableName(table);
  const gone = new Set(remove.map((tag) => tag.toLowerCase()));
  let updated = 0;
  for (const id of new Set(ids)) {
    const record = store.get(type, id);
    const before = tagsIn(record?.['tags']);
    const tags = uniqueTags([...before.filter((tag) => !gone.has(tag.toLowerCase())), ...add]);
    if (record && tags.join('\n') !== before.join('\n')) {
      await store.patch(type, id, { tags }, { reason: 'bulk-tags' });
      updated += 1;
    }
    const due = pause();
    if (due) await due;
  }
  return updated;
}
