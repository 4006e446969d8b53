/** The replies that wait for the user, worked through one by one, by keyboard if they like. */
import { latinKey } from '#core/page/latin-key.ts';
import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on, value, wrap } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { kept } from '#core/page/kept.ts';
import { button, empty, type MenuEntry, openMenu, pill, tryAgain, waitingRows } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { draftReply, optOutSender, replySubject, type ReplyWaiting, settleReply, snoozeReply } from '#day/briefs/shared/reply-triage.ts';
import { readBriefDraft } from '#day/briefs/shared/send-draft.ts';
import { answerLine, type InboxMessage } from '../../shared/message.ts';
import { enrichPeople, readMessage } from '../../shared/routes.ts';
import { linked } from '../conversation/mail-html.ts';
import { _zvAnswersFrom } from '../conversation/identity.ts';
import { byId } from '../lists/frame.ts';
import { inbox } from '../state.ts';

type Opened = Partial<InboxMessage> & Pick<InboxMessage, 'id' | 'dir' | 'from' | 'subject'> & { thin?: true };

interface LaneState {
  on: boolean;
  items: ReplyWaiting[];
  total: number;
  idx: number;
  error: string;
  loadedAt: number;
  busy: boolean;
  msg: Opened | null;
  /** The answers being written, and what is said beside each, by the id of the reply. */
  text: Record<string, string>;
  note: Record<string, string>;
}
const state: LaneState = { on: false, items: [], total: 0, idx: 0, error: '', loadedAt: 0, busy: false, msg: null, text: {}, note: {} };

/** The queue was read once, so an empty one is empty. */
let hasRead = false;

const current = (): ReplyWaiting | undefined => state.items[state.idx];
const isCurrent = (id: string): boolean => current()?.id === id;
const laneShows = (): boolean => byId('zvRL')?.checkVisibility() === true;

const clock = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
function timeOf(at: string | undefined): string {
  const time = new Date(at ?? '');
  return Number.isNaN(time.getTime()) ? (at ?? '') : clock.format(time);
}

function itemHtml(item: ReplyWaiting, at: number): Html {
  const { name, from, categoryLabel, company, snippet, subject, date } = item;
  const isOn = at === state.idx;
  const own = {
    type: 'button',
    class: isOn ? 'li bk on' : 'li bk',
    'aria-current': isOn ? 'true' : undefined,
    onclick: call('_zvRLGo', at),
  };
  return html`<button${attributes(own)}><span class="two">
    <span><span class="cut">${name || from}</span><span class="num">${on._triageDateFmt(date).replace(' ago', '')}</span></span>
    <span><span class="cut">${[categoryLabel || 'Reply', company].filter(Boolean).join(' · ')} — ${snippet || subject}</span></span>
  </span></button>`;
}

function drawList(): void {
  const { items, total, idx, error } = state;
  const again = button({
    label: 'Refresh',
    icon: 'refresh',
    small: true,
    press: call('_zvRLRefresh'),
    more: { title: 'Read the queue again' },
  });
  const none = error
    ? empty({ text: error, action: tryAgain(call('_zvRLRefresh')), alert: true })
    : hasRead
      ? empty({ text: 'Inbox zero. No replies need you right now.' })
      : waitingRows({ rows: 8 });
  rewriteInto(
    'zvRLList',
    html`<header class="mhead"><b class="strong">Replies</b>${items.length > 0 && html`<span class="num muted">${idx + 1} of ${total}</span>`}<span class="grow"></span>${again}</header>
      <div class="rl-items">${items.length ? items.map(itemHtml) : none}</div>`,
  );
  byId('zvRLList')?.querySelector('.on')?.scrollIntoView({ block: 'nearest' });
}

export function _zvRLTyped(text: string): void {
  const item = current();
  if (item) state.text[item.id] = text;
}

function say(text: string, isFailure = false): void {
  const line = byId('zvRLStatus');
  if (line) Object.assign(line, { textContent: text, className: isFailure ? 'rl-status late' : 'rl-status muted' });
}

const focusBox = (): void => byId('zvRLText')?.focus();

