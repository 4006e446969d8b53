/** A record with all that hangs off it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { clientsOf, isAccount } from '../accounts.ts';
import { _rsCfg } from '../view.ts';
import { leavesFor } from './audience.ts';
import { _rsClockPut, clockId, linkedAt, typeAndId } from './clocks.ts';
import { _rsLinkHook } from './links.ts';
import { isHeldBack, tellLosses } from './losses.ts';
import { _rsQueueRecord } from './queue.ts';
import { _rsSyncableTypes, coreTypes } from './types.ts';

/** What may be written about any record. */
const writtenOf = (['note', 'activity'] as const).map(tableName);
const atPartner: ReadonlySet<string> = new Set(['contact', 'opportunity']);

/** What hangs off a record, of one type. */
export async function under(app: App, type: TableName, root: AnyRecord): Promise<AnyRecord[]> {
  const { store } = app;
  const found = new Map<string, AnyRecord>();
  // Only records of the user's own types name clients: an account may be linked to thousands of others.
  const linked = coreTypes.includes(type) ? [] : store.getLinked(root.id);
  for (const record of store.findLeanIds(type, linked) as AnyRecord[])
    if (clientsOf(app, type, record).some(({ id }) => id === root.id)) found.set(record.id, record);
  for (const field of ['companyId', 'entityId', 'contactId', ...(atPartner.has(type) ? ['partnerId'] : [])])
    for (const record of (await store.find(type, { [field]: root.id })) as AnyRecord[]) found.set(record.id, record);
  return [...found.values()];
}

/** A record, and then everything under it. */
export async function eachInTree(
  app: App,
  type: string,
  root: AnyRecord,
  visit: (table: string, record: AnyRecord) => void,
): Promise<void> {
  visit(type, root);
  const contacts = isAccount(type) ? await under(app, tableName('contact'), root) : [];
  for (const parent of [root, ...contacts]) {
    for (const table of _rsSyncableTypes(app)) {
      if (table === type || (parent !== root && table === 'contact')) continue;
      const found = await under(app, table, parent);
      await eachInSteps(found, (record) => visit(table, record));
      for (const record of found.filter((one) => clientsOf(app, table, one).length))
        for (const type of writtenOf) await eachInSteps(await under(app, type, record), (written) => visit(type, written));
    }
  }
}

/** A record with everything under it, in full; each goes where it goes by itself. */
export async function _rsQueueTree(app: App, type: string, id: string): Promise<void> {
  const view = app.use(_rsCfg)();
  const root = app.store.get(tableName(type), id) as AnyRecord | null;
  if (!root || !view.on) return;
  const sent = new Set<string>();
  await eachInTree(app, type, root, (table, record) => {
    const aud = isHeldBack(view, table) ? undefined : leavesFor(app, table, record, view);
    if (aud && _rsQueueRecord(app, table, record, aud, view)) sent.add(record.id);
  });
  const aud = leavesFor(app, type, root, view);
  if (aud) await tellLosses(app, clockId(type, id), aud);
  await eachInSteps([...sent], (a) => {
    // Links stand in both directions; one of them is enough.
    for (const b of app.store.getLinked(a)) if (a < b || !sent.has(b)) _rsLinkHook(app, { action: 'link', a, b }, linkedAt(app, a, b));
  });
}

/** A colleague's record that went from here with a membership is back, and gets what the user did there, and made of it since. */
export async function returnTo(app: App, type: string, record: AnyRecord): Promise<void> {
  const account = clockId(type, record.id);
  const left = await app.store.find('rec_clock', { under: account });
  const aud = left.length ? leavesFor(app, type, record, app.use(_rsCfg)()) : undefined;
  if (!aud) return;
  await tellLosses(app, account, aud);
  for (const clock of left) {
    if (clock.deletedAt) continue;
    const name = typeAndId(clock.id);
    _rsClockPut(app, ...name, { ...clock, under: undefined });
    await _rsQueueTree(app, ...name);
  }
}
