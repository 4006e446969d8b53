/** What is done with the people and deals that the brief lists: one by one, or a selection at once. */
import { ask } from '#core/page/ask.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { atWork } from '#core/page/at-work.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog, openMenu, pill, row } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { findExecutives } from '#book/contacts/shared/found-people.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import {
  briefAction,
  briefMutes,
  briefSnooze,
  dealGuidance,
  linkedinDone,
  unmute,
  type MuteMode,
  type SuggestionPerson,
} from '../../shared/morning-brief.ts';
import {
  _briefData,
  _briefLiCache,
  _briefMuted,
  _briefPurgeEverywhere,
  _briefSel,
  briefTouched,
  itemsOf,
  keepMuted,
  keyOf,
  type Selectable,
} from './state.ts';

const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });

/** Whose names stand below the suggestions. */
let shownPeople: SuggestionPerson['type'] | undefined;

function personRow({ type, id, name, company, why, hasDraft }: SuggestionPerson): Html {
  const deal =
    type === 'contact' &&
    button({
      label: '+ Opp',
      small: true,
      press: call('_briefBizNewOpp', id, name, company),
      more: { title: 'Create an opportunity linked to this contact' },
    });
  const draft = button({
    label: 'Draft',
    icon: 'mail',
    small: true,
    press: call('_briefDraftOne', type, id),
    more: { title: 'Draft a follow-up email to this person' },
  });
  return row({
    title: [name || 'contact', company].filter(Boolean).join(' · '),
    detail: why,
    ...(hasDraft && { mark: pill('draft', 'muted') }),
    press: call('_briefGo', type, id),
    actions: html`${deal}${draft}`,
  });
}

/** Shows who is behind a suggestion; a second press hides them again. */
export function _briefBizPeople(index: number): void {
  const type = _briefData?.bizIdeas[index]?.people[0]?.type;
  shownPeople = shownPeople === type ? undefined : type;
  showPeople();
}

export function showPeople(): void {
  const box = document.getElementById('briefBizPeople');
  const ideas = _briefData?.bizIdeas ?? [];
  const at = ideas.findIndex(({ people }) => shownPeople && people[0]?.type === shownPeople);
  const people = ideas[at]?.people ?? [];
  if (!box) return;
  // Below another suggestion they would pass for its people.
  document.querySelector(`[data-idea="${at}"]`)?.after(box);
  box.hidden = !people.length;
  box.innerHTML = html`${people.map(personRow)}`.text;
}

/** A new deal that names the contact and their account. */
export async function _briefBizNewOpp(id: string, name: string, company: string): Promise<void> {
  const read = await ask(oneRecord, { type: tableName('contact'), id });
  await on.openNewOpportunityModal();
  const companyId = read.ok ? firstText(read.record, 'companyId', 'partnerId') : '';
  if (companyId) await on._pickNewOppCompany(companyId, company);
  on._pickNewOppContact(id, read.ok ? firstText(read.record, 'email') : '', name);
}

export async function _briefDraftOne(type: string, id: string): Promise<void> {
  const review = on._briefPreviewLater();
  const answer = await tellWhile(
    { kind: 'info', title: 'Writing the draft…', msg: 'It opens here to review and send' },
    ask(briefAction, { action: 'draft', items: [{ type, id }] }),
  );
  if (!answer.ok) return failed('Draft failed', answer.error);
  const [draft] = answer.drafts ?? [];
  if (draft) return review(draft.id);
  if (answer.done) return void showToast({ kind: 'success', title: '1 draft ready', msg: 'It is waiting in Drafts.' });
  showToast({ kind: 'info', title: 'No draft written', msg: 'This person is in a sequence, opted out, or has an address that bounced.' });
}

export function _briefPick(section: Selectable, key: string, isOn: boolean): void {
  const picked = _briefSel.get(section) ?? new Set();
  _briefSel.set(section, picked);
  if (isOn) picked.add(key);
  else picked.delete(key);
  briefTouched();
  _briefUpdateCount(section);
}

export function _briefPickAll(section: Selectable, isOn: boolean): void {
  _briefSel.set(section, new Set(isOn ? itemsOf(section).map(keyOf) : []));
  briefTouched();
  _briefUpdateCount(section);
}

