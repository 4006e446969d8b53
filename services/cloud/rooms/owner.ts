// What the owner's app asks about its rooms.
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { Shape } from '#core/server/feature.ts';
import type { Act, ReaderMarks } from '#zones/hub/shared/acts.ts';
import type { LocalRecord, OwnerOp, OwnerOperations } from '#zones/hub/shared/operations.ts';
import { referenceForm, type ZonePayload } from '#zones/hub/shared/payload.ts';
import { closesAt } from '#zones/hub/shared/zone.ts';
import type { Caller } from '../callers.ts';
import { sameSecret } from '#core/server/http/secret.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint, type Limits } from '../cloud.ts';
import { isHeirOf } from '../organization/index.ts';
import { sinceMoved } from '../transport/records.ts';
import { sealPassword } from './gate.ts';
import { tellOfChange } from './news.ts';
import { tellSubscribers } from './notices.ts';
import { approvedFor } from './approvals.ts';
import { colleaguesAnswers, isFollower, leavePage, managersRoom, publishersOf, sharedRoom, takePart } from './shared-pages.ts';
import {
  addAct,
  cutTo,
  findRoom,
  functionPath,
  isoNow,
  mailAddress,
  megabyte,
  payloadOf,
  previewKeyOf,
  randomHex,
  takenAs,
  type Room,
} from './room.ts';

type Sent<Op extends OwnerOp> = OwnerOperations[Op]['sent'];
type Answer<Op extends OwnerOp> = OwnerOperations[Op]['answer'];

const actsAtOnce = 500;
const tablesOfRoom = [
  'pages',
  'news',
  'choices',
  'parts',
  'acts',
  'grants',
  'links',
  'guests',
  'sent_codes',
  'visits',
  'time',
  'subscribers',
  'devices',
  'removed',
  'approvals',
];

export function forOwners<Op extends OwnerOp>(
  op: Op,
  shape: Shape<Sent<Op>>,
  work: (sent: Sent<Op>, cloud: Cloud, caller: Caller) => Answer<Op> | Promise<Answer<Op>>,
  limits?: Limits,
): Endpoint {
  return forInstalls(operation(functionPath, op, limits), shape, async (sent, cloud, caller) => ({
    ok: true,
    ...(await work(sent, cloud, caller)),
  }));
}

/** Somebody else's room is answered like one that is not there. */
export function ownRoom(cloud: Cloud, { email }: Caller, token: string): Room {
  const room = findRoom(cloud, token);
  if (room?.owner !== email) throw new Refusal(404, 'room not found');
  return room;
}

function keepPayload(cloud: Cloud, { token }: Room, payload: ZonePayload): void {
  const { db } = cloud;
  const viewers = JSON.stringify(payload.viewers ?? {});
  db.prepare('UPDATE rooms SET build = ?, viewers = ?, needsAccount = ?, updatedAt = ? WHERE token = ?').run(
    payload.publishedAt ?? '',
    viewers,
    Number(payload.requireSignIn === true),
    isoNow(cloud),
    token,
  );
  db.prepare('INSERT INTO room_pages (room, payload) VALUES (?, ?) ON CONFLICT DO UPDATE SET payload = excluded.payload').run(
    token,
    JSON.stringify(payload),
  );
}

/** Without a word about the chat, it stays as it is. */
function keepChat({ db }: Cloud, { token }: Room, ask: object | null | undefined): void {
  if (ask !== undefined) db.prepare('UPDATE room_pages SET ask = ? WHERE room = ?').run(ask && JSON.stringify(ask), token);
}

/** The personal link of a reader who was taken off a Work Zone opens it no more; it does again once they are back. */
function closeLinks({ db }: Cloud, { token, viewers }: Room, { zoneKind, viewers: now = {} }: ZonePayload): void {
  if (zoneKind !== 'work') return;
  const gone = Object.keys(JSON.parse(viewers) as object).filter((ref) => !Object.hasOwn(now, ref));
  for (const ref of gone) db.prepare('INSERT OR IGNORE INTO room_removed VALUES (?, ?)').run(token, ref);
  for (const ref of Object.keys(now)) db.prepare('DELETE FROM room_removed WHERE room = ? AND ref = ?').run(token, ref);
}

function newRoom(cloud: Cloud, { email }: Caller, token = randomHex(16)): Room {
  const sql =
    "INSERT INTO rooms (token, owner, previewKey, build, viewers, createdAt, updatedAt) VALUES (?, ?, ?, '', '{}', ?, '') RETURNING *";
  return cloud.db.prepare(sql).get(token, email, previewKeyOf(cloud, token), isoNow(cloud)) as Room;
}

