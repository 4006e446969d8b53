/** Deals that have gone quiet, each settled on the spot: with a next step, a later close date, or as lost. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { bestContact, nextQuarterEnd, type StallingDeal } from '#book/deals/shared/stall.ts';
import { _oppReasonFields, REASONS } from '#book/deals/shared/close-reason.ts';
import { type DealFields, updateDeal } from '#book/deals/shared/deal-routes.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { pickBox, sectionCard } from './section-card.ts';
import { briefTouched } from './state.ts';

type Deal = Pick<StallingDeal, 'name' | 'companyId' | 'contactId'>;
const shown = new Map<string, Deal>();
const mostShown = 6;
const inAWeek = (): string => localDay(new Date(inDays(7)));

const line = (kind: string, label: string, more: object, type = 'text'): Html => field({ label, type, more: { class: kind, ...more } });

function tile({ id, name, company, companyId, stage, amount, closeDate = '', why, owner }: StallingDeal): Html {
  const later = nextQuarterEnd();
  const money = Number(amount) > 0 && shortMoney(Number(amount));
  return html`<div class="zvStallTile" data-deal="${id}">
    <div class="stall-head">${pickBox('stalling', { type: 'opportunity', id }, name || 'this deal')}
      <button type="button" class="two" onclick="${call('_briefGo', 'opportunity', id)}"><span><b class="cut">${name || '(unnamed deal)'}</b>${money && html`<span class="num">${money}</span>`}</span>
      <span class="muted"><span class="cut">${[company, owner, stage, why].filter(Boolean).join(' · ')}</span></span></button>
      ${iconButton({ label: 'Snooze or mute', icon: 'more', small: true, press: call('_briefMore', element, 'stalling', 'opportunity', id) })}</div>
    <details class="zvStallPanel"><summary>Settle it: a next step, later, or lost</summary>
      <form method="dialog">${line('zvStallNext', 'Next step', { placeholder: 'Send the revised quote…' })}${line('zvStallDue', 'By', { value: inAWeek() }, 'date')}
        ${button({ label: 'Set next step', small: true, press: call('_zvStallSaveNext', id, element), more: { type: 'submit' } })}</form>
      <div>${line('zvStallWhy', 'Lost because', { list: 'zvStallReasons', placeholder: 'Pick or type a reason' })}
        ${button({ label: 'Close as lost', small: true, press: call('_zvStallSaveLost', id, element) })}</div>
      <div>${companyId && button({ label: 'Write to them', icon: 'mail', small: true, kind: 'quiet', press: call('_zvStallWrite', id, element) })}
        ${closeDate < later && button({ label: `Push out to ${nearDay(later)}`, icon: 'calendar', small: true, kind: 'quiet', press: call('_zvStallPushOut', id, element) })}</div>
    </details>
    <p class="zvStallDone green" role="status" hidden></p>
  </div>`;
}

export function stallCard(deals: readonly StallingDeal[], total: number = deals.length): Html | '' {
  shown.clear();
  for (const { id, name, companyId, contactId } of deals) shown.set(id, { name, companyId, contactId });
  if (!deals.length) return '';
  const reasons = html`<datalist id="zvStallReasons">${REASONS.map((reason) => html`<option value="${reason}"></option>`)}</datalist>`;
  const rest = deals.slice(mostShown);
  const older = rest.length > 0 && html`<details class="older"><summary>${rest.length} more</summary>${rest.map(tile)}</details>`;
  const title = html`<span>Deals that have gone quiet</span> <span class="num muted zvStallCount">${total}</span>`;
  return sectionCard('stalling', {
    title,
    body: html`${deals.slice(0, mostShown).map(tile)}${older}${reasons}`,
    actions: ['task', 'dismiss'],
    class: 'zvStallCard',
  });
}

const tileOf = (id: string): HTMLElement | null => document.querySelector<HTMLElement>(`.zvStallTile[data-deal="${CSS.escape(id)}"]`);
const typedIn = (within: HTMLElement, kind: string): string => within.querySelector<HTMLInputElement>(`.${kind}`)?.value.trim() ?? '';

/** Says on the tile what was done, and lets it go; the card goes with its last one. */
function done(id: string, message: string): void {
  const settled = tileOf(id);
  const said = settled?.querySelector<HTMLElement>('.zvStallDone');
  if (!settled || !said) return;
  briefTouched();
  said.textContent = `✓ ${message}`;
  said.hidden = false;
  settled.querySelector('.zvStallPanel')?.setAttribute('hidden', '');
  for (const press of settled.querySelectorAll('button')) press.disabled = true;
  setTimeout(() => {
    const height = `${settled.offsetHeight}px`;
    settled.style.overflow = 'hidden';
    settled.animate(
      [
        { height, opacity: 1 },
        { height: 0, opacity: 0, padding: 0 },
      ],
      { duration: 350, fill: 'forwards' },
    );
  }, 1400);
  setTimeout(() => {
    const holder = settled.closest('.zvStallCard');
    settled.remove();
    shown.delete(id);
    const count = holder?.querySelector('.zvStallCount');
    if (count) count.textContent = String(Number(count.textContent) - 1);
    if (!holder?.querySelector('.zvStallTile')) holder?.remove();
  }, 1850);
}

