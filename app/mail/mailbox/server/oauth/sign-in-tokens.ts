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
  throw new Error(answer.error_description || answer.error || `${what} HTTP ${response.status}`);
}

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
