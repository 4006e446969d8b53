import { randomUUID } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { address, type OutsideService } from '#core/shared/addresses.ts';
import { parseAnswer } from './sign-in.ts';

/** Part of a message as the Gmail API gives it. */
export interface GmailPart {
  mimeType?: string;
  filename?: string;
  headers?: { name: string; value: string }[];
  /** In base64url; large contents are fetched by their attachment id. */
  body?: { data?: string; attachmentId?: string; size?: number };
  parts?: GmailPart[];
}
export interface GmailMessage {
  id: string;
  threadId?: string;
  labelIds?: string[];
  /** Milliseconds since the epoch, as text. */
  internalDate?: string;
  payload?: GmailPart;
}

/** What a call to Google needs of the app. */
export type Ask = Pick<App, 'fetch' | 'loadConfig'>;
const purpose = 'Your Google mailbox and calendar';

export interface GoogleRefusal {
  error?: { message?: string; status?: string };
}

export const apiOffSentence =
  'The Gmail API is not switched on for the Google project that this sign-in belongs to. Its administrator can switch it on in the Google Cloud console; then try again.';
export const noAccessSentence =
  'Google does not let the app use this mailbox. Connect it again in the settings, and allow it to read and send mail.';
/** Google says this with the status of a refusal, and means the moment only. */
export const throttled: RegExp = /rate limit|quota/i;

/** Why Gmail refused, in a sentence. */
export function gmailRefusal(status: number, { error }: GoogleRefusal): string {
  const said = error?.message || error?.status || `Gmail HTTP ${status}`;
  if (status === 403 && /accessNotConfigured|SERVICE_DISABLED|has not been used in project/.test(JSON.stringify(error ?? '')))
    return apiOffSentence;
  return (status === 401 || status === 403) && !throttled.test(said) ? noAccessSentence : said.slice(0, 300);
}

/** Fails with a sentence when there is no connection; its cause tells that nothing was sent. */
async function call(
  { fetch, loadConfig }: Ask,
  service: OutsideService,
  path: string,
  request: RequestInit,
  root: string = address(loadConfig(), service),
): Promise<Response> {
  try {
    return await fetch(purpose, root + path, request);
  } catch (error) {
    if (!(error instanceof TypeError)) throw error;
    const reason = service === 'gmailUrl' ? 'Gmail could not be reached' : 'Google could not be reached';
    throw new Error(reason, { cause: error.cause });
  }
}

/** Reads what a Google service answers; a refusal ends with its status in parentheses. */
export async function _get<Answer>(ask: Ask, service: OutsideService, path: string, token: string): Promise<Answer> {
  const headers = { authorization: `Bearer ${token}`, accept: 'application/json' };
  const response = await call(ask, service, path, { headers });
  const answer = parseAnswer<Answer & GoogleRefusal>(await response.text());
  if (response.status < 400) return answer;
  if (service === 'gmailUrl') throw new Error(`${gmailRefusal(response.status, answer)} (${response.status})`);
  const reason = answer.error?.message ?? (answer.error ? JSON.stringify(answer.error) : `HTTP ${response.status}`);
  throw new Error(`${reason} (${response.status})`);
}

export async function _postJson<Answer>(
  ask: Ask,
  service: OutsideService,
  path: string,
  body: object,
  token: string,
): Promise<{ status: number; answer: Answer }> {
  const response = await call(ask, service, path, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });
  return { status: response.status, answer: parseAnswer<Answer>((await response.text()) || '{}') };
}

/** What a request of JSON may hold, once the message is encoded in it. Google takes more only as an upload. */
const mostInJson = 3_500_000;

/** Hands a whole message over to be sent, into a conversation where one is named. */
export async function sendWhole(
  ask: Ask,
  token: string,
  source: Buffer,
  threadId: string,
): Promise<{ status: number; answer: GoogleRefusal }> {
  const [path, thread] = ['/users/me/messages/send', threadId && { threadId }];
  if (source.length <= mostInJson) return _postJson(ask, 'gmailUrl', path, { raw: source.toString('base64url'), ...thread }, token);
  const { origin, pathname } = new URL(address(ask.loadConfig(), 'gmailUrl'));
  const boundary = randomUUID();
  const head = `--${boundary}\r\nContent-Type: application/json\r\n\r\n${JSON.stringify({ ...thread })}\r\n--${boundary}\r\nContent-Type: message/rfc822\r\n\r\n`;
  const request = {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': `multipart/related; boundary=${boundary}` },
    body: Buffer.concat([Buffer.from(head), source, Buffer.from(`\r\n--${boundary}--`)]),
  };
  const response = await call(ask, 'gmailUrl', `${path}?uploadType=multipart`, request, `${origin}/upload${pathname}`);
  return { status: response.status, answer: parseAnswer<GoogleRefusal>((await response.text()) || '{}') };
}

const messagePath = (id: string): string => `/users/me/messages/${encodeURIComponent(id)}`;

async function change(app: Ask, token: string, id: string, what: string, body: object = {}): Promise<GmailMessage> {
  const { status, answer } = await _postJson<GmailMessage>(app, 'gmailUrl', `${messagePath(id)}/${what}`, body, token);
  if (status >= 400) throw Object.assign(new Error(`gmail ${what} ${status}`), { status });
  return answer;
}

export function modifyMessage(
  app: Ask,
  token: string,
  id: string,
  addLabelIds: string[] = [],
  removeLabelIds: string[] = [],
): Promise<GmailMessage> {
  return change(app, token, id, 'modify', { addLabelIds, removeLabelIds });
}
export function trashMessage(app: Ask, token: string, id: string): Promise<GmailMessage> {
  return change(app, token, id, 'trash');
}
export function untrashMessage(app: Ask, token: string, id: string): Promise<GmailMessage> {
  return change(app, token, id, 'untrash');
}

export async function getAttachment(app: Ask, token: string, messageId: string, attachmentId: string): Promise<Buffer> {
  const path = `${messagePath(messageId)}/attachments/${encodeURIComponent(attachmentId)}`;
  const { data = '' } = await _get<{ data?: string }>(app, 'gmailUrl', path, token);
  return Buffer.from(data, 'base64url');
}
