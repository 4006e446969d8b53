import { createHmac, randomBytes } from 'node:crypto';
import { z } from 'zod';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { Refusal, type Cloud } from '../cloud.ts';

/** All operations are asked at the relay's address. */
export const functionPath: string = cloudPaths.transportProxyUrl;
export const megabyte: number = 1024 * 1024;
export const minute = 60_000;
export const hour = 3_600_000;

export interface Room {
  token: string;
  /** The address that published it. */
  owner: string;
  previewKey: string;
  /** The payload's `publishedAt`, and its `viewers` as JSON. */
  build: string;
  viewers: string;
  /** Salt and scrypt hash; empty for none. */
  password: string;
  /** 1 where only the accounts of its viewers are let in. */
  needsAccount: number;
  expiresAt: string;
  downAt: string;
  local: string | null;
  createdAt: string;
  updatedAt: string;
}

/** A text that is cut to its length, where refusing it would lose what somebody wrote. No half of an emoji is left at its end. */
export function cutTo(most: number): z.ZodType<string> {
  return z
    .string()
    .default('')
    .transform((text) =>
      text
        .trim()
        .slice(0, most)
        .replace(/[\ud800-\udbff]$/, ''),
    );
}
export const mailAddress: z.ZodType<string> = z
  .string()
  .transform((text) => typedAddress(text).toLowerCase())
  .refine((text) => isFullAddress(text) && z.regexes.unicodeEmail.test(text), 'Enter a valid email address.');

export function randomHex(bytes: number): string {
  return randomBytes(bytes).toString('hex');
}

export function isoNow(cloud: Cloud): string {
  return new Date(cloud.now()).toISOString();
}

export function findRoom({ db }: Cloud, token: string): Room | undefined {
  return db.prepare<[string], Room>('SELECT * FROM rooms WHERE token = ?').get(token);
}

export function payloadOf({ db }: Cloud, { token }: Room): ZonePayload {
  return JSON.parse(db.prepare('SELECT payload FROM room_pages WHERE room = ?').pluck().get(token) as string) as ZonePayload;
}

export function pageAddress({ address }: Cloud, { token }: Room): string {
  return `${address}${cloudPaths.roomBaseUrl}/${token}`;
}

/** Stamps an act later than every one before it, even when the clock stands still or goes back. */
export function addAct(cloud: Cloud, { token }: Room, done: Omit<Act, 'at'>): Act {
  const ms = cloud.db
    .prepare('UPDATE rooms SET lastActMs = max(lastActMs + 1, ?) WHERE token = ? RETURNING lastActMs')
    .pluck()
    .get(cloud.now(), token) as number;
  const act = { ...done, at: new Date(ms).toISOString() };
  cloud.db.prepare('INSERT INTO room_acts VALUES (?, ?, ?, ?)').run(token, act.at, act.kind, JSON.stringify(act));
  return act;
}

/** The act of a sending that was taken already: whoever heard nothing of it, on a poor connection, presses again. */
export function takenAs({ db, now }: Cloud, { token }: Room, once: string = ''): Act | undefined {
  if (!once) return undefined;
  const sql = "SELECT act FROM room_acts WHERE room = ? AND at > ? AND act ->> 'once' = ?";
  const text = db
    .prepare<[string, string, string], string>(sql)
    .pluck()
    .get(token, new Date(now() - 24 * hour).toISOString(), once);
  return text === undefined ? undefined : (JSON.parse(text) as Act);
}

/** The latest acts of these kinds, the oldest of them first. */
export function latestActs({ db }: Cloud, { token }: Room, kinds: string[], most: number): Act[] {
  const sql = `SELECT act FROM room_acts INDEXED BY room_acts_kind WHERE room = ? AND kind IN (${kinds.map(() => '?').join()}) ORDER BY at DESC LIMIT ?`;
  return (
    db
      .prepare(sql)
      .pluck()
      .all(token, ...kinds, most) as string[]
  )
    .map((text) => JSON.parse(text) as Act)
    .reverse();
}

export interface Allowance {
  most: number;
  perMs: number;
}

/** Counts `cost` against an allowance, and refuses once it is overdrawn; a cost of 0 only looks. */
export function spend(cloud: Cloud, name: string, { most, perMs }: Allowance, cost: number = 1): void {
  const now = cloud.now();
  cloud.db.prepare('DELETE FROM room_counters WHERE name = ? AND untilMs <= ?').run(name, now);
  const count = cloud.db
    .prepare('INSERT INTO room_counters VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET count = count + excluded.count RETURNING count')
    .pluck()
    .get(name, cost, now + perMs) as number;
  if (count > most) throw new Refusal(429, 'That was too many at once. Wait a few minutes, then try again.');
}

/** A secret of the service's own, made when it is first needed. */
export function keptSecret({ db }: Cloud, name: string, make: () => string): string {
  const kept = db.prepare('SELECT value FROM room_secrets WHERE name = ?').pluck().get(name) as string | undefined;
  return kept ?? (db.prepare('INSERT INTO room_secrets VALUES (?, ?) RETURNING value').pluck().get(name, make()) as string);
}

/** Opens a room to its owner without any password. It follows from the room's token, so it is known again where the room was lost. */
export function previewKeyOf(cloud: Cloud, token: string): string {
  const secret = keptSecret(cloud, 'previews', () => randomHex(32));
  return createHmac('sha256', secret).update(token).digest('hex').slice(0, 32);
}
