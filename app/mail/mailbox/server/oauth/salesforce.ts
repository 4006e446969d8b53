import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { keepTokens, requestToken, type TokenAnswer } from './sign-in-tokens.ts';

export interface SalesforceAccess {
  accessToken: string;
  /** Where the organization's data is reached. */
  instanceUrl: string;
}

/** People copy it from their browser's line, which leaves out the `https://`. */
export function _sfLoginHost(config: Config): string {
  const host = address(config, 'sfLoginHost');
  return host.includes('://') ? host : `https://${host}`;
}

export function _sfTokenRequest({ fetch }: App, config: Config, form: Record<string, string>): Promise<TokenAnswer> {
  return requestToken(fetch, `${_sfLoginHost(config)}/services/oauth2/token`, form, 'Salesforce token');
}

/** Salesforce tells no lifetime: `force` asks for a new token, once the stored one was refused. */
export async function _sfToken(app: App, force = false): Promise<SalesforceAccess> {
  const config = app.loadConfig();
  const { refreshToken, accessToken = '', instanceUrl = '', clientId, clientSecret } = config.sfOAuth ?? {};
  if (!refreshToken) throw new Error('Salesforce is not connected');
  if (accessToken && !force) return { accessToken, instanceUrl };
  const answer = await _sfTokenRequest(app, config, {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: config.sfClientId || clientId || '',
    client_secret: config.sfClientSecret || clientSecret || '',
  });
  const access = { accessToken: answer.access_token ?? '', instanceUrl: answer.instance_url || instanceUrl };
  await keepTokens(app, 'sfOAuth', refreshToken, access);
  return access;
}

/** Reads from the connected Salesforce; an access token that has ended is renewed once. */
export async function _sfApi(app: App, path: string): Promise<unknown> {
  const read = async (force: boolean): Promise<Response> => {
    const { accessToken, instanceUrl } = await _sfToken(app, force);
    return app.fetch('Reading your Salesforce records', instanceUrl + path, { headers: { authorization: `Bearer ${accessToken}` } });
  };
  let response = await read(false);
  if (response.status === 401) response = await read(true);
  const answer: unknown = await response.json().catch(() => ({}));
  if (response.ok) return answer;
  const why = reasonIn(answer);
  throw new Error(`Salesforce API HTTP ${response.status}${why && `: ${why}`}`);
}

interface Reason {
  message?: string;
  errorCode?: string;
  error_description?: string;
  error?: string;
}

function reasonIn(answer: unknown): string {
  if (Array.isArray(answer)) return (answer[0] as Reason | undefined)?.message || (answer[0] as Reason | undefined)?.errorCode || '';
  const { error_description, error } = answer as Reason;
  return error_description || error || '';
}
