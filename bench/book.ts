import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { start } from '#core/server/start.ts';
import { features } from '#features.server.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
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
  await takeNames(unfinished);
  renameSync(unfinished, folder);
  return folder;
}

/** A server takes the names of a new book into its index little by little, which would be measured with all else. */
async function takeNames(dataDir: string): Promise<void> {
  const { api, close, store } = await start(features, { dataDir, port: 0, log: () => {} });
  const wanted = (['company', 'contact', 'opportunity'] as const).reduce((sum, type) => sum + store.count(type), 0);
  const taken = (): number =>
    store.rawAll<{ count: number }>(
      "SELECT count(*) AS count FROM _record_fts_rows WHERE source IN ('company', 'contact', 'opportunity')",
    )[0]?.count ?? 0;
  await api(recordSearch, { q: 'first' });
  while (taken() < wanted) await wait(1000);
  await close();
}
