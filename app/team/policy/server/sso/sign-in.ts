// The sign-in with the company's own account: the browser asks the provider, and the organization judges what that says.
import { createHash, randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _orgFnCall } from '#team/sync/server/door.ts';
import { ownOrganization } from '#team/sync/shared/config.ts';
import { ssoOf } from '../../shared/sso.ts';
import { isHeld, keepGoogle, scopesFor, wantedOf, type Outcomes, type TokenAnswer, type Wanted } from './google.ts';

const hourMs = 3_600_000;
const PENDING_MS = 15 * 60_000;

interface Provider {
  authorization: string;
  token: string;
  readAt: number;
}
/** A sign-in that was begun, by its state. */
interface Pending extends Wanted {
  verifier: string;
  nonce: string;
  at: number;
  issuer: string;
  clientId: string;
  clientSecret: string;
  tokenEndpoint: string;
}
type Failed = { ok: false; error: string };
type Finished = ({ ok: true; email: string; validUntil: number } & Outcomes) | Failed;

interface Returned {
  code?: string | undefined;
  state?: string | undefined;
  error?: string | undefined;
  error_description?: string | undefined;
}
export interface SignIn {
  start(): Promise<{ ok: true; url: string } | Failed>;
  finish(query: Returned): Promise<Finished>;
}

const no = (error: string): Failed => ({ ok: false, error });
const random = (bytes: number): string => randomBytes(bytes).toString('base64url');
export const redirectUri = ({ port }: App): string => `http://localhost:${port}/oauth/sso/callback`;
const asksGoogle = ({ calendar, mail, directory }: Wanted): boolean => calendar || mail || directory;

async function discover(app: App, issuer: string): Promise<Provider> {
  const response = await app.fetch('Read where your company signs in', `${issuer}/.well-known/openid-configuration`, {
    headers: { accept: 'application/json' },
    signal: AbortSignal.timeout(15_000),
  });
  if (!response.ok) throw new Error(`the sign-in provider did not answer (HTTP ${response.status})`);
  // Many websites answer any address with a page.
  const read = Object(await response.json().catch(() => undefined)) as Record<string, unknown>;
  const addressIn = (key: string): string => String(read[key] ?? '').slice(0, 500);
  const [authorization, token] = [addressIn('authorization_endpoint'), addressIn('token_endpoint')];
  if (![authorization, token].every((one) => /^https:/i.test(one))) throw new Error('the sign-in provider gave no sign-in address');
  return { authorization, token, readAt: app.now() };
}

/** Where the browser goes to sign in. */
function authUrl(app: App, { authorization }: Provider, state: string, { clientId, nonce, verifier, ...wanted }: Pending): string {
  const config = app.loadConfig();
  const { userEmail } = config;
  const url = new URL(authorization);
  const query = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri(app),
    scope: ['openid email profile', ...scopesFor(wanted)].join(' '),
    state,
    nonce,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    prompt: asksGoogle(wanted) && !isHeld(config, clientId, wanted) ? 'consent select_account' : 'select_account',
    ...(asksGoogle(wanted) && { access_type: 'offline', include_granted_scopes: 'true' }),
    ...(userEmail && { login_hint: userEmail.toLowerCase().slice(0, 200) }),
  };
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  return url.href;
}

/** What the provider gives for the code with which the browser came back. */
async function tokensFor(app: App, code: string, asked: Pending): Promise<{ ok: true; given: TokenAnswer; idToken: string } | Failed> {
  const form = new URLSearchParams({
    grant_type: 'authorization_code',
    code: code.slice(0, 4000),
    redirect_uri: redirectUri(app),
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
  if (response.ok && given.id_token) return { ok: true, given, idToken: given.id_token };
  const why = (given.error_description || given.error || '').slice(0, 240);
  return no(`The provider refused the sign-in${why ? `: ${why}` : ` (HTTP ${response.status})`}`);
}

/** Keeps who signed in, and with a Google account also what the organization connects by it. */
async function keepSession(
  app: App,
  asked: Pending,
  given: TokenAnswer,
  { email, name, at, validUntil }: { email: string; name: string; at: number; validUntil: number },
): Promise<Outcomes> {
  const { issuer, clientId } = asked;
  const ssoSession = { email: email.slice(0, 200), name: name.slice(0, 120), at, validUntil, issuer, clientId };
  if (!asksGoogle(asked)) {
    await app.saveConfig({ ssoSession });
    return { calendar: '', mail: '', directory: '' };
  }
  const { change, outcomes } = keepGoogle(app, asked, given, email);
  const { calendar, mail, directory } = outcomes;
  app.log(`[sso] Google: calendar ${calendar || '-'}, mail ${mail || '-'}, directory ${directory || '-'}`);
  await app.saveConfig({ ...change, ssoSession });
  return outcomes;
}

export function makeSignIn(app: App): SignIn {
  const providers = new Map<string, Provider>();
  const pending = new Map<string, Pending>();
  const isOver = ({ at }: Pending): boolean => app.now() - at > PENDING_MS;

  async function providerOf(issuer: string): Promise<Provider> {
    const known = providers.get(issuer);
    if (known && Math.abs(app.now() - known.readAt) < hourMs) return known;
    const found = await discover(app, issuer);
    providers.set(issuer, found);
    return found;
  }

  return {
    async start() {
      const config = app.loadConfig();
      const settings = ssoOf(config);
      if (!settings) return no('Your organization has not set up sign-in.');
      const { issuer = '', clientId = '', clientSecret = '' } = settings;
      let provider: Provider;
      try {
        provider = await providerOf(issuer);
      } catch (error) {
        return no(reasonOf(error));
      }
      for (const [key, begun] of pending) if (isOver(begun)) pending.delete(key);
      const [verifier, state, nonce] = [random(48), random(18), random(18)];
      const client = { issuer, clientId, clientSecret: clientSecret.slice(0, 300), tokenEndpoint: provider.token };
      const asked: Pending = { verifier, nonce, at: app.now(), ...client, ...wantedOf(config) };
      pending.set(state, asked);
      return { ok: true, url: authUrl(app, provider, state, asked) };
    },

    async finish({ code, state = '', error, error_description: described }) {
      const key = state.slice(0, 200);
      const asked = pending.get(key);
      pending.delete(key);
      if (!asked || isOver(asked))
        return no('This sign-in was not started from this app, or it took too long. Start it again from zovira.');
      if (error) return no((described || error).slice(0, 300));
      if (!code) return no('The provider sent no code.');
      const answered = await tokensFor(app, code, asked);
      if (!answered.ok) return answered;

      type Accepted = { email: string; name?: string; at?: number; validUntil?: number };
      const told = { orgId: ownOrganization(app.loadConfig()), idToken: answered.idToken, nonce: asked.nonce };
      const accepted = await _orgFnCall<Accepted>(app, 'Tell your organization who signed in', 'orgSsoSignin', told);
      if (!accepted.ok) return no(accepted.error?.slice(0, 300) || 'Your organization did not accept the sign-in.');

      const { email = '', name = '', at = app.now(), validUntil = 0 } = accepted;
      const outcomes = await keepSession(app, asked, answered.given, { email, name, at, validUntil });
      app.log(`[sso] signed in as ${email}, good until ${new Date(validUntil).toISOString().slice(0, 10)}`);
      return { ok: true, email, validUntil, ...outcomes };
    },
  };
}
