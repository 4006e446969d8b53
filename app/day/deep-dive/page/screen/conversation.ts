/** A thread as it is read in the fourth column: its living summary, and each message as a turn. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton, onPressBeside, openDialog, partHead } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { archiveMessages, readMessage, setDirection } from '#mail/inbox/shared/routes.ts';
import { threadSummary } from '#mail/inbox/shared/summaries.ts';
import { _zvBareAddr } from '#mail/inbox/shared/turns/names.ts';
import { _zvTopOf } from '#mail/inbox/shared/turns/trimming.ts';
import { _ddState, type DeepDiveMessage, type DeepDiveThread } from '../state.ts';
import { showAgain } from './place.ts';

type Turn = Parameters<typeof on._inboxTurnHtml>[0];

export function _ddEmTime({ at, sentAt }: DeepDiveMessage): string {
  return at || sentAt || '';
}

function turnOf(message: DeepDiveMessage, text: string, who = '', email = '', date = ''): Turn {
  const { dir, from = '', to = '', contactName = '', contactEmail = '' } = message;
  const isIn = dir === 'in';
  const other = isIn ? from : to;
  return {
    dir,
    si: 0,
    mId: message.id,
    _name: on._msgDisplayName(who || contactName || other) || (isIn ? 'Them' : 'You'),
    _email: _zvBareAddr(email || contactEmail || other),
    _company: '',
    mAt: _ddEmTime(message),
    date: date || _ddEmTime(message),
    text: _zvTopOf(text) || text,
  };
}

/** What HTML says, read without loading or running anything in it. */
function textOfHtml(markup: string): string {
  const read = new DOMParser().parseFromString(markup, 'text/html');
  for (const silent of read.querySelectorAll('style, script, template, noscript')) silent.remove();
  return read.body.textContent
    .replace(/[ \t]+/g, ' ')
    .replace(/\s*\n\s*/g, '\n')
    .trim();
}

/** The turn of a message that was not cut into its own words and what it quotes. */
export function _ddEmailToTurn(message: DeepDiveMessage): Turn {
  const { text = '', bodyHtml = '', snippet = '', kind, dir } = message;
  const said = text.trim() || textOfHtml(bodyHtml) || snippet;
  const way = dir === 'in' ? 'received' : 'sent';
  return turnOf(message, said || `(${way}${kind ? ` · ${kind}` : ''} — no preview available)`);
}

/** One message as one turn: its own words. What it quotes are turns of their own already. */
export function _ddMsgTurnsHtml(message: DeepDiveMessage): Html {
  const { segments = [], body, text } = message;
  const [top] = segments;
  if (!top) return on._inboxTurnHtml(_ddEmailToTurn(message));
  const own = top.text.trim() || (body || text || '').trim();
  const segment = own ? top : (segments.find((one) => one.text.trim()) ?? top);
  return on._inboxTurnHtml(turnOf(message, own || segment.text.trim(), segment.who, segment.email, segment.date));
}

function controls({ id, dir, archived = false }: DeepDiveMessage): Html {
  const other = dir === 'in' ? 'outbound' : 'inbound';
  return html`<div class="dd-turn-acts">
    ${button({ label: 'Original', small: true, press: call('_ddViewOriginal', id) })}
    ${button({ label: dir === 'in' ? 'Mark as sent' : 'Mark as received', small: true, press: call('_ddSetEmailDirection', id, other) })}
    ${iconButton({ label: archived ? 'Unarchive' : 'Archive', icon: 'archive', small: true, on: archived, press: call('_ddArchiveEmail', id, !archived) })}
  </div>`;
}

export function threadView({ key, title, msgs }: DeepDiveThread): Html {
  const one = (message: DeepDiveMessage): Html => html`<article>${_ddMsgTurnsHtml(message)}${controls(message)}</article>`;
  return html`${partHead({ title })}<div id="ddThSum" data-of="${key}" class="thread-summary" aria-live="polite"></div><div class="convo dd-convo">${msgs.toReversed().map(one)}</div>`;
}

/** By which messages, and under which key, the summary of the open thread is stored: those of the inbox, which shares it. */
export function _ddThreadSumArgs(): { ids: string[]; key: string } | undefined {
  const thread = _ddState.threads[_ddState.threadSel];
  return thread && { ids: thread.msgs.map(({ id }) => id), key: thread.key };
}

