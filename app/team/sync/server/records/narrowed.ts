// Whoever has an account keeps it when it is shared with fewer people; who joins later must not find it in the stream.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { wall } from '#mail/filing/server/door.ts';
import { keptHere } from '../../shared/journal.ts';
import type { TeamStream } from '../../shared/streams.ts';
import { isAccount } from '../accounts.ts';
import { teamRelay } from '../relay.ts';
import { _rsCfg } from '../view.ts';
import { _rsClockGet, clockId, typeAndId } from './clocks.ts';
import { eachInTree } from './tree.ts';
import { leavesFor } from './audience.ts';
import { _rsMailForContacts } from './sent-mail.ts';
import { _rsSyncableTypes } from './types.ts';

const namesAtOnce = 500;
const recordsAtOnce = 200;

export const narrowedId = 'recsync_narrowed';

/** From now on a record, or with `*` whatever has no audience of its own, reaches fewer people: the next push takes back what all could read. */
export function noteNarrowed({ store, now }: App, name: string): void {
  const [known, at] = [store.get('sync_state', narrowedId)?.narrowed, new Date(now()).toISOString()];
  void store.put('sync_state', { id: narrowedId, at, narrowed: { ...known, [name]: at } });
}

/** A record with all that was sent because of it, its mails too. */
async function treeOf(app: App, name: string): Promise<string[]> {
  const [type, id] = typeAndId(name);
  const root = app.store.get(tableName(type), id) as AnyRecord | null;
  if (!root) return [name];
  const names: string[] = [];
  const contacts: Contact[] = [];
  await eachInTree(app, type, root, (table, record) => {
    names.push(clockId(table, record.id));
    if (table === 'contact') contacts.push(record as Contact);
  });
  for (const { table, row } of await _rsMailForContacts(app, contacts)) names.push(clockId(table, row.id));
  return names;
}

/** Everything that was sent once and is not for everybody any more. */
async function allNarrowed(app: App): Promise<string[]> {
  const view = app.use(_rsCfg)();
  const sideOf = await app.use(wall)._wallSideMap();
  const names: string[] = [];
  for (const type of _rsSyncableTypes(app)) {
    const rows = await app.store.findLiteSoon(type, []);
    for (let from = 0; from < rows.length; from += recordsAtOnce) {
      const ids = rows.slice(from, from + recordsAtOnce).map(({ id }) => id);
      for (const record of app.store.findLeanIds(type as TableName, ids) as AnyRecord[]) {
        await pause();
        const wasSent = !record.syncedFromInstall && _rsClockGet(app, type, record.id);
        if (wasSent && leavesFor(app, type, record, view, sideOf) !== 'org') names.push(clockId(type, record.id));
      }
    }
  }
  return names;
}

/** What was told of the work on an account goes again to those who may still hear of it. */
async function tellAnew(app: App, names: readonly string[], before: string): Promise<void> {
  for (const name of names) {
    const [type, companyId] = typeAndId(name);
    if (!isAccount(type)) continue;
    const told = (await app.store.find('journal', { companyId })).filter(({ pushedAt }) => pushedAt && pushedAt !== keptHere);
    await take(
      app,
      'journal',
      told.map(({ id }) => id),
      before,
    );
    for (const { id } of told) {
      await pause();
      await app.store.patch('journal', id, { pushedAt: '' });
    }
  }
}

const ask = (app: App, stream: TeamStream, names: readonly string[], before: string): Promise<object> =>
  app.use(teamRelay).ask('Take back what your team no longer gets', 'orgWithdraw', { stream, names, before });

async function take(app: App, stream: TeamStream, names: readonly string[], before: string): Promise<void> {
  for (let from = 0; from < names.length; from += namesAtOnce) await ask(app, stream, names.slice(from, from + namesAtOnce), before);
}

/** Takes out of the stream what everybody could read of such records, up to when they were given to fewer. Asked again with the next push where it fails. */
export async function withdrawNarrowed(app: App): Promise<void> {
  const { store } = app;
  const waiting = (): Record<string, string> => store.get('sync_state', narrowedId)?.narrowed ?? {};
  try {
    for (const [name, before] of Object.entries(waiting())) {
      // The whole book is read only for a service that answers.
      if (name === '*') await ask(app, 'records', [], before);
      const names = await (name === '*' ? allNarrowed(app) : treeOf(app, name));
      await take(app, 'records', names, before);
      await tellAnew(app, names, before);
      // It may have been given to still fewer meanwhile.
      const rest = Object.entries(waiting()).filter((one) => one[0] !== name || one[1] !== before);
      const at = new Date(app.now()).toISOString();
      if (rest.length) await store.put('sync_state', { id: narrowedId, at, narrowed: Object.fromEntries(rest) });
      else await store.remove('sync_state', narrowedId);
    }
  } catch (error) {
    app.log(`[recsync] what your team no longer gets could not be taken back yet: ${reasonOf(error)}`);
  }
}
