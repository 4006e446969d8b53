/** Received mails that wait for the user's answer, to be worked through one by one or many at once. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, figure, iconButton, openMenu, pageHead, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import {
  aboutReply,
  draftReply,
  optOutSender,
  type RepliesWaiting,
  type ReplyWaiting,
  settleReplies,
  settleReply,
  snoozeReply,
  type OptedOut,
} from '../../shared/reply-triage.ts';
import { _briefSnoozeClose } from '../morning/people.ts';
import { categoryPill } from './category.ts';
import { _replyTriageFetch } from './read.ts';
import { _replySayDone, _replySayOptedOut, _replySaySnoozed } from './settled.ts';

export let _triageData: RepliesWaiting | undefined;
export const _triageSel: Set<string> = new Set();

const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });
const [minute, hour, day] = [60_000, 3_600_000, 86_400_000];
const longAgo = localFormat(undefined, { month: 'short', day: 'numeric' });

/** How long ago a reply came. */
export function _triageDateFmt(iso: string): string {
  const at = Date.parse(iso);
  if (Number.isNaN(at)) return '';
  const age = Date.now() - at;
  if (age < hour) return `${Math.max(1, Math.round(age / minute))}m ago`;
  if (age < day) return `${Math.round(age / hour)}h ago`;
  const days = Math.round(age / day);
  return days <= 30 ? `${days}d ago` : longAgo.format(at);
}

const drawnAtOnce = 30;

function line({
  id,
  name,
  company,
  subject,
  snippet,
  date,
  category,
  categoryLabel,
  suggestion,
  type,
  entId,
  draftId,
  asks,
}: ReplyWaiting): Html {
  const box = {
    type: 'checkbox',
    class: 'chk',
    checked: _triageSel.has(id),
    'aria-label': `Select the reply from ${name}`,
    onchange: call('_triagePick', id, checked),
  };
  const who = html`<span class="cut"><b>${name}</b>${company && ` · ${company}`} — ${subject || '(no subject)'}</span>`;
  const wants = asks?.length ? asks.join(' · ') : snippet;
  const out =
    category === 'unsubscribe' && button({ label: 'Opt out', small: true, press: call('_triageAction', id, 'unsubscribe', element) });
  return row({
    mark: html`<input${attributes(box)} />`,
    title: html`${who}${categoryPill({ category, categoryLabel })}`,
    detail: html`<span class="cut" title="${suggestion}">${wants}</span>${figure(_triageDateFmt(date), 'muted')}`,
    press: entId ? call('_briefGo', type, entId) : call('_triageOpenMail', id),
    actions: html`${out || button({ label: draftId ? 'Open draft' : 'Draft reply', icon: 'reply', small: true, press: draftId ? call('_briefPreviewDraft', draftId) : call('_triageDraft', id, element) })}
      ${iconButton({ label: 'Snooze', icon: 'clock', small: true, press: call('_triageSnoozeMenu', element, id, category) })}
      ${iconButton({ label: 'Done', icon: 'check', small: true, press: call('_triageAction', id, 'done', element) })}
      ${!out && iconButton({ label: 'More', icon: 'more', small: true, press: call('_triageMore', element, id) })}`,
  });
}

function draw(into: HTMLElement, { items, total }: RepliesWaiting): void {
  const all = checkbox({ label: 'Select all', change: call('_triagePickAll', checked) });
  const bulk = html`<span id="triageBulk" hidden><span id="triageCnt" class="muted"></span>
    ${button({ label: 'Mark done', icon: 'check', small: true, press: call('_triageBulk', 'done') })}${button({ label: 'Delete', icon: 'trash', small: true, press: call('_triageBulk', 'delete') })}</span>`;
  const none = empty({
    text: 'Nobody waits for an answer.',
    action: button({ label: 'Morning brief', small: true, press: call('goPanel', 'brief') }),
  });
  const isNew = rewrite(
    into,
    html`${pageHead({ title: 'Reply triage', count: total, actions: html`${bulk}${items.length > 0 && all}` })}
    ${items.length ? lateRows(items, line, drawnAtOnce) : none}`,
  );
  if (isNew) showPicked();
}

/** What is ticked by hand no drawing knows of. */
function picked(): void {
  wasTouched(document.getElementById('triageBody'));
  showPicked();
}

function showPicked(): void {
  document.getElementById('triageBulk')?.toggleAttribute('hidden', !_triageSel.size);
  const count = document.getElementById('triageCnt');
  if (count) count.textContent = `${_triageSel.size} selected`;
}

