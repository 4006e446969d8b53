import type { App } from '#core/server/app.ts';
import { tableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import type { Split } from './door.ts';

export async function restamp({ store, log }: App, split: Split, table: Table, fbDir: 'in' | 'out'): Promise<number> {
  const mailTables: string[] = ['email', 'email_send'];
  const accountOf = (row: AnyRecord): string => {
    const own = String(row['accountEmail'] ?? '')
      .toLowerCase()
      .trim();
    if (own) return own;
    if (mailTables.includes(table)) return split.accountOf(row, fbDir);
    const message = row['emailId'] ? store.get(tableName('email'), String(row['emailId'])) : null;
    return message
      ? String(message['accountEmail'] ?? '')
          .toLowerCase()
          .trim() || split.accountOf(message, 'in')
      : '';
  };
  const ids = store
    .findLite(table, ['companyId'])
    .filter(({ companyId }) => split.from.has(String(companyId ?? '')))
    .map(({ id }) => id);
  let moved = 0;
  for (const id of ids) {
    const row = store.get(table, id) as AnyRecord | null;
    if (!row || split.sideOf(accountOf(row)) !== split.side) continue;
    try {
      await store.patch(table, id, { companyId: split.twinId });
      moved += 1;
    } catch (error) {
      log(`[company] twin restamp failed ${table}/${id}: ${(error as Error).message}`);
    }
  }
  return moved;
}
