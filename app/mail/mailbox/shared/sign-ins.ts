import { route, type Route } from '#core/shared/route.ts';

/** Where the user lets the app into an account. */
type SignInAddress = Route<object, { ok: true; url: string }>;
/** What a service's sign-in page sends the browser back with. */
export interface SignInReturn {
  /** Missing when the user gave no permission. */
  code?: string | undefined;
  state?: string | undefined;
}
export type ComeBack = Route<SignInReturn, never>;

/** A Gmail mailbox, by a Google client of the user's own. */
export const gmailAuthUrl: SignInAddress = route('GET', '/api/gmail/auth-url');
export const gmailCallback: ComeBack = route('GET', '/api/gmail/callback');

/** The Google account whose calendar the app reads and writes. */
export const googleAuthUrl: SignInAddress = route('GET', '/api/google/auth-url');
export const googleCallback: ComeBack = route('GET', '/oauth/google');
export interface GoogleStatus {
  connected: boolean;
  /** Google has ended the connection that the user made by hand. The company's sign-in tells of its own. */
  lost?: true;
  email: string;
  /** When the user last signed in. */
  connectedAt?: string;
}
export const googleStatus: Route<object, GoogleStatus> = route('GET', '/api/google/status');

/** Forgets how to reach an account; what was read of it stays. */
export const disconnectAccount: Route<{ account: 'google' | 'outlook' }, { ok: true }> = route('POST', '/api/oauth/disconnect');

/** Microsoft's sign-in page itself, opened in a window of its own. */
export const outlookStart: Route<object, never> = route('GET', '/api/outlook/oauth/start');
export const dynamicsStart: Route<object, never> = route('GET', '/api/dynamics/oauth/start');
export const microsoftCallback: ComeBack = route('GET', '/oauth/outlook');

export interface OutlookStatus {
  connected: boolean;
  account: string;
  /** When the user last signed in. */
  connectedAt?: string;
  /** Why its mail could not be read the last time. */
  trouble?: string;
  /** Whether the settings hold a client id, without which Microsoft has no sign-in page for the app. */
  clientIdSet: boolean;
}
export const outlookStatus: Route<object, OutlookStatus> = route('GET', '/api/outlook/oauth/status');

export const salesforceAuthUrl: SignInAddress = route('GET', '/api/sf/auth-url');
export const salesforceCallback: ComeBack = route('GET', '/oauth/salesforce');
