/** Folders of records in the forms that came before SQLite: a file a type, a workbook a type, or a file a record. */
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join, parse } from 'node:path';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { inThread } from '#core/server/thread.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { customTypes } from '#book/records/server/door.ts';
import { pluralInSentence, singularInSentence } from '#book/records/shared/type-label.ts';
import type { Backend, Migration, PluralRow, StorageItem } from '../../shared/storage.ts';

type Older = Exclude<Backend, 'sqlite'>;
const endings: Record<Older, string> = { json: '.json', xlsx: '.xlsx', directory: '' };
const older = Object.keys(endings) as Older[];
const plurals = { companies: 'company', opportunities: 'opportunity', contacts: 'contact', leads: 'lead', products: 'product' };
const besideRecords = [
  'note',
  'activity',
  'document',
  'list',
  'sequence',
  'followup',
  'scheduled_email',
  'email',
  'email_send',
  'entity_def',
  'brand_kit',
];

const pathOf = (folder: string, type: string, form: Older): string => join(folder, type + endings[form]);

/** The types that a folder of the app's may hold; nothing else in it is read or removed. */
function knownTypes({ use }: App): TableName[] {
  return [...new Set([...Object.values(plurals), ...use(customTypes).withGrid(), ...besideRecords])].map(tableName);
}

function cellValue(text: string): unknown {
  try {
    return /^[[{]/.test(text) ? JSON.parse(text) : text;
  } catch {
    return text;
  }
}

async function recordsAt(path: string, form: Older): Promise<unknown[]> {
  const json = async (file: string): Promise<object> => JSON.parse(await readFile(file, 'utf8')) as object;
  if (form === 'json') return Object.values(await json(path));
  if (form === 'xlsx') {
    const [heads = [], ...rows] = (await readWorkbook(path))[0]?.rows ?? [];
    return rows.map((row) => Object.fromEntries(heads.flatMap((head, at) => (row[at] ? [[head, cellValue(row[at])]] : []))));
  }
  const records = [];
  for (const name of await readdir(path)) if (name.endsWith('.json')) records.push(await json(join(path, name)));
  return records;
}

async function readOlder(path: string, form: Older): Promise<AnyRecord[]> {
  const records = existsSync(path) ? await recordsAt(path, form) : [];
  if (records.some((record) => !(record as AnyRecord | null)?.id)) throw new Error(`${path} holds something that is no record with an id.`);
  return records as AnyRecord[];
}

async function writeOlder(path: string, form: Older, records: AnyRecord[]): Promise<void> {
  if (form === 'xlsx')
    return writeFile(path, await inThread<AnyRecord[], Uint8Array>(new URL('./workbook-thread.ts', import.meta.url), records), {
      flag: 'wx',
    });
  if (form === 'directory') {
    await mkdir(path);
    for (const record of records)
      await writeFile(join(path, `${encodeURIComponent(record.id)}.json`), JSON.stringify(record), { flag: 'wx' });
    return;
  }
  const lines: string[] = [];
  await eachInSteps(records, (record) => lines.push(`${lines.length ? ',' : ''}\n${JSON.stringify(record)}`));
  await writeFile(path, ['[', ...lines, '\n]\n'], { flag: 'wx' });
}

/** Gives how many of the records were new; one whose id is on file is passed over. */
async function takeIn({ store }: App, type: TableName, records: AnyRecord[]): Promise<number> {
  let added = 0;
  for (const record of records) {
    await pause();
    if (store.get(type, String(record.id))) continue;
    await store.put(type, { ...record, id: String(record.id) }, { actor: 'system', reason: 'migration' });
    added += 1;
  }
  return added;
}

/** Reads an older folder into the live store, or writes a copy out. Gives the number of records. */
export async function migrate(app: App, { fromType, fromPath, toType, toPath }: Migration): Promise<number> {
  if (fromType === toType) throw new Error('The records are in that form already.');
  if (fromType !== 'sqlite' && !(isAbsolute(fromPath) && existsSync(fromPath))) throw new Error(`There is no folder ${fromPath}.`);
  if (toType !== 'sqlite' && !isAbsolute(toPath)) throw new Error('Name the destination by its whole path.');
  // Definitions come first: they tell which further types there are.
  let moved =
    fromType !== 'sqlite' && toType === 'sqlite'
      ? await takeIn(app, tableName('entity_def'), await readOlder(pathOf(fromPath, 'entity_def', fromType), fromType))
      : 0;
  const found = fromType === 'sqlite' ? [] : readdirSync(fromPath).map((name) => parse(name).name);
  const types = knownTypes(app).filter((type) =>
    fromType === 'sqlite' ? app.store.count(type) : found.filter(isTableName).includes(type),
  );
  const taken = toType !== 'sqlite' && types.map((type) => pathOf(toPath, type, toType)).find((path) => existsSync(path));
  if (taken) throw new Error(`${taken} is there already, and is not written over.`);
  if (toType !== 'sqlite') await mkdir(toPath, { recursive: true });
  for (const type of types) {
    const records = fromType === 'sqlite' ? await app.store.find(type) : await readOlder(pathOf(fromPath, type, fromType), fromType);
    if (toType !== 'sqlite') await writeOlder(pathOf(toPath, type, toType), toType, records);
    const count = toType === 'sqlite' ? await takeIn(app, type, records) : records.length;
    app.broadcast({ type: 'log', text: counted(count, singularInSentence(type), pluralInSentence(type)) });
    moved += count;
  }
  return moved;
}

export async function mergePlurals(app: App, folder: string): Promise<PluralRow[]> {
  const report: PluralRow[] = [];
  for (const [plural, singular] of Object.entries(plurals)) {
    const row = { plural, singular, merged: 0, skipped: 0 };
    for (const form of older) {
      const records = await readOlder(pathOf(folder, plural, form), form);
      const merged = await takeIn(app, tableName(singular), records);
      row.merged += merged;
      row.skipped += records.length - merged;
      await removeOlder(pathOf(folder, plural, form), form);
    }
    report.push(row);
  }
  return report;
}

/** Of a type's folder only the records go: what else somebody put there stays, and the folder with it. */
async function removeOlder(path: string, form: Older): Promise<void> {
  if (!existsSync(path)) return;
  if (form !== 'directory') return rm(path);
  const names = await readdir(path);
  for (const name of names) if (name.endsWith('.json')) await rm(join(path, name));
  if (names.every((name) => name.endsWith('.json'))) await rm(path, { recursive: true });
}

export function itemsIn(app: App, folder: string): (StorageItem & { form: Older })[] {
  return [...knownTypes(app), ...Object.keys(plurals)].flatMap((type) =>
    older.map((form) => {
      const path = pathOf(folder, type, form);
      return { path, form, label: `${type}, ${form}`, exists: existsSync(path), keep: type === 'email_send' };
    }),
  );
}

/** Removes the older stores but the history of sent mail. Their brand kits go into the live store first. */
export async function reset(app: App, folder: string): Promise<{ deleted: string[]; kitsRestored: number }> {
  let kitsRestored = 0;
  for (const form of older) kitsRestored += await takeIn(app, tableName('brand'), await readOlder(pathOf(folder, 'brand_kit', form), form));
  const going = itemsIn(app, folder).filter(({ exists, keep }) => exists && !keep);
  for (const { path, form } of going) await removeOlder(path, form);
  return { deleted: going.map(({ path }) => path), kitsRestored };
}
