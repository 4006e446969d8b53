// The routes of the company sign-in, and what the gate says of it.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _orgFnCall } from '#team/sync/server/door.ts';
import type { Reason } from '../../shared/policy.ts';
import {
  setSsoPolicy,
  ssoCallback,
  ssoMembers,
  ssoOf,
  ssoPolicy,
  ssoSignOut,
  ssoStart,
  ssoStatus,
  standing,
  type Attempt,
  type OrgSec,
  type Seat,
  type SsoPolicy,
} from '../../shared/sso.ts';
import { sso } from './sso.ts';

/** Why the app serves no data, where the company's sign-in is asked for. */
export function signInReasons(app: App): Reason[] {
  const { required, signedIn, expired, email, recheckDays } = standing(app.loadConfig(), app.now());
  if (!required || signedIn) return [];
  const text = expired
    ? `Your company sign-in has run out (${email}).`
    : 'Your organization requires you to sign in with your company account.';
  const how = `Press Sign in with your company. Your organization asks for it again every ${recheckDays} day${recheckDays === 1 ? '' : 's'}.`;
  return [{ code: 'sso', text, how }];
}

function policyOf(app: App): SsoPolicy {
  const { clientSecret, ...shown } = ssoOf(app.loadConfig()) ?? {};
  const hasSettings = Boolean(ssoOf(app.loadConfig()));
  return { ...app.use(sso).status(), sso: hasSettings ? { ...shown, hasSecret: Boolean(clientSecret) } : null };
}

const flag = z.boolean().optional();
const text = z.string().max(300);
const optional = text.optional();

export const ssoRoutes: Answered[] = [
  answer(ssoStatus, {}, (_, app) => app.use(sso).status()),
  answer(ssoStart, {}, (_, app) => app.use(sso).start()),
  answer(ssoSignOut, {}, async (_, app) => {
    await app.saveConfig({ ssoSession: undefined });
    return app.use(sso).status();
  }),
  answer(ssoPolicy, {}, async (_, app) => {
    await app.use(sso).refreshSoon();
    return policyOf(app);
  }),
  answer(
    setSsoPolicy,
    {
      security: z
        .object({
          requireDiskEncryption: flag,
          requireAppLock: flag,
          blockExports: flag,
          offboard: z.enum(['release', 'lock', 'purge', 'erase']).optional(),
        })
        .optional(),
      sso: z
        .object({
          issuer: text,
          clientId: text,
          clientSecret: optional,
          required: flag,
          recheckDays: z.number().int().min(1).max(365).optional(),
          calendar: flag,
          mail: flag,
          directory: flag,
        })
        .optional(),
    },
    async (sent, app) => {
      const { orgSyncOrgId: orgId } = app.loadConfig();
      if (!orgId) return refuse(409, 'This computer is not in an organization with Dave Ridu.');
      const answered = await _orgFnCall<OrgSec>(app, 'Change the rules of your organization', 'orgSecSet', { orgId, ...sent });
      if (!answered.ok) return refuse(answered._status >= 400 ? answered._status : 502, answered.error || 'Could not save');
      await app.use(sso).keep(answered);
      return policyOf(app);
    },
  ),
  answer(ssoMembers, {}, async (_, app) => {
    const { orgSyncOrgId: orgId } = app.loadConfig();
    if (!orgId) return refuse(409, 'This computer is not in an organization with Dave Ridu.');
    const answered = await _orgFnCall<{ members: Seat[]; log: Attempt[] }>(app, 'Read who has signed in', 'orgSsoMembers', { orgId });
    if (!answered.ok) return refuse(502, answered.error || 'Could not read the sign-ins.');
    return { ok: true, members: answered.members ?? [], log: answered.log ?? [] };
  }),
  answer(
    ssoCallback,
    { code: z.string().optional(), state: z.string().optional(), error: z.string().optional(), error_description: z.string().optional() },
    async (query, app) => {
      const done = await app
        .use(sso)
        .finish(query)
        .catch((error: unknown) => ({ ok: false as const, error: reasonOf(error) }));
      if (!done.ok) return plainPage(400, 'You are not signed in', `${done.error.replace(/[^.!?]$/, '$&.')} You can close this window.`);
      const until = new Date(done.validUntil).toLocaleDateString([], { dateStyle: 'medium' });
      return plainPage(200, 'You are signed in', `As ${done.email}, until ${until}. You can close this window and go back to zovira.`);
    },
    // The browser that comes back has no launch key: the state proves that the app sent it there.
    { admits: () => true },
  ),
];
