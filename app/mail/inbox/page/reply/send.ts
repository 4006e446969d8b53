/** A quick reply on its way out: the same mail that the composer would build, sent or saved as a file. */
import { ask, noServer } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, trusted } from '#core/page/html.ts';
import { everyAddress } from '#core/shared/header-addresses.ts';
import { importRoute } from '#mail/mailbox/shared/import.ts';
import { _bodyCarriesQuote } from '#mail/mailbox/shared/reading/quote.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { _msgBubble, _msgvPinToEnd } from '../conversation/bubbles.ts';
import { _inboxLiveHash, _inboxThreadData, messagesOf } from '../conversation/context.ts';
import { _msgDisplayName, _zvAnswersFrom, userName } from '../conversation/identity.ts';
import { wordsOf } from '../conversation/mail-html.ts';
import { _zvEnrichPeople } from '../conversation/people.ts';
import { inbox } from '../state.ts';
import { _msgvAddRest, _msgvBody, _msgvClear, _msgvRemove, _msgvStatus, _msgvSubject, _msgvToList, partOf, say } from './box.ts';
import { _ddBuildAndDownloadEml } from './eml.ts';
import { _zvCoLogoPrefetch } from './logos.ts';
import { _qLocalStamp, _zvThreadQuoteHtml } from './quote.ts';
import { _msgvCompanyId, fileNewPeople, newestOf } from './recipients.ts';

/** The signature of a mailbox as the composer inserts it, and its plain twin. */
export async function _msgvSigParts(from: string): Promise<{ html: string; text: string }> {
  const block = await on._mailSignatureHtml(from);
  return { html: block, text: wordsOf(block) };
}

export interface BuiltReply {
  ok: true;
  to: string[];
  subject: string;
  html: string;
  text: string;
  /** The user's own words. */
  noteText: string;
  /** The message that it answers: its id here, and its identity headers. */
  answers: string;
  inReplyTo: string;
  references: string;
}

function plainQuote({ at, from, body = '' }: InboxMessage): string {
  const style = 'margin:0;padding-left:12px;border-left:2px solid #ccc';
  return html`<div>On ${_qLocalStamp(at)}, ${_msgDisplayName(from) || 'them'} wrote:</div><blockquote data-zvqbody="1" style="${style}">${trusted(on._inboxTextToHtml(body))}</blockquote>`
    .text;
}

/** Builds exactly what Send posts, in the reply style in force. */
export async function _msgvBuild(hash: string): Promise<BuiltReply | { ok: false; err: 'norecipient' | 'empty' }> {
  const to = _msgvToList(hash).map(({ email }) => email);
  const [typed, context, newest] = [_msgvBody(hash), _inboxThreadData[hash], newestOf(hash)];
  const note = { ...typed, html: on._mailAsWritten(typed.html) };
  if (!to.length) return { ok: false, err: 'norecipient' };
  if (!note.html || !context || !newest) return { ok: false, err: 'empty' };
  const style = on._zvReplyStyle();
  // In the Messages look the user's details ride in the footer.
  const isSigned = style !== 'messages' && !note.html.includes('data-zv-sig');
  const [signature, richMap] = await Promise.all([
    isSigned ? _msgvSigParts(_zvAnswersFrom(context.msgs)) : { html: '', text: '' },
    style === 'raw' ? {} : on._zvQuoteRichMap(context, 8),
    _zvCoLogoPrefetch(context.msgs),
    _zvEnrichPeople([...to, _zvAnswersFrom(context.msgs)]),
  ]);
  const isQuoted = _bodyCarriesQuote(note.html);
  const look = { fields: to, from: _zvAnswersFrom(context.msgs) };
  const island = (top?: string): string =>
    `<div data-zvquote="1">${style === 'raw' ? plainQuote(newest) : _zvThreadQuoteHtml(isQuoted ? [] : on._mailQuoteMsgs({ ...context, replyToId: newest.id }), richMap, { ...look, html: top })}</div>`;
  return {
    ok: true,
    to,
    subject: _msgvSubject(hash),
    html:
      style === 'messages'
        ? island(note.html)
        : `<div>${note.html}</div>${on._mailAsWritten(signature.html)}${isQuoted ? '' : `<br>${island()}`}`,
    text: [note.text, signature.text].filter(Boolean).join('\n\n'),
    noteText: note.text,
    answers: newest.id,
    inReplyTo: newest.messageId ?? '',
    references: newest.references ?? '',
  };
}

/** Shows a note as the user's newest bubble, before the server has it. */
export function _msgvPopSent(hash: string, noteText: string, { handedOff = false }: { handedOff?: boolean } = {}): void {
  const column = document.querySelector(`.reader-body > [data-msgconvo="${CSS.escape(hash)}"]`);
  const bubble = _msgBubble({
    dir: 'out',
    who: userName(),
    text: noteText,
    _email: _zvAnswersFrom(messagesOf(hash)),
    state: handedOff ? 'handed off' : 'sent',
  });
  column?.insertAdjacentHTML('beforeend', bubble.text);
  _msgvPinToEnd(column?.parentElement ?? null);
}