/** Reads the replies and draws them. */
export async function _triageRenderPage(): Promise<void> {
  const body = document.getElementById('triageBody');
  if (!body) return;
  if (!body.firstElementChild) body.innerHTML = waitingRows({ title: 'Loading replies…', rows: 8 }).text;
  const answer = await _replyTriageFetch();
  if (!answer.ok)
    return void (body.innerHTML = html`${pageHead({ title: 'Reply triage' })}${empty({
      text: 'Could not load replies.',
      action: tryAgain(call('_triageRenderPage')),
      alert: true,
    })}`.text);
  _triageData = answer;
  for (const id of _triageSel) if (!answer.items.some((item) => item.id === id)) _triageSel.delete(id);
  draw(body, answer);
}

export async function openTriage(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#triageBody')) place.innerHTML = '<div id="triageBody"></div>';
  await on._triageRenderPage();
}

export function _triagePick(id: string, isOn: boolean): void {
  if (isOn) _triageSel.add(id);
  else _triageSel.delete(id);
  picked();
}

export function _triagePickAll(isOn: boolean): void {
  _triageSel.clear();
  if (isOn) for (const { id } of _triageData?.items ?? []) _triageSel.add(id);
  for (const box of document.querySelectorAll<HTMLInputElement>('#triageBody .li .chk')) box.checked = isOn;
  picked();
}

export async function _triageBulk(action: 'done' | 'delete'): Promise<void> {
  const ids = [..._triageSel];
  if (!ids.length) return;
  const lines = ['They are hidden from triage and the inbox. Nothing is removed from your mail server.'];
  const question = `Delete ${counted(ids.length, 'reply', 'replies')} from triage?`;
  if (action === 'delete' && !(await on.showConfirm(question, lines, 'Delete'))) return;
  const answer = await ask(settleReplies, { ids, action });
  if (!answer.ok) return failed('Bulk action failed', answer.error);
  const { updated, missing } = answer;
  const more = missing ? { msg: `${missing} could not be found` } : {};
  if (action === 'delete') showToast({ kind: 'success', title: `Deleted ${updated}`, ...more });
  else _replySayDone(ids, { title: `Marked done: ${updated}`, ...more }, _triageRenderPage);
  _triageSel.clear();
  await _triageRenderPage();
}

export async function _triageDraft(id: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, 'Drafting…');
  const review = on._briefPreviewLater();
  const answer = await ask(draftReply, { action: 'draft', id });
  rest();
  if (!answer.ok || !answer.draftId) return failed('Could not draft', answer.ok ? 'The AI wrote nothing.' : answer.error);
  await review(answer.draftId);
  await _triageRenderPage();
}

const snoozes: readonly (readonly [label: string, days: number, hint?: readonly [category: string, words: string]])[] = [
  ['In 3 days', 3],
  ['In 1 week', 7, ['ooo', 'they’re back']],
  ['In 2 weeks', 14, ['not_now', 'their timeline']],
  ['In a month', 30],
];

export function _triageSnoozeMenu(control: HTMLElement, id: string, category: string): void {
  _briefSnoozeClose();
  const items = snoozes.map(([label, days, hint]) => {
    return { label, run: () => _triageSnoozeSet(id, days), ...(hint?.[0] === category && { detail: hint[1] }) };
  });
  openMenu(control, [{ heading: 'Snooze reply' }, ...items], 'Snooze reply', 'end').id = '_briefSnzPop';
}

/** Read before the action: the reply is then gone from the list. */
function about(id: string): string {
  const reply = _triageData?.items.find((one) => one.id === id);
  return reply ? aboutReply(reply) : '';
}

export async function _triageSnoozeSet(id: string, days: number): Promise<void> {
  _briefSnoozeClose();
  const answer = await ask(snoozeReply, { action: 'snooze', id, days });
  if (!answer.ok) return failed('Snooze failed', answer.error);
  _replySaySnoozed(id, { title: 'Snoozed', msg: `Resurfaces ${_cfDayOf(answer.until)}` }, _triageRenderPage);
  await _triageRenderPage();
}

export async function _triageAction(id: string, action: 'done' | 'unsubscribe', press?: HTMLButtonElement): Promise<void> {
  if (press) press.disabled = true;
  const who = about(id);
  const answer: Refused | { ok: true; optedOut?: OptedOut[] } =
    action === 'done' ? await ask(settleReply, { action, id }) : await ask(optOutSender, { action, id });
  if (press) press.disabled = false;
  if (!answer.ok) return failed('Failed', answer.error);
  if (answer.optedOut) _replySayOptedOut(id, answer.optedOut, _triageRenderPage, who);
  else _replySayDone(id, { title: 'Done', msg: who }, _triageRenderPage);
  await _triageRenderPage();
}

export function _triageMore(control: HTMLElement, id: string): void {
  openMenu(
    control,
    [
      { label: 'Open the email', icon: 'mail', run: () => _triageOpenMail(id) },
      { label: 'Opt the sender out', icon: 'close', danger: true, run: () => _triageAction(id, 'unsubscribe') },
    ],
    'More',
    'end',
  );
}

export function _triageOpenMail(id: string): void {
  void on._inboxShowMessage(id);
}
