import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';

/** How many records one statement looks at. */
const pageRows = 100;

interface Orphan {
  id: string;
  parent: string;
}

function orphansQuery(type: Table): string {
  return `SELECT id, parent FROM (
      SELECT id, coalesce(nullif(data ->> 'companyId', ''), nullif(data ->> 'partnerId', '')) AS parent
      FROM "${type}" WHERE rowid > ? AND rowid <= ? AND json_valid(data)
    ) WHERE parent IS NOT NULL AND NOT EXISTS (SELECT 1 FROM _links WHERE from_id = id AND to_id = parent)`;
}

/** Links people and deals to the account or partner they name, where an import or an older version left the link out. */
export async function _linkParentBackfill({ store, log }: Pick<App, 'store' | 'log'>): Promise<void> {
  let count = 0;
  try {
    for (const type of ['contact', 'opportunity'] as const) {
      store.ensureTable(type);
      const [{ last = 0 } = {}] = store.rawAll<{ last: number }>(`SELECT max(rowid) AS last FROM "${type}"`);
      for (let from = 0; from < last; from += pageRows) {
        for (const { id, parent } of store.rawAll<Orphan>(orphansQuery(type), [from, from + pageRows])) {
          await store.link(String(parent), id);
          count += 1;
        }
        await pause();
      }
    }
    if (count) log(`[links] backfilled ${count} parent link(s) for records that had a parent id but no edge`);
  } catch (error) {
    log(`[links] parent backfill failed: ${error instanceof Error ? error.message : error}`);
  }
}

/** The link to an account or partner moves with the field that names it. */
export async function moveParentLink({ action, table, record, previous }: Write, { store }: Pick<App, 'store'>): Promise<void> {
  if (action === 'delete' || (table !== 'contact' && table !== 'opportunity')) return;
  const [now, before] = [parentsOf(record), parentsOf(previous)];
  for (const parent of before) if (!now.has(parent)) await store.unlink(parent, record.id);
  for (const parent of now) if (!before.has(parent)) await store.link(parent, record.id);
}

function parentsOf(record: AnyRecord | undefined): Set<string> {
  return new Set([record?.['companyId'], record?.['partnerId']].flatMap((id) => (id ? String(id) : [])));
}
