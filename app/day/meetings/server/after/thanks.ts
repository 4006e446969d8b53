import { xmlText } from '#core/shared/xml-text.ts';
import { amountOf, productNames } from '#book/deals/shared/money.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Plan, Step } from '../../shared/after.ts';
import { clean } from './plan.ts';

/** What a deal costs, as a mail may say it. */
export function pricingLines(deal: Opportunity | null): string[] {
  if (!deal) return [];
  const [amount, basis, months] = [amountOf(deal), firstText(deal, 'amountBasis'), Number(deal.termMonths) || 0];
  const per = /annual|year/i.test(basis) ? ' per year' : /month/i.test(basis) ? ' per month' : '';
  const what = productNames(deal).join(', ') || deal.name || 'The proposal';
  const term = months > 0 ? `, ${months}-month term` : '';
  // Older deals hold the answers to a quote's questions as one text.
  const given: unknown = deal.pricingValues ?? {};
  const answered = typeof given === 'string' ? given : Object.entries(given as object).map(([metric, value]) => `${metric}: ${value}`);
  const answers = clean([answered].flat().join(' · ')).slice(0, 300);
  const price = `${what}: $${Math.round(amount).toLocaleString('en-US')}${per}${term}`;
  return [...(amount > 0 ? [price] : []), ...(answers ? [answers] : [])];
}

const paragraph = (text: string): string => (text ? `<p style="margin:0 0 12px">${xmlText(text)}</p>` : '');
const heading = (text: string): string => `<p style="margin:16px 0 6px"><b>${text}</b></p>`;

function bullets(lines: readonly string[]): string {
  const items = lines.map((line) => `<li style="margin:0 0 4px">${xmlText(line)}</li>`);
  return items.length ? `<ul style="margin:0 0 12px;padding-left:20px">${items.join('')}</ul>` : '';
}

function table(steps: readonly Step[]): string {
  const cell = (text: string, style: string): string => `<td style="padding:2px 0;vertical-align:top;${style}">${xmlText(text)}</td>`;
  const quiet = 'padding-left:16px;color:#6b7280;white-space:nowrap';
  const rows = steps.map(
    ({ what, who, when }) => `<tr>${cell('•', 'padding-right:8px')}${cell(what, '')}${cell(who, quiet)}${cell(when, quiet)}</tr>`,
  );
  return `<table cellpadding="0" cellspacing="0" border="0" style="border-collapse:collapse;margin:0 0 12px">${rows.join('')}</table>`;
}

/** The thank-you, for mail programs: its styles stand in the elements. `prices` are given for the version with pricing. */
export function emailHtml({ email }: Plan, prices?: readonly string[]): string {
  const { greeting, thanks, recap, nextSteps, pricing, closing } = email;
  return [
    paragraph(greeting || 'Hi,'),
    paragraph(thanks),
    recap.length && heading('What we covered') + bullets(recap),
    nextSteps.length && heading('Next steps') + table(nextSteps),
    prices && (pricing || prices.length) && heading('Pricing') + paragraph(pricing) + bullets(prices),
    paragraph(closing),
  ]
    .filter(Boolean)
    .join('');
}
