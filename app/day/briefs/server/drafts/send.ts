/** The two ends of a draft that was written for the user: sent on their press, or discarded. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { atEndOfBody } from '#core/server/edit-html.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { leftBlank } from '#ai/models/shared/own-words.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { _inboxTextToHtml } from '#mail/composer/shared/text.ts';
import { markMessage } from '#mail/inbox/shared/routes.ts';
import { mailReading, sending } from '#mail/mailbox/server/door.ts';
import { isPrivateSend } from '#mail/mailbox/shared/mailbox-side.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { markedSignature } from '#mail/mailbox/shared/signature.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { discardDraft, isWaitingDraft, sendDraft, type DraftSent } from '../../shared/send-draft.ts';
import { namedIn } from './waiting.ts';

const gone = 'That draft is not waiting any more.';
const mayHaveGone =
  'zovira stopped while this was being sent, so it may have gone. Look into your Sent folder; Send again sends it anyway.';

export async function discard({ store, use }: App, id: string): Promise<number | null> {
  if (!isWaitingDraft(store.get('email_send', id))) return null;
  await store.patch('email_send', id, { status: 'discarded' });
  await use(sending).draftDiscarded(id);
  return use(sendQueue).cancel(await store.find('scheduled_email', { status: 'pending', parentSendId: id }), 'its draft was discarded');
}

/** Who of the recipients must not be written to, whether they are a contact or a lead. */
function optedOut({ store }: App, names: Addresses, { contactId = '' }: EmailSend, to: readonly string[]): string | undefined {
  const known = to
    .flatMap((address) => names.withAddress(address))
    .flatMap(({ type, id }) => (type === 'company' ? [] : store.get(type, id)));
  const blocked = [store.get('contact', contactId), ...known].find(_doNotContact);
  return blocked ? blocked.name || blocked.email || 'That person' : undefined;
}

/** Whether a draft gets the signature as it leaves: one that has it doesn't, nor one from the private of two mailboxes. */
export function wantsSignature(app: App, { html, bodyHtml, unsigned, accountEmail: fromAccount = '' }: EmailSend): boolean {
  const config = app.loadConfig();
  const accountEmail = app.use(sending).leavesFrom(config, { fromAccount });
  return ((!html && !bodyHtml) || unsigned === true) && !isPrivateSend({ accountEmail }, config);
}

export const styled = ({ html, bodyHtml }: EmailSend): string => html || bodyHtml || '';

export function textOf({ use }: App, draft: EmailSend): string {
  return styled(draft) ? use(mailReading).plainOf(styled(draft)).trim() : draft.bodyText || draft.body || '';
}

/** Why a draft can't leave yet, where the AI left something open in it; what it quotes doesn't count. */
export function notFilledIn(app: App, draft: EmailSend): string {
  const text = draft.bodyText || draft.body || textOf(app, draft);
  const open = leftBlank(`${draft.subject} ${text}`.replace(/^>.*/gm, ''));
  return open.length ? `Not filled in: ${open.join(', ')}. Complete the email, then send it.` : '';
}

/** Why a draft that waits does not leave. */
function objectionTo(app: App, names: Addresses, draft: EmailSend, to: readonly string[]): Reply | undefined {
  if (!to.length) return refuse(400, 'That draft has no recipient.');
  const blocked = optedOut(app, names, draft, to);
  if (blocked) return refuse(409, `${blocked} asked not to be written to, so nothing was sent.`);
  const open = notFilledIn(app, draft);
  return open ? refuse(409, open) : undefined;
}

function htmlOf(app: App, draft: EmailSend): string {
  const written = styled(draft) || _inboxTextToHtml(draft.bodyText || draft.body || '');
  return atEndOfBody(written, wantsSignature(app, draft) ? `<br><br>${markedSignature(app.loadConfig())}` : '');
}

async function send(app: App, id: string): Promise<DraftSent | Reply> {
  const names = await app.use(addressIndex)();
  const draft = app.store.get('email_send', id);
  if (draft?.status === 'sent' || (draft?.status === 'superseded' && draft.sentAt)) return { ok: true, already: true };
  if (!draft || !isWaitingDraft(draft)) return refuse(409, draft?.status === 'queued' ? 'That draft is being sent right now.' : gone);
  if (draft.kind === 'user_draft') return refuse(409, 'You edited this email in the composer. Send it from there, with all that is in it.');
  if (draft.mayHaveGone) {
    await app.store.patch('email_send', id, { mayHaveGone: undefined });
    return refuse(409, mayHaveGone);
  }
  const to = _emailHeaderAddrs(String(draft.to || draft.contactEmail || '')).map(({ email }) => email);
  const objection = objectionTo(app, names, draft, to);
  if (objection) return objection;

  const { subject = '', inReplyTo, references } = draft;
  const html = htmlOf(app, draft);
  if (!app.use(sending)._resolveSendMethod(app.loadConfig()).method) {
    const name = namedIn(app, draft)?.name ?? '';
    const answers = inReplyTo && { answers: { messageId: inReplyTo, references: references ?? '' } };
    return { ok: true, eml: true, to: to.join(', '), subject, html, name, ...answers };
  }

  // Nothing is awaited between the look at the draft and this claim, so two presses send it once.
  await app.store.patch('email_send', id, { status: 'queued' });
  const { contactId, companyId, cc, bcc, accountEmail: fromAccount, kind, source } = draft;
  const about = { purpose: 'personal' as const, contactId, companyId, source, kind: kind === 'auto_draft' ? 'followup' : kind };
  const sent = await app.api(sendEmail, { to, cc, bcc, subject, html, inReplyTo, references, fromAccount, ...about });
  // The mail that left has a row of its own.
  const after = sent.ok ? { status: 'superseded', sentAt: new Date(app.now()).toISOString() } : { status: draft.status };
  await app.store.patch('email_send', id, after);
  if (!sent.ok) return refuse(502, sent.error);
  const { inReplyToEmailId: answered } = draft;
  if (answered) await app.api(markMessage, { id: answered, flag: 'replied' });
  await app.use(sending).draftSent(id);
  return { ok: true };
}

/** A draft that was leaving when the app stopped would wait for ever, in no list. One whose mail is on file went; any other waits again, and warns. */
export async function settleLeaving({ store }: App, before: string): Promise<void> {
  for (const { id, subject = '', to, contactEmail, updatedAt = '' } of await store.find('email_send', { status: 'queued' })) {
    if (updatedAt >= before) continue;
    const whom = String(to || contactEmail || '').toLowerCase();
    const isIt = ({ status, sentAt = '', email = '' }: EmailSend): boolean =>
      status === 'sent' && sentAt >= updatedAt && whom.includes(email);
    const sent = (await store.find('email_send', { subject })).find(isIt);
    await store.patch('email_send', id, sent ? { status: 'superseded', sentAt: sent.sentAt } : { status: 'generated', mayHaveGone: true });
  }
}

export const answerDrafts: Answered[] = [
  answer(sendDraft, { id: z.string() }, ({ id }, app) => send(app, id)),
  answer(discardDraft, { id: z.string() }, async ({ id }, app) => {
    const cancelledFollowups = await discard(app, id);
    return cancelledFollowups === null ? refuse(409, gone) : { ok: true, cancelledFollowups };
  }),
];
