import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';
import { dynamicsStart, microsoftCallback, outlookStart, outlookStatus } from '../../shared/sign-ins.ts';
import { comeBack, signInUrl, type OutsideSignIn } from './come-back.ts';
import { _graphTokenRequest, _outlookClientId, _outlookRedirectUri, microsoftUrl, OUTLOOK_SCOPES } from './microsoft-token.ts';
import { expiryOf, type TokenAnswer } from './sign-in-tokens.ts';

const outlook: OutsideSignIn = {
  provider: 'outlook',
  name: 'Outlook',
  async finish(app, code, verifier) {
    const answer = await exchange(app, code, verifier, OUTLOOK_SCOPES);
    const { access_token: accessToken = '', refresh_token: refreshToken = '' } = answer;
    const account = await accountOf(app, accessToken);
    const clientId = _outlookClientId(app.loadConfig());
    const connectedAt = new Date(app.now()).toISOString();
    const signIn = { refreshToken, accessToken, expiresAt: expiryOf(answer, app.now()), clientId, account, connectedAt };
    // What was wrong with this mailbox was said of an earlier sign-in, or of its password.
    await app.saveConfig(({ mailTrouble = {} }) => {
      const others = Object.entries(mailTrouble).filter(([mailbox]) => mailbox !== account.toLowerCase());
      return { outlookOAuth: signIn, mailTrouble: Object.fromEntries(others) };
    });
  },
};

const dynamics: OutsideSignIn = {
  provider: 'dynamics',
  name: 'Dynamics',
  async finish(app, code, verifier) {
    const { refresh_token: refreshToken = '', id_token = '' } = await exchange(app, code, verifier, dynamicsScopes(app));
    await app.saveConfig({ dynOAuth: { refreshToken, clientId: _outlookClientId(app.loadConfig()), account: nameIn(id_token) } });
  },
};

/** Who signed in, only to be shown. */
function nameIn(idToken: string): string {
  try {
    const claims = JSON.parse(Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString()) as Record<string, string>;
    return claims['preferred_username'] ?? claims['name'] ?? '';
  } catch {
    return '';
  }
}

/** The list of the environments that an account can reach; each environment's own token follows from this sign-in. */
function dynamicsScopes(app: App): string {
  return `${new URL(address(app.loadConfig(), 'dynamicsDiscoveryUrl')).origin}/user_impersonation openid profile offline_access`;
}

async function exchange(app: App, code: string, verifier: string, scope: string): Promise<TokenAnswer> {
  const config = app.loadConfig();
  const answer = await _graphTokenRequest(app, config, {
    client_id: _outlookClientId(config),
    grant_type: 'authorization_code',
    code,
    code_verifier: verifier,
    scope,
  });
  if (!answer.refresh_token) throw new Error('Microsoft gave no lasting access');
  return answer;
}

/** The mailbox's own address: the name that people sign in with may be another. */
async function accountOf({ fetch, loadConfig }: App, accessToken: string): Promise<string> {
  const response = await fetch('', `${address(loadConfig(), 'graphUrl')}/me?$select=mail,userPrincipalName`, {
    headers: { authorization: `Bearer ${accessToken}` },
  });
  if (!response.ok) throw new Error(`Graph HTTP ${response.status}`);
  const { mail, userPrincipalName } = (await response.json()) as { mail?: string | null; userPrincipalName?: string };
  return mail || userPrincipalName || '';
}

function startPage(app: App, { provider, name }: OutsideSignIn, scope: string): Reply {
  const config = app.loadConfig();
  const client_id = _outlookClientId(config);
  if (!client_id)
    return plainPage(400, `${name} can’t be connected yet`, 'Save the client ID of your Microsoft app registration in the settings first.');
  const query = { client_id, redirect_uri: _outlookRedirectUri(app), response_mode: 'query', scope, prompt: 'select_account' };
  return new Reply(302, { location: signInUrl(app, microsoftUrl(config, 'authorize'), provider, query), 'cache-control': 'no-store' }, '');
}

export const microsoftRoutes: Answered[] = [
  answer(outlookStart, {}, (_, app) => startPage(app, outlook, OUTLOOK_SCOPES)),
  answer(dynamicsStart, {}, (_, app) => startPage(app, dynamics, dynamicsScopes(app))),
  comeBack(microsoftCallback, outlook, dynamics),
  answer(outlookStatus, {}, (_, app) => {
    const config = app.loadConfig();
    const { refreshToken, account = '', connectedAt } = config.outlookOAuth ?? {};
    const clientIdSet = Boolean(_outlookClientId(config));
    const trouble = refreshToken && config.mailTrouble?.[(account || 'outlook').toLowerCase()];
    return { connected: Boolean(refreshToken), account, clientIdSet, ...(connectedAt && { connectedAt }), ...(trouble && { trouble }) };
  }),
];
