import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { Caller } from '../callers.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { isOwnerSecret, ownerReportId } from './settings.ts';

const path = cloudPaths.transportProxyUrl;
export const largestRecord: number = 24 * 1024 * 1024;

const short = z.string().min(1).max(320);
type Addressed = { toEmail: string };
export const addressed: z.ZodType<Addressed> = z.looseObject({ id: short, kind: short, toEmail: short.transform(plainAddress) });

/** Keys sort by age, as those of the database do. */
export const keyOf = (n: number | bigint): string => `r${String(n).padStart(12, '0')}`;
export const numberOf = (key: string): number => Number(/^r(\d{12})$/.exec(key)?.[1] ?? -1);

export function keepRecord({ db }: Cloud, record: Addressed): string {
  return keyOf(
    db.prepare('INSERT INTO transport_records (toEmail, record) VALUES (?, ?)').run(record.toEmail, JSON.stringify(record)).lastInsertRowid,
  );
}

interface Pull {
  address?: string;
  ownerSecret?: string;
  except?: string[];
}

function pull({ address: given, ownerSecret, except = [] }: Pull, cloud: Cloud, caller: Caller): object {
  const { db } = cloud;
  const address = plainAddress(given) || caller.email;
  const isOwner = address === plainAddress(ownerReportId(cloud)) && isOwnerSecret(ownerSecret, cloud);
  if (address !== caller.email && !isOwner) throw new Refusal(403, 'These records are not addressed to you.');
  const rows = db
    .prepare<[string, string], { n: number; record: string }>(
      'SELECT n, record FROM transport_records WHERE toEmail = ? AND n NOT IN (SELECT value FROM json_each(?)) ORDER BY n',
    )
    .all(address, JSON.stringify(except.map(numberOf)));
  return { ok: true, records: rows.map(({ n, record }) => ({ ...JSON.parse(record), _k: keyOf(n) })) };
}

export const records: Endpoint[] = [
  forInstalls(operation(path, 'push', { maxBytes: largestRecord }), { record: addressed }, ({ record }, cloud, { email, installId }) => {
    const stamped = { ...record, fromEmail: email, fromInstallId: installId };
    return { ok: true, key: keepRecord(cloud, stamped) };
  }),
  forInstalls(
    operation(path, 'pull'),
    { address: z.string().optional(), ownerSecret: z.string().optional(), except: z.array(z.string()).optional() },
    pull,
  ),
  forInstalls(
    operation(path, 'ack'),
    { keys: z.array(z.string()).max(500), ownerSecret: z.string().optional() },
    ({ keys, ownerSecret }, cloud, { email }) => {
      const toOwner = isOwnerSecret(ownerSecret, cloud) ? plainAddress(ownerReportId(cloud)) : email;
      const remove = cloud.db.prepare('DELETE FROM transport_records WHERE toEmail IN (?, ?) AND n IN (SELECT value FROM json_each(?))');
      return { ok: true, deleted: remove.run(email, toOwner, JSON.stringify(keys.map(numberOf))).changes };
    },
  ),
];
