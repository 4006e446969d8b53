// Somebody shows that an address is theirs by a code that is mailed to it.
import { randomInt } from 'node:crypto';
import { sameSecret } from '#core/server/http/secret.ts';
import { hashOf } from './callers.ts';

export const codeMinutes = 10;
const lifeMs = codeMinutes * 60_000;
const pauseMs = 60_000;
const mostAttempts = 5;

/** A code that was mailed; only its hash is kept. */
export interface TwoFactorEntry {
  codeHash: string;
  expiresAt: number;
  issuedAt: number;
  attempts: number;
}
export type TwoFactorReason = 'ok' | 'no_code' | 'expired' | 'locked' | 'mismatch';

export function genTwoFACode(): string {
  return String(randomInt(1_000_000)).padStart(6, '0');
}

export function makeTwoFAEntry(code: string, now: number = Date.now()): TwoFactorEntry {
  return { codeHash: hashOf(code), expiresAt: now + lifeMs, issuedAt: now, attempts: 0 };
}

/** One code a minute for each address. */
export function canIssueTwoFA(entry: TwoFactorEntry | undefined, now: number = Date.now()): boolean {
  return !entry || now - (entry.issuedAt || 0) >= pauseMs;
}

/** Counts the attempt in the entry; the caller removes an entry whose code was accepted. */
export function verifyTwoFA(
  entry: TwoFactorEntry | undefined,
  code: string,
  now: number = Date.now(),
): { ok: boolean; reason: TwoFactorReason } {
  if (!entry) return { ok: false, reason: 'no_code' };
  if (now > entry.expiresAt) return { ok: false, reason: 'expired' };
  if (entry.attempts >= mostAttempts) return { ok: false, reason: 'locked' };
  entry.attempts += 1;
  // People type "012 345", as some mail programs show it.
  const ok = sameSecret(hashOf(code.replace(/\s/g, '')), entry.codeHash);
  return { ok, reason: ok ? 'ok' : 'mismatch' };
}
