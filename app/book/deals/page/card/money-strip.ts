import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { recordList } from '#book/records/shared/record-routes.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { worthOf } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { isWon } from '../../shared/stages.ts';

/** The names in the catalog, where they are needed to tell the products that a won deal lists from one whose name has a comma. */
export async function catalogFor(deals: readonly Opportunity[]): Promise<string[]> {
  if (!deals.some((deal) => isWon(deal) && /[,;]/.test(deal.product ?? ''))) return [];
  const answer = await ask(recordList, { type: tableName('product') });
  return 'records' in answer ? answer.records.map((product) => firstText(product, 'name')) : [];
}

/** What the deals of a record are worth; nothing without any. */
export function moneyStrip(deals: readonly Opportunity[], catalog: readonly string[] = []): Html | '' {
  if (!deals.length) return '';
  const { won, open, byProduct } = worthOf(deals, _zvTodayLocal(), catalog);
  const split = byProduct.map(([product, revenue]) => `${product} ${shortMoney(revenue)}`);
  const products =
    split.length > 0 && html`<div title="${split.join('\n')}"><dt>By product</dt><dd class="cut">${split.join(', ')}</dd></div>`;
  return html`<dl class="slim"><div><dt>Won a year</dt><dd>${figure(shortMoney(won))}</dd></div><div><dt>Open pipeline</dt><dd>${figure(shortMoney(open))}</dd></div>${products}</dl>`;
}

/** Writes the strip of a record anew. */
export async function _edArrFill(recordId: string): Promise<void> {
  const type = on._entityDetailState?.type ?? 'company';
  const answer = isTableName(type) ? await ask(recordDeals, { id: recordId, type }) : undefined;
  const deals = answer?.ok ? answer.links.map(({ record }) => record as Opportunity) : [];
  const catalog = await catalogFor(deals);
  const place = document.getElementById('edArrSum');
  if (answer?.ok && place) place.innerHTML = String(moneyStrip(deals, catalog));
}