/** A page that was published after the backup which was put back here. */
function lostRoom(cloud: Cloud, caller: Caller, { room, lost, passwordHash }: Sent<'roomPublish'>): Room | undefined {
  if (!lost || findRoom(cloud, room) || !sameSecret(lost.previewKey, previewKeyOf(cloud, room))) return undefined;
  if (cloud.db.prepare('SELECT 1 FROM room_erased WHERE token = ?').get(room)) return undefined;
  if (lost.passwordSet && passwordHash === undefined)
    throw new Refusal(409, 'The service has lost this page and its password. Enter a password again, then publish.');
  return newRoom(cloud, caller, room);
}

/** The page that an install published first and heard no answer of: it asks for a new one, from the same record. */
function unheardRoom({ db }: Cloud, { email }: Caller, local?: LocalRecord): Room | undefined {
  return local && db.prepare<[string, string], Room>("SELECT * FROM rooms WHERE owner = ? AND local ->> 'id' = ?").get(email, local.id);
}

/** Whether readers find something else than before: a page that was published again as it was is no news, nor is who may read it, nor the timeline, which writes itself. */
function hasNews(cloud: Cloud, room: Room, payload: ZonePayload): boolean {
  if (!room.build || room.downAt) return true;
  const shown = (one: ZonePayload): ZonePayload => ({ ...one, publishedAt: '', viewers: {}, autoEvents: [] });
  return !isDeepStrictEqual(shown(payloadOf(cloud, room)), shown(payload));
}

async function publish(sent: Sent<'roomPublish'>, cloud: Cloud, caller: Caller): Promise<Answer<'roomPublish'>> {
  const { db } = cloud;
  const { payload, passwordHash, lost, local, notice, quiet, told } = sent;
  const password = passwordHash && (await sealPassword(passwordHash));
  const [token, isChanged] = db.transaction(() => {
    const back = lostRoom(cloud, caller, sent);
    const expiresAt = sent.expiresAt ?? (back && lost?.expiresAt);
    const colleagues = managersRoom(cloud, caller, payload);
    // Who comes back to the organization is on its page again.
    const again = colleagues?.token === sent.room ? colleagues : undefined;
    const room = sent.room
      ? (back ?? again ?? sharedRoom(cloud, caller, sent.room))
      : (colleagues ?? unheardRoom(cloud, caller, local) ?? newRoom(cloud, caller));
    const page = takePart(cloud, room, caller, { payload, ask: sent.ask });
    const isChanged = hasNews(cloud, room, page.payload);
    closeLinks(cloud, room, page.payload);
    keepPayload(cloud, room, page.payload);
    db.prepare(
      `UPDATE rooms SET downAt = '', password = coalesce(?, password), expiresAt = coalesce(?, expiresAt), local = coalesce(?, local) WHERE token = ?`,
    ).run(password ?? null, expiresAt ?? null, local ? JSON.stringify(local) : null, room.token);
    keepChat(cloud, room, page.ask);
    return [room.token, isChanged] as const;
  })();
  const room = sharedRoom(cloud, caller, token);
  const isOpen = !quiet && !(closesAt(room) < cloud.now());
  let notified = 0;
  if (isOpen && notice) notified = await tellSubscribers(cloud, room, payload, { ...notice, told });
  else if (isOpen && isChanged) notified = await tellOfChange(cloud, room, payload, told);
  return { room: room.token, previewKey: room.previewKey, passwordSet: room.password !== '', notified };
}

/** The others' part of a page stays up when one of them leaves it; true when there is one. */
export function leaveTo(cloud: Cloud, caller: Caller, room: Room): boolean {
  const left = leavePage(cloud, room, caller);
  if (!left) return false;
  keepPayload(cloud, room, left.payload);
  keepChat(cloud, room, left.ask);
  return true;
}

/** Asked until it is confirmed, so a room that is gone already is no failure. */
function takeDown({ room }: Sent<'roomDelete'>, cloud: Cloud, caller: Caller): object {
  if (!findRoom(cloud, room)) return {};
  cloud.db.transaction(() => {
    const own = sharedRoom(cloud, caller, room);
    if (!leaveTo(cloud, caller, own)) cloud.db.prepare('UPDATE rooms SET downAt = ? WHERE token = ?').run(isoNow(cloud), own.token);
  })();
  return {};
}

