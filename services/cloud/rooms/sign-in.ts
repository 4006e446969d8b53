// A reader shows that an address is theirs by a code that is mailed to it.
import { randomInt } from 'node:crypto';
import { z } from 'zod';
import { sameSecret } from '#core/server/http/secret.ts';
import { hashOf } from '../callers.ts';
import { Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { forReaders, viewersOf, type Reader } from './gate.ts';
import { mailReader, titleOf } from './notices.ts';
import { cutTo, mailAddress, minute, payloadOf, randomHex } from './room.ts';

const codeMinutes = 10;
const mostTries = 5;

interface Code {
  name: string;
  code: string;
  sentMs: number;
  tries: number;
}

async function sendCode({ email, name }: { email: string; name: string }, cloud: Cloud, { room }: Reader): Promise<{ cooldown?: true }> {
  const { db } = cloud;
  if (db.prepare('SELECT 1 FROM room_codes WHERE room = ? AND email = ? AND sentMs > ?').get(room.token, email, cloud.now() - minute))
    return { cooldown: true };
  const code = String(randomInt(1_000_000)).padStart(6, '0');
  await mailReader(cloud, room, {
    to: email,
    subject: `Your code for ${titleOf(payloadOf(cloud, room))}`,
    text: `Your sign-in code is ${code}.\n\nIt works for ${codeMinutes} minutes. If you did not ask for it, ignore this mail.`,
  });
  db.prepare('INSERT OR REPLACE INTO room_codes VALUES (?, ?, ?, ?, ?, 0)').run(
    room.token,
    email,
    name,
    hashOf(room.previewKey + code),
    cloud.now(),
  );
  return {};
}

function checkCode({ email, code }: { email: string; code: string }, cloud: Cloud, { room }: Reader): { ref: string; name: string } {
  const { db } = cloud;
  const sent = db
    .prepare<[string, string], Code>('UPDATE room_codes SET tries = tries + 1 WHERE room = ? AND email = ? RETURNING *')
    .get(room.token, email);
  if (!sent || sent.tries > mostTries || cloud.now() - sent.sentMs > codeMinutes * minute)
    throw new Refusal(400, 'That code no longer works. Ask for a new one.');
  if (!sameSecret(hashOf(room.previewKey + code), sent.code)) throw new Refusal(400, 'That code is not right.');
  db.prepare('DELETE FROM room_codes WHERE room = ? AND email = ?').run(room.token, email);

  const name = sent.name || email.slice(0, email.indexOf('@'));
  const invited = [...viewersOf(room)].find(([, viewer]) => viewer.email?.toLowerCase() === email);
  if (invited) return { ref: invited[0], name: invited[1].name || name };
  const guest = 'INSERT INTO room_guests VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET name = excluded.name RETURNING ref, name';
  return db.prepare(guest).get(room.token, email, randomHex(12), name) as { ref: string; name: string };
}

export const signInEndpoints: Endpoint[] = [
  forReaders('roomIdentStart', { email: mailAddress, name: cutTo(120) }, sendCode),
  forReaders('roomIdentVerify', { email: mailAddress, code: z.string() }, checkCode),
];
