// Call notes, the call log and e-mail history. A summary travels to the reader, a raw transcript never does.
import { call, checked, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { Block, CallLogRow } from '#zones/hub/shared/blocks.ts';
import { isPicked, type AccountThread } from '#zones/hub/shared/material.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';
import { toldOf } from '../../shared/transcript.ts';
import { editors } from '../kinds.ts';
import { _rbFind, _roomState, editBlock, tell } from '../state.ts';
import { formatter } from './formatter.ts';

const mostIds = 12;
const mostThreads = 3;

const shortDay = (at: string): string =>
  new Date(`${_cfDayOf(at)}T12:00`).toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });

/** Many conversations share a subject: who wrote, and when, tells them apart. */
export function threadLabel({ subject, msgs }: AccountThread): string {
  const writers = msgs.flatMap(({ dir, from }) => (dir === 'in' ? _emailHeaderAddrs(from)[0]?.name || from : []));
  const at = msgs.at(-1)?.at;
  return [subject || 'No subject', [...new Set(writers)].slice(0, 2).join(', '), at && shortDay(at)].filter(Boolean).join(' · ');
}

function callChooser(label: string, press: ReturnType<typeof call>): Html {
  const { calls } = _roomState.pf;
  if (!calls.length) return html`<p class="hint">There is no call with this account yet.</p>`;
  const choices = calls.map(({ id, subject, at }) => ({ value: id, label: `${subject}${at && ` · ${shortDay(at)}`}` }));
  return select({ label, choices: [{ value: '', label: 'Choose a call…' }, ...choices], change: press });
}

/** Fills call notes from the chosen call. One that was only logged leaves what the seller wrote about it. */
export function _rbCallPick(id: string, chosen: HTMLSelectElement): void {
  const { calls } = _roomState.pf;
  const picked = calls.find((one) => one.id === chosen.value);
  if (!picked) return;
  editBlock(id, (block) => {
    const told = toldOf(picked);
    if (told || calls.some((one) => toldOf(one) === block.body)) block.body = told;
    block.callIds = [...(block.callIds ?? []).filter((one) => one !== picked.id), picked.id].slice(-mostIds);
    if (!block.title || block.title === kindLabels['notes']) block.title = picked.subject || kindLabels['notes'];
    if (!block.note && picked.at) block.note = shortDay(picked.at);
  });
}

function orderCalls(block: Block, calls: CallLogRow[]): void {
  block.calls = calls.toSorted((a, b) => (b.at ?? '').localeCompare(a.at ?? ''));
  block.callIds = block.calls.flatMap(({ id }) => id || []).slice(0, mostIds);
}

/** Adds the chosen call to a call log, or takes its row afresh. */
export function _rbCallAdd(id: string, chosen: HTMLSelectElement): void {
  const picked = _roomState.pf.calls.find((one) => one.id === chosen.value);
  if (!picked) return;
  const row = { id: picked.id, title: picked.subject || 'Call', at: _cfDayOf(picked.at), summary: toldOf(picked), url: '', ai: picked.ai };
  editBlock(id, (block) => orderCalls(block, [...(block.calls ?? []).filter((one) => one.id !== picked.id), row]));
}

export function _rbCallSet(id: string, at: number, name: string, typed: string): void {
  const row = _rbFind(id)?.calls?.[at];
  if (row) Object.assign(row, { [name]: typed });
}

/** Its summary may have been written anew, so it can be brought back. */
export function _rbCallDel(id: string, at: number): void {
  const entry = _rbFind(id)?.calls?.[at];
  if (!entry) return;
  editBlock(id, (block) => orderCalls(block, (block.calls ?? []).toSpliced(at, 1)));
  const redrawn = (): void => editBlock(id, (block) => orderCalls(block, block.calls ?? []));
  offerBack(`${entry.title || 'Call'} removed`, { list: () => _rbFind(id)?.calls, at, entry, redrawn });
}

/** A day that was changed may move its row, which waits until the box is left. */
export function _rbCallOrder(id: string): void {
  setTimeout(() => editBlock(id, (block) => orderCalls(block, block.calls ?? [])));
}

function callRow(id: string, { title, at: day, summary, url, pw, ai }: CallLogRow, at: number): Html {
  const typed = (name: string): ReturnType<typeof call> => call('_rbCallSet', id, at, name, value);
  return html`<div class="rb-row"><div class="grow">${field({ label: 'Title', value: title, input: typed('title') })}
      ${field({ label: 'Day', type: 'date', value: day, input: typed('at'), change: call('_rbCallOrder', id) })}
      ${textArea({ label: ai ? 'Summary, by AI' : 'Summary', over: true, rows: 5, value: summary, input: typed('summary') })}
      ${field({ label: 'Recording', value: url, input: typed('url'), more: { placeholder: 'https://…' } })}
      ${field({ label: 'Its password', value: pw, input: typed('pw') })}</div>
    ${iconButton({ label: `Remove ${title || 'the call'}`, icon: 'close', small: true, press: call('_rbCallDel', id, at) })}</div>`;
}

/** Ticks or unticks a mail thread. */
export function _rbThread(id: string, index: number, isOn: boolean): void {
  const thread = _roomState.pf.threads[index];
  if (!thread) return;
  editBlock(id, (block) => {
    const others = (block.threadKeys ?? []).filter((key) => !isPicked([key], thread));
    const isFull = isOn && others.length >= mostThreads;
    block.threadKeys = isOn && !isFull ? [...others, thread.key] : others;
    if (isFull) tell('error', 'Email history', 'Up to 3 threads per block — add another block for more.');
  });
}

editors.set('notes', {
  draw: ({ note, body }, id) => html`${callChooser('Fill it from', call('_rbCallPick', id, element))}
    ${field({ label: 'Day', value: note, input: call('_rbSet', id, 'note', value) })}
    ${formatter({ id, field: 'body', label: 'Notes', text: body })}`,
});
editors.set('calllog', {
  draw: ({ calls = [] }, id) =>
    html`${callChooser('Add a call', call('_rbCallAdd', id, element))}${calls.map((row, at) => callRow(id, row, at))}`,
});
editors.set('emails', {
  draw: ({ threadKeys = [] }, id) =>
    _roomState.pf.threads.length
      ? html`${_roomState.pf.threads.map((thread, at) => checkbox({ label: threadLabel(thread), checked: isPicked(threadKeys, thread), change: call('_rbThread', id, at, checked) }))}`
      : html`<p class="hint">There is no mail with this account yet.</p>`,
});
