/** One contact's text conversation, wherever it is drawn. It is read from Messages each time, and never stored. */
import { ask } from '#core/page/ask.ts';
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, chip, empty, figure, iconButton, tryAgain } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import { logTexts, sendText, sendTextedFile, textThread, type TextLine } from '../shared/routes.ts';
import { _smsSt, boxOf, type CardState, type LocalLine } from './state.ts';

const unavailable: CardState['d'] = {
  ok: false,
  platform: 'darwin',
  canRead: false,
  name: '',
  phones: [],
  phone: null,
  rows: [],
  reason: 'unavailable',
};

export function _smsDay(at: string): string {
  const [time, now] = [new Date(at), new Date()];
  if (Number.isNaN(time.getTime())) return '';
  if (time.toDateString() === now.toDateString()) return 'Today';
  if (time.toDateString() === new Date(inDays(-1)).toDateString()) return 'Yesterday';
  return time.toLocaleDateString(undefined, {
    month: 'short',
    day: 'numeric',
    ...(time.getFullYear() !== now.getFullYear() && { year: 'numeric' }),
  });
}

const _smsClock = (at: string): string => (at ? new Date(at).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' }) : '');

export function _smsBubble(line: LocalLine, dayBefore: string, contactId = ''): Html {
  const { id, at, fromMe, text, attachment, files, pending } = line;
  const day = _smsDay(at);
  const body = files?.length
    ? html`${on._smsFilesHtml(line, contactId)}${linked(text)}`
    : attachment
      ? html`<span class="sms-faint">an attachment</span>`
      : linked(text);
  const tip = 'Log this text to the notes, with its date and time';
  // A line of the card's own has no id in Messages yet, and would be logged again under that.
  const mayLog = contactId && !pending && !id.startsWith('local_');
  return html`${day && day !== dayBefore && html`<p class="sms-day">${day}</p>`}
    <div class="sms-row ${fromMe ? 'mine' : ''} ${pending ? 'pending' : ''}"><div class="sms-bubble">${body}</div><time class="num">${_smsClock(at)}${pending && ' · sending'}</time>${mayLog && html`<button type="button" class="sms-log" title="${tip}" onclick="${call('_smsLogOne', contactId, id, element)}">log</button>`}</div>`;
}

/** Why there are no lines to show. */
function notice({ platform, canRead, reason, rows }: NonNullable<CardState['d']>, hasOwn: boolean): string {
  if (reason === 'unavailable') return 'The texts could not be read just now.';
  if (platform !== 'darwin') return 'Texts go through the Messages app, so they show only on a Mac.';
  if (reason === 'no number') return 'This contact has no number to text. One outside North America needs its country code, such as +49.';
  if (!canRead)
    return 'To see the conversation, give zovira Full Disk Access in System Settings, under Privacy & Security. Sending works without it.';
  return rows.length || hasOwn ? '' : 'No texts with them yet.';
}

function composeHtml(id: string): Html {
  const box = { id: `smsBox_${id}`, rows: 1, placeholder: 'Text message', 'aria-label': 'Text message' };
  return html`<div class="sms-compose">
    ${iconButton({ label: 'Attach', icon: 'paperclip', small: true, press: call('_smsAttachOpen', id, element) })}
    ${iconButton({ label: 'Emoji', icon: 'smile', small: true, press: call('_smsEmojiOpen', id, element) })}
    <textarea${attributes({ ...box, oninput: call('_smsTyped', id, value), onkeydown: call('_smsKey', id, event) })}>${_smsSt(id).typed}</textarea>
    ${iconButton({ label: 'Send', icon: 'send', small: true, press: call('_smsSend', id) })}
  </div>`;
}

export function _smsHtml(id: string): Html {
  const { d, local } = _smsSt(id);
  if (!d) return empty({ text: 'Loading…' });
  const lines: LocalLine[] = [...d.rows, ...local];
  const numbers = d.phones.map(({ key, display }) =>
    d.phones.length > 1 ? chip({ label: display, on: key === d.phone?.key, press: call('_smsLoad', id, key) }) : figure(display, 'muted'),
  );
  const logAll = d.rows.length > 0 && button({ label: 'Log to notes', icon: 'note', small: true, press: call('_smsLogAll', id, element) });
  const said = notice(d, local.length > 0);
  return html`${d.phone && html`<div class="sms-head">${numbers}<span class="grow"></span>${logAll}</div>`}
    <div class="sms-thread" role="log" aria-label="Texts with ${d.name}" tabindex="0"><div>${said && empty({ text: said, ...(d.reason === 'unavailable' && { action: tryAgain(call('_smsLoad', id)), alert: true }) })}${lines.map((line, at) => _smsBubble(line, _smsDay(lines[at - 1]?.at ?? ''), id))}</div></div>
    ${d.phone && d.platform === 'darwin' && html`${stopNote(d)}${composeHtml(id)}`}`;
}

/** Said where the user writes: what they send by hand goes all the same. */
function stopNote({ stopped, name }: NonNullable<CardState['d']>): Html | false {
  const day = stopped && _smsDay(stopped);
  return (
    stopped !== undefined && html`<p class="hint" role="note">${name || 'This person'} asked for no more texts${day && ` (${day})`}.</p>`
  );
}

function giveUpIds(id: string): void {
  const taken = [`smsWrap_${id}`, `smsBox_${id}`].map((one) => `#${CSS.escape(one)}`);
  for (const one of document.querySelectorAll(`${taken}`)) one.removeAttribute('id');
}

/** For a host that may keep its last drawing in place of this one. It has `_smsClaim` called on what stands in the end. */
export function cardHtml(id: string): Html {
  const claim = call('_smsClaim', id, element);
  return html`<div class="sms-wrap" id="smsWrap_${id}" data-contact="${id}" onpointerdown="${claim}" onfocusin="${claim}">${_smsHtml(id)}</div>`;
}

/** The element that a host draws. The dock and a record's page may both show one; the newest has the contact's ids. */
export function cardBody(id: string): Html {
  giveUpIds(id);
  return cardHtml(id);
}

/** The copy that the user turns to takes the ids back. */
export function _smsClaim(id: string, wrap: Element): void {
  giveUpIds(id);
  wrap.id = `smsWrap_${id}`;
  wrap.querySelector('textarea')?.setAttribute('id', `smsBox_${id}`);
}

const copiesOf = (id: string): HTMLElement[] => [...document.querySelectorAll<HTMLElement>(`.sms-wrap[data-contact="${CSS.escape(id)}"]`)];

/** The copy that has the contact's ids; one that is left takes over those of a copy that went. */
function cardOf(id: string): HTMLElement | undefined {
  const copies = copiesOf(id);
  const card = copies.find((copy) => copy.id) ?? copies[0];
  if (card && !card.id) _smsClaim(id, card);
  return card;
}

export function _smsPaint(id: string): void {
  const [wrap, old, state] = [cardOf(id), boxOf(id), _smsSt(id)];
  if (!wrap) return;
  const takesFocus = state.keepFocus || (old !== null && old === document.activeElement);
  Object.assign(state, { keepFocus: false, typed: old?.value ?? state.typed });
  wrap.innerHTML = _smsHtml(id).text;
  if (takesFocus) boxOf(id)?.focus();
  if (old) boxOf(id)?.setSelectionRange(old.selectionStart, old.selectionEnd);
  const lines = wrap.querySelector('.sms-thread');
  lines?.scrollTo(0, lines.scrollHeight);
  for (const copy of copiesOf(id)) if (lines && copy !== wrap) copy.querySelector('.sms-thread')?.replaceWith(lines.cloneNode(true));
}

/** False when another number was chosen meanwhile, whose own read follows. */
async function readThread(id: string): Promise<boolean> {
  const state = _smsSt(id);
  const asked = state.which;
  state.loading = true;
  const answer = await ask(textThread, { contact: id, which: asked });
  if (state.which !== asked) return false;
  const rows = answer.ok ? answer.rows : [];
  const isInMessages = ({ at, text, file }: LocalLine): boolean =>
    rows.some((row) => row.fromMe && Date.parse(row.at) > Date.parse(at) - 30_000 && (file ? row.attachment : row.text === text));
  Object.assign(state, {
    loading: false,
    d: answer.ok ? answer : unavailable,
    local: state.local.filter((line) => line.pending || !isInMessages(line)),
  });
  return true;
}

export async function _smsLoad(id: string, which?: string): Promise<void> {
  const state = _smsSt(id);
  if (which && which !== state.which) Object.assign(state, { which, local: [] });
  if (await readThread(id)) _smsPaint(id);
}

/** Draws a conversation only if it has gone on, and leaves whoever reads further up there. */
async function follow(id: string): Promise<void> {
  const state = _smsSt(id);
  const before = state.d;
  if (!(await readThread(id))) return;
  // Nobody asked for this read: where it fails, what shows still holds.
  if (!state.d?.ok) state.d = before;
  if (JSON.stringify(state.d) === JSON.stringify(before)) return;
  const readAt = cardOf(id)?.querySelector('.sms-thread')?.scrollTop;
  _smsPaint(id);
  if (readAt) cardOf(id)?.querySelector('.sms-thread')?.scrollTo(0, readAt);
}

export function followShown(): void {
  const shown = [...document.querySelectorAll<HTMLElement>('.sms-wrap')].filter((card) => card.checkVisibility());
  for (const id of new Set(shown.map(({ dataset }) => dataset['contact'] ?? ''))) void follow(id);
}

export function _smsTyped(id: string, text: string): void {
  _smsSt(id).typed = text;
}

export function _smsKey(id: string, press: KeyboardEvent): void {
  if (press.key !== 'Enter' || press.shiftKey) return;
  press.preventDefault();
  void _smsSend(id);
}

/** Shows a line at once, sends it, and reads the thread again when Messages will have it. */
async function sendLine(
  id: string,
  own: Partial<LocalLine>,
  send: (phone: string) => Promise<{ ok: true; at: string } | Refused>,
): Promise<boolean> {
  const state = _smsSt(id);
  // The number that was pressed last counts, also while its texts are being read.
  const phone = state.d?.phones.find(({ key }) => key === state.which) ?? state.d?.phone;
  const line: LocalLine = { id: `local_${Date.now()}`, at: new Date().toISOString(), fromMe: true, pending: true, ...own };
  state.local.push(line);
  _smsPaint(id);
  const answer = await send(phone?.digits ?? '');
  if (answer.ok) {
    Object.assign(line, { pending: false, at: answer.at });
    setTimeout(_smsLoad, line.file ? 2500 : 1500, id);
  } else {
    state.local = state.local.filter((other) => other !== line);
    showToast({ kind: 'error', title: 'Not sent', msg: answer.error || 'Messages would not send it.' });
  }
  _smsPaint(id);
  return answer.ok;
}

/** Gives whether the text went; one that did not is back in the box, unless new words stand there. */
export async function _smsSend(id: string): Promise<boolean> {
  const box = boxOf(id);
  const text = box?.value.trim();
  if (!box || !text) return false;
  box.value = '';
  const went = await sendLine(id, { text }, (phone) => ask(sendText, { contactId: id, phone, text }));
  const [now, state] = [boxOf(id), _smsSt(id)];
  if (!went) state.typed = now ? (now.value ||= text) : state.typed || text;
  return went;
}

/** Gives whether it went. */
export function _smsSendFile(id: string, docId: string, name = ''): Promise<boolean> {
  on._smsClosePops(id);
  return sendLine(id, { text: `📎 ${name || 'file'}`, file: true }, (phone) => ask(sendTextedFile, { contactId: id, phone, docId }));
}

export function _smsInsert(id: string, text: string): void {
  const box = boxOf(id);
  if (!box) return;
  box.setRangeText(text, box.selectionStart, box.selectionEnd, 'end');
  box.focus();
  _smsTyped(id, box.value);
}

export async function _smsLogRows(id: string, rows: readonly TextLine[], pressed?: HTMLButtonElement): Promise<void> {
  pressed?.toggleAttribute('disabled', true);
  const answer = await ask(logTexts, { contactId: id, rows: [...rows], name: _smsSt(id).d?.name ?? '' });
  pressed?.toggleAttribute('disabled', false);
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Not logged', msg: answer.error || 'could not write the note' });
  if (!answer.logged) return void showToast({ kind: 'info', title: 'Already in the notes', msg: 'Every one of those was logged before.' });
  // The record page follows the written note by itself.
  showToast({
    kind: 'success',
    title: `${counted(answer.logged, 'text')} logged to notes`,
    msg: 'As a Text note, with the time of each line.',
  });
}

export function _smsLogOne(id: string, rowId: string, pressed?: HTMLButtonElement): Promise<void> {
  return _smsLogRows(id, _smsSt(id).d?.rows.filter((row) => row.id === rowId) ?? [], pressed);
}

export function _smsLogAll(id: string, pressed: HTMLButtonElement): Promise<void> {
  return _smsLogRows(id, _smsSt(id).d?.rows ?? [], pressed);
}