function erase({ room }: Sent<'roomErase'>, cloud: Cloud, caller: Caller): object {
  if (!findRoom(cloud, room)) return {};
  const { db } = cloud;
  const { token } = sharedRoom(cloud, caller, room);
  db.transaction(() => {
    if (leaveTo(cloud, caller, sharedRoom(cloud, caller, room))) return;
    for (const table of tablesOfRoom) db.prepare(`DELETE FROM room_${table} WHERE room = ?`).run(token);
    db.prepare("DELETE FROM room_files WHERE shelf = 'drop' AND holder = ?").run(token);
    db.prepare("DELETE FROM room_names WHERE kind = 'zone' AND target = ?").run(token);
    db.prepare('DELETE FROM rooms WHERE token = ?').run(token);
    db.prepare('INSERT OR IGNORE INTO room_erased VALUES (?)').run(token);
  })();
  return {};
}

/** A colleague's computer that replaces a lost one becomes the owner; the page, its name and its files stay where they are. */
function moveIn(cloud: Cloud, { email }: Caller, { token, owner }: Room): void {
  const { db } = cloud;
  const moved = { token, owner, email };
  db.transaction(() => {
    db.prepare(
      `INSERT OR IGNORE INTO room_files SELECT shelf, @email, h, mime, wantedMs, bytes FROM room_files
      WHERE holder = @owner AND shelf IN ('media', 'doc')
        AND EXISTS (SELECT 1 FROM room_pages WHERE room = @token AND instr(payload, h))`,
    ).run(moved);
    db.prepare('UPDATE OR IGNORE room_parts SET owner = @email WHERE room = @token AND owner = @owner').run(moved);
    db.prepare("UPDATE room_names SET owner = @email WHERE kind = 'zone' AND target = @token").run(moved);
    db.prepare('UPDATE rooms SET owner = @email WHERE token = @token').run(moved);
  })();
}

function takeOver({ room: token }: Sent<'roomTakeOver'>, cloud: Cloud, caller: Caller): Answer<'roomTakeOver'> {
  const left = findRoom(cloud, token);
  if (left && left.owner !== caller.email && isHeirOf(cloud, caller, left.owner)) moveIn(cloud, caller, left);
  const own = ownRoom(cloud, caller, token);
  const { previewKey, createdAt, updatedAt } = own;
  const local = own.local ? (JSON.parse(own.local) as LocalRecord) : undefined;
  return { payload: payloadOf(cloud, own), meta: { local, previewKey, passwordSet: own.password !== '', createdAt, updatedAt } };
}

function marksOf({ db }: Cloud, token: string): ReaderMarks {
  const pairs = <Value>(sql: string): Record<string, Value> => Object.fromEntries(db.prepare(sql).raw().all(token) as [string, Value][]);
  const bySection = pairs<string>("SELECT ref, json_group_object(tab, ms) FROM room_time WHERE room = ? AND tab != '' GROUP BY ref");
  return {
    viewLog: pairs("SELECT act ->> 'ref' AS ref, max(at) FROM room_acts WHERE room = ? AND kind = 'view' AND ref IS NOT NULL GROUP BY ref"),
    engage: pairs('SELECT ref, sum(ms) FROM room_time WHERE room = ? GROUP BY ref'),
    engageTab: Object.fromEntries(Object.entries(bySection).map(([ref, text]) => [ref, JSON.parse(text) as Record<string, number>])),
    linksTaken: pairs('SELECT ref, at FROM room_links WHERE room = ?'),
  };
}

function activity({ room, since = '' }: Sent<'roomActivity'>, cloud: Cloud, caller: Caller): Answer<'roomActivity'> {
  const { db } = cloud;
  const found = findRoom(cloud, room);
  const publishers = new Set(found && publishersOf(cloud, found));
  /** Where several publish a page, each of them hears of a request anyway, whomever it names. */
  const asRead = ({ to, ...act }: Act): Act => {
    const named = publishers.size > 1 ? to?.filter((one) => !publishers.has(one.toLowerCase())) : to;
    return { ...act, ...(named && { to: named }) };
  };
  if (!isFollower(cloud, caller, room)) sharedRoom(cloud, caller, room);
  const texts = db
    .prepare('SELECT act FROM room_acts WHERE room = ? AND at > ? ORDER BY at LIMIT ?')
    .pluck()
    .all(room, since, actsAtOnce + 1) as string[];
  return {
    items: [...colleaguesAnswers(cloud, caller, room), ...texts.slice(0, actsAtOnce).map((text) => asRead(JSON.parse(text) as Act))],
    more: texts.length > actsAtOnce,
    build: found?.build,
    ...marksOf(cloud, room),
    oks: approvedFor(cloud, { token: room }),
  };
}

function reply({ room: token, name, text, once }: Sent<'roomReply'>, cloud: Cloud, caller: Caller): Answer<'roomReply'> {
  const room = sharedRoom(cloud, caller, token);
  const item =
    takenAs(cloud, room, once) ?? addAct(cloud, room, { kind: 'reply', name, text, byEmail: caller.email, once: once || undefined });
  return { item };
}

