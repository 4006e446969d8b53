import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { noAnswerAddress } from '#mail/mailbox/shared/no-answer.ts';
import type { Evidence } from './door.ts';

const counted: [Table, string[]][] = [
  [tableName('mail_order'), ['companyId']],
  [tableName('mail_bill'), ['companyId']],
  [tableName('mail_event'), ['companyId']],
  ['opportunity', ['companyId']],
  [tableName('email'), ['companyId']],
  [tableName('email_send'), ['companyId']],
  ['lead', ['companyId']],
  ['note', ['companyId', 'entityId']],
  ['contact', ['companyId', 'email']],
];
const keptMs = 15_000;

/** One screen asks for many companies at once: the counts are made once and kept for a moment. */
export function makeEvidence({ store, now }: App): () => Promise<Evidence> {
  let kept: { at: number; maps: Promise<Evidence> } | undefined;
  async function count(): Promise<Evidence> {
    const maps: { [table: string]: Map<string, number> } = {};
    for (const [table, fields] of counted) {
      maps[table] = await tally(table, fields, await store.findLiteSoon(table, fields));
    }
    return maps;
  }
  return function _sigMaps() {
    if (!kept || now() - kept.at >= keptMs) kept = { at: now(), maps: count() };
    return kept.maps;
  };
}

async function tally(table: string, fields: string[], rows: readonly Readonly<Lite>[]): Promise<Map<string, number>> {
  const counts = new Map<string, number>();
  await eachInSteps(rows, (row) => {
    if (table === 'contact' && noAnswerAddress(String(row['email'] ?? ''))) return;
    for (const field of fields) {
      const id = field === 'email' ? '' : String(row[field] ?? '');
      if (id) counts.set(id, (counts.get(id) ?? 0) + 1);
    }
  });
  return counts;
}
