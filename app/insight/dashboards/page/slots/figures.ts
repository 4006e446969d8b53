import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { todaysMail } from '#mail/inbox/shared/routes.ts';
import { billsBrief, dealForecast, siteVisits, slotData, slotValue, type SlotWidget } from '../../shared/slots.ts';

/** Writes a figure and the line under it, where the slot still shows them. */
function write(prefix: string, index: number, value: string | number, sub = '', late = false): void {
  rewriteInto(`${prefix}Val${index}`, html`${value}`);
  rewriteInto(`${prefix}Sub${index}`, html`${sub}`);
  document.getElementById(`${prefix}Val${index}`)?.classList.toggle('late', late);
}

const pages: readonly (readonly [name: RegExp, panel: string])[] = [
  [/^(emails_|scheduled_)|^(reply_rate|drafts_ready)$/, 'inbox'],
  [/^(contacts_|leads_|sequences)/, 'allcontacts'],
  [/^companies_/, 'companies'],
  [/^(opps_|pipeline_)/, 'pipeline'],
  [/^(tasks_|notes_|calls_)/, 'activities'],
];

/** The page that a figure belongs to; empty when none does. */
export function _defaultPanelFor(query: string): string {
  return pages.find(([name]) => name.test(query))?.[1] ?? '';
}

export async function _dashFetchSlotStat(index: number, query: string, typed = ''): Promise<void> {
  if (!query) return write('dashStat', index, typed);
  const answer = await ask(slotData, { q: query });
  const value: unknown = answer.ok ? answer.value : undefined;
  write('dashStat', index, typeof value === 'number' ? value.toLocaleString() : typeof value === 'string' ? value : '—');
}

export async function fillValue(index: number, { metricUrl, metricPath }: SlotWidget): Promise<void> {
  if (!metricUrl) return write('dashUrl', index, '—', 'Edit the widget to set its address');
  const answer = await ask(slotValue, { url: wholeAddress(String(metricUrl)), at: String(metricPath ?? '') });
  write('dashUrl', index, answer.ok ? answer.text : 'Err', answer.ok ? '' : answer.error);
}

const money = (amount: number): string => `$${amount.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;

export async function _dashFillBills(index: number): Promise<void> {
  const answer = await ask(billsBrief, { mode: on._zvUiMode() });
  if (!answer.ok) return write('dashBills', index, '—', 'tap to open');
  const { overdue, thisWeek } = answer.groups;
  const due = overdue.count + thisWeek.count;
  const value = due ? overdue.total + thisWeek.total : answer.count ? answer.grandTotal : 0;
  const sub = overdue.count
    ? `${overdue.count} OVERDUE · ${due} due this week`
    : due
      ? `${counted(due, 'bill')} due this week`
      : answer.count
        ? `${counted(answer.count, 'bill')} due later · ${money(answer.grandTotal)}`
        : 'Nothing due 🎉';
  write('dashBills', index, money(value), sub, overdue.count > 0);
}

const intents = {
  interested: 'interested',
  question: 'questions',
  objection: 'objections',
  not_now: 'not now',
  ooo: 'OOO',
  unsubscribe: 'opt-outs',
};

export async function _dashFillTriage(index: number): Promise<void> {
  const answer = await on._replyTriageFetch();
  if (!answer.ok) return write('dashTriage', index, '—');
  const { total, summary } = answer;
  const named = Object.entries(intents).flatMap(([intent, words]) => (summary[intent] ? `${summary[intent]} ${words}` : []));
  write('dashTriage', index, total, total ? named.slice(0, 2).join(' · ') || `${total} to work` : 'Inbox zero ✓');
}

export async function _dashFillSiteVisits(index: number): Promise<void> {
  const answer = await ask(siteVisits, {});
  if (answer.ok) {
    const top = answer.topPages?.[0];
    return write('dashVisits', index, answer.today ?? 0, `today · ${answer.d7} this week${top ? ` · top ${top.k}` : ''}`);
  }
  write('dashVisits', index, '—', answer.error ? 'Setup needed' : '');
  const line = document.getElementById(`dashVisitsSub${index}`);
  if (line) line.title = answer.error;
}

export async function _dashFillInboxed(index: number): Promise<void> {
  const answer = await ask(todaysMail, {});
  const [counts, open] = [`dashInboxed${index}`, `dashInboxedOpen${index}`].map((id) => document.getElementById(id));
  if (!answer.ok || !counts || !open) return;
  counts.innerHTML = html`<span title="Received today">↓ ${answer.in} in</span> <span title="Sent today">↑ ${answer.out} out</span>`.text;
  open.textContent = answer.unread > 0 ? `${answer.unread} new — Open Inbox` : 'Open Inbox';
}

export async function _dashFillForecast(index: number): Promise<void> {
  const answer = await ask(dealForecast, {});
  if (answer.ok) write('dashForecast', index, on.fmtAmount(answer.value), counted(answer.open, 'open deal'));
  else write('dashForecast', index, '—');
}
