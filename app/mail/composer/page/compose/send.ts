/** The one way in which a mail that was written by hand leaves. */
import { ask, noServer } from '#core/page/ask.ts';
import { say, typed } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { isOptedOut } from '#book/contacts/shared/contact-status.ts';
import { enrichPeople, markMessage } from '#mail/inbox/shared/routes.ts';
import { _inboxAddrsIn } from '#mail/inbox/shared/turns/names.ts';
import { sendEmail, type SendRequest, type SendResult } from '#mail/mailbox/shared/sending.ts';
import { type AnsweredMail, accountKey } from '../../shared/compose.ts';
import { _inboxTextToHtml } from '../../shared/text.ts';
import { unfilledTokens } from '../../shared/variables.ts';
import { byId, currentRange, focusAt } from '../editor/dom.ts';
import { _zvHtmlToPlain } from '../editor/plain.ts';
import { _zvComposeStyleHint, noteOf, outgoingHtml } from '../quote/island.ts';
import { composer, envelopeOf, fieldOf, inTurn, isReply, statusLine, type Writing } from '../state.ts';
import { _mailArrived } from './arriving.ts';
import { _inboxComposeClose } from './close.ts';
import { holdsWork, saveAfterPause, saveInTurn } from './drafts.ts';
import { leaveHost, tellCaller } from './host.ts';
import { _zvComposeSoloSent } from './solo.ts';

const questions = [
  { holds: isOptedOut, title: 'Opted out', line: 'This recipient asked not to be emailed. Send anyway?' },
  {
    holds: (status: string) => status.toLowerCase() === 'inactive',
    title: 'No longer at the company',
    line: 'This contact is marked inactive — they have left. The email will likely bounce or reach nobody. Send anyway?',
  },
];

/** Asks before a mail goes to somebody who opted out or has left; false stops the send. A failed look-up never does. */
export async function _zvSendGuard(...lines: SendRequest['to'][]): Promise<boolean> {
  const emails = _inboxAddrsIn(lines.flat().join());
  const answer = emails.length ? await ask(enrichPeople, { emails }) : undefined;
  if (!answer || !('people' in answer)) return true;
  for (const { holds, title, line } of questions) {
    const named = emails.filter((email) => holds(answer.people[email]?.status ?? ''));
    if (named.length && !(await showConfirm(`${title}: ${named.join(', ')}`, [line], 'Send anyway'))) return false;
  }
  return true;
}

export function _inboxMarkRepliedLocal(id: string, flag: string): void {
  const held = [...on._inboxFlatMsgs, ...Object.values(on._inboxThreadData).flatMap(({ msgs }) => msgs), on._inboxOpenMsgObj];
  for (const message of held) if (id && message?.id === id) message[flag === 'forwarded' ? 'forwarded' : 'replied'] = true;
}

/** Marks the message that a sent mail answered; a mark that fails is not worth a word. */
export async function _zvMarkReplyTarget(id: string = on._zvReplyTargetId, mode: string = on._zvReplyMode): Promise<void> {
  if (!id || !mode || mode === 'new') return;
  const flag = mode === 'forward' ? 'forwarded' : 'replied';
  _inboxMarkRepliedLocal(id, flag);
  await ask(markMessage, { id, flag });
}

export type SendOutcome = SendResult | { ok: false; error: string; declined?: true };
const declined: SendOutcome = { ok: false, error: '', declined: true };

export interface SendOptions {
  /** The message that the mail answers. Its identity goes into a reply's headers, unless the request has them. */
  answers?: AnsweredMail | undefined;
  /** Called once the guard has let the mail pass. */
  onSending?(): void;
}

const mayHaveGone = 'zovira did not answer, so the email may have gone: look under Sent before you send it again.';

/** Sends past the guard, marks what was answered, and tells of anything that did not go along. */
export async function _mailSend(request: Omit<SendRequest, 'purpose'>, { answers, onSending }: SendOptions = {}): Promise<SendOutcome> {
  if (!(await _zvSendGuard(request.to, request.cc, request.bcc))) return declined;
  onSending?.();
  const headers = isReply(answers?.mode) && { inReplyTo: answers?.messageId, references: answers?.references };
  const answer = await ask(sendEmail, { purpose: 'personal', ...headers, ...request });
  if (!answer.ok) {
    // A mailbox that lets the app in no more is told of at once, with the way to its settings.
    if ('isShut' in answer) void on._inboxFetch();
    return answer.error === noServer ? { ok: false, error: mayHaveGone } : answer;
  }
  if (answers) void _zvMarkReplyTarget(answers.id, answers.mode);
  if (answer.warning) showToast({ kind: 'warning', title: 'Sent, but not all of it', msg: answer.warning, persistent: true });
  return answer;
}

/** A mail that is written by hand fills no merge tokens, so those that a template brought are named before they go out. */
export async function _mailMayGoUnfilled(text: string): Promise<boolean> {
  const tokens = unfilledTokens(text);
  const line = 'Everybody gets this one email, with these as they stand. Send anyway?';
  return !tokens.length || showConfirm(`Not filled in: ${tokens.join(', ')}`, [line], 'Send anyway');
}

