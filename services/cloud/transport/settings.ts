// What the maker sets for every install, under the owner secret: the services' addresses, a message and texts to offer.
import { z } from 'zod';
import { sameSecret } from '#core/server/http/secret.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';

export const settingTables = 'CREATE TABLE IF NOT EXISTS transport_settings (name TEXT PRIMARY KEY, value TEXT NOT NULL);';

export function readSettings({ db }: Cloud): Record<string, unknown> {
  const rows = db.prepare<[], { name: string; value: string }>('SELECT name, value FROM transport_settings').all();
  return Object.fromEntries(rows.map(({ name, value }) => [name, JSON.parse(value)]));
}
export function readSetting<Value>({ db }: Cloud, name: string): Value | undefined {
  const value = db.prepare<[string], string>('SELECT value FROM transport_settings WHERE name = ?').pluck().get(name);
  return value === undefined ? undefined : (JSON.parse(value) as Value);
}
export function keepSetting({ db }: Cloud, name: string, value: unknown): void {
  if (value === undefined || value === null || value === '') db.prepare('DELETE FROM transport_settings WHERE name = ?').run(name);
  else db.prepare('INSERT OR REPLACE INTO transport_settings VALUES (?, ?)').run(name, JSON.stringify(value));
}

/** The install that reports are addressed to. */
export function ownerReportId(cloud: Cloud): string {
  return String(readSetting(cloud, 'ownerReportId') ?? cloud.setting('OWNER_REPORT_ID') ?? '');
}

/** Whoever knows the secret reads and releases the reports that all installs send to the owner's. */
export function isOwnerSecret(ownerSecret: string | undefined, { setting }: Cloud): boolean {
  return sameSecret(ownerSecret ?? '', setting('OWNER_SECRET') ?? '');
}

/** Refuses whoever does not know the secret. */
export function ownersOnly(ownerSecret: string, cloud: Cloud): void {
  if (!isOwnerSecret(ownerSecret, cloud)) throw new Refusal(403, 'That is not the owner secret.');
}

const settable = [
  'transportProxyUrl',
  'transportProxyUrlAlt',
  'aiProxyUrl',
  'systemEmailUrl',
  'ownerReportId',
  'systemMessage',
  'messageTemplates',
];
const path = z.string().regex(/^config(\/\w+)?$/);

function ownerSet(sent: { ownerSecret: string; path: string; value?: unknown; merge?: boolean }, cloud: Cloud): object {
  ownersOnly(sent.ownerSecret, cloud);
  const [, name] = sent.path.split('/');
  const values = name ? { [name]: sent.value } : (Object(sent.value) as Record<string, unknown>);
  const unknown = Object.keys(values).find((key) => !settable.includes(key));
  if (unknown) throw new Refusal(400, `There is no setting ${unknown}.`);
  cloud.db.transaction(() => {
    if (!name && !sent.merge)
      cloud.db.prepare('DELETE FROM transport_settings WHERE name IN (SELECT value FROM json_each(?))').run(JSON.stringify(settable));
    for (const [key, value] of Object.entries(values)) keepSetting(cloud, key, value);
  })();
  return { ok: true };
}

export const settings: Endpoint[] = [
  forAnyone(
    operation(cloudPaths.transportProxyUrl, 'ownerSet'),
    { ownerSecret: z.string(), path, value: z.unknown().optional(), merge: z.boolean().optional() },
    ownerSet,
  ),
];
/** What any install may read. */
export const publicSettings = (cloud: Cloud): Record<string, unknown> =>
  Object.fromEntries(Object.entries(readSettings(cloud)).filter(([name]) => settable.includes(name)));