export function _ddThreadSumHtml(summary: string): Html {
  const again = iconButton({ label: 'Summarize again', icon: 'refresh', small: true, press: call('_ddGenThreadSummary') });
  return html`<div class="dd-summary"><div class="grow">${on._threadSumLinesHtml(summary)}</div>${again}</div>`;
}

/** Fills the slot of a thread's summary, unless another thread is open by now. */
function fillSummary(key: string, content: Html): void {
  const slot = document.getElementById('ddThSum');
  if (slot && _ddThreadSumArgs()?.key === key) slot.innerHTML = content.text;
}

/** Shows the stored summary, which spends no AI call; one that is missing or out of date is written anew. */
export async function _ddLoadThreadSummary(thread?: DeepDiveThread): Promise<void> {
  const args = _ddThreadSumArgs();
  if (!args || (thread && thread.key !== args.key)) return;
  const answer = await ask(threadSummary, { messageIds: args.ids, threadKey: args.key, generate: false });
  if (_ddThreadSumArgs()?.key !== args.key) return;
  if (answer.ok && answer.summary && !answer.stale) fillSummary(args.key, _ddThreadSumHtml(answer.summary));
  else if (!answer.ok || !answer.needsSetup) await _ddGenThreadSummary(false);
}

/** Where no request gets through to the AI, only who pressed for a summary is told why. */
export async function _ddGenThreadSummary(isPressed: boolean = true): Promise<void> {
  const args = _ddThreadSumArgs();
  if (!args || !document.getElementById('ddThSum')) return;
  fillSummary(args.key, html`<span class="muted">Summarizing thread…</span>`);
  const answer = await ask(threadSummary, { messageIds: args.ids, threadKey: args.key, generate: true });
  if (!isPressed && 'shutOut' in answer && answer.shutOut) return fillSummary(args.key, html``);
  if (answer.ok && answer.summary) return fillSummary(args.key, _ddThreadSumHtml(answer.summary));
  const why = answer.ok ? '' : answer.error;
  fillSummary(args.key, html`<span class="late" role="alert">${why === noServer ? 'Failed' : why || 'Could not summarize'}</span>`);
}

/** The messages of a thread as the composer takes them. */
export function _ddEngineMsgs({ msgs }: DeepDiveThread): InboxMessage[] {
  return msgs.map((message) => ({
    ...message,
    from: message.from ?? '',
    to: message.to ?? '',
    subject: message.subject,
    at: _ddEmTime(message),
    body: message.body || message.text || '',
  }));
}

/** The message whose original is open. */
let original = '';

/** Shows a message as it was sent, over the page. The viewer's own buttons act on it from then on. */
export async function _ddViewOriginal(id: string): Promise<void> {
  const answer = await ask(readMessage, { id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not open the original email', msg: answer.error });
  original = id;
  Object.assign(on, { _inboxOpenMsgObj: answer.message, _inboxOpenMsgId: id, _inboxKeepOrigOpen: true });
  document.querySelector<HTMLDialogElement>('dialog#ddOrigOverlay')?.close();
  const body = html`<div id="ddOrigBody">${on._inboxRenderMsgFull(answer.message, '_ddOriginalAgain')}</div>`;
  const dialog = openDialog({ id: 'ddOrigOverlay', title: 'Original email', width: 760, body });
  onPressBeside(dialog, () => dialog.close());
}

/** Draws the open original again, once its pictures may show. */
export function _ddOriginalAgain(): Promise<void> {
  return _ddViewOriginal(original);
}

/** Corrects whether a mail was sent or received. */
export async function _ddSetEmailDirection(id: string, direction: 'inbound' | 'outbound'): Promise<void> {
  if (!id) return;
  const answer = await ask(setDirection, { id, direction });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error === noServer ? 'Could not update' : answer.error });
  showToast({ kind: 'success', title: direction === 'outbound' ? 'Marked as Sent' : 'Marked as Received' });
  await showAgain('emails');
}

export async function _ddArchiveEmail(messageId: string, archived: boolean): Promise<void> {
  if (!messageId) return;
  const answer = await ask(archiveMessages, { messageId, archived });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error === noServer ? 'Could not update' : answer.error });
  showToast({ kind: 'success', title: archived ? 'Moved to Archived' : 'Unarchived' });
  // The thread went there.
  if (archived) on._ddSecOpen['archived'] = true;
  await showAgain('emails');
}