export function _briefUpdateCount(section: Selectable): void {
  const picked = _briefSel.get(section) ?? new Set();
  for (const box of document.querySelectorAll<HTMLInputElement>(`[data-zvbsec="${section}"] [data-pick]`))
    box.checked = picked.has(box.dataset['pick'] ?? '');
  const [count, total] = [picked.size, itemsOf(section).length];
  const said = document.getElementById(`briefCnt_${section}`);
  if (said) said.textContent = count ? `${count} selected` : '';
  document.getElementById(`briefClear_${section}`)?.toggleAttribute('hidden', !count);
  document.getElementById(`briefBulk_${section}`)?.toggleAttribute('hidden', !count);
  const all = document.querySelector<HTMLInputElement>(`#briefAll_${section}`);
  if (all) [all.checked, all.indeterminate] = [total > 0 && count === total, count > 0 && count < total];
}

export function _briefUpdateAllCounts(): void {
  for (const section of ['hot', 'stalling'] as const) _briefUpdateCount(section);
}

export type BulkAction = 'draft' | 'task' | 'unhot' | 'dismiss';

export function _briefActionDone(action: string, count: number): string {
  if (action === 'draft') return `${counted(count, 'draft')} ready`;
  if (action === 'task') return `${counted(count, 'task')} created`;
  if (action === 'unhot') return `${count} cleared`;
  return action === 'dismiss' ? `${count} dismissed` : 'Done';
}

export async function _briefBulk(section: Selectable, action: BulkAction): Promise<void> {
  const items = itemsOf(section).filter((item) => _briefSel.get(section)?.has(keyOf(item)));
  if (!items.length) return void showToast({ kind: 'warning', title: 'Select some items first' });
  const title = action === 'draft' ? `Drafting ${counted(items.length, 'follow-up')}…` : 'Working…';
  const answer = await tellWhile({ kind: 'info', title }, ask(briefAction, { action, items }));
  if (!answer.ok) return failed('Action failed', answer.error);
  showToast({ kind: 'success', title: _briefActionDone(action, answer.done) });
  _briefSel.delete(section);
  await on._briefRenderPage();
}

/** Mutes one person or deal everywhere on the brief. */
export async function _briefDismiss(type: string, id: string, mode: MuteMode): Promise<void> {
  const answer = await ask(briefAction, { action: 'dismiss', items: [{ type, id }], mode });
  if (!answer.ok) return failed('Action failed', answer.error);
  _briefPurgeEverywhere(id);
  _briefRepaintLive();
  showToast({ kind: 'success', title: _briefActionDone('dismiss', answer.done) });
}

async function clearHot(type: string, id: string): Promise<void> {
  const answer = await ask(briefAction, { action: 'unhot', items: [{ type, id }] });
  if (!answer.ok) return failed('Action failed', answer.error);
  await on._briefRenderPage();
}

const snoozes = [
  ['Tomorrow', 1],
  ['In 3 days', 3],
  ['In 1 week', 7],
  ['In 2 weeks', 14],
] as const;

/** What can be done with one line: snooze it, mute it, or turn it into a task. */
export function _briefMore(control: HTMLElement, section: string, type: string, id: string): void {
  _briefSnoozeClose();
  const isPerson = type === 'contact' || type === 'lead';
  const menu = openMenu(
    control,
    [
      { heading: 'Snooze' },
      ...snoozes.map(([label, days]) => ({ label, icon: 'clock' as const, run: () => _briefSnoozeSet(section, id, days) })),
      { heading: 'Mute on the brief' },
      { label: 'For today', run: () => _briefDismiss(type, id, 'day') },
      ...(isPerson ? [{ label: 'Until I write to them', run: () => _briefDismiss(type, id, 'untilContact') }] : []),
      { label: 'For good', run: () => _briefDismiss(type, id, 'forever') },
      ...(section === 'hot' ? (['line', { label: 'Not hot anymore', run: () => clearHot(type, id) }] as const) : []),
    ],
    'Snooze or mute',
    'end',
  );
  menu.id = '_briefSnzPop';
}

export function _briefSnoozeClose(): void {
  document.querySelector<HTMLElement>('#_briefSnzPop')?.hidePopover();
}

export function _briefRepaintLive(): void {
  on._briefRenderFromCache();
}

