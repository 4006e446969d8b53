import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { SignIn } from '../../shared/config.ts';

/** What a token endpoint answers. */
export interface TokenAnswer {
  access_token?: string;
  refresh_token?: string;
  /** Seconds. */
  expires_in?: number;
  id_token?: string;
  /** What the user allowed, with spaces between. */
  scope?: string;
  instance_url?: string;
  error?: string;
  error_description?: string;
}

/** Asks a token endpoint; a refusal fails with its own words. */
export async function requestToken(fetch: App['fetch'], url: string, form: Record<string, string>, what: string): Promise<TokenAnswer> {
  const response = await fetch('Keeping you signed in to a service you connected', url, {
    method: 'POST',
    body: new URLSearchParams(form),
  });
  const answer = (await response.json().catch(() => ({}))) as TokenAnswer;
  if (response.ok) return answer;
  const { error = '', error_description = '' } = answer;
  // Microsoft adds numbers for its support, which are new each time.
  const said = error_description.replace(/\s*Trace ID:.*$/s, '') || error || `${what} HTTP ${response.status}`;
  throw isOver.test(error) ? new SignInOver(said) : new Error(said);
}

/** What a service says of a sign-in that ended, such as by a new password: only the user can renew it. */
const isOver = /^(?:invalid_grant|interaction_required|login_required|consent_required)$/;
export class SignInOver extends Error {}

const marginMs = 60_000;

/** When an access token that was just given ends. */
export function expiryOf({ expires_in }: TokenAnswer, now: number): number {
  return now + (Number(expires_in) || 3600) * 1000;
}

/** The stored access token, unless it is about to end. */
export function usableToken({ accessToken, expiresAt = 0 }: SignIn, now: number): string | undefined {
  return expiresAt - now > marginMs ? accessToken : undefined;
}

type SignInKey = 'googleOAuth' | 'outlookOAuth' | 'sfOAuth' | 'dynOAuth';

/** Stores what a refresh brought, unless the user signed in anew or out while it was under way. */
export async function keepTokens<Key extends SignInKey>(
  { saveConfig }: App,
  key: Key,
  refreshToken: string,
  change: Config[Key],
): Promise<void> {
  await saveConfig((now) => (now[key]?.refreshToken === refreshToken ? { [key]: { ...now[key], ...change } } : {}));
}