function drawReading(): void {
  const place = byId('zvRLRead');
  const item = current();
  if (!place) return;
  if (!item) return place.replaceChildren();
  const { id, name, from, subject, company, categoryLabel, date } = item;
  const message = state.msg?.id === id ? state.msg : undefined;
  const body = message ? message.bodyText || message.body || item.snippet : undefined;
  const box = {
    id: 'zvRLText',
    'data-for': id,
    rows: 7,
    'aria-label': `Reply to ${name || from}`,
    placeholder: `Reply to ${name || from}…`,
    oninput: call('_zvRLTyped', value),
  };
  const hadFocus = document.activeElement?.id === 'zvRLText';
  const act = (label: string, key: string, press: ReturnType<typeof call>): Html =>
    button({ label, small: true, press, more: { title: `${label} (${key})` } });
  place.innerHTML = html`<header class="mhead zvR-head">
      <span class="two"><h2 class="zvR-subj cut">${subject || '(no subject)'}</h2><span class="zvR-meta"><span class="cut">${name} &lt;${from}&gt;${company && ` · ${company}`}</span><time>${timeOf(date)}</time></span></span>
      ${pill(categoryLabel || 'Reply', 'muted')}
    </header>
    <div class="rl-body" tabindex="0" role="region" aria-label="Message" data-links-of="${firstAddress(from)}">${body === undefined ? waitingRows({ rows: 3, marks: false }) : linked(body)}</div>
    <div class="zvMsgvBox rl-answer">
      <textarea${attributes(box)}>${state.text[id]}</textarea>
      <p class="rl-note muted sm">${state.note[id]}</p>
      <div class="row">
        ${button({ label: 'Done', small: true, press: call('_zvRLDone'), more: { title: 'Done (E)' } })}
        ${act('Snooze', 'S', call('_zvRLSnooze', element))}
        ${act('More', '⋯', call('_zvRLMore', element))}
        <span id="zvRLStatus" class="rl-status muted grow" role="status"></span>
        ${button({ label: 'Draft', icon: 'sparkle', disabled: state.busy, press: call('_zvRLDraft'), more: { id: 'zvRLDraft', title: 'Have a reply drafted (R)' } })}
        ${button({ label: 'Send', kind: 'primary', disabled: state.busy, press: call('_zvRLSend'), more: { id: 'zvRLSend', title: 'Send (Ctrl or ⌘ + Enter)' } })}
      </div>
    </div>`.text;
  if (hadFocus) focusBox();
}

/** While something is on its way, nothing else is sent or done. */
function setBusy(busy: boolean): void {
  state.busy = busy;
  for (const id of ['zvRLSend', 'zvRLDraft']) byId(id)?.toggleAttribute('disabled', busy);
}

/** Gives whether the same reply is open as before. */
async function readQueue(): Promise<boolean> {
  state.loadedAt = Date.now();
  const answer = await on._replyTriageFetch();
  if (!answer.ok) {
    if (!state.items.length) state.error = 'Could not load replies.';
    return true;
  }
  hasRead = true;
  // The user may have gone on to another reply meanwhile.
  const open = current();
  const items = [...answer.items];
  let at = items.findIndex(({ id }) => id === open?.id);
  // One that is being answered stays: else the next words would go into an answer to somebody else.
  const isAnswered = open !== undefined && at < 0 && Boolean(state.text[open.id]?.trim());
  if (isAnswered) items.splice((at = Math.min(state.idx, items.length)), 0, open);
  Object.assign(state, { error: '', items, total: answer.total + Number(isAnswered), loadedAt: Date.now() });
  state.idx = at >= 0 ? at : Math.max(0, Math.min(state.idx, items.length - 1));
  return at >= 0;
}

async function loadDraft(id: string, draftId: string, note: string): Promise<boolean> {
  const answer = await ask(readBriefDraft, { id: draftId });
  const body = answer.ok ? answer.draft.bodyText.trim() : '';
  // What the user began to write meanwhile is theirs.
  if (!body || state.text[id]?.trim()) return body !== '';
  state.text[id] = body;
  state.note[id] = note;
  return true;
}

/** Opens a reply of the queue. Nothing here asks the AI. */
export async function _zvRLGo(at: number): Promise<void> {
  state.idx = Math.max(0, Math.min(at, state.items.length - 1));
  const item = current();
  state.msg = null;
  drawList();
  drawReading();
  if (!item) return;
  const { id, from, subject, snippet, draftId } = item;
  const [answer] = await Promise.all([
    ask(readMessage, { id }),
    draftId && !state.text[id] ? loadDraft(id, draftId, 'Draft · review before sending') : undefined,
  ]);
  if (!isCurrent(id)) return;
  state.msg = answer.ok ? answer.message : { id, dir: 'in', from, subject, bodyText: snippet, thin: true };
  drawReading();
}

export async function _zvRLRefresh(): Promise<void> {
  const isSame = await readQueue();
  on._zvInbAScreens.run();
  if (!laneShows()) return;
  drawList();
  if (!isSame || !state.msg) await _zvRLGo(state.idx);
}

function leaveQueue(id: string): void {
  const at = state.items.findIndex((item) => item.id === id);
  if (at < 0) return;
  state.items.splice(at, 1);
  state.total = Math.max(0, state.total - 1);
  delete state.text[id];
  delete state.note[id];
  const wasCurrent = at === state.idx;
  if (at < state.idx) state.idx -= 1;
  on._zvInbAScreens.run();
  if (wasCurrent) void _zvRLGo(state.idx);
  else drawList();
}

