// What the maker sets for every install, under the owner secret: the services' addresses, a message and texts to offer.
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import type { Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { callerAddress } from '../caller-address.ts';
import { forAnyone, forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { minute, spend } from '../rooms/room.ts';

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

const guesses = { most: 60, perMs: 10 * minute };

/** Whoever knows the secret reads and releases the reports that all installs send to the owner's. Wrong ones are counted by where they come from. */
export function isOwnerSecret(ownerSecret: string | undefined, cloud: Cloud, { req }: Asked): boolean {
  if (!ownerSecret) return false;
  const guesser = `owner secret ${callerAddress(req, cloud)}`;
  spend(cloud, guesser, guesses, 0);
  const isRight = sameSecret(ownerSecret, cloud.setting('OWNER_SECRET') ?? '');
  if (!isRight) spend(cloud, guesser, guesses);
  return isRight;
}

export function ownersOnly(ownerSecret: string | undefined, cloud: Cloud, asked: Asked): void {
  if (!cloud.setting('OWNER_SECRET')) throw new Refusal(503, 'This cloud was started without an owner secret.');
  if (!isOwnerSecret(ownerSecret, cloud, asked)) throw new Refusal(403, 'That is not the owner secret.');
}

/** For the owner's console: what is sent bears the owner secret beside the install's own proof. */
export function forOwner<Sent>(op: string, shape: Shape<Sent>, work: (sent: Sent, cloud: Cloud) => unknown): Endpoint {
  const schema = z.object({ ...(shape as z.ZodRawShape), ownerSecret: z.string() }) as unknown as z.ZodType<Sent & { ownerSecret: string }>;
  return forInstalls(operation(cloudPaths.transportProxyUrl, op), schema, (sent, cloud, _caller, asked) => {
    ownersOnly(sent.ownerSecret, cloud, asked);
    return work(sent, cloud);
  });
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

function ownerSet(sent: { ownerSecret: string; path: string; value?: unknown; merge?: boolean }, cloud: Cloud, asked: Asked): object {
  ownersOnly(sent.ownerSecret, cloud, asked);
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
