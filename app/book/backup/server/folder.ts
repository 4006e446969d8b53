import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import type { SnapshotFile } from '../shared/routes.ts';

const snapshotFile = /^zovira-snapshot-(.+)\.zip$/;

export function backupFolder(app: Pick<App, 'dataDir' | 'loadConfig'>): string {
  return app.loadConfig().backupDir || join(app.dataDir, 'out', 'backups');
}

/** Names sort by time. */
export function snapshotName(date: Date): string {
  return `zovira-snapshot-${date.toISOString().replace(/[:.]/g, '-')}.zip`;
}

/** The finished snapshots of a folder, newest first; a folder that can't be read has none. */
export async function listSnapshots(folder: string): Promise<SnapshotFile[]> {
  const names = (await readdir(folder).catch(() => [])).filter(isSnapshotName);
  const files = names.map(async (name) => {
    const found = await stat(join(folder, name)).catch(() => undefined);
    return found ? { name, at: madeAt(name) || Math.round(found.mtimeMs), bytes: found.size } : [];
  });
  return (await Promise.all(files)).flat().sort((a, b) => b.at - a.at);
}

export function isSnapshotName(name: string): boolean {
  return snapshotFile.test(name) && !/[\\/]/.test(name);
}

/** The time that the name tells; it survives a copy of the folder, which the file's own time does not. */
function madeAt(name: string): number {
  const stamp = snapshotFile.exec(name)?.[1] ?? '';
  return Date.parse(stamp.replace(/T(\d\d)-(\d\d)-(\d\d)-(\d+)Z$/, 'T$1:$2:$3.$4Z'));
}

const dayMs = 24 * 60 * 60_000;

/** What was begun more than a day ago was cut off, by a computer that was shut down, say: each takes a snapshot's room. */
async function clearCutOff(folder: string, now: number): Promise<void> {
  const names = (await readdir(folder).catch(() => [])).filter((name) => /^zovira-snapshot-.+\.zip\.partial$/.test(name));
  for (const name of names) {
    const begun = madeAt(name.replace(/\.partial$/, ''));
    if (begun && now - begun > dayMs) await rm(join(folder, name), { force: true }).catch(() => {});
  }
}

/**
 * Deletes the oldest snapshots beyond `keep`, and what is left of unfinished ones; nothing else. What can't be deleted stays. Those from after `now` go
 * first: they were made while the clock was ahead, and would take the place of every new one.
 */
export async function _pruneSnapshots(folder: string, keep: number = 0, now: number = Date.now()): Promise<void> {
  const names = (await readdir(folder).catch(() => [])).filter(isSnapshotName).toSorted();
  const isAhead = (name: string): boolean => name > snapshotName(new Date(now));
  const byAge = [...names.filter(isAhead), ...names.filter((name) => !isAhead(name))];
  const spare = byAge.slice(0, -Math.max(1, Math.trunc(keep) || 10));
  await Promise.all(spare.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  await clearCutOff(folder, now);
}
