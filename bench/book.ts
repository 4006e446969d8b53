import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import type { Table } from '#core/shared/records.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { root } from '../tools/build-page.ts';
import { sizeFor } from '../tools/sample-book/book.ts';
import { writeBook } from '../tools/sample-book/write.ts';

export const companies = 100_000;

/** The data folder of the large book, made once; `fresh` makes it anew. */
export async function largeBook(fresh: boolean): Promise<string> {
  const folder = join(root, '.cache', 'bench-book');
  if (fresh) rmSync(folder, { recursive: true, force: true });
  if (existsSync(folder)) return folder;
  const unfinished = `${folder}.new`;
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { recursive: true });
  console.log(`Making the book of ${companies.toLocaleString('en-US')} companies, once …`);
  await writeBook(unfinished, sizeFor(companies));
  await settle(unfinished);
  renameSync(unfinished, folder);
  return folder;
}

const searched = {
  _record_fts_rows: ['company', 'contact', 'opportunity'],
  _fts_rows: ['note', 'activity', 'document', 'email'],
} as const;

/** A server sees to a new book little by little: its indexes, and the form of what it holds. All else would be measured with that. */
async function settle(dataDir: string): Promise<void> {
  const { api, close, store, use } = await start(features, { dataDir, port: 0, log: () => {} });
  await use(mailIndex)._mxTick();
  while (!store.get('entity_def', 'field-format-sweep')) await wait(1000);
  await api(recordSearch, { q: 'first' });
  await api(searchAll, { q: 'first' });
  for (const [index, tables] of Object.entries(searched)) {
    const wanted = tables.reduce((sum, type) => sum + store.count(type as Table), 0);
    const taken = (): number =>
      store.rawAll<{ count: number }>(`SELECT count(*) AS count FROM ${index} WHERE source IN (SELECT value FROM json_each(?))`, [
        JSON.stringify(tables),
      ])[0]?.count ?? 0;
    while (taken() < wanted) await wait(1000);
  }
  await close();
}
