import { answer, type Answered } from '#core/server/feature.ts';
import { salesforceAuthUrl, salesforceCallback } from '../../shared/sign-ins.ts';
import { comeBack, signInUrl, type OutsideSignIn } from './come-back.ts';
import { _sfLoginHost, _sfTokenRequest } from './salesforce.ts';

const redirectUri = (port: number): string => `http://localhost:${port}/oauth/salesforce`;

const salesforce: OutsideSignIn = {
  provider: 'salesforce',
  name: 'Salesforce',
  async finish(app, code, verifier) {
    const config = app.loadConfig();
    const { sfClientId: clientId = '', sfClientSecret: clientSecret = '' } = config;
    const answer = await _sfTokenRequest(app, config, {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      client_id: clientId,
      client_secret: clientSecret,
      redirect_uri: redirectUri(app.port),
    });
    const { access_token: accessToken = '', refresh_token: refreshToken = '', instance_url: instanceUrl = '' } = answer;
    if (!refreshToken) throw new Error('no lasting access was given');
    await app.saveConfig({ sfOAuth: { refreshToken, accessToken, instanceUrl, clientId, clientSecret } });
  },
};

export const salesforceRoutes: Answered[] = [
  answer(salesforceAuthUrl, {}, (_, app) => {
    const config = app.loadConfig();
    if (!config.sfClientId) return { ok: false, error: 'Enter the consumer key and secret of your Salesforce app and save them first.' };
    const query = { client_id: config.sfClientId, redirect_uri: redirectUri(app.port), scope: 'api refresh_token' };
    return { ok: true, url: signInUrl(app, `${_sfLoginHost(config)}/services/oauth2/authorize`, 'salesforce', query) };
  }),
  comeBack(salesforceCallback, salesforce),
];