export async function _briefSnoozeSet(section: string, id: string, days: number): Promise<void> {
  _briefSnoozeClose();
  const answer = await ask(briefSnooze, { section, id, days });
  if (!answer.ok) return failed('Snooze failed', answer.error);
  _briefPurgeEverywhere(id);
  _briefRepaintLive();
  const said = { kind: 'success', title: 'Snoozed', msg: `Back on ${nearDay(answer.until)}` } as const;
  offerUndo(said, async () => {
    const woken = await ask(briefSnooze, { section, id, days: 0 });
    if (!woken.ok) return failed('Could not bring it back', woken.error);
    await on._briefRenderPage();
  });
}

/** Says how many are muted, and leads to their list. */
export async function _briefLoadMuted(): Promise<void> {
  const answer = await ask(briefMutes, {});
  const place = document.getElementById('briefMuted');
  if (!answer.ok || !place) return;
  keepMuted(answer.dismissals);
  const label = `${answer.dismissals.length} muted — manage`;
  rewrite(
    place,
    html`${answer.dismissals.length > 0 && html`<button type="button" class="link" onclick="${call('_briefMutedOpen')}">${label}</button>`}`,
  );
}

const lasts: Record<MuteMode, string> = { day: 'for today', forever: 'for good', untilContact: 'until you write to them' };

export function _briefMutedOpen(): void {
  const lines = _briefMuted.map(({ type, id, name, mode }) =>
    row({
      title: name,
      detail: `Muted ${lasts[mode]}`,
      actions: button({ label: 'Un-mute', small: true, press: call('_briefUnmute', type, id, element) }),
    }),
  );
  openDialog({ id: 'briefMutedModal', title: 'Muted on the brief', width: 480, body: lines });
}

export async function _briefUnmute(type: string, id: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, '…');
  const answer = await ask(unmute, { type, id });
  rest();
  if (!answer.ok) return failed('Un-mute', answer.error);
  showToast({ kind: 'success', title: 'Un-muted', msg: 'They are back in the brief from the next refresh.' });
  document.querySelector<HTMLDialogElement>('#briefMutedModal')?.close();
  await _briefLoadMuted();
}

const longestTitle = 120;

export async function _briefDealGuidance(oppId: string, name: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, 'Thinking…');
  const answer = await ask(dealGuidance, { oppId });
  rest();
  if (!answer.ok) return failed('Guidance failed', answer.error);
  document.querySelector<HTMLDialogElement>('#briefGuideOverlay')?.close();
  openDialog({
    id: 'briefGuideOverlay',
    title: `Deal guidance · ${(name || 'Deal').slice(0, longestTitle)}`,
    width: 620,
    body: html`<div class="brief-detail">${answer.guidance || '(no guidance)'}</div><p class="muted">Grounded in this deal’s notes, email history, and documents.</p>`,
  });
}

/** Copies the message, opens the profile, and logs the touch. */
export async function _briefLiGo(taskId: string, url: string): Promise<void> {
  const message = _briefLiCache.get(taskId)?.message ?? '';
  const isCopied = message !== '' && (await copyText(message));
  if (url) window.open(url, '_blank', 'noopener');
  const answer = await ask(linkedinDone, { id: taskId });
  if (!answer.ok) return failed('The touch was not logged', answer.error);
  showToast({
    kind: 'success',
    title: 'Logged',
    msg: `LinkedIn outreach recorded on the contact${isCopied ? ' — message copied to your clipboard' : ''}.`,
  });
  const line = document.getElementById(`liTask_${taskId}`);
  briefTouched();
  line?.animate([{ opacity: 1 }, { opacity: 0 }], { duration: 200, fill: 'forwards' });
  setTimeout(() => line?.remove(), 220);
}

export async function _briefFindExecs(companyId: string, name: string, press: HTMLButtonElement): Promise<void> {
  const rest = atWork(press, 'Searching…');
  const answer = await ask(findExecutives, { companyId });
  rest();
  if (!answer.ok) return failed('Find executives failed', answer.error);
  const { staged, webSearchUsed, searchUnavailable } = answer;
  if (staged.length) return void on._execFindOpen(name, staged, webSearchUsed);
  const why = searchUnavailable
    ? ' Web search is off or unsupported by your AI provider — Anthropic or OpenAI with web search enabled finds far more.'
    : '';
  showToast({ kind: 'info', title: 'No new people found', msg: `Nothing verifiable for ${name} this run.${why}` });
}
