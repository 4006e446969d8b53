import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { rawLines } from '#core/shared/raw-lines.ts';

/** What the app keeps in its data folder, by name. Whatever else lies there isn't the app's to remove. */
const ours = [
  // Settings and keys. The configuration itself is written anew at the end.
  /^zovira\.config\.(?!json$)/,
  /^secret\.key/,
  /^(?:mcp\.key|install-id\.json|managed\.json|touch-id\.sealed|capture-service\.curl|\.config-backups)$/,
  // Records in files of their own.
  /^(?:contact_data\.json|contactmasterlog\.xlsx|company-directory\.json)/,
  /^(?:calls|documents|Emails|receipts|reports|shared-reports|cache|packs)$/,
  /^ai-audit(?:\.\d+)?\.log$/,
  // Everything that is made on the way; the database within it is emptied.
  /^out$/,
  /^(?:window-state|window-session|zoom)\.json$/,
];
/** What the windows of the desktop shell keep. A part of it may be in use, and then goes with the next start. */
const ofWindows = new RegExp(rawLines`
  ^(?:
    chromium|blob_storage|databases|WebStorage|IndexedDB|Partitions|Preferences|Local State|Network|DIPS|SharedStorage|
    (?:Local|Session) Storage|(?:\w* ?)Cache|Service Worker|Cookies|Crashpad|TransportSecurity|Trust Tokens|Shared Dictionary|
    Network Persistent State
  )(?:-journal|-wal)?$
`);

export const isLeftover = (name: string): boolean => ofWindows.test(name) || ours.some((one) => one.test(name));

async function removeIn(folder: string, isOurs: (name: string) => boolean, log: App['log']): Promise<{ files: number; left: string[] }> {
  const left: string[] = [];
  let files = 0;
  for (const name of (await readdir(folder).catch(() => [])).filter(isOurs)) {
    try {
      await rm(join(folder, name), { recursive: true, force: true, maxRetries: 3 });
      files += 1;
    } catch (error) {
      log(`[erase] could not remove ${name}: ${reasonOf(error)}`);
      if (!ofWindows.test(name)) left.push(name);
    }
  }
  return { files, left };
}

/** Removes what lies beside the emptied database: older copies of it, snapshots, logs, keys; gives the number of files and folders. */
export async function removeLeftovers({ dataDir, store, log }: Pick<App, 'dataDir' | 'store' | 'log'>): Promise<number> {
  const out = join(dataDir, 'out');
  const passes = [
    await removeIn(store.folder, (name) => !/^zovira\.db(?:-wal|-shm|-lock)?$/.test(name), log),
    await removeIn(out, (name) => name !== 'storage', log),
    await removeIn(dataDir, (name) => name !== 'out' && isLeftover(name), log),
  ];
  const left = passes.flatMap((pass) => pass.left);
  if (left.length) throw new Error(`These could not be removed: ${left.join(', ')}`);
  return passes.reduce((sum, { files }) => sum + files, 0);
}
