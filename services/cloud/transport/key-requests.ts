// Installs ask the maker for a managed key; the owner is told by mail and marks the request as done.
import { z } from 'zod';
import { reasonOf } from '#core/server/trouble.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import type { KeyRequest } from '#team/owner-console/shared/owner-routes.ts';
import { forInstalls, operation, Refusal, type Cloud, type Endpoint } from '../cloud.ts';
import type { Caller } from '../callers.ts';
import { forOwner } from './settings.ts';

const path = cloudPaths.transportProxyUrl;

export const keyRequestTables = `
  CREATE TABLE IF NOT EXISTS transport_key_requests (
    installId TEXT NOT NULL, kind TEXT NOT NULL, email TEXT NOT NULL, name TEXT NOT NULL, at TEXT NOT NULL, PRIMARY KEY (installId, kind));`;

async function request({ kind, name }: { kind: string; name: string }, cloud: Cloud, { installId, email }: Caller): Promise<object> {
  const to = cloud.setting('OWNER_EMAIL');
  if (!to) throw new Refusal(503, 'Nobody takes requests for keys here.');
  const row = { installId, kind, email, name, at: new Date(cloud.now()).toISOString() };
  const known = cloud.db.prepare('SELECT 1 FROM transport_key_requests WHERE installId = ? AND kind = ? AND email = ?');
  if (known.get(installId, kind, email)) return { ok: true };
  try {
    const text = `${name || email} <${email}> asks for a ${kind === 'lighthouse' ? 'PageSpeed' : 'OpenAI'} key.\n\nInstall: ${installId}`;
    await cloud.sendMail({ to, replyTo: email, subject: `A key for ${email}`, text });
  } catch (error) {
    cloud.log(`[transport] a request for a key could not be mailed: ${reasonOf(error)}`);
    throw new Refusal(502, 'The request could not be mailed. Try again later.');
  }
  cloud.db.prepare('INSERT OR REPLACE INTO transport_key_requests VALUES (@installId, @kind, @email, @name, @at)').run(row);
  return { ok: true };
}

export const keyRequests: Endpoint[] = [
  forInstalls(operation(path, 'keyRequest'), { kind: z.enum(['openai', 'lighthouse']), name: z.string().max(200) }, request),
  forOwner('keyRequestList', {}, (_, { db }) => ({
    ok: true,
    requests: db.prepare<[], KeyRequest>('SELECT * FROM transport_key_requests ORDER BY at').all(),
  })),
  // `installId` is the caller's own in whatever an install sends.
  forOwner('keyRequestResolve', { of: z.string() }, ({ of }, { db }) => {
    db.prepare('DELETE FROM transport_key_requests WHERE installId = ?').run(of);
    return { ok: true };
  }),
];
