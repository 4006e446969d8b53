import { lstat, readdir, rmdir } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { liesIn } from '#core/server/inside-folder.ts';
import { isTaken, moveAnew } from '#core/server/move-file.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import type { Owner } from '#book/documents/shared/document.ts';
import { mimeOf } from '#book/documents/shared/file-kind.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { _tidyKind, type Move, type PlannedFile, type TidyPlan, type TidyRun, type Unmoved } from '../shared/tidy.ts';
import { makeAccountFinder } from './accounts.ts';
import { isLooseName } from './watches.ts';

const [mostScanned, runsKept] = [500, 50];

/** Proposes an account for a file that names one, and leaves any other on the computer, in a subfolder of its kind. */
export async function scan(app: App, dir: string): Promise<TidyPlan> {
  const accountFor = await makeAccountFinder(app);
  const entries = await readdir(dir, { withFileTypes: true });
  const names = entries
    .filter((entry) => entry.isFile() && isLooseName(entry.name))
    .map(({ name }) => name)
    .sort(new Intl.Collator(undefined, { numeric: true }).compare);
  const files: PlannedFile[] = [];
  for (const name of names.slice(0, mostScanned)) {
    const found = await lstat(join(dir, name)).catch(() => undefined);
    const [kind, account] = [_tidyKind(name), accountFor(name)];
    if (found)
      files.push({ name, kind, size: found.size, dest: account ? `account:${account.id}` : `keep:${kind}`, ...(account && { account }) });
  }
  return { dir, files, more: Math.max(0, names.length - mostScanned) };
}

type Destination = ({ mode: 'file'; label: string } & Owner) | { mode: 'keep'; rel: string; label: string };

/** The app's own folder of a name, which is made where there is none. */
async function _tidyFolderFor(app: App, name: string): Promise<{ id: string; name: string }> {
  const { folder, isNew } = await app.use(documentFiling).folderNamed(name, 'tidy');
  if (isNew) app.log(`[tidy] created folder “${folder.name}”`);
  return folder;
}

async function _tidyResolveDest(app: App, dest: string, fallbackKind: string): Promise<Destination | undefined> {
  const [, prefix, rest = ''] = /^(?:([a-z]+):)?(.*)$/s.exec(dest) ?? [];
  if (prefix === 'account') {
    const account = accountWith(app.store, rest);
    return account && { mode: 'file', entityType: account.type, entityId: account.id, label: account.name || account.id };
  }
  if (prefix === 'folder') {
    const { id, name } = await _tidyFolderFor(app, rest.trim() || fallbackKind);
    return { mode: 'file', entityType: 'folder', entityId: id, label: name };
  }
  const rel = prefix === 'keep' ? rest.trim() || fallbackKind : prefix ? '' : rest;
  return rel && !isAbsolute(rel) && !rel.split(/[\\/]/).includes('..') ? { mode: 'keep', rel, label: rel } : undefined;
}

/** Moves a file into a folder, under a number where its name is taken there. */
async function tuckAway(from: string, folder: string): Promise<string> {
  const extension = extname(from);
  for (let number = 1; ; number += 1) {
    const to = join(folder, `${basename(from, extension)}${number > 1 ? ` (${number})` : ''}${extension}`);
    try {
      await moveAnew(from, to);
      return to;
    } catch (error) {
      // A file that stands where the folder should be is no name to count past.
      if (!isTaken(error) || (error as NodeJS.ErrnoException).syscall === 'mkdir') throw error;
    }
  }
}

/** Moves a file into the Documents folder, as a document of a record. */
async function _tidyFileInto(app: App, from: string, { entityType, entityId }: Owner): Promise<{ docId: string; to: string }> {
  const filename = basename(from);
  const sent = { entityType, entityId, filename, mimeType: mimeOf(filename) };
  const { id: docId, absPath: to = '' } = await app.use(documentFiling).takeOver(sent, from, { source: 'tidy', tidiedFrom: from });
  return { docId, to };
}

