import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import type { Split } from './door.ts';

const mailTables: string[] = ['email', 'email_send'];
const mailboxOf = (row: AnyRecord): string =>
  String(row['accountEmail'] ?? '')
    .toLowerCase()
    .trim();

/** The rows of a table that belong to the other side. One whose mailbox can't be known stays where it is, in sight of the user. */
export async function rowsToMove({ store }: App, split: Split, table: Table, fbDir: 'in' | 'out'): Promise<string[]> {
  const accountOf = (row: AnyRecord): string => {
    if (mailboxOf(row)) return mailboxOf(row);
    if (mailTables.includes(table)) return split.accountOf(row, fbDir);
    const message = row['emailId'] ? store.get(tableName('email'), String(row['emailId'])) : null;
    return message ? mailboxOf(message) || split.accountOf(message, 'in') : '';
  };
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon(table, ['companyId']), ({ id, companyId }) => {
    const row = split.from.has(String(companyId ?? '')) ? (store.get(table, id) as AnyRecord | null) : null;
    if (row && split.sideOf(accountOf(row)) === split.side) ids.push(id);
  });
  return ids;
}

/** Gives the number of rows moved to the twin. */
export async function restamp(app: App, split: Split, twinId: string, table: Table, fbDir: 'in' | 'out'): Promise<number> {
  let moved = 0;
  for (const id of await rowsToMove(app, split, table, fbDir)) {
    await pause();
    try {
      await app.store.patch(table, id, { companyId: twinId });
      moved += 1;
    } catch (error) {
      app.log(`[company] twin restamp failed ${table}/${id}: ${(error as Error).message}`);
    }
  }
  return moved;
}
