import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { capital } from '#core/shared/capital.ts';
import { sourceWords } from '#book/records/shared/cell-value.ts';
import type { LeadFunnel } from '../shared/analysis.ts';

/** Leads from their arrival to a won deal, and how each source did. */
export function _renderLeadFunnel({ stages, rates, avgDays, bySource }: LeadFunnel): Html {
  const days = (count: number | null): string => (count === null ? '' : `, ${count} days on average`);
  const steps = [
    ['become a contact', rates.convert, avgDays.leadToConvert],
    ['of those get a deal', rates.toOpp, avgDays.convertToOpp],
    ['of those are won', rates.toClose, avgDays.oppToClose],
  ] as const;
  const sources = bySource.map(({ source, lead, converted, won }) => ({
    label: capital(sourceWords(source)),
    sub: `${converted} converted · ${won} won`,
    value: lead,
  }));
  const told = steps.flatMap(([words, rate, length]) => (rate === null ? [] : `${rate}% ${words}${days(length)}`));
  return html`${on.zvChart.bars(stages.map(({ label, count }) => ({ label, value: count })))}
    <p class="muted">${told.join(' · ')}</p>
    <h3 class="strong" style="padding:16px 0 4px">By source</h3>
    ${on.zvChart.bars(sources, { none: 'No leads with a source yet.' })}`;
}
