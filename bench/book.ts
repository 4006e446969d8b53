import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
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
  renameSync(unfinished, folder);
  return folder;
}
