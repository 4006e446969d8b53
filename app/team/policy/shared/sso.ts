import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { GoogleLoss } from '#mail/mailbox/shared/google-lost.ts';
import { orgSecurityOf, type OrgSecurity } from './policy.ts';

/** The company's own sign-in, by OpenID Connect. */
export interface SsoSettings {
  issuer: string;
  clientId: string;
  clientSecret?: string;
  required: boolean;
  /** After how many days the organization asks again. */
  recheckDays: number;
  /** What the sign-in connects as well. */
  calendar: boolean;
  mail: boolean;
  directory: boolean;
}
/** The organization's policy as this install last read it. */
export interface OrgSec {
  security?: Partial<OrgSecurity>;
  sso?: Partial<SsoSettings>;
  canEdit?: boolean;
  hub?: boolean;
  at?: string;
}
/** Who signed in here, by which provider, and until when that counts. */
export interface SsoSession {
  email: string;
  name: string;
  at: number;
  validUntil: number;
  issuer: string;
  clientId: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    ssoSession: SsoSession;
  }
}

/** Who signed in on this seat. */
interface Seated {
  signedIn: boolean;
  email: string;
  at: number;
  validUntil: number;
  expired: boolean;
  /** The organization has replaced the provider by which the user signed in, and which brought their mail. */
  mailEnded: boolean;
}
/** What the sign-in asks of Google, and what it got. */
interface GoogleBySso {
  calendar: boolean;
  mail: boolean;
  directory: boolean;
  calendarOn: boolean;
  mailOn: boolean;
  directoryOn: boolean;
  googleEmail: string;
  googleLost: GoogleLoss | null;
  /** The user connected Google by hand. The sign-in leaves that alone, so it connects nothing itself. */
  ownGoogle: boolean;
}
/** Where this seat stands. */
export interface Standing extends Seated, GoogleBySso {
  configured: boolean;
  required: boolean;
  issuer: string;
  recheckDays: number;
  security: OrgSecurity;
  canEdit: boolean;
  policyAt: string;
}

const usualDays = 30;
/** The one provider that also opens Gmail, the calendar and the directory. Others refuse a sign-in that asks them for it. */
export const googleIssuer = 'https://accounts.google.com';

/** The provider, where one is set up; half of one counts as none. */
export function ssoOf({ orgSec }: Config): Partial<SsoSettings> | undefined {
  const sso = (orgSec as OrgSec | undefined)?.sso;
  return sso?.issuer && sso.clientId ? sso : undefined;
}

/** A session that was made with another provider or client says nothing here. */
function seated({ ssoSession, mailboxesRead = [] }: Config, sso: Partial<SsoSettings> | undefined, now: number): Seated {
  const isOfThis = sso && ssoSession?.issuer === sso.issuer && ssoSession?.clientId === sso.clientId;
  if (!isOfThis || !ssoSession) {
    const mailEnded = mailboxesRead.includes(ssoSession?.email.toLowerCase() ?? '');
    return { signedIn: false, email: '', at: 0, validUntil: 0, expired: false, mailEnded };
  }
  const { email, at, validUntil } = ssoSession;
  return { signedIn: validUntil > now, email, at, validUntil, expired: validUntil <= now, mailEnded: false };
}

function googleBySso({ googleOAuth }: Config, sso: Partial<SsoSettings> = {}): GoogleBySso {
  const { calendar = false, mail = false, directory = false } = sso.issuer?.toLowerCase() === googleIssuer ? sso : {};
  const asked = { calendar, mail, directory };
  const got = googleOAuth?.via === 'sso' ? googleOAuth : undefined;
  if (!got) {
    const ownGoogle = Boolean(googleOAuth?.refreshToken);
    return { ...asked, calendarOn: false, mailOn: false, directoryOn: false, googleEmail: '', googleLost: null, ownGoogle };
  }
  const isOn = Boolean(got.refreshToken && !got.lost);
  return {
    ...asked,
    calendarOn: isOn && got.calendar !== false,
    mailOn: isOn && got.mail === true,
    directoryOn: isOn && got.directory === true,
    googleEmail: got.email ?? '',
    googleLost: got.lost ?? null,
    ownGoogle: false,
  };
}

export function standing(config: Config, now: number): Standing {
  const sso = ssoOf(config);
  const orgSec = config.orgSec as OrgSec | undefined;
  return {
    configured: Boolean(sso),
    required: Boolean(sso?.required),
    issuer: sso?.issuer ?? '',
    recheckDays: sso ? sso.recheckDays || usualDays : 0,
    ...seated(config, sso, now),
    security: orgSecurityOf(config),
    ...googleBySso(config, sso),
    canEdit: orgSec?.canEdit === true,
    policyAt: String(orgSec?.at ?? '').slice(0, 40),
  };
}

export interface SsoStatus extends Standing {
  ok: true;
  /** What to register with the provider. */
  redirectUri: string;
  inOrg: boolean;
}
/** Whether a secret is kept, never the secret itself. */
export type ShownSettings = Partial<Omit<SsoSettings, 'clientSecret'>> & { hasSecret?: boolean };
export type SsoPolicy = SsoStatus & { sso: ShownSettings | null };

export const ssoStatus: Route<object, SsoStatus> = route('GET', '/api/sso/status');
export const ssoStart: Route<object, { ok: true; url: string }> = route('POST', '/api/sso/start');
export const ssoSignOut: Route<object, SsoStatus> = route('POST', '/api/sso/signout');
export const ssoPolicy: Route<object, SsoPolicy> = route('GET', '/api/sso/policy');
export const setSsoPolicy: Route<{ security?: Partial<OrgSecurity>; sso?: Partial<SsoSettings> }, SsoPolicy> = route(
  'POST',
  '/api/sso/policy',
);

export interface Seat {
  installId: string;
  name: string;
  seatEmail: string;
  hub: boolean;
  admin: boolean;
  /** The address that signed in last. */
  signedInAs: string;
  at: number;
  validUntil: number;
  current: boolean;
}
export interface Attempt {
  ok: boolean;
  at: number;
  email: string;
  why: string;
}
export const ssoMembers: Route<object, { ok: true; members: Seat[]; log: Attempt[] }> = route('GET', '/api/sso/members');
export const ssoCallback: Route<{ code?: string; state?: string; error?: string; error_description?: string }, string> = route(
  'GET',
  '/oauth/sso/callback',
);

export function lostText(lost: GoogleLoss | null | undefined): string {
  if (!lost) return '';
  const stopped = 'Google stopped mail and calendar on this computer. Press Sign in again to reconnect.';
  const why =
    'It stopped 7 days after you signed in, which is what Google does when a company’s Google app is still set to Testing. Ask whoever set up company sign-in to make the app Internal, so it stops happening.';
  return lost.likelyTesting ? `${stopped} ${why}` : stopped;
}
export const ADMIN_HINT =
  'In Google Cloud, set this app’s audience to Internal (Google Auth Platform → Audience). An External app still in Testing is cut off by Google every 7 days, and everyone has to sign in again each week.';