export async function _zvRLDraft(): Promise<void> {
  const item = current();
  if (!item || state.busy) return;
  const { id } = item;
  if (state.text[id]?.trim()) return focusBox();
  setBusy(true);
  say('Writing a draft…');
  const made = await ask(draftReply, { action: 'draft', id });
  const hasBody = made.ok && made.draftId !== '' && (await loadDraft(id, made.draftId, 'AI draft · review before sending'));
  setBusy(false);
  if (made.ok) item.draftId = made.draftId;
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
      subject: replySubject(message.subject || item.subject),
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
  showToast({ kind: 'success', title: 'Reply sent', msg: `To ${to}${left}` });
  if (done.ok) return leaveQueue(id);
  delete state.text[id];
  if (isCurrent(id)) drawReading();
}

async function act(title: string, step: (id: string) => Promise<{ ok: boolean; error?: string }>): Promise<void> {
  const id = current()?.id;
  if (!id || state.busy) return;
  setBusy(true);
  const answer = await step(id);
  setBusy(false);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not done', msg: answer.error || 'not saved' });
  showToast({ id: 'replies', kind: 'success', title });
  leaveQueue(id);
}

export const _zvRLDone = (): Promise<void> => act('Done', (id) => ask(settleReply, { action: 'done', id }));

const naps: Record<string, number> = { 'In 3 days': 3, 'In 1 week': 7, 'In 2 weeks': 14, 'In a month': 30 };

export function _zvRLSnooze(control?: HTMLElement): void {
  const anchor = control ?? document.querySelector('[title="Snooze (S)"]');
  const nap = ([label, days]: [string, number]): MenuEntry => ({
    label,
    run: () => act('Snoozed', (id) => ask(snoozeReply, { action: 'snooze', id, days })),
  });
  if (anchor && current()) openMenu(anchor, [{ heading: 'Snooze reply' }, ...Object.entries(naps).map(nap)], 'Snooze reply');
}

export function _zvRLMore(control: HTMLElement): void {
  const item = current();
  if (!item) return;
  const entries: MenuEntry[] = [
    { label: 'Open the mail', icon: 'mail', run: () => on._inboxShowMessage(item.id) },
    'line',
    {
      label: 'Opt the sender out',
      icon: 'ban',
      danger: true,
      run: () => act('Opted out', (id) => ask(optOutSender, { action: 'unsubscribe', id })),
    },
  ];
  openMenu(control, entries, 'More');
}

/** What other features may call of the lane. */
export const _zvRL: {
  state: LaneState;
  refresh(): Promise<void>;
  go(at: number): Promise<void>;
  next(): Promise<void>;
  prev(): Promise<void>;
  done(): Promise<void>;
  snoozeMenu(): void;
} = {
  state,
  refresh: () => _zvRLRefresh(),
  go: (at) => _zvRLGo(at),
  next: () => _zvRLGo(state.idx + 1),
  prev: () => _zvRLGo(state.idx - 1),
  done: () => _zvRLDone(),
  snoozeMenu: () => _zvRLSnooze(),
};

/** Draws the lane into its columns, which were just made, and reads the queue. */
export async function _zvRLShow(): Promise<void> {
  drawList();
  if (state.items.length) void _zvRLGo(state.idx);
  await _zvRLRefresh();
}

export const _zvRepliesOpen = (): Promise<void> => on._inboxShowView('replies');

const keys: Record<string, () => unknown> = {
  r: () => _zvRLDraft(),
  s: () => _zvRLSnooze(),
  e: () => _zvRLDone(),
  j: () => _zvRL.next(),
  k: () => _zvRL.prev(),
};

document.addEventListener('keydown', (press) => {
  if (inbox._inboxBox !== 'replies' || !laneShows() || document.querySelector('dialog:modal, .menu:popover-open')) return;
  const target = press.target as HTMLElement;
  const isInBox = target.id === 'zvRLText';
  const isTyping = target.matches?.('input, textarea, select, [contenteditable]');
  const withCommand = press.ctrlKey || press.metaKey;
  if (press.key === 'Enter' && withCommand && (isInBox || !isTyping)) void _zvRLSend();
  else if (press.key === 'Escape' && isInBox) target.blur();
  else if (isTyping || withCommand || press.altKey || !Object.hasOwn(keys, latinKey(press))) return;
  else keys[latinKey(press)]!();
  press.preventDefault();
  press.stopPropagation();
});

const freshMs = 120_000;

/** The count beside "Replies" follows within two minutes, in a window that shows it. */
export function followQueue(): void {
  if (document.hidden || shownPanel() !== 'inbox' || !on._zvInbLookOn() || Date.now() - state.loadedAt < freshMs) return;
  state.loadedAt = Date.now();
  void _zvRLRefresh();
}
setInterval(followQueue, freshMs / 4);

// With the inbox's sidebar on, the replies are worked through there. `zovira_triage_page` set to `old` keeps the page.
wrap('_triageRenderPage', 'replies', (before) => async () => {
  if (on._zvInbLookOn() && kept('zovira_triage_page') !== 'old') setTimeout(() => void _zvRepliesOpen());
  else await before();
});
