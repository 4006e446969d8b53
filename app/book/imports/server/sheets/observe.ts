import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition } from '#core/server/file-names.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { systemPrograms } from '#core/server/platform/system-programs.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { _sheetParse } from '#core/server/table-file.ts';
import { tellShell } from '#core/server/tell-shell.ts';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';
import { companies as accounts, partnerIndex } from '#book/companies/server/door.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { observeSheet, ownSheet, resolveSheet, sheetFile, type StoredOffer } from '../../shared/sheet-offer.ts';
import { judgeSheet, type Listed } from './judge.ts';

const largest = 25 * 1024 * 1024;
const mostSamples = 3;

/** How much of a list is not on file yet. */
async function countNew({ store, use }: App, { companies, people }: Listed): Promise<Pick<SheetOffer, 'newCompanies' | 'newPeople'>> {
  const newPeople = new Set(people.map(({ name, email }) => comparableName(email || name)));
  await eachInSteps(
    people.length ? await store.findLiteSoon('contact', [...addressFields, 'firstName', 'lastName', 'name']) : [],
    (contact) => {
      for (const address of addressesHeld(contact)) newPeople.delete(address);
      newPeople.delete(comparableName(displayName('contact', contact)));
    },
  );
  // As the import will find them.
  const [known, partners] = companies.length ? [await use(accounts).index(), await partnerIndex(store)] : [];
  return {
    newCompanies: companies.filter((name) => !known?.named(name) && !partners?.named(name)).length,
    newPeople: people.filter(({ name, email }) => newPeople.has(comparableName(email || name))).length,
  };
}

async function offerOf(app: App, id: string, name: string, listed: Listed): Promise<SheetOffer> {
  const { kind, companies, people } = listed;
  const names = companies.length ? companies : people.map((person) => person.name || person.email);
  return {
    id,
    name,
    kind,
    companies: companies.length,
    people: people.length,
    ...(await countNew(app, listed)),
    sample: names.slice(0, mostSamples),
  };
}

/** A spreadsheet's window tells only its name; of the files called so, Spotlight's newest is meant. Empty when it knows none. */
export async function _sheetFindPath({ use }: App, name: string): Promise<string> {
  const programs = use(systemPrograms);
  const ran = programs.platform === 'darwin' && (await programs.run('/usr/bin/mdfind', ['-name', name], { patienceMs: 4000 }));
  const lines = ran && ran.ok ? ran.stdout.split('\n').map((line) => line.trim()) : [];
  const named = lines.filter((line) => basename(line).toLowerCase() === name.toLowerCase());
  const found = await Promise.all(named.map(async (path) => ({ path, file: await stat(path).catch(() => undefined) })));
  return found.filter(({ file }) => file?.isFile()).sort((a, b) => b.file!.mtimeMs - a.file!.mtimeMs)[0]?.path ?? '';
}

/** The sizes of the sheets that the app made since it started. */
const ownSizes = new Set<number>();

const dayMs = 24 * 60 * 60_000;

/** Who works on a list saves it again and again: it is offered once a day, and for a month no more when the user didn't want it. */
function wasOffered({ store, now }: App, path: string): boolean {
  const isRecent = ({ status, at = '' }: StoredOffer): boolean => now() - Date.parse(at) < (status === 'dismissed' ? 30 : 1) * dayMs;
  return store.getAll('sheet_offer').some((offer) => offer.path === path && isRecent(offer));
}

/** Offers a sheet that turned up; one that the user opened with the app is offered whatever was before. */
async function observe(app: App, path: string, source: string | undefined): Promise<boolean> {
  const file = isAbsolute(path) ? await stat(path).catch(() => undefined) : undefined;
  if (!file?.isFile() || file.size > largest) return false;
  const id = createHash('sha256').update(`${path}|${file.mtimeMs}|${file.size}`).digest('hex').slice(0, 16);
  if (source !== 'shell' && (ownSizes.has(file.size) || app.store.get('sheet_offer', id) || wasOffered(app, path))) return false;
  const table = await _sheetParse(await readFile(path), basename(path)).catch(() => undefined);
  const listed = table && judgeSheet(table);
  if (!listed) return false;
  const offer = await offerOf(app, id, basename(path), listed);
  await app.store.put('sheet_offer', {
    id,
    path,
    name: offer.name,
    kind: offer.kind,
    status: 'offered',
    at: new Date(app.now()).toISOString(),
  });
  app.broadcast({ type: 'sheet_offered', offer });
  tellShell({ __zvSheet: offer });
  return true;
}

/** An offered sheet; one that was tidied away meanwhile, by a rule or by hand, is a document. */
async function readOffered({ store, use }: App, path: string): Promise<Buffer | undefined> {
  const bytes = await readFile(path).catch(() => undefined);
  if (bytes) return bytes;
  const filed = (await store.find('document', { tidiedFrom: path })).at(-1);
  const now = filed && (await use(documentFiling).pathOf(filed.id));
  return now ? readFile(now).catch(() => undefined) : undefined;
}

async function fileReply(app: App, id: string): Promise<Reply> {
  const offer = app.store.get('sheet_offer', id);
  const bytes = offer && (await readOffered(app, offer.path));
  if (!bytes) return refuse(404, 'The file is not there any more.');
  const headers = {
    'content-type': 'application/octet-stream',
    'content-disposition': disposition('attachment', offer.name),
    'x-sheet-entity': offer.kind === 'companies' ? 'company' : 'contact',
  };
  return new Reply(200, headers, bytes);
}

export const answerSheets: Answered[] = [
  answer(observeSheet, { path: z.string(), source: z.string().optional() }, async ({ path, source }, app) => ({
    ok: true,
    offered: await observe(app, path === basename(path) ? await _sheetFindPath(app, path) : path, source),
  })),
  answer(ownSheet, { bytes: z.int().positive() }, ({ bytes }) => {
    ownSizes.add(bytes);
    return { ok: true };
  }),
  answer(sheetFile, { id: z.string() }, ({ id }, app) => fileReply(app, id)),
  answer(resolveSheet, { id: z.string(), status: z.enum(['dismissed', 'imported']) }, async ({ id, status }, app) => {
    await app.store.patch('sheet_offer', id, { status });
    app.broadcast({ type: 'sheet_settled', id });
    return { ok: true };
  }),
];
