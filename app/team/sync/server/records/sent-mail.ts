// A sent mail follows its contact's account to those who have that.
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { notes } from '#book/notes/server/door.ts';
import { _mailHappened, type EmailSend } from '#mail/mailbox/shared/message.ts';
import type { SendDescription } from '#outreach/tracking/server/door.ts';
import { _rsSideOk } from '../accounts.ts';
import { _rsCfg } from '../view.ts';
import { _rsAudOf } from './audience.ts';
import { _rsClockGet, _rsClockPut } from './clocks.ts';
import { _rsQueue, _rsQueueRecord } from './queue.ts';
import { recordCycles } from './services.ts';
import { _RS_MAIL } from './types.ts';

const justSentMs = 300_000;
const pushAfterMs = 1500;

/** Every address on a mail. */
export function _rsMailKeys(mail: AnyRecord): Set<string> {
  const lines = ['to', 'cc', 'from', 'fromAddr', 'addr', 'contactEmail', 'toKey'].flatMap((field) => mail[field] ?? []);
  return new Set(lines.flatMap((line) => _emailHeaderAddrs(String(line)).map(({ email }) => email)));
}

const newest = 50;

/** A contact's mails: those filed on it, and of the newest also those that bear its address. */
export async function _rsMailForContacts(
  { store }: App,
  contacts: readonly Contact[],
  tables: readonly TableName[] = _RS_MAIL,
): Promise<{ table: TableName; row: AnyRecord }[]> {
  const addresses = new Set(contacts.flatMap(addressesHeld));
  const found: { table: TableName; row: AnyRecord }[] = [];
  for (const table of tables) {
    store.ensureTable(table);
    const late = store.rawAll<{ id: string }>(`SELECT id FROM "${table}" ORDER BY rowid DESC LIMIT ${newest}`).map(({ id }) => id);
    const theirs = store.findLeanIds(table, late).filter((row) => [..._rsMailKeys(row)].some((address) => addresses.has(address)));
    const filed = await store.findAny(table, { contactId: contacts.map(({ id }) => id) });
    const rows = new Map([...filed, ...theirs].map((row) => [row.id, row]));
    for (const row of rows.values()) if (!row['deletedAt']) found.push({ table, row });
  }
  return found;
}

export async function _rsQueueMailAfterSend(app: App, { contactId, to }: Pick<SendDescription, 'contactId' | 'to'>): Promise<void> {
  const view = app.use(_rsCfg)();
  if (!view.on) return;
  const [first = ''] = [to].flat();
  const contact = app.store.get('contact', contactId || app.use(notes).getContactIdByEmail(String(first)) || '');
  const aud = contact && _rsAudOf(app, 'contact', { ...contact }, view);
  if (!aud) return;
  const since = app.now() - justSentMs;
  let count = 0;
  for (const { table, row } of await _rsMailForContacts(app, [contact])) {
    const isRecent = Date.parse(String(row['sentAt'] || row.createdAt)) >= since;
    // A draft to the same person stays the user's own.
    if (
      isRecent &&
      _mailHappened(row as EmailSend) &&
      !row.teamSyncOff &&
      _rsSideOk(app, table, row) &&
      _rsQueueRecord(app, table, row, aud)
    )
      count += 1;
  }
  if (count) app.after('the push of a sent mail', pushAfterMs, () => app.use(recordCycles)._rsPushCycle());
}

/** A mail that was emptied because somebody asked to be erased goes from the colleagues who got it; one that only named them reaches them anew, without them. */
export function _rsMailErased(app: App, { table, record, previous, actor }: Write): void {
  const clock = actor === 'privacy' && previous && _RS_MAIL.some((one) => one === table) ? _rsClockGet(app, table, record.id) : null;
  const view = app.use(_rsCfg)();
  const aud = clock && view.on && !previous!.syncedFromInstall && _rsAudOf(app, table, previous!, view);
  if (!aud) return;
  const t = app.now();
  if (record['erased']) return _rsQueue(app, { k: 'del', type: table, rid: record.id, t, aud, erased: true });
  const fields = [...Object.keys(clock.f), ...Object.keys(record)];
  _rsClockPut(app, table, record.id, { ...clock, f: Object.fromEntries(fields.map((field) => [field, t])) });
  _rsQueueRecord(app, table, record, aud);
}
