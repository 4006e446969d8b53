import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { withoutAddress } from '#core/shared/header-addresses.ts';
import { recipientLine } from '#core/shared/typed-recipients.ts';
import { _mailHappened } from '../../shared/message.ts';
import type { MailToSend, NotSent, Sent } from '../../shared/outgoing.ts';
import { sendEmail, sendReady, type SendRequest, type SendResult } from '../../shared/sending.ts';
import { makeRoomFor, markedSignature } from '../../shared/signature.ts';
import { textOfHtml } from '../mime/parse-message.ts';
import { messageIdForms } from '../mail-index/sources.ts';
import { bareMessageId } from '../sync/stored-mail.ts';
import { accountEmail } from './account-email.ts';
import { _sanitizeAtts } from './attachments.ts';
import { tellFeatures } from '../hooks.ts';
import { recordSent } from './record-sent.ts';
import { _sendEmailDirect } from './send-direct.ts';
import { _resolveSendMethod } from './send-method.ts';

const text = z.string().optional();
const lines = z.union([z.string(), z.array(z.string())]).optional();
const request = z.object({
  to: lines,
  cc: lines,
  bcc: lines,
  subject: text,
  html: text,
  text,
  attachments: z.unknown().optional(),
  companyId: text,
  contactId: text,
  contactEmail: text,
  eventId: text,
  recordId: text,
  kind: text,
  source: text,
  inReplyTo: text,
  references: text,
  fromAccount: text,
  draftId: text,
  draftSeen: z.object({ writer: z.string(), edition: text }).optional(),
  method: text,
  track: z.boolean().optional(),
  test: z.boolean().optional(),
  purpose: z.enum(['personal', 'outreach']).default('personal'),
  dryRun: z.boolean().optional(),
});
/** The files of a mail in base64, and the pictures in its text. */
const largestRequest = 40 * 1024 * 1024;

export const sendRoutes: Answered[] = [
  answer(sendEmail, request, (asked, app) => (asked.dryRun ? wouldSend(app, asked) : sendOnce(app, asked)), { maxBytes: largestRequest }),
  answer(sendReady, {}, (_, app) => {
    const config = app.loadConfig();
    const { method } = _resolveSendMethod(config);
    return { ready: Boolean(method), from: method && accountEmail(config, method) };
  }),
];

function wouldSend(app: App, { method: asked }: SendRequest): SendResult {
  const { method } = _resolveSendMethod(app.loadConfig(), asked);
  return { ok: true, dryRun: true, ...(method && { method }) };
}

const draftsLeaving = new WeakMap<App, Set<string>>();
const goneElsewhere = 'This email was sent or discarded in another place. Press Send again to send it from here too.';
const writtenElsewhere =
  'This email was written on in another window since, and stays under Drafts as it stands there. Press Send again to send it as it stands here.';
const stoppedLeaving = 'zovira stopped just as this email was leaving, so it has probably arrived. Press Send again to send it once more.';
const notWaiting = new Set(['superseded', 'discarded', 'queued']);

/** Whether another window has saved the draft since; its words would go with the draft. */
function isBehind(last: string | undefined, seen: SendRequest['draftSeen']): boolean {
  return Boolean(last && seen) && last !== seen?.edition && last?.split('.')[0] !== seen?.writer;
}

/** Stands on a draft while its mail leaves, so that it is known after the app was stopped. A full disk holds no mail up. */
async function noteLeaving({ store, log }: App, id: string | undefined, isLeaving: boolean): Promise<void> {
  if (!id || !store.get('email_send', id)) return;
  await store
    .patch('email_send', id, { mayHaveGone: isLeaving || undefined })
    .catch((error: Error) => log(`[mail] a draft that leaves could not be marked: ${error.message}`));
}

type SendOutcome = SendResult | Pick<NotSent, 'ok' | 'error' | 'isShut'>;

/** A draft may be open in two windows: it goes from one of them, and from the other only once its user knows. */
async function sendOnce(app: App, asked: SendRequest): Promise<SendOutcome> {
  const { draftId } = asked;
  if (!draftId) return send(app, asked);
  const leaving = draftsLeaving.get(app) ?? new Set();
  draftsLeaving.set(app, leaving);
  const draft = app.store.get('email_send', draftId);
  if (!draft || _mailHappened(draft) || notWaiting.has(draft.status ?? '') || leaving.has(draftId))
    throw new Refusal(goneElsewhere, { draftGone: true });
  if (draft.wentElsewhere) {
    await app.store.patch('email_send', draftId, { wentElsewhere: undefined });
    throw new Refusal(goneElsewhere);
  }
  if (isBehind(draft.edition, asked.draftSeen)) throw new Refusal(writtenElsewhere, { draftGone: true });
  if (draft.mayHaveGone) {
    await app.store.patch('email_send', draftId, { mayHaveGone: undefined });
    throw new Refusal(stoppedLeaving);
  }
  leaving.add(draftId);
  return send(app, asked).finally(() => leaving.delete(draftId));
}

