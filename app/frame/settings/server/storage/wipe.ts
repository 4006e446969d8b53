import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { columns } from '#book/records/server/door.ts';
import { normalizeFieldName } from '#book/imports/shared/field-names.ts';
import { CANONICAL_FIELDS_BY_TYPE } from '#book/records/shared/canonical-fields.ts';
import { CUSTOM_LISTS } from '#book/records/shared/column-registry.ts';
import type {} from '../door.ts';

const allData = ['contact', 'company', 'opportunity', 'note', 'activity', 'email', 'email_send', 'scheduled_email', 'document'];

/** Empties tables with their links and their history. It concerns this computer: no deletion goes to anybody else. */
export async function wipeTables(app: App, named: string[]): Promise<Record<string, number>> {
  const { store } = app;
  const features = app.gather('wiping');
  const tables = [...new Set([...named, ...features.flatMap(({ along = {} }) => named.flatMap((table) => along[table] ?? []))])].map(
    tableName,
  );
  for (const table of [...tables, tableName('audit_log')]) store.ensureTable(table);
  for (const { before } of features) await before?.(app, tables);
  const counts: Record<string, number> = {};
  store.rawExec('BEGIN');
  try {
    for (const table of tables) {
      store.rawRun(`DELETE FROM _links WHERE from_id IN (SELECT id FROM "${table}") OR to_id IN (SELECT id FROM "${table}")`);
      counts[table] = store.rawRun(`DELETE FROM "${table}"`);
    }
    store.rawRun(`DELETE FROM audit_log WHERE data ->> 'entityType' IN (SELECT value FROM json_each(?))`, [JSON.stringify(tables)]);
    store.rawExec('COMMIT');
  } catch (error) {
    store.rawExec('ROLLBACK');
    throw error;
  }
  for (const { after } of features) await after?.(app, tables);
  app.broadcast({ type: 'data', tables: counts });
  return Object.fromEntries(named.map((table) => [table, counts[table] ?? 0]));
}

/** Moves a file out of the way, and writes over no earlier one. */
export function setAside(path: string): void {
  if (existsSync(path)) renameSync(path, existsSync(`${path}.bak`) ? `${path}.${Date.now()}.bak` : `${path}.bak`);
}

export async function wipeAllData(
  app: App,
  { keepSequences = true, keepFollowups = true }: { keepSequences?: boolean; keepFollowups?: boolean },
): Promise<Record<string, number>> {
  const counts = await wipeTables(app, [...allData, ...(keepSequences ? [] : ['sequence']), ...(keepFollowups ? [] : ['followup'])]);
  setAside(join(app.dataDir, 'contactmasterlog.xlsx'));
  return counts;
}

/** Moves values that stand under a column's heading, such as `Job Title`, to their field. Gives the number of records changed. */
export async function scrub(app: App, type: 'contact' | 'company'): Promise<number> {
  const { store } = app;
  const table = tableName(type);
  const own = new Set(app.use(columns).loadCustomColumnRegistry()[CUSTOM_LISTS[type].added]);
  const proper = new Map<string, string>();
  const properOf = (key: string): string => {
    if (!proper.has(key)) proper.set(key, /[\s-]|^[A-Z]/.test(key) && !own.has(key) ? normalizeFieldName(key, type) : key);
    return CANONICAL_FIELDS_BY_TYPE[type]?.includes(proper.get(key) ?? '') ? (proper.get(key) ?? key) : key;
  };
  let fixed = 0;
  for (const { id } of await store.findLiteSoon(table, [])) {
    await pause();
    const record: Record<string, unknown> = store.get(table, id) ?? {};
    // A value that differs from the field's own is somebody's data, and stays.
    const misplaced = Object.keys(record).filter(
      (key) => properOf(key) !== key && (!record[properOf(key)] || record[properOf(key)] === record[key]),
    );
    if (!misplaced.length) continue;
    const change = Object.fromEntries(
      misplaced.flatMap((key) => [
        [key, undefined],
        [properOf(key), record[key]],
      ]),
    );
    await store.patch(table, id, change, { actor: 'system', reason: 'field names scrubbed' });
    fixed += 1;
  }
  return fixed;
}
