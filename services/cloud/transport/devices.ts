// Where a computer and its phones meet when they are not on one network. A phone proves itself with `deviceToken`.
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { cloudPaths } from '#core/shared/addresses.ts';
import { largestBundle } from '#team/phone/shared/devices.ts';
import { _e2eEmailKey } from '#team/sharing/server/door.ts';
import { hashOf, type Caller } from '../callers.ts';
import { forAnyone, forInstalls, operation, Refusal, type Cloud, type Endpoint, type Limits, type Place } from '../cloud.ts';
import { dropDeviceKey, dropKey, keepKey, keyNode, publicKey } from './keys.ts';

const offerMs = 10 * 60_000;
const answeredKeptMs = 7 * 86_400_000;
const at = (op: string, limits?: Limits): Place => operation(cloudPaths.transportProxyUrl, op, limits);
const [hash, name] = [z.string().regex(/^[0-9a-f]{64}$/), z.string().min(1).max(100)];
const sealed = z.looseObject({ data: z.string() });

export const deviceTables = `
  CREATE TABLE IF NOT EXISTS transport_offers (
    codeHash TEXT PRIMARY KEY, email TEXT NOT NULL, installId TEXT NOT NULL, label TEXT NOT NULL, expiresAt INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS transport_devices (
    email TEXT NOT NULL, installId TEXT NOT NULL, id TEXT NOT NULL, tokenHash TEXT NOT NULL UNIQUE, about TEXT NOT NULL,
    PRIMARY KEY (email, installId, id));
  CREATE TABLE IF NOT EXISTS transport_bundles (
    email TEXT NOT NULL, installId TEXT NOT NULL, bundle TEXT NOT NULL, PRIMARY KEY (email, installId));
  CREATE TABLE IF NOT EXISTS transport_intents (
    email TEXT NOT NULL, installId TEXT NOT NULL, deviceId TEXT NOT NULL, id TEXT NOT NULL, e2e TEXT NOT NULL,
    answeredAt INTEGER, error TEXT, UNIQUE (email, installId, deviceId, id));`;

/** Ends a statement with the rows of one computer; the statement is given its `Caller`. */
const ofInstall = 'email = :email AND installId = :installId';

interface Phone extends Caller {
  deviceId: string;
}
function phoneOf({ db }: Cloud, deviceToken: string): Phone {
  const phone = db
    .prepare<[string], Phone>('SELECT email, installId, id AS deviceId FROM transport_devices WHERE tokenHash = ?')
    .get(hashOf(deviceToken));
  if (!phone) throw new Refusal(401, 'This phone is not paired.');
  return phone;
}

function keepDevice({ db }: Cloud, { email, installId }: Caller, id: string, tokenHash: string, about: object = {}): void {
  db.prepare('INSERT INTO transport_devices VALUES (?, ?, ?, ?, ?) ON CONFLICT DO NOTHING').run(
    email,
    installId,
    id,
    tokenHash,
    JSON.stringify(about),
  );
}

/**
 * A computer that is gone reads nothing any more: what is shared with its user waits for the key of their next one. Its phones
 * are told to pair with that, or what they park here would reach nobody.
 */
export function forgetComputer(cloud: Cloud, { email, installId }: Caller): void {
  const gone = cloud.db.prepare(`DELETE FROM transport_devices WHERE ${ofInstall} RETURNING id`).pluck().all({ email, installId });
  for (const id of [installId, ...(gone as string[])]) dropKey(cloud, _e2eEmailKey(email), id);
  for (const table of ['bundles', 'intents'])
    cloud.db.prepare(`DELETE FROM transport_${table} WHERE ${ofInstall}`).run({ email, installId });
}

/** A computer that leaves its organization sends its phones no more of what that shared; what waits for them goes too. */
export function forgetBundle({ db }: Cloud, { email, installId }: Caller): void {
  db.prepare(`DELETE FROM transport_bundles WHERE ${ofInstall}`).run({ email, installId });
}

function claim({ code, pub, platform }: { code: string; pub: string; platform?: string }, cloud: Cloud): object {
  const codeHash = hashOf(code.trim().toUpperCase());
  const offer = cloud.db
    .prepare<[string, number], Caller & { label: string }>('DELETE FROM transport_offers WHERE codeHash = ? AND expiresAt > ? RETURNING *')
    .get(codeHash, cloud.now());
  if (!offer) throw new Refusal(400, 'that pairing code is not recognised');
  const [deviceId, token] = [`Dev-${randomBytes(8).toString('hex')}`, randomBytes(24).toString('base64url')];
  const createdAt = new Date(cloud.now()).toISOString();
  keepDevice(cloud, offer, deviceId, hashOf(token), { label: offer.label, platform, pub, createdAt, codeHash });
  keepKey(cloud, _e2eEmailKey(offer.email), { installId: deviceId, pub }, true);
  const desktopPub = keyNode(cloud, _e2eEmailKey(offer.email))?.keys?.find(({ installId }) => installId === offer.installId)?.pub ?? '';
  return { ok: true, deviceId, token, desktopPub };
}