async function sendWriting(writing: Writing): Promise<SendOutcome> {
  if (!(await _mailMayGoUnfilled(`${envelopeOf(writing).subject} ${noteOf(writing.editor).innerHTML}`))) return declined;
  const { companyId, recordId, kind, source } = writing.context;
  const html = await outgoingHtml(writing);
  const request = {
    ...envelopeOf(writing),
    html,
    text: _zvHtmlToPlain(html),
    companyId,
    recordId,
    kind,
    source,
    attachments: on._mailAtts,
  };
  const onSending = (): void => say(statusLine, 'Sending…', 'soon');
  const draft = { draftId: on._mailDraftId, draftSeen: { writer: writing.newId, edition: writing.edition } };
  const outcome = await _mailSend({ ...request, ...draft }, { answers: writing.answers, onSending });
  if (outcome.ok && composer.writing === writing) on._mailJustSent = true;
  // It is a mail of its own from now on.
  if ('draftGone' in outcome && composer.writing === writing) on._mailDraftId = '';
  return outcome;
}

/** What is typed while a mail leaves would go with its composer. Gives the way back, to the caret as it was. */
function holdStill({ view, editor }: Writing): () => void {
  const parts = view.querySelectorAll<HTMLElement>('.composer-fields, .rte-body, .rte-toolbar');
  const [focused, range] = [document.activeElement, currentRange()];
  for (const part of parts) part.inert = true;
  return () => {
    for (const part of parts) part.inert = false;
    if (document.activeElement !== document.body) return;
    if (focused === editor) focusAt(editor, range);
    else if (focused instanceof HTMLElement) focused.focus();
  };
}

async function sendWhole(writing: Writing): Promise<SendOutcome> {
  const missing = await _mailArrived(writing.editor);
  if (missing) return { ok: false, error: missing };
  const goOn = holdStill(writing);
  // A window that is closed while its mail leaves then has nothing to save, which would stand under Drafts as if it had not gone.
  if (holdsWork(writing)) await saveInTurn(writing);
  const outcome = await sendWriting(writing);
  if (!outcome.ok) goOn();
  return outcome;
}

export async function _mailComposeSend(): Promise<void> {
  const { writing } = composer;
  const pressed = writing?.view.querySelector<HTMLButtonElement>('#inbCmpSend2');
  if (!writing || !pressed || pressed.disabled) return;
  const envelope = envelopeOf(writing);
  if (!envelope.to && !envelope.cc && !envelope.bcc) {
    fieldOf(writing, 'To')?.focus();
    return say(statusLine, 'Add a recipient first', 'late');
  }
  pressed.disabled = true;
  clearTimeout(writing.pause);
  const outcome = await inTurn(writing, () => sendWhole(writing)).finally(() => (pressed.disabled = false));
  if (outcome.ok) return afterSending(writing, envelope, outcome);
  if (composer.writing !== writing) return void showToast({ kind: 'error', title: 'Not sent', msg: outcome.error });
  say(statusLine, outcome.error, 'late');
  _zvComposeStyleHint();
  saveAfterPause(writing);
}

async function afterSending(writing: Writing, envelope: ReturnType<typeof envelopeOf>, sent: SendResult): Promise<void> {
  on._inboxDraftsN = null;
  const { followUps, onSent } = writing.context;
  if (followUps) tellCaller(() => on._engFollowUp(envelope.to, followUps));
  tellCaller(() => onSent?.(envelope));
  const isOpen = composer.writing === writing;
  if (isOpen && on._zvComposeFrame) {
    leaveHost(writing);
    return _zvComposeSoloSent({ ...envelope, ...sent });
  }
  showToast({ kind: 'success', title: `Sent via ${sent.via || 'email'}`, msg: envelope.subject });
  if (isOpen) await _inboxComposeClose();
}

/** Send of the small plain-text reply in the reading pane. */
export async function _inboxSendReply(isForward = false): Promise<void> {
  const [message, pressed, line] = [on._inboxOpenMsgObj, byId<HTMLButtonElement>('inbCmpSend'), 'inbCmpStatus'];
  if (!message || pressed?.disabled) return;
  const [to, text] = [typed('inbCmpTo'), byId<HTMLTextAreaElement>('inbCmpBody')?.value ?? ''];
  if (!to) return say(line, 'Recipient required', 'late');
  if (pressed) pressed.disabled = true;
  const { id, messageId, references } = message;
  const mode = isForward ? 'forward' : 'reply';
  const companyId = accountKey(message.companyId) || on._inboxOpenAccount();
  const request = {
    to,
    cc: typed('inbCmpCc'),
    subject: typed('inbCmpSubj'),
    html: _inboxTextToHtml(text),
    text,
    companyId,
    contactEmail: to,
    fromAccount: on._zvAnswersFrom([message]),
  };
  const outcome = await _mailSend(
    { ...request, kind: mode, source: 'inbox' },
    { answers: { id, mode, messageId, references }, onSending: () => say(line, 'Sending…', 'soon') },
  );
  if (!outcome.ok) {
    if (pressed) pressed.disabled = false;
    return say(line, outcome.declined ? '' : `Failed: ${outcome.error}`, 'late');
  }
  say(line, `✓ Sent via ${outcome.via || 'email'}`, 'ok');
  showToast({ kind: 'success', title: isForward ? 'Forwarded' : 'Reply sent' });
  // Long enough to read the line.
  setTimeout(() => {
    if (on._inboxOpenMsgObj?.id !== id) return;
    on._inboxOpenMsg(id);
  }, 650);
}
