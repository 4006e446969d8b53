/** The answer to the open reply: drafted, and sent. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { draftReply, settleReply } from '#day/briefs/shared/reply-triage.ts';
import { answerLine } from '../../shared/message.ts';
import { enrichPeople } from '../../shared/routes.ts';
import { answeringSubject } from '../../shared/turns/threads.ts';
import { _zvAnswersFrom } from '../conversation/identity.ts';
import { timeOf, say, focusBox, drawReading, setBusy } from './draw.ts';
import { loadDraft, leaveQueue } from './queue.ts';
import { type Opened, state, current, isCurrent } from './state.ts';

export function _zvRLTyped(text: string): void {
  const item = current();
  if (item) state.text[item.id] = text;
}

export async function _zvRLDraft(): Promise<void> {
  const item = current();
  if (!item || state.busy) return;
  const { id } = item;
  if (state.text[id]?.trim()) return focusBox();
  setBusy(true);
  say('Writing a draft…');
  const made = await ask(draftReply, { action: 'draft', id });
  const hasBody = made.ok && made.draftId !== '' && (await loadDraft(item, made.draftId, 'AI draft · review before sending'));
  setBusy(false);
  if (!isCurrent(id)) return;
  if (hasBody) drawReading();
  else say(`No draft: ${made.ok ? (made.draftId ? 'the draft was empty' : 'no draft came back') : made.error}`, true);
  focusBox();
}

function quoteOf({ at, from, bodyText, body, thin }: Opened): { html: string; text: string } {
  const words = (bodyText || body || '').trim();
  if (!words || thin) return { html: '', text: '' };
  const head = `On ${[timeOf(at), from].filter(Boolean).join(', ')} wrote:`;
  const lines = words.split('\n').map((line) => html`${line}`.text);
  const style = 'margin:6px 0 0 6px;padding-left:10px;border-left:2px solid #ccc;color:#555';
  return {
    html: html`<br><div style="color:#555">${head}</div>`.text + `<blockquote style="${style}">${lines.join('<br>')}</blockquote>`,
    text: `\n\n${head}\n${words.replace(/^/gm, '> ')}`,
  };
}

/** The user may have gone on to another reply meanwhile. */
function sayUnsent(id: string, to: string, why: string): void {
  if (isCurrent(id)) say(`Not sent: ${why}`, true);
  else showToast({ kind: 'error', title: `Your reply to ${to} was not sent`, msg: why });
}

export async function _zvRLSend(): Promise<void> {
  const item = current();
  if (!item || state.busy) return;
  const { id } = item;
  const [note, message] = [state.text[id]?.trim() ?? '', state.msg];
  if (!note) {
    say('Write a reply first, or press R for a draft.', true);
    return focusBox();
  }
  if (message?.id !== id) return say('Still opening this message; try again in a moment.');
  const to = firstAddress(answerLine(message)) || firstAddress(item.from);
  if (!to) return say('This message has no address to answer.', true);
  setBusy(true);
  if (!(await on._mailMayGoUnfilled(note))) {
    setBusy(false);
    return focusBox();
  }
  say('Sending…');
  // Whoever opted out must not get mail because nobody could be asked about them.
  const known = await ask(enrichPeople, { emails: [to] });
  if (!known.ok) {
    setBusy(false);
    return sayUnsent(id, to, known.error);
  }
  const fromAccount = _zvAnswersFrom([message]);
  const [signature, quote] = [await on._msgvSigParts(fromAccount), quoteOf(message)];
  const answer = await on._mailSend(
    {
      to,
      cc: '',
      subject: answeringSubject(message.subject || item.subject),
      html: `<div>${on._inboxTextToHtml(note)}</div>${signature.html}${quote.html}`,
      text: note + (signature.text && `\n\n${signature.text}`) + quote.text,
      companyId: message.companyId ?? '',
      contactEmail: to,
      kind: 'reply',
      source: 'inbox',
      inReplyTo: message.messageId ?? '',
      references: message.references ?? '',
      fromAccount,
      draftId: item.draftId,
    },
    { answers: { id, mode: 'reply' } },
  );
  if (!answer.ok) {
    setBusy(false);
    if ('draftGone' in answer) item.draftId = '';
    if (!answer.declined) sayUnsent(id, to, answer.error || 'the server did not say why');
    else if (isCurrent(id)) say('');
    return;
  }
  const done = await ask(settleReply, { action: 'done', id });
  setBusy(false);
  const left = done.ok ? '' : '. It is still in the queue: press Done.';
  showToast({ kind: 'success', title: 'Reply sent', msg: `To ${to}${answer.via ? ` · via ${answer.via}` : ''}${left}` });
  if (done.ok) return leaveQueue(id);
  delete state.text[id];
  delete state.note[id];
  if (isCurrent(id)) drawReading();
}
