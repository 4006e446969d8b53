// A reader takes the zone home: once by mail, or whenever something new lands on it.
import { z } from 'zod';
import { plainPage } from '#core/server/http/plain-page.ts';
import { _feedUrlOk } from '#core/server/outbound/address.ts';
import { blocksOn } from '#zones/hub/shared/blocks.ts';
import { subscribedMark } from '#zones/reader-page/shared/links.ts';
import { forAnyone, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forReaders, liveRoom, type Reader } from './gate.ts';
import { leaveLine, leavePath, linkFor, mailReader, pushKeys, titleOf } from './notices.ts';
import { conversationOf, homeMarksOf } from './readers.ts';
import { cutTo, functionPath, mailAddress, payloadOf, randomHex } from './room.ts';
import { qaText, zoneText } from './zone-text.ts';

const mostOfRoom = 200;

/** A personal link is mailed only to the one whom it names. */
function refFor({ ref, viewer }: Reader, email: string): string {
  return viewer?.email?.toLowerCase() === email ? ref : '';
}

function checkPlace({ db }: Cloud, table: 'room_subscribers' | 'room_devices', { room }: Reader): void {
  const count = db.prepare(`SELECT count(*) FROM ${table} WHERE room = ?`).pluck().get(room.token) as number;
  if (count >= mostOfRoom) throw new Refusal(409, 'This room takes no more subscribers.');
}

/** Whoever gives another address in the same browser changes theirs, and wants no mail at the first any more. */
function changeAddress({ db }: Cloud, { room: { token }, device }: Reader, email: string, isNew: boolean): void {
  const before = db.prepare('DELETE FROM room_choices WHERE room = ? AND device = ? RETURNING email').pluck().get(token, device);
  if (before !== email) db.prepare('DELETE FROM room_subscribers WHERE room = ? AND email = ?').run(token, before);
  // One that was there already may be somebody else's: the next change must not take it away.
  if (isNew || before === email) db.prepare('INSERT INTO room_choices VALUES (?, ?, ?)').run(token, device, email);
}

async function subscribe({ email }: { email: string }, cloud: Cloud, reader: Reader): Promise<object> {
  const { db } = cloud;
  const { room } = reader;
  const known = db.prepare('SELECT leave FROM room_subscribers WHERE room = ? AND email = ?').pluck().get(room.token, email) as
    | string
    | undefined;
  if (!known) checkPlace(cloud, 'room_subscribers', reader);
  const leave = known ?? randomHex(16);
  const ref = refFor(reader, email);
  await mailReader(cloud, room, {
    to: email,
    subject: `You’re subscribed to ${titleOf(payloadOf(cloud, room))}`,
    text: `You will get one short email whenever this room is updated.\n\n${linkFor(cloud, room, ref)}\n\n${leaveLine(cloud, leave)}`,
  });
  db.prepare('INSERT OR REPLACE INTO room_subscribers VALUES (?, ?, ?, ?)').run(room.token, email, ref, leave);
  if (reader.device) changeAddress(cloud, reader, email, !known);
  return {};
}

interface Wanted {
  email: string;
  scope: string;
  /** Where the reader is. */
  day?: string | undefined;
}

async function emailMe({ email, scope, day }: Wanted, cloud: Cloud, reader: Reader): Promise<object> {
  const { room, viewer } = reader;
  const published = payloadOf(cloud, room);
  const payload = { ...published, ...(day && published.blocks && { blocks: blocksOn(published.blocks, day) }) };
  const marks = homeMarksOf(cloud, reader);
  const fits = payload.fits?.filter(({ id }) => !marks?.[id]?.iHid);
  const qa = qaText(payload, conversationOf(cloud, room), viewer);
  const [subject, parts] =
    scope === 'qa'
      ? [`Questions & answers: ${titleOf(payload)}`, [qa || 'Nobody has asked a question yet.']]
      : [titleOf(payload), [zoneText({ ...payload, fits }, viewer), qa]];
  await mailReader(cloud, room, {
    to: email,
    subject,
    text: [...parts, linkFor(cloud, room, refFor(reader, email))].filter(Boolean).join('\n\n'),
  });
  return {};
}

const sub = z.object({
  endpoint: z
    .string()
    .max(2000)
    .refine((url) => url.startsWith('https://') && _feedUrlOk(url), 'This is no push service.'),
  keys: z.object({ p256dh: z.string().max(200), auth: z.string().max(100) }),
});

export const subscriptionEndpoints: Endpoint[] = [
  forReaders('roomSubscribe', { email: mailAddress }, subscribe),
  forReaders('roomEmailMe', { email: mailAddress, scope: cutTo(10), day: z.iso.date().optional() }, emailMe),
  forReaders('roomPushSubscribe', { sub }, ({ sub: { endpoint, keys } }, cloud, reader) => {
    checkPlace(cloud, 'room_devices', reader);
    cloud.db
      .prepare('INSERT OR REPLACE INTO room_devices VALUES (?, ?, ?, ?)')
      .run(reader.room.token, endpoint, reader.ref, JSON.stringify(keys));
    return {};
  }),
  forReaders('roomPushLeave', { endpoint: z.string().max(2000) }, ({ endpoint }, { db }, { room }) => {
    db.prepare('DELETE FROM room_devices WHERE room = ? AND endpoint = ?').run(room.token, endpoint);
    return {};
  }),
  // The page sends no password with this, and the key is public: a zone that is up is enough.
  forAnyone(operation(functionPath, 'roomPushKey'), { room: z.string() }, ({ room }, cloud) => {
    liveRoom(cloud, room);
    return { ok: true, enabled: true, key: pushKeys(cloud).publicKey };
  }),
  // Mail scanners follow links, so leaving takes a press.
  forAnyone({ method: 'GET', path: `${leavePath}/:leave` }, {}, () =>
    plainPage(200, 'No more emails about this room?', '', '<form method="post"><button>Unsubscribe</button></form>'),
  ),
  forAnyone({ method: 'POST', path: `${leavePath}/:leave`, rawBody: true }, { leave: z.string() }, ({ leave }, cloud) => {
    const room = cloud.db.prepare('DELETE FROM room_subscribers WHERE leave = ? RETURNING room').pluck().get(leave) as string | undefined;
    // The room says "Subscribed" by a mark in the reader's browser.
    const unmark = room && `<script>localStorage.removeItem(${JSON.stringify(subscribedMark + room)})</script>`;
    return plainPage(200, 'You’re unsubscribed', 'You get no more emails about this room.', unmark);
  }),
];
