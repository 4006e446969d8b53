import { createHash, randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type Answered, type Provided, type Service } from '#core/server/feature.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { within } from '#core/server/jobs.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { GoogleSignIn } from '#mail/mailbox/shared/config.ts';
import { _orgFnCall } from '#team/sync/server/door.ts';
import type { Reason } from '../shared/policy.ts';
import { orgVault, policy } from './door.ts';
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
  type SsoStatus,
} from '../shared/sso.ts';

const hourMs = 3_600_000;
/** So long the rules count as just read, and so long a look at them waits for the service. */
const [freshMs, patienceMs] = [1000, 4000];
const PENDING_MS = 15 * 60_000;
const google = 'https://www.googleapis.com/auth/';
const eventsScope = `${google}calendar.events`;
const CAL_SCOPES = `${google}calendar.readonly ${eventsScope}`;
const MAIL_SCOPE = `${google}gmail.modify`;
const DIR_SCOPE = `${google}directory.readonly`;

interface Provider {
  authorization: string;
  token: string;
  readAt: number;
}
/** What a sign-in asks of Google besides saying who it is. */
interface Wanted {
  calendar: boolean;
  mail: boolean;
  directory: boolean;
}
interface Pending extends Wanted {
  verifier: string;
  nonce: string;
  at: number;
  issuer: string;
  clientId: string;
  clientSecret: string;
  tokenEndpoint: string;
}
type Outcome = '' | 'connected' | 'refreshed' | 'not granted' | 'kept';
type Outcomes = Record<keyof Wanted, Outcome>;
type Finished = ({ ok: true; email: string; validUntil: number } & Outcomes) | { ok: false; error: string };

interface Returned {
  code?: string | undefined;
  state?: string | undefined;
  error?: string | undefined;
  error_description?: string | undefined;
}
interface TokenAnswer {
  id_token?: string;
  access_token?: string;
  refresh_token?: string;
  expires_in?: number;
  scope?: string;
  error?: string;
  error_description?: string;
}

export interface Sso {
  status(): SsoStatus;
  start(): Promise<{ ok: true; url: string } | { ok: false; error: string }>;
  finish(query: Returned): Promise<Finished>;
  /** Reads the organization's policy again. */
  refresh(): Promise<void>;
  /** The same for somebody who looks at it, where it wasn't read just now. What can't be reached in time is left out. */
  refreshSoon(): Promise<void>;
  keep(policy: OrgSec): Promise<void>;
}
export const sso: Service<Sso> = service('company sign-in');

const random = (bytes: number): string => randomBytes(bytes).toString('base64url');
const wantedOf = (config: Config): Wanted => {
  const { calendar, mail, directory } = standing(config, 0);
  return { calendar, mail, directory };
};

function covers(held: GoogleSignIn | undefined, clientId: string, { calendar, mail, directory }: Wanted): boolean {
  return Boolean(
    held?.via === 'sso' &&
    held.refreshToken &&
    held.clientId === clientId &&
    (!calendar || held.calendar !== false) &&
    (!mail || held.mail) &&
    (!directory || held.directory),
  );
}

/** The mailbox address that the connection had filled in becomes empty again, unless the user made it their own. */
function unsetAddress({ googleOAuth, gmailEmail = '', gmailAppPassword }: Config): Partial<Config> {
  const isOwn = !googleOAuth?.setAddress || gmailAppPassword || gmailEmail.toLowerCase() !== (googleOAuth.email ?? '').toLowerCase();
  return isOwn ? {} : { gmailEmail: '' };
}

