import { createHash, randomBytes } from 'node:crypto';
import type Database from 'better-sqlite3';

/** An install whose user has shown that the address is theirs. */
export interface Caller {
  /** In lower case. */
  email: string;
  installId: string;
}

export interface Callers {
  /** Gives an install its app token, in place of its last one; only the token's hash is kept. */
  issue(caller: Caller): string;
  /** Who sent this `email` and `token`; nobody unless they belong together. */
  check(sent: { email?: unknown; token?: unknown }): Caller | undefined;
  /** Ends the tokens of an address, or that of one of its installs. */
  revoke(email: string, installId?: string): void;
}

export function hashOf(secret: string): string {
  return createHash('sha256').update(secret).digest('hex');
}

export function openCallers(db: Database.Database): Callers {
  db.exec(`CREATE TABLE IF NOT EXISTS callers (
    email TEXT NOT NULL, installId TEXT NOT NULL, tokenHash TEXT NOT NULL UNIQUE, PRIMARY KEY (email, installId))`);
  const keep = db.prepare('INSERT OR REPLACE INTO callers VALUES (?, ?, ?)');
  const find = db.prepare<[string, string], Caller>('SELECT email, installId FROM callers WHERE email = ? AND tokenHash = ?');
  const remove = db.prepare('DELETE FROM callers WHERE email = ? AND installId = coalesce(?, installId)');
  const plain = (email: string): string => email.trim().toLowerCase();
  return {
    issue({ email, installId }) {
      const token = randomBytes(32).toString('base64url');
      keep.run(plain(email), installId, hashOf(token));
      return token;
    },
    check: ({ email, token }) =>
      typeof email === 'string' && typeof token === 'string' ? find.get(plain(email), hashOf(token)) : undefined,
    revoke: (email, installId) => void remove.run(plain(email), installId ?? null),
  };
}
