/** The pieces that the morning brief, the wrap-up and other pages of the day share. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { button, card, figure, progress, row } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { ClosingDeal } from '#book/deals/shared/closing.ts';
import type { Quota } from '#book/deals/shared/quota.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { briefExtras, type UncoveredAccount } from '../../shared/morning-brief.ts';
import { _briefExtras, keepExtras } from './state.ts';

export interface Tile {
  title: string;
  sub: string | Html;
  type?: string;
  id?: string;
  overdue?: boolean;
  /** What a press does in place of opening the record. */
  press?: Call;
}

/** A card of lines that lead to their records; nothing for an empty list. */
export function _briefSimpleGrid<Item>(title: string, items: readonly Item[], tileOf: (item: Item) => Tile): Html | '' {
  if (!items.length) return '';
  const lines = items.map((item) => {
    const { title: name, sub, type, id, overdue, press = type && id && call('_briefGo', type, id) } = tileOf(item);
    const detail = html`<span class="${overdue ? 'cut late' : 'cut'}">${sub}</span>`;
    return row({ title: name, detail, ...(press && { press }) });
  });
  return card({ title, count: items.length, body: lines });
}

function closes(days: number): string {
  if (days < 0) return `close date passed ${-days}d ago`;
  return days ? `closes in ${days}d` : 'closes TODAY';
}

export function _briefClosingGrid(deals: readonly ClosingDeal[] = []): Html | '' {
  if (!deals.length) return '';
  const lines = deals.map(({ id, name, company, amount, stage, days, owner }) => {
    const state = figure(closes(days), days < 0 ? 'late' : 'soon');
    const actions = html`${button({ label: 'Open', small: true, press: call('_briefGo', 'opportunity', id) })}
      ${button({ label: 'Guidance', icon: 'sparkle', small: true, press: call('_briefDealGuidance', id, name, element) })}`;
    return row({
      title: [name, company].filter(Boolean).join(' · '),
      detail: html`<span class="cut">${[amount > 0 && fullMoney(amount), stage, owner].filter(Boolean).join(' · ')}</span>${state}`,
      actions,
    });
  });
  return card({ title: 'Closing this week', count: deals.length, body: lines, more: { 'data-zvbsec': 'closing' } });
}

const periods: Record<string, string> = { month: 'month', year: 'year' };

/** Where the user stands on the target; nothing without one. */
export function _briefQuotaTicker(quota?: Quota): Html | '' {
  if (!quota?.amount) return '';
  const { won, amount, pct, gap, daysLeft, perDayNeeded, period, salary, otc, projectedPay } = quota;
  const left = counted(daysLeft, 'day');
  const words =
    gap <= 0
      ? html`<b class="green">quota MET</b> ${left} left — run up the score`
      : html`<b>${fullMoney(gap)}</b> to go · ${left} left this ${periods[period] ?? 'quarter'} · ~${fullMoney(perDayNeeded)} needed per day`;
  const pay = (salary > 0 || otc > 0) && html`<span class="grow"></span><span class="num">${fullMoney(projectedPay)} earned YTD</span>`;
  return html`<section class="card brief-quota" data-zvb="quota"><header><h2>Quota</h2><span class="grow"></span>${figure(`${pct}%`, 'muted')}</header>
    <p><b class="num">${fullMoney(won)}</b> of ${fullMoney(amount)}${pay}</p>${progress('Won of the target', Math.min(1, pct / 100))}<p class="muted"><span>${words}</span></p></section>`;
}

function coverage(accounts: readonly UncoveredAccount[]): Html | '' {
  if (!accounts.length) return '';
  const lines = accounts.map(({ id, name, why }) =>
    row({
      title: name,
      detail: `${why}, and nobody known`,
      press: call('_briefGo', 'company', id),
      actions: button({ label: 'Find executives', icon: 'sparkle', small: true, press: call('_briefFindExecs', id, name, element) }),
    }),
  );
  return card({ title: 'Accounts without people', count: accounts.length, body: lines });
}

/** Reads the extra lists again; what shows stays where that fails. */
export async function _briefFetchExtras(): Promise<void> {
  const answer = await ask(briefExtras, {});
  if (answer.ok) keepExtras(answer);
}

/** The extra lists; with `withCoverage` also the accounts on which nobody is known. */
export function _briefExtrasHtml(withCoverage: boolean): Html | '' {
  if (!_briefExtras) return '';
  const { quota, closing, coverage: accounts, findBuyers } = _briefExtras;
  const tiles = (key: string): readonly Tile[] => (_briefExtras?.[key] ?? []) as readonly Tile[];
  const buyers = findBuyers !== undefined && on._findBriefHtml(findBuyers as Parameters<typeof on._findBriefHtml>[0]);
  const held = _briefSimpleGrid('Held for your review', tiles('heldMails'), (one) => ({
    ...one,
    press: call('_schedHeld'),
  }));
  return html`${_briefSimpleGrid('Contract dates', tiles('contractDates'), (one) => one)}${held}${buyers}${_briefSimpleGrid('New matches', tiles('newMatches'), (one) => one)}${_briefQuotaTicker(quota)}${_briefClosingGrid(closing)}${withCoverage && coverage(accounts)}`;
}

/** Opens a record; the way back from it leads to the page of the day that it was opened from. */
export function _briefGo(type: string, id: string): void {
  if (!type || !id) return;
  const isWrap = document.getElementById('panel-wrap')?.classList.contains('active') ?? false;
  on._pendingNavOrigin = isWrap ? { panel: 'wrap', label: 'Session Wrap-up' } : { panel: 'brief', label: titleAt(new Date()) };
  void on._openEntityPage(type, id);
}

export const titleAt = (now: Date): string => (now.getHours() < 12 ? 'Morning Focus' : 'Mid-Day Reset');
