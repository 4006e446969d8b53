// A reader shows that an address is theirs by a code that is mailed to it.
import { z } from 'zod';
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import { Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { canIssueTwoFA, codeMinutes, genTwoFACode, makeTwoFAEntry, type TwoFactorEntry, verifyTwoFA } from '../mailed-codes.ts';
import { forReaders, invitedAs, viewersOf, type Reader } from './gate.ts';
import { mailReader, titleOf } from './notices.ts';
import { cutTo, mailAddress, payloadOf, randomHex } from './room.ts';

interface Code extends TwoFactorEntry {
  name: string;
}
const codeOf = ({ db }: Cloud, room: string, email: string): Code | undefined =>
  db.prepare<[string, string], Code>('SELECT * FROM room_sent_codes WHERE room = ? AND email = ?').get(room, email);

async function sendCode({ email, name }: { email: string; name: string }, cloud: Cloud, { room }: Reader): Promise<{ cooldown?: true }> {
  if (!canIssueTwoFA(codeOf(cloud, room.token, email), cloud.now())) return { cooldown: true };
  const code = genTwoFACode();
  const { codeHash, expiresAt, issuedAt, attempts } = makeTwoFAEntry(room.previewKey + code, cloud.now());
  // Before the mail goes: whoever asks twice at once gets one code, and it is the one that works.
  cloud.db
    .prepare('INSERT OR REPLACE INTO room_sent_codes VALUES (?, ?, ?, ?, ?, ?, ?)')
    .run(room.token, email, name, codeHash, expiresAt, issuedAt, attempts);
  try {
    await mailReader(cloud, room, {
      to: email,
      subject: `Your code for ${titleOf(payloadOf(cloud, room))}`,
      text: `Your sign-in code is ${code}.\n\nIt works for ${codeMinutes} minutes. If you did not ask for it, ignore this email.`,
    });
  } catch (error) {
    cloud.db.prepare('DELETE FROM room_sent_codes WHERE room = ? AND codeHash = ?').run(room.token, codeHash);
    throw error;
  }
  return {};
}

function checkCode({ email, code }: { email: string; code: string }, cloud: Cloud, { room }: Reader): { ref: string; name: string } {
  const { db } = cloud;
  const sent = codeOf(cloud, room.token, email);
  const { ok, reason } = verifyTwoFA(sent, room.previewKey + code, cloud.now());
  if (!ok) db.prepare('UPDATE room_sent_codes SET attempts = ? WHERE room = ? AND email = ?').run(sent?.attempts, room.token, email);
  if (reason === 'mismatch') throw new Refusal(400, 'That code is not right.');
  if (!sent || !ok) throw new Refusal(400, 'That code no longer works. Ask for a new one.');
  db.prepare('DELETE FROM room_sent_codes WHERE room = ? AND email = ?').run(room.token, email);

  const name = sent.name || nameFromAddress(email) || email.slice(0, email.indexOf('@'));
  const ref = invitedAs(room, email);
  if (ref) return { ref, name: viewersOf(room).get(ref)?.name || name };
  // On their second device people leave the name out.
  const guest = `INSERT INTO room_guests VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET name = iif(?, excluded.name, name) RETURNING ref, name`;
  return db.prepare(guest).get(room.token, email, randomHex(12), name, Number(sent.name !== '')) as { ref: string; name: string };
}

export const signInEndpoints: Endpoint[] = [
  forReaders('roomIdentStart', { email: mailAddress, name: cutTo(120) }, sendCode),
  forReaders('roomIdentVerify', { email: mailAddress, code: z.string() }, checkCode),
];