export function _msgvReloadSoon(hash: string, ms: number): void {
  setTimeout(() => _inboxLiveHash(inbox._inboxCurThreadHash) === _inboxLiveHash(hash) && void on._inboxBubbleRepaint(), ms);
}

export function _msgvFileNewPeople(hash: string): Promise<void> {
  return fileNewPeople([..._msgvToList(hash)], hash);
}

const reloadMs = 1200;

/** Builds a reply and hands it to `deliver`, which says whether it left. Meanwhile it can be neither changed nor sent again. */
async function dispatch(hash: string, handedOff: boolean, deliver: (reply: BuiltReply) => Promise<boolean>): Promise<void> {
  const box = partOf(hash, 'msgv_');
  const form = box?.closest<HTMLElement>('.zvMsgvBox');
  if (!box || !form || form.inert || !_msgvAddRest(hash)) return;
  const missing = await on._mailArrived(box);
  if (missing) return say(hash, missing, 'red');
  // It was pressed twice.
  if (form.inert) return;
  form.inert = true;
  try {
    const reply = await _msgvBuild(hash);
    if (!reply.ok)
      return say(hash, reply.err === 'norecipient' ? 'No recipient on this reply — add one with +.' : 'Write a message first', 'red');
    if (!(await deliver(reply))) return;
    _msgvClear(hash);
    _msgvPopSent(hash, reply.noteText, { handedOff });
    _msgvReloadSoon(hash, reloadMs);
    void _msgvFileNewPeople(hash);
  } finally {
    form.inert = false;
    // Whoever is writing somewhere else by now goes on there.
    if (document.activeElement === document.body) box.focus();
  }
}

export function _msgvSend(hash: string): Promise<void> {
  return dispatch(hash, false, async ({ to, subject, html: markup, text, noteText, answers, inReplyTo, references }) => {
    if (!(await on._mailMayGoUnfilled(noteText))) return false;
    say(hash, 'Sending…', 'amber');
    const mail = { to, subject, html: markup, text, inReplyTo, references, attachments: on._msgvAttList(hash) };
    const filing = { companyId: _msgvCompanyId(hash), contactEmail: to[0], kind: 'reply', source: 'quick-reply' };
    const fromAccount = _zvAnswersFrom(messagesOf(hash));
    const answer = await on._mailSend({ ...mail, ...filing, fromAccount }, { answers: { id: answers, mode: 'reply' } });
    if (answer.ok) {
      const refused: readonly string[] = answer.warning?.toLowerCase().match(everyAddress) ?? [];
      // Whom the mail server doesn't know did not get it, and becomes no contact.
      const unreached = to.filter((email) => refused.includes(email));
      for (const email of unreached) _msgvRemove(hash, email);
      say(hash, `Sent to ${to.filter((email) => !unreached.includes(email)).join(', ')}`, 'green');
    } else if (answer.declined) _msgvStatus(hash);
    else say(hash, answer.error || 'Send failed', 'red');
    return answer.ok;
  });
}

/** The builder reads the composer's attachments and reference; for that moment they are the quick reply's. */
function saveFile(hash: string, { to, subject, html: markup, inReplyTo, references }: BuiltReply): Promise<void> {
  const { _mailAtts, _zvReplyRef } = on;
  Object.assign(on, { _mailAtts: on._msgvAttList(hash), _zvReplyRef: inReplyTo ? { messageId: inReplyTo, references } : null });
  const saving = _ddBuildAndDownloadEml(to.join(', '), subject, markup, '', { reply: true });
  Object.assign(on, { _mailAtts, _zvReplyRef });
  return saving;
}

/** Saves the reply as a file for the mail program, and logs it on the thread. */
export function _msgvEml(hash: string): Promise<void> {
  return dispatch(hash, true, async (reply) => {
    try {
      await saveFile(hash, reply);
    } catch (error) {
      say(hash, `Could not build the .eml: ${(error as Error).message}`, 'red');
      return false;
    }
    const logged = await ask(importRoute, {
      companyId: _msgvCompanyId(hash),
      direction: 'outbound',
      from: _zvAnswersFrom(messagesOf(hash)),
      to: reply.to.join(', '),
      cc: '',
      contactEmail: reply.to[0],
      subject: reply.subject,
      body: reply.noteText || reply.text,
      html: reply.html,
      sentAt: new Date().toISOString(),
      messageId: on._zvLastEmlMid,
      source: 'eml-export',
    });
    const failure = !logged.ok && (logged.error === noServer ? `log failed: ${logged.error}` : logged.error || 'not logged');
    say(hash, `.eml saved to out/ — ${failure || 'logged on the thread'}`, failure ? 'amber' : 'green');
    return true;
  });
}
