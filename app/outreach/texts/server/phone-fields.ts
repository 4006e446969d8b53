import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import type { Incoming } from '#core/server/store.ts';
import { _zvPhoneFieldFmt, phoneFields } from '../shared/phone.ts';

const fields = [...phoneFields, 'companyPhone', 'fax'];
const tables = ['contact', 'lead', 'company', 'partner'] as const;

/** So that two records never differ in the punctuation of a number alone. */
export function formatPhones({ record }: Incoming): void {
  for (const field of fields) if (typeof record[field] === 'string') record[field] = _zvPhoneFieldFmt(record[field]);
}

/** Once, for what was stored before. */
export async function formatStoredPhones({ store, loadConfig, saveConfig }: App): Promise<void> {
  if (loadConfig().phonesFormatted) return;
  for (const table of tables)
    for (const row of await store.findLiteSoon(table, fields)) {
      await pause();
      const differs = fields.some((field) => typeof row[field] === 'string' && row[field] !== _zvPhoneFieldFmt(row[field]));
      if (differs) await store.patch(table, row.id, {}, { actor: 'system' });
    }
  await saveConfig({ phonesFormatted: true });
}
