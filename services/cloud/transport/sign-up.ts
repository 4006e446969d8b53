import { randomInt } from 'node:crypto';
import { z } from 'zod';
import { tokensMatch } from '#core/server/http/secret.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { hashOf } from '../callers.ts';
import { forAnyone, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import { welcome } from './onboarding.ts';
import { noteSignup } from './signups.ts';

const path = cloudPaths.transportProxyUrl;
const codeMinutes = 15;
const mostTries = 5;
const mostCodesAnHour = 5;
const hourMs = 3_600_000;

const email = z.string().max(320).transform(plainAddress).pipe(z.email());

interface Code {
  hash: string;
  expiresAt: number;
  tries: number;
  asked: number;
  askedSince: number;
}
const codeOf = ({ db }: Cloud, address: string): Code | undefined =>
  db.prepare<[string], Code>('SELECT * FROM transport_codes WHERE email = ?').get(address);

async function enroll({ email }: { email: string }, cloud: Cloud): Promise<object> {
  const now = cloud.now();
  const last = codeOf(cloud, email);
  const { asked, askedSince } = last && now - last.askedSince < hourMs ? last : { asked: 0, askedSince: now };
  if (asked >= mostCodesAnHour) throw new Refusal(429, 'Too many codes were asked for this address. Try again in an hour.');
  const code = String(randomInt(1_000_000)).padStart(6, '0');
  cloud.db
    .prepare('INSERT OR REPLACE INTO transport_codes VALUES (?, ?, ?, 0, ?, ?)')
    .run(email, hashOf(code), now + codeMinutes * 60_000, asked + 1, askedSince);
  try {
    const text = `Your zovira code is ${code}\n\nIt works for ${codeMinutes} minutes. If you did not ask for it, ignore this mail.`;
    await cloud.sendMail({ to: email, subject: 'Your zovira code', text });
    return { ok: true, sent: true };
  } catch (error) {
    cloud.log(`[transport] a code could not be mailed: ${reasonOf(error)}`);
    return { ok: true, sent: false };
  }
}

function verify({ email, code, installId }: { email: string; code: string; installId: string }, cloud: Cloud): object {
  const kept = codeOf(cloud, email);
  if (!kept || kept.expiresAt <= cloud.now() || kept.tries >= mostTries)
    throw new Refusal(400, 'That code has expired. Ask for a new one.');
  const isRight = tokensMatch(code, kept.hash);
  cloud.db.prepare('UPDATE transport_codes SET tries = ? WHERE email = ?').run(isRight ? mostTries : kept.tries + 1, email);
  if (!isRight) throw new Refusal(400, 'Invalid code');
  noteSignup(cloud, { email, installId });
  // The install waits for its token, not for a mail.
  void welcome(cloud, email).catch((error: unknown) => cloud.log(`[onboarding] ${reasonOf(error)}`));
  return { ok: true, token: cloud.callers.issue({ email, installId }) };
}

export const signUp: Endpoint[] = [
  forAnyone(operation(path, 'ping'), {}, () => ({ ok: true })),
  forAnyone(operation(path, 'enroll'), { email }, enroll),
  forAnyone(operation(path, 'verify'), { email, code: z.string().max(20), installId: z.string().min(1).max(100) }, verify),
];
