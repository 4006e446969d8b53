import { accessSync, constants, statSync, watch, type FSWatcher } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { fromHome } from '#core/server/home-folder.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { observeSheet } from '#book/imports/shared/sheet-offer.ts';
import { tidyFile, type ArmReport, type TidyRule, type WatchKind } from '../shared/tidy.ts';

/** Neither hidden, nor an editor's lock, nor a download that is under way. */
export function isLooseName(name: string): boolean {
  return !/^[.~$]|\.(download|crdownload|part|tmp|partial)$/i.test(name);
}

/** A record of any type can be written by its fields alone: half a rule says nothing, and must not stop the others. */
const isWhole = ({ dir, match, exts }: Partial<TidyRule>): boolean => [dir, match, exts].every((text) => typeof text === 'string');
/** The oldest first. A colleague's rules move no file here. */
export const rulesOf = ({ store }: App): TidyRule[] =>
  store.getAll('tidy_rule').filter((rule) => isWhole(rule) && !rule.deleted && !rule.syncedFromInstall);
export const folderOf = (app: App, { dir }: Pick<TidyRule, 'dir'>): string => resolve(fromHome(app, dir.trim() || '~/Desktop'));

export function _watchDirsFor(app: App, kind: WatchKind): string[] {
  const { sheetWatch, sheetWatchDirs, fileRules, fileRuleDirs } = app.loadConfig();
  const [isOn, listed, usual] =
    kind === 'sheets'
      ? [sheetWatch, sheetWatchDirs, ['~/Downloads', '~/Desktop']]
      : [fileRules, fileRuleDirs, ['~/Desktop', '~/Downloads']];
  if (isOn === false) return [];
  const named = (listed?.length ? listed : usual).map((dir) => fromHome(app, dir)).filter(Boolean);
  // A rule for a folder that nobody watches would never act.
  const ruled =
    kind === 'files'
      ? rulesOf(app)
          .filter(({ enabled }) => enabled !== false)
          .map((rule) => folderOf(app, rule))
      : [];
  return [...new Set([...named, ...ruled])];
}

export function _watchResolve(app: App, typed: string): { ok: true; path: string } | { ok: false; error: string } {
  if (!typed.trim()) return { ok: false, error: 'No folder given.' };
  const path = resolve(fromHome(app, typed));
  try {
    if (!statSync(path).isDirectory()) return { ok: false, error: `${path} is a file, not a folder.` };
    accessSync(path, constants.R_OK | constants.X_OK);
    return { ok: true, path };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    const isThere = code !== 'ENOENT' && code !== 'ENOTDIR' && code !== 'ENAMETOOLONG';
    return { ok: false, error: isThere ? `zovira cannot read ${path} (${code}).` : `There is no folder at ${path}.` };
  }
}

export interface FolderWatches {
  /** Opens the watches that are wanted and closes the others; those that stay miss no event. */
  _armFolderWatches(): ArmReport;
}
export const folderWatches: Service<FolderWatches> = service('folder watches');

/** Older files don't knock: a folder full of them must not stampede. */
const freshMs = 120_000;
/** How long a file must be quiet: one save fires several events, and a download is still being written at the first. */
const usualQuietMs: Record<WatchKind, number> = { sheets: 3500, files: 6000 };

/** Tells a folder from another that has come in its place, as after a disk was away: a watch hears nothing of the new one. */
function identityOf(path: string): string {
  try {
    const { dev, ino, birthtimeMs } = statSync(path);
    return [dev, ino, birthtimeMs].join();
  } catch {
    return '';
  }
}

interface Live {
  watcher: FSWatcher;
  identity: string;
}

export function makeFolderWatches(app: App, quietMs: Record<WatchKind, number> = usualQuietMs): FolderWatches {
  const live = { sheets: new Map<string, Live>(), files: new Map<string, Live>() };
  const lastEvents = new Map<string, symbol>();

  function _watchKnock(kind: WatchKind, path: string): void {
    const [key, own] = [`${kind}:${path}`, Symbol()];
    lastEvents.set(key, own);
    app.after('a file in a watched folder', quietMs[kind], async () => {
      if (lastEvents.get(key) !== own) return;
      lastEvents.delete(key);
      const sent = { path, source: 'folder' };
      await (kind === 'sheets' ? app.api(observeSheet, sent) : app.api(tidyFile, sent));
    });
  }

  async function hear(kind: WatchKind, folder: string, name: string | null): Promise<void> {
    if (!name || !isLooseName(name) || (kind === 'sheets' && !/\.(xlsx?|csv)$/i.test(name))) return;
    const file = await lstat(join(folder, name)).catch(() => undefined);
    if (file?.isFile() && app.now() - file.mtimeMs <= freshMs) _watchKnock(kind, join(folder, name));
  }

  /** Gives the sentence of a failure. */
  function open(kind: WatchKind, dir: string): string | undefined {
    const folder = _watchResolve(app, dir);
    if (!folder.ok) return folder.error;
    try {
      const watcher = watch(folder.path, { persistent: false }, (_, name) => void hear(kind, folder.path, name));
      watcher.on('error', () => live[kind].delete(dir));
      live[kind].set(dir, { watcher, identity: identityOf(folder.path) });
      app.log(`[watch] ${kind}: ${dir}`);
      return undefined;
    } catch (error) {
      app.log(`[watch] cannot watch ${dir}: ${reasonOf(error)}`);
      return reasonOf(error);
    }
  }

  return {
    _armFolderWatches() {
      const report: ArmReport = { sheets: [], files: [], dropped: [], failed: [] };
      for (const kind of ['sheets', 'files'] as const) {
        const wanted = _watchDirsFor(app, kind);
        for (const [dir, { watcher, identity }] of live[kind]) {
          const isWanted = wanted.includes(dir);
          if (isWanted && identity === identityOf(dir)) continue;
          watcher.close();
          live[kind].delete(dir);
          if (!isWanted) report.dropped.push(`${kind}:${dir}`);
        }
        for (const dir of wanted) {
          const error = live[kind].has(dir) ? undefined : open(kind, dir);
          if (error) report.failed.push({ kind, dir, error });
          else report[kind].push(dir);
        }
      }
      return report;
    },
  };
}
