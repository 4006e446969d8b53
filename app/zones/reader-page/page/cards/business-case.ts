import { html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import type { CaseKit } from '#zones/hub/shared/extras.ts';
import { card, dotted, labelledList, line, noteLine, type Markup } from '../base/markup.ts';
import { priceHtml } from './card.ts';

/** The short form of the zone, for whoever has to be won over on the customer's side. */
export function businessCase({ product, their, seller, why, points = [], pointsTitle, examples = [], pricing, steps }: CaseKit): Markup {
  const cases = examples.map(({ label, headline, blurb, industry }) => line(html`<b>${dotted(label, headline)}</b>`, industry, blurb));
  // On a short page the first point is the overview, which stands above it.
  const isTold = (text: string): boolean => text !== '' && (why ?? '').startsWith(text.replace(/\.{3}$/, ''));
  const told = points.filter(({ text }) => !isTold(text));
  return card('Business case', [
    html`<p class="zp-lead">${[product, their].filter(Boolean).join(' for ')}</p><p>${why}</p>`,
    labelledList(
      pointsTitle || 'What it changes',
      told.map(({ title, text }) => html`<b>${title}</b>${text && html` — <span class="zp-lines">${text}</span>`}`),
    ),
    cases.length > 0 && html`<h4 class="zp-label">Who has done it</h4>${cases}`,
    pricing?.rows.length ? priceHtml(pricing.rows, pricing.note) : noteLine(pricing?.note),
    pricing?.asks ? noteLine(`A quote needs ${counted(pricing.asks, 'figure')} from you.`) : '',
    labelledList('Next steps', steps),
    noteLine(dotted(seller?.name, seller?.company, seller?.email)),
  ]);
}
