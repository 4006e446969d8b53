/** One mail over the page, and the way from a record's mail into the composer. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readConversation } from '#mail/inbox/shared/routes.ts';
import { _inboxCleanSubject } from '#mail/inbox/shared/turns/threads.ts';
import { mailHtml } from '../../shared/mail-html.ts';
import { _emailTextToParagraphs, _looksLikeRealHtml } from '../../shared/reading/plain-body.ts';
import { emailDetail, noSubject, type HistoryMail } from '../../shared/record-mail.ts';
import { _ehPaneMsgHeader, drawBody } from './reader.ts';
import { _ceEmailsCache, sharedMail } from './state.ts';

const overlay = 'emailDetailOverlay';
export let _emailDetailCurrent: HistoryMail | null = null;

export async function _openEmailDetail(id: string): Promise<void> {
  const [whole, shown] = await Promise.all([ask(emailDetail, { id }), ask(mailHtml, { id })]);
  if (!whole.ok || !shown.ok) {
    const [msg] = [whole, shown].flatMap((answer) => (answer.ok ? [] : [answer.error]));
    return void showToast({ kind: 'error', title: 'Could not open the email', msg });
  }
  const { subject = '', sentAt = '', kind, from, to, contactEmail, html: markup, bodyHtml, bodyText, body } = whole.email;
  const mail: HistoryMail = _ceEmailsCache[id] ?? {
    id,
    subject,
    sentAt,
    direction: kind === 'inbound' ? 'inbound' : 'outbound',
    from: from ?? '',
    to: [to ?? []].flat().join(', '),
    contactEmail: contactEmail ?? '',
  };
  const stored = markup || bodyHtml || bodyText || body || '';
  const actions: Html[] = [
    button({ label: 'Close', press: call('_dialogClose', element), more: { autofocus: true } }),
    button({ label: 'Forward', icon: 'forward', press: call('_emailReplyForward', 'forward') }),
    button({ label: 'Reply', icon: 'reply', kind: 'primary', press: call('_emailReplyForward', 'reply') }),
  ];
  document.querySelector<HTMLDialogElement>(`#${overlay}`)?.close();
  const content = html`${_ehPaneMsgHeader(mail, 0, true, true)}<div class="letter-body"></div>`;
  const dialog = openDialog({ id: overlay, title: mail.subject, width: 780, body: content, actions });
  _emailDetailCurrent = mail;
  const readable = _looksLikeRealHtml(stored) ? shown : { ...shown, html: _emailTextToParagraphs(stored) };
  drawBody(dialog.querySelector('.letter-body'), id, readable, on._emailSenderTrusted(mail.from ?? ''), mail);
}

/** Somebody else's mail, as they shared it. It shows as text, for its HTML was not cleaned here. */
export function _openSharedMail(itemId: string): void {
  const { payload = {}, label = '', sharedAt = '' } = sharedMail.get(itemId) ?? {};
  const stored = firstText(payload, 'body', 'bodyText', 'html');
  const text = _looksLikeRealHtml(stored) ? on._stripHtml(stored) : stored;
  const mail = { ...payload, sentAt: firstText(payload, 'sentAt', 'receivedAt') || sharedAt } as HistoryMail;
  const dialog = openDialog({
    id: overlay,
    title: mail.subject || label || noSubject,
    width: 780,
    // The summary of a thread is shared as a mail that nobody wrote.
    body: html`${mail.kind !== 'summary' && _ehPaneMsgHeader(mail, 0, true, true)}<div class="letter-body"></div>`,
    actions: [button({ label: 'Close', press: call('_dialogClose', element), more: { autofocus: true } })],
  });
  drawBody(dialog.querySelector('.letter-body'), itemId, { ok: true, remote: false, files: [], html: _emailTextToParagraphs(text) });
}

/** Answers or forwards a mail with its whole conversation, as the inbox has it. */
export async function _ehCompose(id: string, mode: 'reply' | 'replyall' | 'forward'): Promise<void> {
  const answer = await ask(readConversation, { id });
  const message = answer.ok ? (answer.messages.find((one) => one.id === id) ?? answer.messages.at(-1)) : undefined;
  if (!answer.ok || !message)
    return void showToast({
      kind: 'error',
      title: 'Could not open the composer',
      msg: answer.ok ? 'This email is not there any more.' : answer.error,
    });
  // The quote calls them and their firms as the book does, also where the inbox was never opened.
  await on._zvEnrichPeople(Object.keys(on._inboxPeopleFromMsgs(answer.messages)));
  const hash = `record_${message.id.replace(/\W/g, '_')}`;
  on._inboxThreadData[hash] = { key: hash, title: _inboxCleanSubject(message.subject), msgs: answer.messages, replyToId: message.id };
  await on._mailCompose({ mode, hash, companyId: message.companyId, kind: 'oneoff', source: 'entity' });
}

export async function _emailReplyForward(mode: string): Promise<void> {
  if (!_emailDetailCurrent) return;
  document.querySelector<HTMLDialogElement>(`#${overlay}`)?.close();
  await _ehCompose(_emailDetailCurrent.id, mode === 'reply' ? 'reply' : 'forward');
}
