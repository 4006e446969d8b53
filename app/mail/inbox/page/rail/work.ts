/** What an account has going on, beside its mail: waiting drafts, open deals and tasks. Each fails alone, into its own slot. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, figure, row, stage, tryAgain } from '#core/page/kit.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { _zvTodayLocal, localDayOf } from '#book/records/shared/calendar-day.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { activitiesFor, activityList, settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import { _zvBareAddr } from '../../shared/turns/names.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import { _mailCounterparty } from '../conversation/identity.ts';
import { type Draft, inbox } from '../state.ts';
import { _inboxSecCount } from './sections.ts';

const loads = new WeakMap<Element, object>();

/** Reads for a slot that is on the page. Gives nothing when the slot has gone meanwhile, or was asked to show something else. */
export async function readFor<Answer>(id: string, read: () => Promise<Answer>): Promise<{ slot: HTMLElement; answer: Answer } | undefined> {
  const [slot, load] = [document.getElementById(id), {}];
  if (!slot) return undefined;
  loads.set(slot, load);
  const answer = await read();
  return slot.isConnected && loads.get(slot) === load ? { slot, answer } : undefined;
}

/** The review lists what an AI wrote; a draft of the user's own opens in the composer. */
function draftRow({ id, kind, subject, to }: Draft): Html {
  const more = { title: 'Review and send this AI reply draft' };
  const review = button({ label: 'Review', small: true, kind: 'line', press: call('goPanel', 'auto-drafts'), more });
  const open = button({ label: 'Open', small: true, kind: 'line', press: call('_inboxOpenDraft', id) });
  const actions = kind === 'user_draft' ? open : review;
  return row({ title: subject || '(no subject)', detail: `To ${to ?? ''}`, actions, more: { class: 'li rail-draft' } });
}

/** The drafts for these people or this account that wait for the user. */
export async function _inboxLoadDrafts(emails: readonly string[], cid: string): Promise<void> {
  const read = await readFor('inbDraftsAction', () => ask(autoDrafts, {}));
  if (!read) return;
  const addresses = new Set(emails.map((address) => address.toLowerCase()));
  const all: Draft[] = 'drafts' in read.answer ? read.answer.drafts : [];
  const isOfHere = ({ to, companyId }: Draft): boolean => addresses.has(_zvBareAddr(to)) || (isAccountKey(cid) && companyId === cid);
  const waiting = all.filter((draft) => draft.status === 'pending' && isOfHere(draft));
  read.slot.innerHTML = html`${waiting.map(draftRow)}`.text;
  document.getElementById('inbDraftsSecWrap')?.toggleAttribute('hidden', !waiting.length);
}

export function _inboxTasksHtml(activities: readonly Activity[], cid: string): Html {
  const one = ({ id, subject = '', dueDate = '' }: Activity): Html => {
    const tick = { type: 'checkbox', class: 'chk', 'aria-label': `Done: ${subject}`, onchange: call('_inboxTaskDone', id, checked) };
    const due = dueDate && figure(nearDay(dueDate), localDayOf(dueDate) < _zvTodayLocal() ? 'late' : '');
    return row({
      mark: html`<input${attributes(tick)} />`,
      title: subject || 'Task',
      detail: due || 'No date',
      press: call('openCompanyById', cid),
    });
  };
  const open = activities.filter((one) => !isOver(one)).toSorted((a, b) => (a.dueDate || '9').localeCompare(b.dueDate || '9'));
  return open.length ? html`${open.map(one)}` : empty({ text: 'No open tasks.' });
}

export async function _inboxLoadTasks(cid: string): Promise<void> {
  const read = await readFor('inbTasksCol', async () => (isAccountKey(cid) ? ask(activityList, activitiesFor('company', cid)) : undefined));
  if (!read) return;
  const { slot, answer } = read;
  slot.dataset['account'] = cid;
  if (!answer) slot.replaceChildren();
  else
    slot.innerHTML = (
      answer.ok
        ? _inboxTasksHtml(answer.activities, cid)
        : empty({ text: 'Could not load tasks.', action: tryAgain(call('_inboxLoadTasks', cid)), alert: true })
    ).text;
  _inboxSecCount('wctsk', answer?.ok ? answer.activities.filter((one) => !isOver(one)).length : '');
}