function removeAct({ room, at, withAnswers }: Sent<'roomActivityDelete'>, cloud: Cloud, caller: Caller): object {
  const { db } = cloud;
  const { token } = sharedRoom(cloud, caller, room);
  db.prepare('DELETE FROM room_acts WHERE room = ? AND at = ?').run(token, at);
  if (withAnswers) db.prepare("DELETE FROM room_acts WHERE room = ? AND kind = 'answer' AND act ->> 'qid' = ?").run(token, at);
  db.prepare(`DELETE FROM room_files WHERE shelf = 'drop' AND holder = :token
    AND h NOT IN (SELECT act ->> 'h' FROM room_acts WHERE room = :token AND kind = 'drop')`).run({ token });
  return {};
}

function rearm(cloud: Cloud, room: Room, refs?: string[]): number {
  const known = Object.keys(JSON.parse(room.viewers) as object).filter((ref) => refs?.includes(ref) ?? true);
  for (const ref of known) cloud.db.prepare('DELETE FROM room_links WHERE room = ? AND ref = ?').run(room.token, ref);
  return known.length;
}

/** The link goes to somebody else's inbox now, so their browser may take it. */
function readdress({ room: token, ref, address }: Sent<'roomViewerEmail'>, cloud: Cloud, caller: Caller): object {
  const room = sharedRoom(cloud, caller, token);
  const payload = payloadOf(cloud, room);
  if (!rearm(cloud, room, [ref])) throw new Refusal(404, 'That reader is not on this zone.');
  keepPayload(cloud, room, { ...payload, viewers: { ...payload.viewers, [ref]: { ...payload.viewers?.[ref], email: address } } });
  return {};
}

const room = z.string();
const payload = z.looseObject({
  publishedAt: z.string().optional(),
  viewers: z
    .record(z.string().regex(referenceForm), z.looseObject({ name: z.string().optional(), email: z.string().optional() }))
    .optional(),
});

export const ownerEndpoints: Endpoint[] = [
  forOwners(
    'roomPublish',
    {
      room: room.default(''),
      payload,
      local: z.object({ id: z.string(), entityType: z.string(), entityId: z.string() }).optional(),
      passwordHash: z
        .string()
        .regex(/^([0-9a-f]{64})?$/)
        .optional(),
      expiresAt: z
        .string()
        .refine((text) => !text || !Number.isNaN(Date.parse(text)), 'This is no date.')
        .optional(),
      ask: z.looseObject({}).nullish(),
      notice: z.object({ title: cutTo(120), body: cutTo(1000) }).optional(),
      quiet: z.boolean().optional(),
      told: z.array(z.string().toLowerCase()).optional(),
      lost: z.object({ previewKey: z.string(), passwordSet: z.boolean(), expiresAt: z.string() }).optional(),
    },
    publish,
    { maxBytes: 12 * megabyte },
  ),
  forOwners('roomDelete', { room }, takeDown),
  forOwners('roomErase', { room }, erase),
  forOwners('roomActivity', { room, since: z.string().optional(), ownDigest: z.boolean().optional() }, activity),
  forOwners('roomTakeOver', { room }, takeOver),
  forOwners('roomReply', { room, name: cutTo(120), text: cutTo(4000), once: cutTo(80) }, reply),
  forOwners('roomActivityDelete', { room, at: z.string(), withAnswers: z.boolean().optional() }, removeAct),
  forOwners('roomLinkReset', { room, refs: z.array(z.string()).optional() }, (sent, cloud, caller) => ({
    reset: rearm(cloud, sharedRoom(cloud, caller, sent.room), sent.refs),
  })),
  forOwners('roomViewerEmail', { room, ref: z.string(), address: mailAddress }, readdress),
  forOwners('roomGrant', { room, toEmail: mailAddress }, (sent, cloud, caller) => {
    cloud.db.prepare('INSERT OR IGNORE INTO room_grants VALUES (?, ?)').run(ownRoom(cloud, caller, sent.room).token, sent.toEmail);
    return {};
  }),
  forOwners('roomRevoke', { room, toEmail: mailAddress }, (sent, cloud, caller) => {
    const token = findRoom(cloud, sent.room) && ownRoom(cloud, caller, sent.room).token;
    const revoke = cloud.db.prepare('DELETE FROM room_grants WHERE room = ? AND email = ?');
    for (const email of token ? sinceMoved(cloud, sent.toEmail) : []) revoke.run(token, email);
    return {};
  }),
];
