import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { Accepted, NotSent, OutgoingMessage } from '../../shared/outgoing.ts';
import { tokens } from '../door.ts';
import { compose } from '../send/compose.ts';
import { bareMessageId } from '../sync/stored-mail.ts';
import { _postJson } from './api.ts';

interface GmailSent {
  id?: string;
  error?: { message?: string; status?: string };
}

/** Sends through the Gmail API of the company sign-in. A reply stays in its conversation. */
export async function sendByGmail(app: App, message: OutgoingMessage): Promise<Accepted | NotSent> {
  const token = await app.use(tokens)._googleToken();
  const mail = compose(message);
  const messageId = mail.messageId();
  // Gmail takes the recipients from the headers, and drops this one on the way.
  mail.keepBcc = true;
  const raw = (await mail.build()).toString('base64url');
  const threadId = await threadOf(app, message);
  const send = (body: object): ReturnType<typeof _postJson<GmailSent>> =>
    _postJson<GmailSent>(app, 'gmailUrl', '/users/me/messages/send', body, token);

  let { status, answer } = await send({ raw, ...(threadId && { threadId }) });
  if (threadId && (status === 400 || status === 404)) {
    app.log('[gmail-api] the conversation of a reply is not in this mailbox; sent on its headers alone');
    ({ status, answer } = await send({ raw }));
  }
  if (status < 300) return { ok: true, messageId };
  const error = answer.error?.message || answer.error?.status || `Gmail HTTP ${status}`;
  app.log(`[gmail-api] send refused: ${error}`);
  return { ok: false, error };
}

const threadFields = ['messageId', 'gmailThreadId', 'accountEmail'] as const;

/** The conversation under which the answered message was read from the same mailbox. */
async function threadOf({ store }: App, { from, headers }: OutgoingMessage): Promise<string> {
  const wanted = bareMessageId(headers?.['In-Reply-To'] ?? '');
  if (!wanted) return '';
  const sender = _emailHeaderAddrs(from)[0]?.email ?? '';
  let found = '';
  await store.findLiteWarm('email', threadFields);
  await eachInSteps(store.findLite('email', threadFields), ({ messageId, gmailThreadId, accountEmail }) => {
    if (found || !gmailThreadId || bareMessageId(String(messageId ?? '')) !== wanted) return;
    if (!accountEmail || !sender || String(accountEmail).toLowerCase() === sender) found = String(gmailThreadId);
  });
  return found;
}