async function move(app: App, dir: string, { name, dest }: Move): Promise<TidyRun['what'][number]> {
  if (/[\\/]/.test(name)) throw new Error('that is no name of a file in this folder');
  const from = join(dir, name);
  const why = await app.use(documentFiling).whyNotLoose(from);
  if (why) throw new Error(why);
  const to = await _tidyResolveDest(app, dest, _tidyKind(name));
  if (!to || (to.mode === 'keep' && !liesIn(dir, join(dir, to.rel)))) throw new Error('that destination no longer exists');
  if (to.mode === 'keep') return { name, from, to: to.label, path: await tuckAway(from, join(dir, to.rel)) };
  const filed = await _tidyFileInto(app, from, to);
  return { name, from, to: to.label, path: filed.to, docId: filed.docId };
}

export const newestRuns = ({ store }: App): TidyRun[] =>
  store
    .getAll('tidy_run')
    .reverse()
    .sort((a, b) => b.at.localeCompare(a.at));

/** Files that the rules filed from one folder within so long came together: one undo puts all of them back. */
const togetherMs = 2000;

/** The run of the rules that new files from a folder still join. */
function openRun(app: App, dir: string): TidyRun | undefined {
  const last = newestRuns(app).find((run) => run.auto && run.dir === dir && !run.syncedFromInstall);
  return last && !last.undone && Math.abs(app.now() - Date.parse(last.at)) <= togetherMs ? last : undefined;
}

/** A file that fails does not stop the others. A run that moved nothing is not logged. */
export async function apply(app: App, dir: string, moves: Iterable<Move>, auto = false): Promise<{ run: TidyRun; failed: Unmoved[] }> {
  const moved: TidyRun['what'] = [];
  const failed: Unmoved[] = [];
  for (const one of moves) {
    await move(app, dir, one).then(
      (done) => moved.push(done),
      (error: unknown) =>
        failed.push({ name: one.name, error: (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'no longer there' : reasonOf(error) }),
    );
  }
  const joined = auto ? openRun(app, dir) : undefined;
  const what = [...(joined?.what ?? []), ...moved];
  const run = {
    id: joined?.id ?? newId('Tidy-', 5),
    at: new Date(app.now()).toISOString(),
    dir,
    auto,
    moved: what.length,
    filed: what.filter(({ docId }) => docId).length,
    what,
  };
  if (moved.length) await app.store.put('tidy_run', run, { actor: auto ? 'system' : 'user' });
  for (const { id } of newestRuns(app).slice(runsKept)) await app.store.remove('tidy_run', id, { actor: 'system' });
  return { run, failed };
}

/** The files that an undo put back, with the time of their last change: the rules leave them alone until they change again. */
export const putBack: Service<Map<string, number>> = service('files that were put back');

async function restore(app: App, { from, path, docId }: TidyRun['what'][number]): Promise<void> {
  const filing = app.use(documentFiling);
  const isDocument = docId && app.store.get('document', docId);
  if (isDocument ? (await filing.pathOf(docId)) !== path : await filing.whyNotLoose(path)) throw new Error('it has moved again');
  app.use(putBack).set(from, (await lstat(path)).mtimeMs);
  if (isDocument) return filing.giveBack(docId, from);
  await moveAnew(path, from);
  // Stays when it holds other files.
  await rmdir(dirname(path)).catch(() => {});
}

export async function undo(app: App, id: string): Promise<{ restored: number; failed: Unmoved[] }> {
  const run = app.store.get('tidy_run', id);
  // Its paths are moved without a question, so they must be this computer's own.
  if (!run || run.syncedFromInstall) throw new Refusal('That run is not in the log any more.');
  if (run.undone) throw new Refusal('That run was undone already.');
  await app.store.patch('tidy_run', id, { undone: true });
  const failed: Unmoved[] = [];
  for (const file of run.what) {
    await restore(app, file).catch((error: unknown) =>
      failed.push({ name: file.name, error: isTaken(error) ? 'another file stands in its old place' : reasonOf(error) }),
    );
  }
  return { restored: run.what.length - failed.length, failed };
}
