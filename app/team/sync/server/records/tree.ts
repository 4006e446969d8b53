/** A record with all that hangs off it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { clientsOf, isAccount } from '../accounts.ts';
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