export async function _inboxTaskDone(activityId: string, isDone: boolean): Promise<void> {
  const answer = await ask(settleActivity, { action: isDone ? 'complete' : 'reopen', activityId });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'The task was not changed', msg: answer.error });
  await _inboxLoadTasks(document.getElementById('inbTasksCol')?.dataset['account'] ?? '');
}

/** The largest first, under their sum. */
export function _inboxOppsHtml(opps: readonly Opportunity[]): Html {
  if (!opps.length) return empty({ text: 'No open opportunities.' });
  const total = opps.reduce((sum, deal) => sum + amountOf(deal), 0);
  const one = (deal: Opportunity): Html =>
    row({
      title: deal.name || 'Opportunity',
      figure: amountOf(deal) ? fullMoney(amountOf(deal)) : '',
      detail: html`${deal.stage && stage(deal.stage, OPP_STAGES.indexOf(deal.stage) + 1)}${deal.closeDate && html`<span class="rail-closes cut">closes ${nearDay(deal.closeDate.slice(0, 10))}</span>`}`,
      press: call('_entityOpenLinked', 'opportunity', deal.id),
      more: { title: 'Open this opportunity' },
    });
  const sum = opps.length > 1 && total > 0 && html`<p class="rail-note">${opps.length} open · ${fullMoney(total)} pipeline</p>`;
  return html`${sum}${opps.toSorted((a, b) => amountOf(b) - amountOf(a)).map(one)}`;
}

/** The pipeline belongs to work: in life mode nothing is read. */
export async function _inboxLoadOpps(cid: string, slotId = 'inbOppsCol'): Promise<void> {
  if (on._zvUiMode() === 'life') return;
  const none = { ok: true as const, links: [] };
  const read = await readFor(slotId, async () => (isAccountKey(cid) ? ask(recordDeals, { id: cid, type: tableName('company') }) : none));
  if (!read) return;
  const { slot, answer } = read;
  const open = answer.ok ? answer.links.map(({ record }) => record as Opportunity).filter((deal) => deal.id && isOpen(deal)) : undefined;
  slot.dataset['account'] = cid;
  slot.innerHTML = (
    open
      ? _inboxOppsHtml(open)
      : empty({ text: 'Could not load opportunities.', action: tryAgain(call('_inboxLoadOpps', cid, slotId)), alert: true })
  ).text;
  if (slotId === 'inbOppsCol') _inboxSecCount('wcopp', open?.length ?? '');
}

/** Reads the deals and tasks on screen again. */
export function reloadWork(): void {
  const accountOf = (id: string): string | undefined => document.getElementById(id)?.dataset['account'];
  for (const id of ['inbOppsCol', 'inbSideOpps'].filter(accountOf)) void _inboxLoadOpps(accountOf(id)!, id);
  if (accountOf('inbTasksCol')) void _inboxLoadTasks(accountOf('inbTasksCol')!);
}

/** An account's record, a company's or a partner's; an empty one when it can't be read. */
export async function readAccount(id: string): Promise<Partial<AnyRecord>> {
  for (const type of ['company', 'partner'] as const) {
    const answer = await ask(oneRecord, { type, id });
    if (answer.ok) return answer.record;
  }
  return {};
}

/** The Deep Dive's own account, while one of its forms serves the inbox. */
export let _ddAddPrev: (Pick<typeof on._ddState, 'entityType' | 'companyId' | 'record'> & { inboxCid: string }) | null = null;

/** Points the Deep Dive at an account for one of its add forms. */
export async function _inboxDdCtxPush(cid: string): Promise<void> {
  const record = await readAccount(cid);
  const state = on._ddState;
  if (!record['companyName'] && !record['name']) record['companyName'] = inbox._inboxCurName;
  const { entityType, companyId, record: before } = state;
  _ddAddPrev = { entityType, companyId, record: before, ..._ddAddPrev, inboxCid: cid };
  Object.assign(state, { entityType: 'company', companyId: cid, record });
}

/** Puts the Deep Dive back when its form closes. */
export function _inboxDdCtxPop(): void {
  if (!_ddAddPrev) return;
  const { inboxCid: _lent, ...own } = _ddAddPrev;
  _ddAddPrev = null;
  Object.assign(on._ddState, own);
  reloadWork();
}

/** The "+" of a section opens the Deep Dive's form for this account. */
export async function _inboxWorkAdd(kind: 'opportunity' | 'task', cid: string): Promise<void> {
  await _inboxDdCtxPush(cid);
  await (kind === 'task' ? on._ddAddTask() : on._ddAddOpp());
}
