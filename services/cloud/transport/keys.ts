import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { _e2eEmailKey, isRsaKey } from '#team/sharing/server/door.ts';
import { plainAddress, type KeyNode, type RecipientKey } from '#team/sharing/shared/transport.ts';
import { forInstalls, operation, type Cloud, type Endpoint, type Readdressed } from '../cloud.ts';
import { hasLeft } from './records.ts';
import { ownerReportId } from './settings.ts';

const path = cloudPaths.transportProxyUrl;

export const publicKey: z.ZodType<string> = z.string().max(4000).refine(isRsaKey, 'is no public RSA key');

export function keepKey({ db, now }: Cloud, addressKey: string, { installId, pub }: RecipientKey, isDevice = false): void {
  db.prepare('INSERT OR REPLACE INTO transport_keys VALUES (?, ?, ?, ?, ?)').run(
    addressKey,
    installId,
    pub,
    new Date(now()).toISOString(),
    Number(isDevice),
  );
}

/** Nothing more is sealed for a computer that reads another address now: who shares with the old one is told that nobody is there. */
export function dropKey({ db }: Cloud, addressKey: string, installId: string): void {
  db.prepare('DELETE FROM transport_keys WHERE addressKey = ? AND installId = ?').run(addressKey, installId);
}
/** Phones go along with their computer: what is sealed for them alone at the old address would seem to have arrived. */
export function moveDeviceKeys({ db }: Cloud, { from, to, installId }: Readdressed): void {
  db.prepare(
    `UPDATE OR REPLACE transport_keys SET addressKey = ? WHERE addressKey = ? AND isDevice
      AND installId IN (SELECT id FROM transport_devices WHERE email = ? AND installId = ?)`,
  ).run(_e2eEmailKey(to), _e2eEmailKey(from), to, installId);
}
export function dropDeviceKey({ db }: Cloud, addressKey: string, deviceId: string): void {
  db.prepare('DELETE FROM transport_keys WHERE addressKey = ? AND installId = ? AND isDevice').run(addressKey, deviceId);
}

/** The computer that published last comes first, the phones last. */
export function keyNode({ db }: Cloud, addressKey: string): KeyNode | null {
  const rows = db
    .prepare<[string], RecipientKey & { at: string }>(
      'SELECT installId, pub, at FROM transport_keys WHERE addressKey = ? ORDER BY isDevice, at DESC',
    )
    .all(addressKey);
  return rows[0] ? { ...rows[0], keys: rows.map(({ installId, pub }) => ({ installId, pub })) } : null;
}

export const keys: Endpoint[] = [
  forInstalls(operation(path, 'publishPubKey'), { pub: publicKey }, ({ pub }, cloud, { email, installId }) => {
    // A request from before the computer's user verified another address may come after: nobody would read what is sealed for it.
    if (!hasLeft(cloud, { email, installId })) keepKey(cloud, _e2eEmailKey(email), { installId, pub });
    return { ok: true };
  }),
  forInstalls(operation(path, 'pubKeys'), { address: z.string().transform(plainAddress) }, ({ address }, cloud) => {
    const isOwner = address === plainAddress(ownerReportId(cloud));
    return { ok: true, keys: [], ...keyNode(cloud, _e2eEmailKey(isOwner ? (cloud.setting('OWNER_EMAIL') ?? '') : address)) };
  }),
];
