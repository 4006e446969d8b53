import { z } from 'zod';
import { reasonOf } from '#core/server/trouble.ts';
import type { Asked } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { _e2eEmailKey } from '#team/sharing/server/door.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import type { SignupProfile } from '#team/usage/shared/signup.ts';
import { callerAddress } from '../caller-address.ts';
import { forAnyone, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { canIssueTwoFA, codeMinutes, genTwoFACode, makeTwoFAEntry, type TwoFactorEntry, verifyTwoFA } from '../mailed-codes.ts';
import { minute, spend } from '../rooms/room.ts';
import { dropKey, moveDeviceKeys } from './keys.ts';
import { welcome } from './onboarding.ts';
import { followAddress, takeAddress } from './records.ts';
import { noteProfile, noteSignup, profileForm } from './signups.ts';

const path = cloudPaths.transportProxyUrl;
const mostCodesAnHour = 5;
const hourMs = 3_600_000;
/** From one place, such as an office where everybody begins on the same morning. */
const codesFromOne = { most: 100, perMs: 10 * minute };

const email = z.string().max(320).transform(plainAddress).pipe(z.email());

interface Code extends TwoFactorEntry {
  asked: number;
  askedSince: number;
}
const codeOf = ({ db }: Cloud, address: string): Code | undefined =>
  db.prepare<[string], Code>('SELECT * FROM transport_sent_codes WHERE email = ?').get(address);

async function enroll({ email }: { email: string }, cloud: Cloud, { req }: Asked): Promise<object> {
  const now = cloud.now();
  const last = codeOf(cloud, email);
  if (!canIssueTwoFA(last, now)) throw new Refusal(429, 'A code was sent a moment ago. Look for it, or ask again in a minute.');
  const { asked, askedSince } = last && now - last.askedSince < hourMs ? last : { asked: 0, askedSince: now };
  if (asked >= mostCodesAnHour) throw new Refusal(429, 'Too many codes were asked for this address. Try again in an hour.');
  spend(cloud, `codes for ${callerAddress(req, cloud)}`, codesFromOne);
  const code = genTwoFACode();
  const { codeHash, expiresAt, issuedAt, attempts } = makeTwoFAEntry(code, now);
  cloud.db
    .prepare('INSERT OR REPLACE INTO transport_sent_codes VALUES (?, ?, ?, ?, ?, ?, ?)')
    .run(email, codeHash, expiresAt, issuedAt, attempts, asked + 1, askedSince);
  try {
    const text = `Your zovira code is ${code}\n\nIt works for ${codeMinutes} minutes. If you did not ask for it, ignore this email.`;
    await cloud.sendMail({ to: email, subject: 'Your zovira code', text });
    return { ok: true, sent: true };
  } catch (error) {
    cloud.log(`[transport] a code could not be mailed: ${reasonOf(error)}`);
    cloud.db.prepare('UPDATE transport_sent_codes SET issuedAt = 0, expiresAt = 0 WHERE email = ?').run(email);
    return { ok: true, sent: false };
  }
}

interface Verified {
  email: string;
  code: string;
  installId: string;
  /** The address and token that this install had until now. */
  before?: { email: string; token: string } | undefined;
  /** Who they are, as far as the install knows. */
  profile?: SignupProfile | undefined;
}
function verify({ email, code, installId, before = { email: '', token: '' }, profile }: Verified, cloud: Cloud): object {
  const kept = codeOf(cloud, email);
  const { ok, reason } = verifyTwoFA(kept, code, cloud.now());
  if (!ok) {
    cloud.db.prepare('UPDATE transport_sent_codes SET attempts = ? WHERE email = ?').run(kept?.attempts, email);
    throw new Refusal(400, reason === 'mismatch' ? 'Invalid code' : 'That code has expired. Ask for a new one.');
  }
  // Good for one use; the row stays, for it counts how many were asked for.
  cloud.db.prepare('UPDATE transport_sent_codes SET expiresAt = 0, issuedAt = 0 WHERE email = ?').run(email);
  noteSignup(cloud, { email, installId });
  if (profile) noteProfile(cloud, profile, { email, installId });
  takeAddress(cloud, email);
  const last = cloud.callers.check(before);
  if (last?.installId === installId && last.email !== email) {
    const moved = { from: last.email, to: email, installId };
    cloud.readdress(moved);
    followAddress(cloud, moved);
    dropKey(cloud, _e2eEmailKey(last.email), installId);
    moveDeviceKeys(cloud, moved);
  }
  // The install waits for its token, not for a mail.
  void welcome(cloud, email).catch((error: unknown) => cloud.log(`[onboarding] ${reasonOf(error)}`));
  return { ok: true, token: cloud.callers.issue({ email, installId }) };
}

export const signUp: Endpoint[] = [
  forAnyone(operation(path, 'ping'), {}, () => ({ ok: true })),
  forAnyone(operation(path, 'enroll'), { email }, enroll),
  forAnyone(
    operation(path, 'verify'),
    {
      email,
      code: z.string().max(20),
      installId: z.string().min(1).max(100),
      before: z.object({ email: z.string(), token: z.string() }).optional(),
      profile: profileForm.optional(),
    },
    verify,
  ),
];
