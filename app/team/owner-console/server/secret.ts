import { randomBytes, scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered, type Shape } from '#core/server/feature.ts';
import { sameSecret, tokenHash } from '#core/server/http/secret.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { managedAi } from '#ai/models/server/door.ts';
import { _transportProxyUrl } from '#team/sharing/shared/transport-settings.ts';
import { _ownerCapable } from '../shared/owner-capable.ts';
import { keepOwnerSecret, ownerStatus, setUpOwner } from '../shared/owner-routes.ts';

const derive = promisify<string, string, number, Buffer>(scrypt);
const headerName = 'x-owner-secret';

async function hashed(secret: string, salt: string = randomBytes(16).toString('hex')): Promise<string> {
  return `${salt}:${(await derive(secret, salt, 32)).toString('hex')}`;
}

/** The pair that was found right last, so that each call need not derive a key again. */
const known = new WeakMap<App, string>();

async function isRight(app: App, secret: string): Promise<boolean> {
  const { ownerSecretHash: stored = '' } = app.loadConfig();
  if (!secret || !stored) return false;
  const pair = tokenHash(`${stored}|${secret}`);
  if (known.get(app) === pair) return true;
  if (!sameSecret(await hashed(secret, stored.split(':')[0]), stored)) return false;
  known.set(app, pair);
  return true;
}

/** Whether the cloud knows the owner by another secret; one that can't be asked refuses nothing. */
async function isRefusedByCloud(app: App, secret: string): Promise<boolean> {
  const url = _transportProxyUrl(app.loadConfig());
  if (!url) return false;
  // Changes nothing, and is taken from the owner alone.
  const asked = await app.use(managedAi)._ownerSetViaProxy(url, { headers: { [headerName]: secret } }, {}, 'config', {}, true);
  return !asked.ok && asked.status === 403;
}

/** A route of the owner's. It works only on the owner's install, and only with the secret: the window's, or the one kept here. */
export function ownerAnswer<Sent, Answer>(
  route: Route<Sent, Answer>,
  sent: Shape<Sent>,
  work: (sent: Sent, app: App, ownerSecret: string) => Answer | Refused | Reply | Promise<Answer | Refused | Reply>,
): Answered {
  return answer(route, sent, async (given, app, { req }) => {
    const config = app.loadConfig();
    const secret = String(req.headers[headerName] ?? '') || config.ownerSecret || '';
    if (!_ownerCapable(config) || !(await isRight(app, secret))) return refuse(403, 'forbidden');
    return work(given, app, secret);
  });
}

export const secretRoutes: Answered[] = [
  answer(ownerStatus, {}, (_, app) => {
    const config = app.loadConfig();
    const configured = Boolean(config.ownerSecretHash);
    return { ok: true, ownerCapable: _ownerCapable(config), ownerMode: configured, configured };
  }),
  answer(keepOwnerSecret, { secret: z.string().max(500) }, async ({ secret }, app) => {
    if (!_ownerCapable(app.loadConfig())) return refuse(403, 'forbidden');
    await app.saveConfig({ ownerSecret: secret });
    return { ok: true };
  }),
  answer(setUpOwner, { newSecret: z.string().trim().min(1).max(500) }, async ({ newSecret }, app, { req }) => {
    const config = app.loadConfig();
    if (!_ownerCapable(config)) return refuse(403, 'forbidden');
    if (config.ownerSecretHash && !(await isRight(app, String(req.headers[headerName] ?? ''))))
      return refuse(403, 'A secret was chosen already. Type that one to change it.');
    // With another one nothing that the console shows could be read, and there would be no way back to this question.
    if (await isRefusedByCloud(app, newSecret)) return refuse(403, 'The cloud has another owner secret. Enter that one.');
    await app.saveConfig({ ownerSecretHash: await hashed(newSecret) });
    return { ok: true };
  }),
];