export function makeSso(app: App): Sso {
  const providers = new Map<string, Provider>();
  const pending = new Map<string, Pending>();
  let readAt = -Infinity;
  const redirectUri = (): string => `http://localhost:${app.port}/oauth/sso/callback`;

  async function discovery(issuer: string): Promise<Provider> {
    const known = providers.get(issuer);
    if (known && app.now() - known.readAt < hourMs) return known;
    const response = await app.fetch('Read where your company signs in', `${issuer}/.well-known/openid-configuration`, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(15_000),
    });
    if (!response.ok) throw new Error(`the sign-in provider did not answer (HTTP ${response.status})`);
    const read = (await response.json()) as Record<string, unknown>;
    const [authorization, token] = ['authorization_endpoint', 'token_endpoint'].map((key) => String(read[key] ?? '').slice(0, 500)) as [
      string,
      string,
    ];
    if (![authorization, token].every((one) => /^https:/i.test(one))) throw new Error('the sign-in provider gave no sign-in address');
    const found = { authorization, token, readAt: app.now() };
    providers.set(issuer, found);
    return found;
  }

  /** Where the browser goes to sign in. */
  function authUrl({ authorization }: Provider, state: string, { clientId, nonce, verifier, ...wanted }: Pending): string {
    const { googleOAuth, userEmail } = app.loadConfig();
    const { calendar, mail, directory } = wanted;
    const asksGoogle = calendar || mail || directory;
    const scope = ['openid email profile', calendar && CAL_SCOPES, mail && MAIL_SCOPE, directory && DIR_SCOPE];
    const url = new URL(authorization);
    const query = {
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri(),
      scope: scope.filter(Boolean).join(' '),
      state,
      nonce,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      prompt: asksGoogle && !covers(googleOAuth, clientId, wanted) ? 'consent select_account' : 'select_account',
      ...(asksGoogle && { access_type: 'offline', include_granted_scopes: 'true' }),
      ...(userEmail && { login_hint: userEmail.toLowerCase().slice(0, 200) }),
    };
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    return url.href;
  }

  /** The connection that came with a sign-in, as far as Google granted it. */
  function keepGoogle(config: Config, asked: Pending, given: TokenAnswer, email: string): { change: Partial<Config>; outcomes: Outcomes } {
    const granted = new Set((given.scope ?? '').split(/\s+/));
    const got: Wanted = {
      calendar: asked.calendar && granted.has(eventsScope),
      mail: asked.mail && granted.has(MAIL_SCOPE),
      directory: asked.directory && granted.has(DIR_SCOPE),
    };
    const keys = ['calendar', 'mail', 'directory'] as const;
    const all = (outcome: (key: keyof Wanted) => Outcome): Outcomes =>
      Object.fromEntries(keys.map((key) => [key, asked[key] ? outcome(key) : ''])) as Outcomes;
    const held = config.googleOAuth;
    if (!given.access_token || !keys.some((key) => got[key])) return { change: {}, outcomes: all(() => 'not granted') };
    if (held?.refreshToken && held.via !== 'sso') return { change: {}, outcomes: all(() => 'kept') };
    const own = held?.via === 'sso' && held.clientId === asked.clientId ? held : undefined;
    const refreshToken = given.refresh_token?.slice(0, 2000) || own?.refreshToken;
    if (!refreshToken) return { change: {}, outcomes: all(() => 'not granted') };
    const fillsAddress = got.mail && !config.gmailEmail;
    const googleOAuth: GoogleSignIn = {
      clientId: asked.clientId,
      clientSecret: asked.clientSecret,
      refreshToken,
      accessToken: given.access_token,
      expiresAt: app.now() + (given.expires_in || 3600) * 1000,
      email: email.slice(0, 200),
      via: 'sso',
      ...got,
      connectedAt: own?.connectedAt ?? new Date(app.now()).toISOString(),
      ...((fillsAddress || (got.mail && own?.setAddress)) && { setAddress: true }),
    };
    const address = fillsAddress ? { gmailEmail: email } : got.mail ? {} : unsetAddress(config);
    const outcomes = all((key) => (got[key] ? (given.refresh_token ? 'connected' : 'refreshed') : 'not granted'));
    return { change: { ...address, googleOAuth }, outcomes };
  }

  /** Lets go of a connection that came with the sign-in; one made by hand is left alone. */
  async function dropGoogle(why: string): Promise<void> {
    const config = app.loadConfig();
    const { googleOAuth } = config;
    if (googleOAuth?.via !== 'sso') return;
    await app.saveConfig((now) => ({ ...unsetAddress(now), googleOAuth: undefined }));
    const body = new URLSearchParams({ token: googleOAuth.refreshToken ?? '' });
    void app.fetch('Give back the access to Google', address(config, 'googleRevokeUrl'), { method: 'POST', body }).catch(() => {});
    app.log(`[sso] Google disconnected: ${why}`);
  }

  async function finish({ code, state, error, error_description: described }: Returned): Promise<Finished> {
    const key = (state ?? '').slice(0, 200);
    const asked = pending.get(key);
    pending.delete(key);
    if (!asked || app.now() - asked.at > PENDING_MS)
      return { ok: false, error: 'This sign-in was not started from this app, or it took too long. Start it again from zovira.' };
    if (error) return { ok: false, error: (described || error).slice(0, 300) };
    if (!code) return { ok: false, error: 'The provider sent no code.' };
    const form = new URLSearchParams({
      grant_type: 'authorization_code',
      code: code.slice(0, 4000),
      redirect_uri: redirectUri(),
      client_id: asked.clientId,
      code_verifier: asked.verifier,
      ...(asked.clientSecret && { client_secret: asked.clientSecret }),
    });
    const response = await app.fetch('Finish your company sign-in', asked.tokenEndpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
      body: form.toString(),
      redirect: 'error',
      signal: AbortSignal.timeout(30_000),
    });
    const given = (await response.json().catch(() => ({}))) as TokenAnswer;
    if (!response.ok || !given.id_token) {
      const why = (given.error_description || given.error || '').slice(0, 240);
      return { ok: false, error: `The provider refused the sign-in${why ? `: ${why}` : ` (HTTP ${response.status})`}` };
    }
    const { orgSyncOrgId: orgId = '' } = app.loadConfig();
    type Accepted = { email: string; name?: string; at?: number; validUntil?: number };
    const accepted = await _orgFnCall<Accepted>(app, 'Tell your organization who signed in', 'orgSsoSignin', {
      orgId,
      idToken: given.id_token,
      nonce: asked.nonce,
    });
    if (!accepted.ok) return { ok: false, error: accepted.error?.slice(0, 300) || 'Your organization did not accept the sign-in.' };
    const { email = '', name = '', at = app.now(), validUntil = 0 } = accepted;
    const { issuer, clientId } = asked;
    const config = app.loadConfig();
    const asksGoogle = asked.calendar || asked.mail || asked.directory;
    const { change, outcomes } = asksGoogle
      ? keepGoogle(config, asked, given, email)
      : { change: {}, outcomes: { calendar: '', mail: '', directory: '' } as Outcomes };
    if (asksGoogle)
      app.log(`[sso] Google: calendar ${outcomes.calendar || '-'}, mail ${outcomes.mail || '-'}, directory ${outcomes.directory || '-'}`);
    await app.saveConfig({
      ...change,
      ssoSession: { email: email.slice(0, 200), name: name.slice(0, 120), at, validUntil, issuer, clientId },
    });
    app.log(`[sso] signed in as ${email}, good until ${new Date(validUntil).toISOString().slice(0, 10)}`);
    return { ok: true, email, validUntil, ...outcomes };
  }

  async function keep({ security, sso: settings, canEdit, hub, at }: OrgSec): Promise<void> {
    const next: OrgSec = {
      security: security ?? {},
      ...(settings && { sso: settings }),
      canEdit: canEdit === true,
      hub: hub === true,
      at: at ?? '',
    };
    if (JSON.stringify(app.loadConfig().orgSec) !== JSON.stringify(next))
      await app.saveConfig({ orgSec: next as NonNullable<Config['orgSec']> });
    const { googleOAuth } = app.loadConfig();
    if (googleOAuth?.via !== 'sso') return;
    const wanted = wantedOf(app.loadConfig());
    if (googleOAuth.clientId !== ssoOf(app.loadConfig())?.clientId) await dropGoogle('your organization changed its sign-in');
    else if (!wanted.calendar && !wanted.mail && !wanted.directory) await dropGoogle('your organization no longer connects it');
  }

  async function refresh(): Promise<void> {
    const { orgSyncOrgId: orgId, orgSec } = app.loadConfig();
    // Rules end with the membership. Nobody could lift them afterwards.
    if (!orgId) return orgSec && keepAll({});
    readAt = app.now();
    const { disk, appLock } = await app.use(policy).status();
    const device = { disk: disk.state, appLock: appLock.set };
    const answer = await _orgFnCall<OrgSec>(app, 'Read the rules of your organization', 'orgSecGet', { orgId, device });
    if (answer.ok && app.loadConfig().orgSyncOrgId === orgId) await keepAll(answer);
  }
  async function keepAll(rules: OrgSec): Promise<void> {
    await keep(rules);
    await app.use(orgVault).keep(rules);
  }

  return {
    finish,
    keep,
    refresh,
    async refreshSoon() {
      if (app.now() - readAt > freshMs)
        await within(
          patienceMs,
          refresh().catch(() => {}),
        );
    },
    status() {
      const config = app.loadConfig();
      const inOrg = Boolean(config.orgSyncOrgId && config.orgSyncKey);
      return { ok: true, redirectUri: redirectUri(), inOrg, ...standing(config, app.now()) };
    },
    async start() {
      const config = app.loadConfig();
      const settings = ssoOf(config);
      if (!settings) return { ok: false, error: 'Your organization has not set up sign-in.' };
      const { issuer = '', clientId = '', clientSecret = '' } = settings;
      let provider: Provider;
      try {
        provider = await discovery(issuer);
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      }
      const [verifier, state, nonce] = [random(48), random(18), random(18)];
      for (const [key, { at }] of pending) if (app.now() - at > PENDING_MS) pending.delete(key);
      const asked: Pending = {
        verifier,
        nonce,
        at: app.now(),
        issuer,
        clientId,
        clientSecret: clientSecret.slice(0, 300),
        tokenEndpoint: provider.token,
        ...wantedOf(config),
      };
      pending.set(state, asked);
      return { ok: true, url: authUrl(provider, state, asked) };
    },
  };
}
export const provideSso: Provided = provide(sso, makeSso);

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
      if (!done.ok) return plainPage(400, 'You are not signed in', `${done.error} You can close this window.`);
      const until = new Date(done.validUntil).toLocaleDateString([], { dateStyle: 'medium' });
      return plainPage(200, 'You are signed in', `As ${done.email}, until ${until}. You can close this window and go back to zovira.`);
    },
    // The browser that comes back has no launch key: the state proves that the app sent it there.
    { admits: () => true },
  ),
];
