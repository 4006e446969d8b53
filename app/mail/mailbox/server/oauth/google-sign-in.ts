import { z } from 'zod';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { hasMovedToMicrosoft } from '../../shared/account-query.ts';
import { disconnectAccount, googleAuthUrl, googleCallback, googleStatus } from '../../shared/sign-ins.ts';
import { exchangeCode } from '../gmail/sign-in.ts';
import { comeBack, NotAllowed, signInUrl, type OutsideSignIn } from './come-back.ts';
import { expiryOf } from './sign-in-tokens.ts';

/** To read the calendar, and to write the meetings that the user makes in the app. */
const scope = [
  'openid',
  'email',
  'https://www.googleapis.com/auth/calendar.readonly',
  'https://www.googleapis.com/auth/calendar.events',
].join(' ');
const redirectUri = (port: number): string => `http://localhost:${port}/oauth/google`;

const google: OutsideSignIn = {
  provider: 'google',
  name: 'Google',
  async finish(app, code, verifier) {
    const config = app.loadConfig();
    const { googleClientId: clientId = '', googleClientSecret: clientSecret = '' } = config;
    const answer = await exchangeCode(app.fetch, code, config, { clientId, clientSecret, redirectUri: redirectUri(app.port), verifier });
    const { access_token: accessToken = '', refresh_token: refreshToken, id_token = '', scope: allowed } = answer;
    // Google's page has a box for each permission, and none is ticked at first.
    if (allowed && !/\/auth\/calendar(?:\.readonly)?(?:\s|$)/.test(allowed))
      throw new NotAllowed(
        'Google did not let the app see your calendar. Try again from the settings, and tick each box that Google shows.',
      );
    if (!refreshToken) throw new Error('no lasting access was given');
    const signIn = { clientId, clientSecret, refreshToken, accessToken, expiresAt: expiryOf(answer, app.now()), email: emailIn(id_token) };
    await app.saveConfig({ googleOAuth: { ...signIn, connectedAt: new Date(app.now()).toISOString() } });
  },
};

/** Who signed in. The token came from Google itself, so its signature tells nothing more. */
function emailIn(idToken: string): string {
  const claims = Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString();
  return (JSON.parse(claims || '{}') as { email?: string }).email ?? '';
}

/** The company's sign-in may bring the mail by the same connection, which goes on without the calendar. */
const carriesMail = ({ googleOAuth }: Config): boolean => Boolean(googleOAuth?.refreshToken && googleOAuth.mail && !googleOAuth.lost);
const wouldEndMail =
  'Your mail comes by your company’s Google sign-in, and a connection of your own would end it. Enter your calendar’s feed instead.';

export const googleRoutes: Answered[] = [
  answer(googleAuthUrl, {}, (_, app) => {
    const config = app.loadConfig();
    if (carriesMail(config)) return { ok: false, error: wouldEndMail };
    if (!config.googleClientId) return { ok: false, error: 'Enter the client ID and secret of your Google app and save them first.' };
    // Only a consent gives a refresh token, so each sign-in asks for one.
    const query = {
      client_id: config.googleClientId,
      redirect_uri: redirectUri(app.port),
      scope,
      access_type: 'offline',
      prompt: 'consent',
    };
    return { ok: true, url: signInUrl(app, address(config, 'googleSignInUrl'), 'google', query) };
  }),
  comeBack(googleCallback, google),
  answer(googleStatus, {}, (_, app) => {
    const { refreshToken, email = '', connectedAt, lost, calendar, via } = app.loadConfig().googleOAuth ?? {};
    return {
      connected: Boolean(refreshToken && !lost && calendar !== false),
      ...(lost && via !== 'sso' && { lost: true }),
      email,
      ...(connectedAt && { connectedAt }),
    };
  }),
  answer(disconnectAccount, { account: z.enum(['google', 'outlook']) }, async ({ account }, app) => {
    await app.saveConfig((config) => {
      if (account === 'outlook') {
        // The password that the sign-in had taken the place of would go on reading the mail.
        return { outlookOAuth: undefined, ...(hasMovedToMicrosoft(config) && { gmailAppPassword: undefined }) };
      }
      return { googleOAuth: carriesMail(config) ? { ...config.googleOAuth, calendar: false } : undefined };
    });
    return { ok: true };
  }),
];