const ofComputers: Endpoint[] = [
  forInstalls(at('devicePairOffer'), { codeHash: hash, label: name }, (offer, { db, now }, caller) => {
    db.prepare('DELETE FROM transport_offers WHERE expiresAt <= ?').run(now());
    const keep = db.prepare('INSERT OR IGNORE INTO transport_offers VALUES (:codeHash, :email, :installId, :label, :expiresAt)');
    return { ok: keep.run({ ...offer, ...caller, expiresAt: now() + offerMs }).changes > 0 };
  }),
  forInstalls(
    at('registerDeviceInstall'),
    z.union([
      z.object({ deviceId: name, remove: z.literal(true) }),
      z.object({ deviceId: name, tokenHash: hash, codeHash: hash.optional() }),
    ]),
    (sent, cloud, caller) => {
      if ('remove' in sent) cloud.db.prepare(`DELETE FROM transport_devices WHERE id = ? AND ${ofInstall}`).run(sent.deviceId, caller);
      else {
        keepDevice(cloud, caller, sent.deviceId, sent.tokenHash);
        // The code was spent at the computer itself.
        cloud.db.prepare(`DELETE FROM transport_offers WHERE codeHash = ? AND ${ofInstall}`).run(sent.codeHash ?? '', caller);
      }
      return { ok: true };
    },
  ),
  forInstalls(
    at('publishDeviceKey'),
    z.union([z.object({ deviceId: name, remove: z.literal(true) }), z.object({ deviceId: name, pub: publicKey })]),
    (sent, cloud, { email }) => {
      if ('remove' in sent) dropDeviceKey(cloud, _e2eEmailKey(email), sent.deviceId);
      else keepKey(cloud, _e2eEmailKey(email), { installId: sent.deviceId, pub: sent.pub }, true);
      return { ok: true };
    },
  ),
  forInstalls(at('listDeviceInstalls'), {}, (_, { db }, caller) => {
    const rows = db
      .prepare<[Caller], { id: string; tokenHash: string; about: string }>(`SELECT * FROM transport_devices WHERE ${ofInstall}`)
      .all(caller);
    return { ok: true, devices: rows.map(({ id, tokenHash, about }) => ({ ...JSON.parse(about), id, tokenHash })) };
  }),
  forInstalls(at('deviceBundlePush', { maxBytes: largestBundle + 100_000 }), { bundle: sealed }, (sent, { db }, caller) => {
    const bundle = JSON.stringify(sent.bundle);
    db.prepare('INSERT OR REPLACE INTO transport_bundles VALUES (:email, :installId, :bundle)').run({ ...caller, bundle });
    return { ok: true, bytes: bundle.length };
  }),
  forInstalls(at('intentList'), {}, (_, { db }, caller) => {
    const waiting = `SELECT id, deviceId, e2e FROM transport_intents WHERE answeredAt IS NULL AND ${ofInstall} ORDER BY rowid LIMIT 100`;
    const rows = db.prepare<[Caller], { e2e: string }>(waiting).all(caller);
    return { ok: true, intents: rows.map((row) => ({ ...row, e2e: JSON.parse(row.e2e) })) };
  }),
  forInstalls(
    at('intentAck'),
    { id: name, deviceId: name, error: z.string().optional() },
    ({ error = '', ...intent }, { db, now }, caller) => {
      db.prepare('DELETE FROM transport_intents WHERE answeredAt < ?').run(now() - answeredKeptMs);
      const done = `UPDATE transport_intents SET answeredAt = :now, error = :error, e2e = '' WHERE id = :id AND deviceId = :deviceId AND ${ofInstall}`;
      return { ok: db.prepare(done).run({ ...intent, ...caller, error, now: now() }).changes > 0 };
    },
  ),
];

const deviceToken = z.string();
const ofPhones: Endpoint[] = [
  forAnyone(at('devicePairClaim'), { code: name, pub: publicKey, platform: name.optional() }, claim),
  forAnyone(at('deviceBundleGet'), { deviceToken }, (sent, cloud) => {
    const { email, installId } = phoneOf(cloud, sent.deviceToken);
    const bundle = cloud.db
      .prepare<[Caller], string>(`SELECT bundle FROM transport_bundles WHERE ${ofInstall}`)
      .pluck()
      .get({ email, installId });
    return { ok: true, bundle: JSON.parse(bundle ?? 'null') };
  }),
  forAnyone(at('intentPark'), { deviceToken, id: name, e2e: sealed }, ({ deviceToken, id, e2e }, cloud) => {
    const park = cloud.db.prepare('INSERT OR IGNORE INTO transport_intents VALUES (:email, :installId, :deviceId, :id, :e2e, NULL, NULL)');
    park.run({ ...phoneOf(cloud, deviceToken), id, e2e: JSON.stringify(e2e) });
    return { ok: true };
  }),
  forAnyone(at('intentStatus'), { deviceToken }, (sent, cloud) => {
    const state = `CASE WHEN answeredAt IS NULL THEN 'queued' WHEN error = '' THEN 'saved' ELSE 'error' END`;
    const own = `SELECT id, ${state} AS state, error FROM transport_intents WHERE deviceId = :deviceId AND ${ofInstall} ORDER BY rowid`;
    return { ok: true, intents: cloud.db.prepare(own).all(phoneOf(cloud, sent.deviceToken)) };
  }),
];

export const devices: Endpoint[] = [...ofComputers, ...ofPhones];
