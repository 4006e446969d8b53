import { createHash, randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { provide, service, type Provided, type Service } from '#core/server/feature.ts';
import { within } from '#core/server/jobs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { _orgFnCall } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import { orgVault, policy } from '../door.ts';
import { ssoOf, standing, type OrgSec, type SsoStatus } from '../../shared/sso.ts';

import { dropGoogle, isHeld, keepGoogle, scopesFor, wantedOf, type Outcomes, type TokenAnswer, type Wanted } from './google.ts';

const hourMs = 3_600_000;
/** So long the rules count as just read, and so long a look at them waits for the service. */
const [freshMs, patienceMs] = [1000, 4000];
const PENDING_MS = 15 * 60_000;
interface Provider {
  authorization: string;
  token: string;
  readAt: number;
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
type Finished = ({ ok: true; email: string; validUntil: number } & Outcomes) | { ok: false; error: string };

interface Returned {
  code?: string | undefined;
  state?: string | undefined;
  error?: string | undefined;
  error_description?: string | undefined;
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
export function makeSso(app: App): Sso {
  const providers = new Map<string, Provider>();
  const pending = new Map<string, Pending>();
  let readAt = -Infinity;
  const redirectUri = (): string => `http://localhost:${app.port}/oauth/sso/callback`;

  async function discovery(issuer: string): Promise<Provider> {
    const known = providers.get(issuer);
    if (known && Math.abs(app.now() - known.readAt) < hourMs) return known;
    const response = await app.fetch('Read where your company signs in', `${issuer}/.well-known/openid-configuration`, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(15_000),
    });
    if (!response.ok) throw new Error(`the sign-in provider did not answer (HTTP ${response.status})`);
    // Many websites answer any address with a page.
    const read = Object(await response.json().catch(() => undefined)) as Record<string, unknown>;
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
    const config = app.loadConfig();
    const { userEmail } = config;
    const { calendar, mail, directory } = wanted;
    const asksGoogle = calendar || mail || directory;
    const url = new URL(authorization);
    const query = {
      response_type: 'code',
      client_id: clientId,
      redirect_uri: redirectUri(),
      scope: ['openid email profile', ...scopesFor(wanted)].join(' '),
      state,
      nonce,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      prompt: asksGoogle && !isHeld(config, clientId, wanted) ? 'consent select_account' : 'select_account',
      ...(asksGoogle && { access_type: 'offline', include_granted_scopes: 'true' }),
      ...(userEmail && { login_hint: userEmail.toLowerCase().slice(0, 200) }),
    };
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    return url.href;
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
    const orgId = ownOrganization(app.loadConfig());
    type Accepted = { email: string; name?: string; at?: number; validUntil?: number };
    const accepted = await _orgFnCall<Accepted>(app, 'Tell your organization who signed in', 'orgSsoSignin', {
      orgId,
      idToken: given.id_token,
      nonce: asked.nonce,
    });
    if (!accepted.ok) return { ok: false, error: accepted.error?.slice(0, 300) || 'Your organization did not accept the sign-in.' };
    const { email = '', name = '', at = app.now(), validUntil = 0 } = accepted;
    const { issuer, clientId } = asked;
    const asksGoogle = asked.calendar || asked.mail || asked.directory;
    const { change, outcomes } = asksGoogle
      ? keepGoogle(app, asked, given, email)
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
    const { clientId, clientSecret = '' } = ssoOf(app.loadConfig()) ?? {};
    if (googleOAuth.clientId !== clientId) await dropGoogle(app, 'your organization changed its sign-in');
    else if (!wanted.calendar && !wanted.mail && !wanted.directory) await dropGoogle(app, 'your organization no longer connects it');
    else if (googleOAuth.clientSecret !== clientSecret)
      // Without the new one, Google renews nothing.
      await app.saveConfig((now) => (now.googleOAuth?.clientId === clientId ? { googleOAuth: { ...now.googleOAuth, clientSecret } } : {}));
  }

  async function refresh(): Promise<void> {
    const { orgSec } = app.loadConfig();
    const orgId = ownOrganization(app.loadConfig());
    // Rules end with the membership. Nobody could lift them afterwards.
    if (!orgId) return orgSec && keepAll({});
    readAt = app.now();
    const { disk, appLock } = await app.use(policy).status();
    const device = { disk: disk.state, appLock: appLock.set };
    const answer = await _orgFnCall<OrgSec>(app, 'Read the rules of your organization', 'orgSecGet', { orgId, device });
    if (ownOrganization(app.loadConfig()) !== orgId) return;
    if (answer.ok) await keepAll(answer);
    // With the organization's key, what is shared goes first, and may be held.
    else if (answer.notMember && !app.loadConfig().orgSyncOrgId) await keepAll({});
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
