/** `contact_data.json`, the one file that came before the store: what was known of each company by its domain, of each person by their address. */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { replaceFile } from '#core/server/files.ts';
import { pause } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import type { LegacyMoved } from '../../shared/storage.ts';
import { wipeTables } from './wipe.ts';

type Fields = Record<string, unknown>;

const fileOf = ({ dataDir }: App): string => join(dataDir, 'contact_data.json');
const isEntry = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function readFile(app: App): Fields {
  return existsSync(fileOf(app)) ? (JSON.parse(readFileSync(fileOf(app), 'utf8')) as Fields) : {};
}

/** Adds what an entry lists, each under an id made of its content, so that a second run adds nothing. */
async function addAll({ store }: App, type: string, listed: unknown, owner: Fields): Promise<number> {
  let added = 0;
  for (const item of listOf(listed)) {
    const given = isEntry(item) ? item : { text: String(item) };
    const id = String(
      given['id'] ??
        `${type}-${createHash('sha256')
          .update(JSON.stringify([owner, given]))
          .digest('hex')
          .slice(0, 16)}`,
    );
    if (store.get(tableName(type), id)) continue;
    await store.put(tableName(type), { ...given, ...owner, id }, { actor: 'system', reason: 'migration' });
    added += 1;
  }
  return added;
}

/** Moves every entry whose record is on file into the store; the others stay in the file. */
export async function moveLegacy(app: App): Promise<LegacyMoved> {
  const { store } = app;
  const file = readFile(app);
  const none = { entities_updated: 0, fields_stripped: 0 };
  const moved = {
    companies: { ...none },
    contacts: { ...none },
    notes: { created: 0 },
    opportunities: { migrated: 0 },
    links: { migrated: 0 },
    activities: { migrated: 0 },
  };
  for (const [key, entry] of Object.entries(file)) {
    await pause();
    const type = key.includes('@') ? 'contact' : 'company';
    const record = isEntry(entry) && (await app.use(notes)._findEntityForKey(type, key));
    if (!record || !isEntry(entry)) continue;
    const { notes: written, opportunities, activities, links, ...fields } = entry;
    const lacking = Object.entries(fields).filter(([field, value]) => value !== '' && !(record as unknown as Fields)[field]);
    const counts = type === 'contact' ? moved.contacts : moved.companies;
    if (lacking.length)
      await store.patch(tableName(type), record.id, Object.fromEntries(lacking), { actor: 'system', reason: 'migration' });
    counts.entities_updated += Math.sign(lacking.length);
    counts.fields_stripped += lacking.length;
    const owner = { [`${type}Id`]: record.id };
    const filed = { ...owner, entityType: type, entityId: record.id };
    moved.notes.created += await addAll(app, 'note', written, filed);
    moved.activities.migrated += await addAll(app, 'activity', activities, filed);
    moved.opportunities.migrated += await addAll(app, 'opportunity', opportunities, owner);
    const linked = listOf(links).map((link) => String(isEntry(link) ? link['id'] : link));
    for (const id of linked) await store.link(record.id, id);
    moved.links.migrated += linked.length;
    // A value that the record has otherwise is kept in the file.
    const differing = Object.entries(fields).filter(
      ([field, value]) => !lacking.some(([taken]) => taken === field) && value !== (record as unknown as Fields)[field],
    );
    file[key] = differing.length ? Object.fromEntries(differing) : undefined;
  }
  if (existsSync(fileOf(app))) replaceFile(fileOf(app), JSON.stringify(file));
  return moved;
}

export async function wipeLegacy(app: App, withNotes: boolean, withDeals: boolean): Promise<{ sqliteNotes: number; sqliteOpps: number }> {
  if (existsSync(fileOf(app))) replaceFile(fileOf(app), '{}');
  const counts = await wipeTables(app, [...(withNotes ? ['note'] : []), ...(withDeals ? ['opportunity'] : [])]);
  return { sqliteNotes: counts['note'] ?? 0, sqliteOpps: counts['opportunity'] ?? 0 };
}
