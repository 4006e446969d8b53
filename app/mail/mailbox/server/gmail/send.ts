import type MimeNode from 'nodemailer/lib/mime-node';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import type { Accepted, NotSent, OutgoingMessage } from '../../shared/outgoing.ts';
import { isLost } from '../../shared/google-lost.ts';
import { tokens } from '../door.ts';
import { messageIdForms } from '../mail-index/sources.ts';
import { compose } from '../send/compose.ts';
import { outcomeOf } from '../send/refusal.ts';
import { SignInRefused } from '../sync/rail.ts';
import { gmailRefusal, noAccessSentence, sendWhole, throttled } from './api.ts';

/** Sends through the Gmail API of the company sign-in. A reply stays in its conversation. */
export async function sendByGmail(app: App, message: OutgoingMessage, leaving?: () => unknown): Promise<Accepted | NotSent> {
  const token = await app
    .use(tokens)
    ._googleToken()
    .catch((error: Error) => {
      throw isLost(error) ? new SignInRefused(noAccessSentence, { cause: error }) : error;
    });
  const mail = compose(message);
  const messageId = mail.messageId();
  const { source, error: why } = await sourceOf(mail);
  if (!source) return { ok: false, error: `The message could not be built: ${why}` };
  const threadId = await threadOf(app, message);

  await leaving?.();
  let { status, answer } = await sendWhole(app, token, source, threadId);
  if (threadId && (status === 400 || status === 404)) {
    app.log('[gmail-api] the conversation of a reply is not in this mailbox; sent on its headers alone');
    ({ status, answer } = await sendWhole(app, token, source, ''));
  }
  if (status < 300) return { ok: true, messageId };
  const error = gmailRefusal(status, answer);
  app.log(`[gmail-api] send refused: ${error}`);
  return { ok: false, error, ...outcomeOf(throttled.test(error) ? 429 : status) };
}

/** The message as Gmail takes it, or why there is none. */
async function sourceOf(mail: MimeNode): Promise<{ source?: Buffer; error?: string }> {
  // Gmail takes the recipients from the headers, and drops this one on the way.
  mail.keepBcc = true;
  try {
    return { source: await mail.build() };
  } catch (error) {
    return { error: reasonOf(error).slice(0, 200) };
  }
}

/** The conversation under which the answered message was read from the same mailbox. */
async function threadOf({ store, log }: App, { from, headers }: OutgoingMessage): Promise<string> {
  const messageId = messageIdForms(headers?.['In-Reply-To']);
  if (!messageId.length) return '';
  const sender = _emailHeaderAddrs(from)[0]?.email ?? '';
  const answered = await store.findAny('email', { messageId });
  const threadId = answered.find(
    ({ gmailThreadId, accountEmail }) => gmailThreadId && (!accountEmail || !sender || accountEmail.toLowerCase() === sender),
  )?.gmailThreadId;
  log(
    `[gmail-api] a reply ${threadId ? `goes into the conversation ${threadId}` : 'has no known conversation; sent on its headers alone'}`,
  );
  return threadId ?? '';
}
