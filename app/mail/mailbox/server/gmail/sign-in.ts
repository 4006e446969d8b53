import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { TokenAnswer } from '../oauth/sign-in-tokens.ts';

/** To read mail and change its labels, and to read the calendar. */
const scopes = ['https://www.googleapis.com/auth/gmail.modify', 'https://www.googleapis.com/auth/calendar.readonly'];

/** Where the user lets the app into a mailbox, by a Google client of the user's own. */
export function getAuthUrl(config: Config): string {
  const { clientId, redirectUri } = config.gmail ?? {};
  if (!clientId || !redirectUri) throw new Error('Gmail clientId and redirectUri required in config');
  const query = { client_id: clientId, redirect_uri: redirectUri, response_type: 'code', scope: scopes.join(' '), access_type: 'offline' };
  // Only a consent gives a refresh token, so each sign-in asks for one.
  return `${address(config, 'googleSignInUrl')}?${new URLSearchParams({ ...query, prompt: 'consent' })}`;
}

/** `client` is who asked for the code; the user's own Gmail client when absent. */
export async function exchangeCode(
  fetch: App['fetch'],
  code: string,
  config: Config,
  client: { clientId?: string; clientSecret?: string; redirectUri?: string; verifier?: string } = config.gmail ?? {},
): Promise<TokenAnswer> {
  const { clientId, clientSecret, redirectUri = '', verifier } = client;
  if (!clientId || !clientSecret) throw new Error('Gmail clientId and clientSecret required');
  const sent = { code, client_id: clientId, client_secret: clientSecret, redirect_uri: redirectUri, grant_type: 'authorization_code' };
  return askToken(fetch, config, 'Token exchange', { ...sent, ...(verifier && { code_verifier: verifier }) });
}

/** `client` is the sign-in whose access token has ended; the user's own Gmail client when absent. */
export async function refreshAccessToken(
  fetch: App['fetch'],
  config: Config,
  client: { clientId?: string; clientSecret?: string; refreshToken?: string } = config.gmail ?? {},
): Promise<TokenAnswer> {
  const { clientId, clientSecret, refreshToken } = client;
  if (!clientId || !clientSecret || !refreshToken) throw new Error('Missing OAuth credentials for refresh');
  const sent = { client_id: clientId, client_secret: clientSecret, refresh_token: refreshToken, grant_type: 'refresh_token' };
  return askToken(fetch, config, 'Token refresh', sent);
}

async function askToken(fetch: App['fetch'], config: Config, what: string, form: Record<string, string>): Promise<TokenAnswer> {
  const response = await fetch('Keeping you signed in to Google', address(config, 'googleTokenUrl'), {
    method: 'POST',
    body: new URLSearchParams(form),
  });
  const text = await response.text();
  const answer = parseAnswer<TokenAnswer>(text);
  const { error, error_description: words } = answer;
  // Google may say no more than "Bad Request" of a sign-in that has ended; the code tells.
  if (error) throw new Error(`${what}: ${words ? `${words} (${error})` : error}`);
  return answer;
}

export function parseAnswer<Answer>(text: string): Answer {
  try {
    return JSON.parse(text) as Answer;
  } catch {
    throw new Error(`Parse error: ${text.slice(0, 200)}`);
  }
}

const marginMs = 120_000;

/** A usable access token of the user's own Gmail client; renewed and stored when it is about to end. */
export async function gmailToken({ loadConfig, saveConfig, fetch, now }: App): Promise<string> {
  const config = loadConfig();
  const { accessToken, tokenExpiry = '' } = config.gmail ?? {};
  if (accessToken && now() <= Date.parse(tokenExpiry) - marginMs) return accessToken;
  const { access_token = '', expires_in = 3600 } = await refreshAccessToken(fetch, config);
  const tokens = { accessToken: access_token, tokenExpiry: new Date(now() + expires_in * 1000).toISOString() };
  // The user may have connected another mailbox meanwhile, or none.
  await saveConfig(({ gmail }) => (gmail?.refreshToken === config.gmail?.refreshToken ? { gmail: { ...gmail, ...tokens } } : {}));
  return access_token;
}