const mayHaveGone =
  'The connection broke while the email was leaving, so it may have gone: look in your Sent folder before you send it again.';

/** The mailbox that a mail came to, which its answer leaves from where the sender names none. */
async function mailboxOfAnswered({ store }: App, inReplyTo = ''): Promise<string | undefined> {
  const messageId = messageIdForms(inReplyTo);
  return messageId.length
    ? (await store.findAny('email', { messageId })).find(({ accountEmail }) => accountEmail)?.accountEmail
    : undefined;
}

async function send(app: App, asked: SendRequest): Promise<SendOutcome> {
  const fromAccount = asked.fromAccount || (await mailboxOfAnswered(app, asked.inReplyTo));
  const config = app.loadConfig();
  const message = messageOf({ ...asked, fromAccount, ...withSignature(asked, config) });
  const [nobody] = [message.to, message.cc, message.bcc].flatMap((lines = []) => lines.flatMap(withoutAddress));
  if (nobody) return { ok: false, error: `“${nobody}” is not an email address. Nothing was sent.` };
  const onLeaving = (): Promise<void> => noteLeaving(app, asked.draftId, true);
  const sent = await _sendEmailDirect(app, config, { ...message, about: { contactId: asked.contactId }, onLeaving });
  if (!sent.ok) {
    await noteLeaving(app, asked.draftId, false);
    const error = sent.outcome === 'unknown' ? `${sent.error}. ${mayHaveGone}` : sent.error;
    return { ok: false, error, ...(sent.isShut && { isShut: true }) };
  }
  // The mail has gone: whatever happens now must not make the user send it again.
  const [filed] = await Promise.all([
    recordSent(app, asked, message, sent).catch((error: Error) => app.log(`[mail] a sent mail could not be put on file: ${error.message}`)),
    consumeDraft(app, asked.draftId).catch((error: Error) => app.log(`[mail] a sent draft could not be removed: ${error.message}`)),
  ]);
  const warning = missing(asked, message, sent);
  return { ok: true, via: sent.via, ...(filed?.companyId && { filed: true }), ...(warning && { warning }) };
}

const signatureToken = /\{\{\s*signature\s*\}\}/gi;

function withSignature({ html, text }: SendRequest, config: Config): Pick<SendRequest, 'html' | 'text'> {
  const signature = markedSignature(config);
  return {
    html: html && makeRoomFor(signature, html).replace(signatureToken, () => signature),
    text: text?.replace(signatureToken, () => textOfHtml(signature)),
  };
}

/** The sent mail has a row of its own; the draft that it was written in goes. */
async function consumeDraft(app: App, id = ''): Promise<void> {
  const draft = id ? app.store.get('email_send', id) : null;
  if (!draft || _mailHappened(draft)) return;
  await app.store.remove('email_send', id);
  await tellFeatures(app, (hooks) => hooks.onDraftSent?.(id, app));
}

function messageOf({
  to,
  cc,
  bcc,
  subject = '',
  html,
  text,
  attachments,
  inReplyTo,
  references,
  fromAccount,
  method,
  track,
  purpose,
}: SendRequest): MailToSend {
  const list = (given: string | string[] = []): string[] => [given].flat().map(recipientLine).filter(Boolean);
  return {
    purpose,
    to: list(to),
    cc: list(cc),
    bcc: list(bcc),
    subject,
    attachments: _sanitizeAtts(attachments),
    ...(html !== undefined && { html }),
    ...(text !== undefined && { text }),
    ...(fromAccount && { fromAccount }),
    ...(method && { method }),
    ...(track !== undefined && { track }),
    ...(inReplyTo?.trim() && { headers: replyHeaders(inReplyTo, references) }),
  };
}

/** By these other mail programs put a reply into its conversation. */
function replyHeaders(inReplyTo: string, references = ''): Record<string, string> {
  const answered = `<${bareMessageId(inReplyTo)}>`;
  const chain = references
    .split(/[\s,]+/)
    .filter(Boolean)
    .map((id) => `<${bareMessageId(id)}>`);
  return { 'In-Reply-To': answered, References: [...new Set([...chain, answered])].join(' ') };
}

/** What the user believes to be sent and is not. */
function missing({ attachments }: SendRequest, message: MailToSend, { refused = [] }: Sent): string {
  const dropped = Array.isArray(attachments) ? attachments.length - (message.attachments?.length ?? 0) : 0;
  const files =
    dropped > 0 &&
    `${dropped === 1 ? 'One attachment was' : `${dropped} attachments were`} left out: a file may have 5 MB, all of them together 10 MB.`;
  const people =
    refused.length > 0 && `The mail server refused ${refused.map(({ address, reason }) => `${address}: ${reason}`).join('; ')}`;
  return [files, people].filter(Boolean).join(' ');
}
