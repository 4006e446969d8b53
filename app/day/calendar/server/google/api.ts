import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { tokens } from '#mail/mailbox/server/door.ts';
import { isLost } from '#mail/mailbox/shared/google-lost.ts';
import type { GoogleCal } from '../door.ts';

/** Why Google refused a request; `status` is 0 when there was no answer. */
export interface Failed {
  ok: false;
  status: number;
  error: string;
  /** The event is not on the calendar any more. */
  gone?: boolean;
  /** The calendar API is not switched on for the project of the sign-in. */
  apiOff?: boolean;
}
export type Called<Json> = { ok: true; status: number; json: Json } | Failed;

export const API_OFF =
  'The Google Calendar API is not switched on for the Google project that this sign-in belongs to. Its administrator can switch it on in the Google Cloud console; then try again.';
export const NO_ACCESS =
  'Google does not let the app use this calendar. Connect Google again in the settings, and allow it to see and change your calendar.';

interface Refusal {
  error?: { message?: string; status?: string };
}
const patienceMs = 20_000;

function refusalOf(status: number, { error }: Refusal): Failed {
  const failed = { ok: false, status } as const;
  if (status === 404 || status === 410) return { ...failed, gone: true, error: 'That event is no longer on the Google calendar.' };
  const all = JSON.stringify(error ?? '');
  if (status === 403 && /accessNotConfigured|SERVICE_DISABLED|has not been used in project/.test(all))
    return { ...failed, apiOff: true, error: API_OFF };
  // With this status Google also says that too much was asked in a minute.
  const isThrottled = /rate ?limit|quota/i.test(all);
  if (status === 401 || (status === 403 && !isThrottled)) return { ...failed, error: NO_ACCESS };
  return { ...failed, error: (error?.message || error?.status || `Google HTTP ${status}`).slice(0, 300) };
}

export type Asker = Pick<App, 'fetch' | 'loadConfig' | 'use'>;
type Method = 'GET' | 'POST' | 'PATCH' | 'DELETE';

/** One request to the Google Calendar API. Never fails: a refusal is an answer with a sentence. */
export async function call<Json>(app: Asker, token: string, method: Method, path: string, body?: object): Promise<Called<Json>> {
  const answer = await callOnce<Json>(app, token, method, path, body);
  if (answer.status !== 401) return answer;
  // A permission that was taken back ends its tokens before their time. To ask for another one tells whether it was.
  const renewed = await app
    .use(tokens)
    ._googleToken(token)
    .catch(() => '');
  return renewed && renewed !== token ? callOnce(app, renewed, method, path, body) : answer;
}

async function callOnce<Json>(
  { fetch, loadConfig }: Asker,
  token: string,
  method: Method,
  path: string,
  body?: object,
): Promise<Called<Json>> {
  try {
    const response = await fetch('Your Google calendar', address(loadConfig(), 'googleCalendarUrl') + path, {
      method,
      headers: { authorization: `Bearer ${token}`, ...(body && { 'content-type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(patienceMs),
    });
    const json = (await response.json().catch(() => ({}))) as Json & Refusal;
    return response.ok ? { ok: true, status: response.status, json } : refusalOf(response.status, json);
  } catch (error) {
    return { ok: false, status: 0, error: reasonOf(error).slice(0, 300) || 'Google could not be reached' };
  }
}

export function googleAccount({ googleOAuth, googleCal, gmail }: Config): ReturnType<GoogleCal['account']> {
  // A sign-in for mail alone does not carry the calendar.
  const on = Boolean(googleOAuth?.refreshToken) && googleOAuth?.calendar !== false;
  return {
    on,
    reads: on || Boolean(gmail?.refreshToken && gmail.calendar),
    email: (googleOAuth?.email ?? '').slice(0, 200),
    invites: googleCal?.invites !== false,
  };
}

/** An access token that reads the calendar: of the sign-in for it, else of the user's own Gmail client. */
export async function readingToken(app: App): Promise<string> {
  const { _googleToken, gmailToken } = app.use(tokens);
  try {
    return await (googleAccount(app.loadConfig()).on ? _googleToken() : gmailToken());
  } catch (error) {
    throw isLost(error) ? new Error(NO_ACCESS, { cause: error }) : error;
  }
}

/** An access token that also writes, or an empty text. */
export async function tokenOf(app: App): Promise<string> {
  return app
    .use(tokens)
    ._googleToken()
    .catch(() => '');
}
