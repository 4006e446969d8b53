import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { facts, figure, icon } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';

const dayMs = 86_400_000;

type Fact = readonly [hideKey: string, label: string, value: unknown];

/** Whole days between two moments; empty when the second comes first or one is missing. */
function daysBetween(from: unknown, to: unknown): string {
  const days = (Date.parse(String(to ?? '')) - Date.parse(String(from ?? ''))) / dayMs;
  return days >= 0 ? `${counted(Math.round(days), 'day')} as lead` : '';
}

function originFacts({ source, owner, leadScore, leadCreatedAt, convertedAt }: Fields): Fact[] {
  const all: Fact[] = [
    ['lo_source', 'Source', source],
    ['lo_owner', 'Owner', owner],
    ['lo_score', convertedAt ? 'Lead score at conversion' : 'Lead score when captured', leadScore],
    ['lo_created', 'Created as lead', nearDay(leadCreatedAt)],
    ['lo_converted', 'Converted', nearDay(convertedAt)],
    ['lo_days', '⏱', daysBetween(leadCreatedAt, convertedAt)],
  ];
  return all.filter(([, , value]) => value !== undefined && value !== null && value !== '');
}

registerSection({
  type: 'lead_origin',
  label: 'Lead origin',
  desc: 'Where a contact came from as a lead, kept as it was at conversion',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 2 },
  fits: ['contact'],
  renderEntity({ record }) {
    if (!record['leadId'] && !record['converted'] && !record['leadCreatedAt']) return '';
    const shown = originFacts(record).filter(([hideKey]) => !on._cardFieldHidden('contact', hideKey));
    if (!shown.length) return '';
    return html`${facts(shown.map(([, label, value]) => [label, /^\d/.test(String(value)) ? figure(value) : value]))}
      <p class="kept-note">${icon('lock', 'xs')}Captured at conversion · read-only</p>`;
  },
});
