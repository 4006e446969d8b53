import { answer, type Answered } from '#core/server/feature.ts';
import { oauthState } from '#core/server/http/oauth-state.ts';
import { refuse } from '#core/server/reply.ts';
import { gmailAuthUrl, gmailCallback } from '../../shared/sign-ins.ts';
import { comeBack, NotAllowed, type OutsideSignIn } from '../oauth/come-back.ts';
import { exchangeCode, getAuthUrl } from './sign-in.ts';

const gmail: OutsideSignIn = {
  provider: 'gmail',
  name: 'Gmail',
  async finish(app, code) {
    const { access_token = '', refresh_token, expires_in = 3600, scope = '' } = await exchangeCode(app.fetch, code, app.loadConfig());
    if (scope && !scope.includes('/auth/gmail.modify'))
      throw new NotAllowed('Google did not let the app into your mail. Try again from the settings, and tick each box that Google shows.');
    const tokens = {
      accessToken: access_token,
      tokenExpiry: new Date(app.now() + expires_in * 1000).toISOString(),
      calendar: scope.includes('/auth/calendar'),
      ...(refresh_token && { refreshToken: refresh_token }),
    };
    await app.saveConfig(({ gmail }) => ({ gmail: { ...gmail, ...tokens } }));
  },
};

export const gmailRoutes: Answered[] = [
  answer(gmailAuthUrl, {}, (_, app) => {
    try {
      return { ok: true, url: app.use(oauthState).withState(getAuthUrl(app.loadConfig()), gmail.provider) };
    } catch (error) {
      return refuse(400, (error as Error).message);
    }
  }),
  comeBack(gmailCallback, gmail),
];
