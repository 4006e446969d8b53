import { html, type Html } from '#core/page/html.ts';
import { figure } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type Area, type Verdict, verdicts } from '../shared/privacy.ts';

const words: Record<Verdict, string> = { delete: 'deleted', blank: 'emptied', scrub: 'edited', review: 'left for you to decide' };

export const totalOf = (area: Area): number => verdicts.reduce((sum, verdict) => sum + area[verdict], 0);

function areaRow(area: Area): Html {
  const what = verdicts
    .filter((verdict) => area[verdict])
    .map((verdict) => `${area[verdict]} ${words[verdict]}`)
    .join(', ');
  return html`<div>
      <b>${area.label}</b> ${figure(totalOf(area), 'muted')}
      ${area.rows.map(({ when, text }) => html`<p class="muted">${when ? `${nearDay(when)}\u00a0 ${text}` : text}</p>`)}
    </div>
    <div>${what}${area.why && html`<br /><span class="muted">${area.why}</span>`}</div>`;
}

/** What is held in each area, and what an erase does, or did, with it. */
export function areasTable(areas: readonly Area[], isErased: boolean): Html {
  return html`<div class="priv-areas">
    <span class="muted">Held</span><span class="muted">${isErased ? 'What was done' : 'An erase would'}</span>
    ${areas.map(areaRow)}
  </div>`;
}

export function elsewhereLines(sentences: readonly string[]): Html {
  return html`${sentences.map((sentence) => html`<p class="priv-note muted">${sentence}</p>`)}`;
}

export const note = (words: string | Html, tone: 'muted' | 'late' | '' = 'muted'): Html =>
  html`<p class="priv-note ${tone}" role="status">${words}</p>`;

export function inYears(months: number): string {
  return months % 12 ? counted(months, 'month') : counted(months / 12, 'year');
}
