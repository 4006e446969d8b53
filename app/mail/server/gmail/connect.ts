import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { oauthState, REFUSED_HTML } from '#core/server/http/oauth-state.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { gmailAuthUrl, gmailCallback } from '../../shared/gmail-sign-in.ts';
import { exchangeCode, getAuthUrl } from './sign-in.ts';

export const gmailRoutes: Answered[] = [
  answer(gmailAuthUrl, {}, (_, app) => {
    try {
      return { ok: true, url: app.use(oauthState).withState(getAuthUrl(app.loadConfig()), 'gmail') };
    } catch (error) {
      return refuse(400, (error as Error).message);
    }
  }),
  // The browser comes back without a launch key: the single-use state proves that the app sent it.
  answer(gmailCallback, { code: z.string().optional(), state: z.string().optional() }, (sent, app) => finish(app, sent), { admits: () => true }),
];

async function finish(app: App, { code, state = '' }: { code?: string | undefined; state?: string | undefined }): Promise<Reply> {
  if (!app.use(oauthState).consume('gmail', state)) return REFUSED_HTML;
  if (!code) return plainPage(400, 'Gmail was not connected', 'Google gave no permission. You can close this window and try again from the settings.');
  try {
    const { access_token = '', refresh_token, expires_in = 3600 } = await exchangeCode(app.fetch, code, app.loadConfig());
    const tokens = { accessToken: access_token, tokenExpiry: new Date(app.now() + expires_in * 1000).toISOString(), ...(refresh_token && { refreshToken: refresh_token }) };
    await app.saveConfig(({ gmail }) => ({ gmail: { ...gmail, ...tokens } }));
    return plainPage(200, 'Gmail is connected', 'You can close this window and go back to zovira.');
  } catch (error) {
    app.log(`[gmail] the sign-in failed: ${error instanceof Error ? error.message : error}`);
    return plainPage(502, 'Gmail was not connected', 'Google did not accept the sign-in. Check the client id and secret in the settings, then try again.');
  }
}
