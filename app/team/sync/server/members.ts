import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { SyncLogRow } from '../shared/record-sync.ts';
import type { Member } from '../shared/routes.ts';
import { teammates } from './door.ts';

const mostLogged = 400;
const pruneEvery = 40;
const longestText = 400;

/** Everyone who takes part, this user among them. */
export async function _rsMembers(app: App, fresh = false): Promise<Member[]> {
  const { installId } = app.loadConfig();
  const members = await app.use(teammates).members(fresh);
  return Object.entries(members).flatMap(([id, { name = '', email = '', admin, status }]) => {
    if (status === 'inactive') return [];
    return [{ installId: id, name: name.trim(), email: email.trim().toLowerCase(), admin: Boolean(admin), me: id === installId }];
  });
}

const written = new WeakMap<App['store'], number>();

/** Notes something worth telling, and keeps the newest of it. Never fails. */
export async function _syncLog(
  { store, now }: App,
  kind: SyncLogRow['kind'],
  text: string,
  extra: Partial<Pick<SyncLogRow, 'root' | 'err' | 'n'>> = {},
): Promise<void> {
  try {
    const id = `sl_${now().toString(36)}_${randomBytes(3).toString('hex')}`;
    await store.put('sync_log', { ...extra, id, at: new Date(now()).toISOString(), kind, text: text.slice(0, longestText) });
    const count = (written.get(store) ?? 0) + 1;
    written.set(store, count);
    if (count % pruneEvery) return;
    const rows = store.getAll('sync_log').toSorted((a, b) => b.at.localeCompare(a.at));
    for (const row of rows.slice(mostLogged)) await store.remove('sync_log', row.id);
  } catch {
    // What is told of is done already.
  }
}
