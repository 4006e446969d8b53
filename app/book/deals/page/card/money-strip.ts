import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit.ts';
import { isTableName } from '#core/shared/records.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { worthOf } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';

/** What the deals of a record are worth; nothing without any. */
export function moneyStrip(deals: readonly Opportunity[]): Html | '' {
  if (!deals.length) return '';
  const { won, open, byProduct } = worthOf(deals, _zvTodayLocal());
  const split = byProduct.map(([product, revenue]) => `${product} ${shortMoney(revenue)}`);
  const products =
    split.length > 0 && html`<div title="${split.join('\n')}"><dt>By product</dt><dd class="cut">${split.join(', ')}</dd></div>`;
  return html`<dl class="slim"><div><dt>Won a year</dt><dd>${figure(shortMoney(won))}</dd></div><div><dt>Open pipeline</dt><dd>${figure(shortMoney(open))}</dd></div>${products}</dl>`;
}

/** Writes the strip of a record anew. */
export async function _edArrFill(recordId: string): Promise<void> {
  const type = on._entityDetailState?.type ?? 'company';
  const answer = isTableName(type) ? await ask(recordDeals, { id: recordId, type }) : undefined;
  const place = document.getElementById('edArrSum');
  if (answer?.ok && place) place.innerHTML = String(moneyStrip(answer.links.map(({ record }) => record as Opportunity)));
}