async function update(oppId: string, updates: DealFields): Promise<void> {
  const answer = await ask(updateDeal, { action: 'update', oppId, updates });
  if (!answer.ok) throw new Error(answer.error || 'not saved');
}

/** Runs one settlement; a failure leaves the tile as it was, and says why. */
async function settle(press: HTMLButtonElement, title: string, work: () => Promise<void>): Promise<void> {
  press.disabled = true;
  try {
    await work();
  } catch (failure) {
    press.disabled = false;
    showToast({ kind: 'error', title, msg: failure instanceof Error ? failure.message : String(failure) });
  }
}

export async function _zvStallSaveNext(id: string, press: HTMLButtonElement): Promise<void> {
  const own = tileOf(id);
  if (!own) return;
  const [nextStep, nextStepDate] = [typedIn(own, 'zvStallNext'), typedIn(own, 'zvStallDue')];
  if (!nextStep) return void showToast({ kind: 'error', title: 'Say what the next step is' });
  await settle(press, 'Not saved', async () => {
    await update(id, { nextStep, nextStepDate });
    const { name, companyId } = shown.get(id) ?? {};
    const subject = `Next step: ${nextStep}${name ? ` (${name})` : ''}`;
    const task = {
      activityType: 'task',
      subject,
      dueDate: nextStepDate,
      status: 'open',
      date: new Date().toISOString(),
      opportunityId: id,
    };
    const answer = await ask(createActivity, { action: 'create', activity: { ...task, ...(companyId && { companyId }) } });
    if (!answer.ok) throw new Error(`The next step is on the deal, but its task could not be made. ${answer.error}`);
    done(id, `Next step set, and a task for ${nearDay(nextStepDate) || 'no day yet'}.`);
  });
}

export async function _zvStallSaveLost(id: string, press: HTMLButtonElement): Promise<void> {
  const own = tileOf(id);
  if (!own) return;
  const reason = typedIn(own, 'zvStallWhy');
  if (!reason) return void showToast({ kind: 'error', title: 'Pick or type a reason' });
  const stage: Opportunity['stage'] = 'Closed Lost';
  await settle(press, 'Not closed', async () => {
    await update(id, { stage, ..._oppReasonFields(stage, reason) });
    done(id, `Closed as lost — ${reason}.`);
  });
}

export async function _zvStallPushOut(id: string, press: HTMLButtonElement): Promise<void> {
  const closeDate = nextQuarterEnd();
  await settle(press, 'Not moved', async () => {
    await update(id, { closeDate });
    done(id, `Close date pushed out to ${nearDay(closeDate)}.`);
  });
}

/** Opens a mail to the deal's own contact, else to the one at the account who can move it. */
export async function _zvStallWrite(id: string, press: HTMLButtonElement): Promise<void> {
  const { companyId = '', contactId = '' } = shown.get(id) ?? {};
  await settle(press, 'No email opened', async () => {
    const answer = await ask(companyContacts, { companyId });
    if (!answer.ok) throw new Error(answer.error);
    const people = answer.links.map(({ record }) => record);
    const to = bestContact(people, { contactId })?.email;
    if (!to) throw new Error('Nobody at this account has an email address that may be written to.');
    press.disabled = false;
    await on._mailCompose({ mode: 'new', to, companyId });
  });
}
