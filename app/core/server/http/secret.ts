import { createHash, timingSafeEqual } from 'node:crypto';

/** Compares in constant time, so that an answer's delay tells nothing of the expected text. */
export function sameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)];
  return b.length > 0 && a.length === b.length && timingSafeEqual(a, b);
}

/** What is kept of a token that was handed out: SHA-256 in hexadecimal. */
export function tokenHash(token: string): string {
  return createHash('sha256').update(token).digest('hex');
}

export function tokensMatch(token: string, storedHash: string): boolean {
  return token !== '' && sameSecret(tokenHash(token), storedHash.toLowerCase());
}
