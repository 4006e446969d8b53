// Who may read a zone: its owner by the preview key, the browser that took a personal link, whoever knows the password;
// and where it requires an account, only its viewers by theirs.
import { scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import type { ReaderEnvelope, ReaderOperations } from '#zones/hub/shared/operations.ts';
import type { Viewer, Viewers } from '#zones/hub/shared/payload.ts';
import { closesAt } from '#zones/hub/shared/zone.ts';
import { callerAddress } from '../caller-address.ts';
import { hashOf } from '../callers.ts';
import { forAnyone, operation, Refusal, type Cloud, type Endpoint, type Limits } from '../cloud.ts';
import { accountAddress } from './accounts.ts';
import { cutTo, findRoom, functionPath, isoNow, minute, payloadOf, randomHex, spend, type Room } from './room.ts';

export interface Reader {
  room: Room;
  /** Empty unless the zone knows it. */
  ref: string;
  viewer?: Viewer;
  isOwner: boolean;
  /** The hash of the browser's id, and the page load; either may be empty. */
  device: string;
  sid: string;
  /** Where the request came from, for allowances. */
  from: string;
}

const derive = promisify<string, string, number, Buffer>(scrypt);
const guesses = { most: 10, perMs: 10 * minute };
const mostVerdicts = 2000;
/** An open page sends its password every few seconds: each is worked out, and counted as a guess, once. */
const verdicts = new WeakMap<Cloud, Map<string, Promise<boolean>>>();

/** `passwordHash` is the SHA-256 that the app sends. */
export async function sealPassword(passwordHash: string, salt: string = randomHex(16)): Promise<string> {
  return `${salt}:${(await derive(passwordHash, salt, 32)).toString('hex')}`;
}

function knowsPassword(cloud: Cloud, room: Room, password: string, from: string): Promise<boolean> {
  const kept = verdicts.get(cloud) ?? verdicts.set(cloud, new Map()).get(cloud)!;
  const key = hashOf(`${room.password}:${password}`);
  spend(cloud, `guess ${room.token} ${from}`, guesses, kept.has(key) ? 0 : 1);
  if (kept.size >= mostVerdicts) kept.clear();
  const verdict =
    kept.get(key) ?? sealPassword(hashOf(password), room.password.split(':')[0]).then((sealed) => sameSecret(sealed, room.password));
  kept.set(key, verdict);
  return verdict;
}

export function viewersOf(room: Room): Map<string, Viewer> {
  return new Map(Object.entries(JSON.parse(room.viewers) as Viewers));
}

/** The reference of the reader who was invited under an address. */
export function invitedAs(room: Room, email: string): string | undefined {
  return [...viewersOf(room)].find(([, viewer]) => viewer.email?.toLowerCase() === email)?.[0];
}

/** The first browser to open a personal link takes it. */
function holdsLink(cloud: Cloud, { room, ref, device }: Reader): boolean {
  if (!device) return false;
  cloud.db.prepare('INSERT OR IGNORE INTO room_links VALUES (?, ?, ?, ?)').run(room.token, ref, device, isoNow(cloud));
  return cloud.db.prepare('SELECT device FROM room_links WHERE room = ? AND ref = ?').pluck().get(room.token, ref) === device;
}

export function liveRoom(cloud: Cloud, token: string): Room {
  const room = findRoom(cloud, token);
  if (!room || room.downAt) throw new Refusal(404, 'This room isn’t available any more.', { gone: true });
  return room;
}

/** The reference of the viewer whose account is signed in; nothing for a reader without one, where the zone allows that. */
async function accountRef(cloud: Cloud, room: Room, idToken: string | undefined, from: string): Promise<string | undefined> {
  if (!idToken && !room.needsAccount) return undefined;
  const email = idToken && (await accountAddress(cloud, idToken, from));
  if (!email) throw new Refusal(401, 'Sign in to open this room.', { needSignIn: true });
  const ref = invitedAs(room, email);
  if (!ref && room.needsAccount) throw new Refusal(403, 'This account is not on this room.', { needSignIn: true, notOnRoom: true });
  return ref;
}

/** Whether a personal link was withdrawn; the browser that took it gets in by the plain link no more either. */
function isTakenOff({ db }: Cloud, { room, device }: Reader, ref: string): boolean {
  const sql = `SELECT 1 FROM room_removed AS gone WHERE room = :room AND (ref = :ref OR EXISTS (
    SELECT 1 FROM room_links AS link WHERE link.room = gone.room AND link.ref = gone.ref AND link.device = :device AND :device != ''))`;
  return db.prepare(sql).get({ room: room.token, ref, device }) !== undefined;
}

async function checkPassword(cloud: Cloud, room: Room, password: string | null | undefined, from: string): Promise<void> {
  if (password && (await knowsPassword(cloud, room, password, from))) return;
  const why = password
    ? 'That password no longer opens this room. Load the page again to enter the new one.'
    : 'This room needs a password first.';
  throw new Refusal(401, why, { needPassword: true });
}

async function admit(cloud: Cloud, sent: ReaderEnvelope, from: string): Promise<Reader> {
  const room = liveRoom(cloud, sent.room);
  const isOwner = sameSecret(sent.pk ?? '', room.previewKey);
  const signedIn = isOwner ? undefined : await accountRef(cloud, room, sent.idToken, from);
  const given = signedIn || sent.viewer || sent.ref || '';
  const guest = cloud.db
    .prepare<[string, string], { name: string; email: string }>('SELECT name, email FROM room_guests WHERE room = ? AND ref = ?')
    .get(room.token, given);
  // A guest who has been invited since is that reader: they have shown that the address is theirs.
  const ref = (guest && invitedAs(room, guest.email)) || given;
  const invited = viewersOf(room).get(ref);
  const viewer = invited ?? guest;
  const reader = { room, ref: viewer ? ref : '', viewer, isOwner, device: sent.dev ? hashOf(sent.dev) : '', sid: sent.sid ?? '', from };
  if (isOwner) return reader;
  if (!signedIn && !viewer && isTakenOff(cloud, reader, ref)) throw new Refusal(403, 'You are not on this page any more.', { gone: true });

  const isKnown = Boolean(signedIn) || (invited !== undefined && holdsLink(cloud, reader));
  if (!isKnown && room.password) await checkPassword(cloud, room, sent.password, from);
  // It may have been taken down while the password was worked out.
  if (closesAt(liveRoom(cloud, room.token)) < cloud.now()) {
    const { title, sharedBy } = payloadOf(cloud, room);
    throw new Refusal(410, 'This room has expired.', { expired: true, title, sharedBy });
  }
  return reader;
}

const id = cutTo(80)
  .nullable()
  .transform((text) => text ?? '');
const envelope = {
  room: z.string(),
  password: z.string().max(1000).nullish(),
  ref: id,
  viewer: id,
  dev: id,
  sid: id,
  pk: id,
  idToken: z.string().max(8000).optional(),
  once: id,
};

type Sent<Op extends keyof ReaderOperations> = ReaderOperations[Op]['sent'];
type Answer<Op extends keyof ReaderOperations> = ReaderOperations[Op]['answer'];

/** An operation of the zone page; its work is reached only by a reader who is let in. */
export function forReaders<Op extends keyof ReaderOperations, Read extends Sent<Op>>(
  op: Op,
  shape: Shape<Read>,
  work: (sent: Read & ReaderEnvelope, cloud: Cloud, reader: Reader) => Answer<Op> | Promise<Answer<Op>>,
  limits?: Limits,
): Endpoint {
  const schema = z.object({ ...envelope, ...(shape as z.ZodRawShape) }) as unknown as z.ZodType<Read & ReaderEnvelope>;
  return forAnyone(operation(functionPath, op, limits), schema, async (sent, cloud, { req }) => {
    const reader = await admit(cloud, sent, callerAddress(req, cloud));
    return { ok: true, ...(await work(sent, cloud, reader)) };
  });
}
