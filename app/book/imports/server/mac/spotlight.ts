import { mkdir, readdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import type { Store } from '#core/server/store.ts';
import { displayName } from '#book/records/shared/record-name.ts';

const ending = '.webloc';
const folders = { companies: 'Companies', people: 'People' };
const atOnce = 32;

/** A place that the Mac's search looks into. */
export const stubRoot = (app: App): string => join(homeFolder(app), 'Documents', 'zovira', 'Spotlight');

/** A file that the search finds by its name, and that opens the record in the app. */
function stubText(type: string, id: string): string {
  const address = `zovira://open/${type}/${encodeURIComponent(id)}`.replaceAll('&', '&amp;');
  return `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0"><dict><key>URL</key><string>${address}</string></dict></plist>\n`;
}

/** The files by their names. Namesakes are told apart by their ids. */
function stubsOf(records: Iterable<{ type: string; id: string; words: string }>): Map<string, string> {
  const stubs = new Map<string, string>();
  // To a Mac's disk, "ACME" and "Acme" are one name.
  const taken = new Set<string>();
  for (const { type, id, words } of records) {
    const name = safeFileName(words, 100);
    if (!name) continue;
    const isTaken = taken.has(name.toLowerCase());
    taken.add(name.toLowerCase());
    stubs.set(`${name}${isTaken ? ` (${id.replace(/[^\w-]/g, '_')})` : ''}${ending}`, stubText(type, id));
  }
  return stubs;
}

async function stubsIn(folder: string): Promise<string[]> {
  const files = await readdir(folder).catch((): string[] => []);
  return files.filter((name) => name.endsWith(ending));
}

async function writeAll(folder: string, stubs: Map<string, string>): Promise<number> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const old of await stubsIn(folder)) if (!stubs.has(old)) await rm(join(folder, old), { force: true });
  const files = [...stubs];
  for (let at = 0; at < files.length; at += atOnce) {
    await Promise.all(files.slice(at, at + atOnce).map(([name, text]) => writeFile(join(folder, name), text)));
  }
  return files.length;
}

/** Writes a stub for each account and contact, and takes away those of records that are gone. */
export async function writeStubs(store: Store, root: string): Promise<{ companies: number; contacts: number }> {
  const companies = (['company', 'partner'] as const).flatMap((type) =>
    store.findLite(type, ['companyName', 'name']).map((account) => ({ type, id: account.id, words: displayName(type, account) })),
  );
  const contacts = store.findLite('contact', ['firstName', 'lastName', 'name', 'email', 'company']).map((contact) => ({
    type: 'contact',
    id: contact.id,
    words: [displayName('contact', contact), contact.company].filter(Boolean).join(' — '),
  }));
  return {
    companies: await writeAll(join(root, folders.companies), stubsOf(companies)),
    contacts: await writeAll(join(root, folders.people), stubsOf(contacts)),
  };
}

/** Takes every stub away, each of which names a customer; gives their number. What somebody else put there stays. */
export async function removeStubs(root: string): Promise<number> {
  let removed = 0;
  for (const folder of Object.values(folders).map((name) => join(root, name))) {
    for (const stub of await stubsIn(folder)) {
      await rm(join(folder, stub), { force: true });
      removed += 1;
    }
    await rmdir(folder).catch(() => {});
  }
  await rmdir(root).catch(() => {});
  return removed;
}
