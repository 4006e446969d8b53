import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { isLost, lostInfo } from '../../shared/google-lost.ts';
import type { GoogleSignIn } from '../../shared/config.ts';
import { refreshAccessToken } from '../gmail/sign-in.ts';
import { expiryOf, keepTokens, usableToken, type TokenAnswer } from './sign-in-tokens.ts';

/** Whether the Google sign-in may read and send mail; one that was made for the calendar may not. */
export function _gmApiMailReady({ googleOAuth }: Config): boolean {
  return Boolean(googleOAuth?.refreshToken && googleOAuth.mail);
}

/** One that Google took no more before its time is not given again. */
export async function _googleToken(app: App, refused?: string): Promise<string> {
  const config = app.loadConfig();
  const signIn = config.googleOAuth ?? {};
  const { refreshToken } = signIn;
  if (!refreshToken) throw new Error('Google is not connected');
  const kept = usableToken(signIn, app.now());
  if (kept && kept !== refused) return kept;
  const answer = await refresh(app, config, signIn, refreshToken);
  const accessToken = answer.access_token ?? '';
  await keepTokens(app, 'googleOAuth', refreshToken, { accessToken, expiresAt: expiryOf(answer, app.now()), lost: undefined });
  return accessToken;
}

async function refresh(app: App, config: Config, signIn: GoogleSignIn, refreshToken: string): Promise<TokenAnswer> {
  try {
    return await refreshAccessToken(app.fetch, config, signIn);
  } catch (error) {
    if (isLost(error)) await noteLoss(app, refreshToken).catch(() => {});
    throw error;
  }
}

/** Once for each connection: the settings tell the user that mail and calendar have stopped. */
async function noteLoss(app: App, refreshToken: string): Promise<void> {
  const { googleOAuth } = app.loadConfig();
  if (googleOAuth?.refreshToken !== refreshToken || googleOAuth.lost) return;
  const lost = lostInfo(googleOAuth.connectedAt, app.now());
  await keepTokens(app, 'googleOAuth', refreshToken, { lost });
  app.log(
    `[google] Google ended this connection after ${lost.days ?? '?'} days${lost.likelyTesting ? ' (the app is probably still in Testing)' : ''}`,
  );
}
