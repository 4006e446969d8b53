// The connection to Google that may come with a company sign-in: for the calendar, the mail and the directory.
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import type { GoogleSignIn } from '#mail/mailbox/shared/config.ts';
import { standing } from '../../shared/sso.ts';

const google = 'https://www.googleapis.com/auth/';
const eventsScope = `${google}calendar.events`;
const CAL_SCOPES = `${google}calendar.readonly ${eventsScope}`;
const MAIL_SCOPE = `${google}gmail.modify`;
const DIR_SCOPE = `${google}directory.readonly`;

/** What a sign-in asks of Google besides saying who it is. */
export interface Wanted {
  calendar: boolean;
  mail: boolean;
  directory: boolean;
}
type Outcome = '' | 'connected' | 'refreshed' | 'not granted' | 'kept';
export type Outcomes = Record<keyof Wanted, Outcome>;

/** What the provider answers to a code. */
export interface TokenAnswer {
  id_token?: string;
  access_token?: string;
  refresh_token?: string;
  expires_in?: number;
  scope?: string;
  error?: string;
  error_description?: string;
}

export const wantedOf = (config: Config): Wanted => {
  const { calendar, mail, directory } = standing(config, 0);
  return { calendar, mail, directory };
};

const isAccountOf = (held: GoogleSignIn | undefined, email: string): boolean =>
  !held?.email || held.email.toLowerCase() === email.toLowerCase();

/** Whether Google was asked for all of it before, so that it need not ask the user again. Only a consent gives a new lasting grant. */
export function isHeld({ googleOAuth: held, ssoSession, mailTrouble }: Config, clientId: string, wanted: Wanted): boolean {
  const { calendar, mail, directory } = wanted;
  return Boolean(
    held?.via === 'sso' &&
    held.refreshToken &&
    !held.lost &&
    held.clientId === clientId &&
    (!calendar || held.calendar !== false) &&
    (!mail || held.mail) &&
    (!directory || held.directory) &&
    // Whoever last signed in with another account was given none for that one.
    (!ssoSession || isAccountOf(held, ssoSession.email)) &&
    // Whose mail can't be read by the grant at hand signs in again to get another.
    !mailTrouble?.[(held.email ?? '').toLowerCase()],
  );
}

/** The mailbox address that the connection had filled in becomes empty again, unless the user made it their own. */
function unsetAddress({ googleOAuth, gmailEmail = '', gmailAppPassword }: Config): Partial<Config> {
  const isOwn = !googleOAuth?.setAddress || gmailAppPassword || gmailEmail.toLowerCase() !== (googleOAuth.email ?? '').toLowerCase();
  return isOwn ? {} : { gmailEmail: '' };
}

/** What is asked of Google beside who signs in. */
export const scopesFor = ({ calendar, mail, directory }: Wanted): string[] => [
  ...(calendar ? [CAL_SCOPES] : []),
  ...(mail ? [MAIL_SCOPE] : []),
  ...(directory ? [DIR_SCOPE] : []),
];

/** The connection that came with a sign-in, as far as Google granted it. */
export function keepGoogle(
  app: App,
  asked: Wanted & { clientId: string; clientSecret: string },
  given: TokenAnswer,
  email: string,
): { change: Partial<Config>; outcomes: Outcomes } {
  const config = app.loadConfig();
  const granted = new Set((given.scope ?? '').split(/\s+/));
  const got: Wanted = {
    calendar: asked.calendar && granted.has(eventsScope),
    mail: asked.mail && granted.has(MAIL_SCOPE),
    directory: asked.directory && granted.has(DIR_SCOPE),
  };
  const keys = ['calendar', 'mail', 'directory'] as const;
  const all = (outcome: (key: keyof Wanted) => Outcome): Outcomes =>
    Object.fromEntries(keys.map((key) => [key, asked[key] ? outcome(key) : ''])) as Outcomes;
  const held = config.googleOAuth;
  if (!given.access_token || !keys.some((key) => got[key])) return { change: {}, outcomes: all(() => 'not granted') };
  if (held?.refreshToken && held.via !== 'sso') return { change: {}, outcomes: all(() => 'kept') };
  const own = held?.via === 'sso' && held.clientId === asked.clientId ? held : undefined;
  // The lasting grant of one account opens no other: its mail would be read under a wrong address.
  const isLasting = own && !own.lost && isAccountOf(own, email);
  const refreshToken = given.refresh_token?.slice(0, 2000) || (isLasting && own.refreshToken);
  if (!refreshToken) return { change: {}, outcomes: all(() => 'not granted') };
  // Who signs in with another account of theirs gets that one's address, where the last sign-in had filled it in.
  const freed = unsetAddress(config);
  const fillsAddress = got.mail && !(freed.gmailEmail ?? config.gmailEmail);
  const googleOAuth: GoogleSignIn = {
    clientId: asked.clientId,
    clientSecret: asked.clientSecret,
    refreshToken,
    accessToken: given.access_token,
    expiresAt: app.now() + (given.expires_in || 3600) * 1000,
    email: email.slice(0, 200),
    via: 'sso',
    ...got,
    // After Google has ended one, another begins: how long that lasts tells why it ends.
    connectedAt: (!own?.lost && own?.connectedAt) || new Date(app.now()).toISOString(),
    ...((fillsAddress || (got.mail && own?.setAddress)) && { setAddress: true }),
  };
  const address = fillsAddress ? { gmailEmail: email } : freed;
  const outcomes = all((key) => (got[key] ? (given.refresh_token ? 'connected' : 'refreshed') : 'not granted'));
  return { change: { ...address, googleOAuth }, outcomes };
}

/** Lets go of a connection that came with the sign-in; one made by hand is left alone. */
export async function dropGoogle(app: App, why: string): Promise<void> {
  const config = app.loadConfig();
  const { googleOAuth } = config;
  if (googleOAuth?.via !== 'sso') return;
  await app.saveConfig((now) => ({ ...unsetAddress(now), googleOAuth: undefined }));
  const body = new URLSearchParams({ token: googleOAuth.refreshToken ?? '' });
  void app.fetch('Give back the access to Google', address(config, 'googleRevokeUrl'), { method: 'POST', body }).catch(() => {});
  app.log(`[sso] Google disconnected: ${why}`);
}
