import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { SignInRefused } from '../sync/rail.ts';
import { expiryOf, keepTokens, requestToken, SignInOver, usableToken, type TokenAnswer } from './sign-in-tokens.ts';

/** To read, file and send mail, to make online meetings, and to stay signed in. */
export const OUTLOOK_SCOPES = 'openid profile email offline_access User.Read Mail.ReadWrite Mail.Send OnlineMeetings.ReadWrite';

/** The app's registration with Microsoft, which each organization makes for itself. */
export function _outlookClientId({ outlookClientId }: Config): string {
  return outlookClientId?.trim() ?? '';
}
/** Any account of Microsoft's when the settings name no organization. */
export function _outlookTenant({ outlookTenant }: Config): string {
  return outlookTenant?.trim() || 'common';
}
/** Where Microsoft sends the browser back to, after each of its sign-ins. */
export function _outlookRedirectUri({ port }: Pick<App, 'port'>): string {
  return `http://localhost:${port}/oauth/outlook`;
}

export function microsoftUrl(config: Config, path: string): string {
  return `${address(config, 'microsoftSignInUrl')}/${encodeURIComponent(_outlookTenant(config))}/oauth2/v2.0/${path}`;
}

export function _graphTokenRequest({ fetch, port }: App, config: Config, form: Record<string, string>): Promise<TokenAnswer> {
  const secret = config.outlookClientSecret?.trim();
  const all = { ...form, redirect_uri: _outlookRedirectUri({ port }), ...(secret && { client_secret: secret }) };
  return requestToken(fetch, microsoftUrl(config, 'token'), all, 'token');
}

async function refresh(app: App, config: Config, refreshToken: string, clientId: string | undefined, scope: string): Promise<TokenAnswer> {
  const client_id = _outlookClientId(config) || clientId || '';
  try {
    return await _graphTokenRequest(app, config, { client_id, grant_type: 'refresh_token', refresh_token: refreshToken, scope });
  } catch (error) {
    if (!(error instanceof SignInOver)) throw error;
    throw new SignInRefused(`Microsoft has ended this sign-in. Connect it again in the settings. (${error.message})`, { cause: error });
  }
}

export async function _graphToken(app: App): Promise<string> {
  const config = app.loadConfig();
  const { refreshToken, clientId, ...kept } = config.outlookOAuth ?? {};
  if (!refreshToken) throw new Error('Outlook is not connected');
  const usable = usableToken(kept, app.now());
  if (usable) return usable;
  const answer = await refresh(app, config, refreshToken, clientId, OUTLOOK_SCOPES);
  const accessToken = answer.access_token ?? '';
  await keepTokens(app, 'outlookOAuth', refreshToken, {
    accessToken,
    refreshToken: answer.refresh_token || refreshToken,
    expiresAt: expiryOf(answer, app.now()),
  });
  return accessToken;
}

export type DynamicsToken = (config: Config | undefined, environmentUrl: string) => Promise<string>;

/** Access tokens for Dynamics environments, which are kept in memory only. */
export function makeDynamicsToken(app: App): DynamicsToken {
  const cache = new Map<string, { accessToken: string; expiresAt: number }>();
  return async function _dynToken(config = app.loadConfig(), environmentUrl) {
    const { refreshToken, clientId, account } = config.dynOAuth ?? {};
    if (!refreshToken) throw new Error('Dynamics is not connected -- sign in from Settings -> Migrate & sync');
    const environment = environmentUrl.replace(/\/+$/, '');
    const usable = usableToken(cache.get(`${account} ${environment}`) ?? {}, app.now());
    if (usable) return usable;
    const answer = await refresh(app, config, refreshToken, clientId, `${environment}/user_impersonation offline_access`);
    const { access_token: accessToken = '', refresh_token: renewed } = answer;
    cache.set(`${account} ${environment}`, { accessToken, expiresAt: expiryOf(answer, app.now()) });
    if (renewed && renewed !== refreshToken) await keepTokens(app, 'dynOAuth', refreshToken, { refreshToken: renewed }).catch(() => {});
    return accessToken;
  };
}
