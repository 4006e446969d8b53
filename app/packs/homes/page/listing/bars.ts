/** What buyers answered, pooled: a bar for a question with choices, an average for a scale. */
import { html, type Html } from '#core/page/html.ts';
import { answerColour } from '../../shared/answer-colours.ts';
import type { PooledFeedback } from '../../shared/home-records.ts';

export { _LFB_SEG } from '../../shared/answer-colours.ts';

export type PooledCells = NonNullable<NonNullable<PooledFeedback['structured']>['byField']>;
type Cell = PooledCells[string];

export function _lfbChips({ options, counts = {} }: Cell): Html | '' {
  const answers = (options?.length ? options : Object.keys(counts).map((v) => ({ v, l: v }))).map(({ v, l }, place) => ({
    label: l || v,
    count: Number(counts[v]) || 0,
    colour: answerColour(place),
  }));
  const given = answers.filter(({ count }) => count > 0);
  const total = given.reduce((sum, { count }) => sum + count, 0);
  if (!total) return '';
  const segment = ({ label, count, colour }: (typeof given)[number]): Html =>
    html`<i style="width:${(count / total) * 100}%;background:${colour}" title="${label}: ${count}"></i>`;
  return html`<div class="lfb-bar" aria-hidden="true">${given.map(segment)}</div>
    <p class="lfb-legend">${given.map(({ label, count, colour }) => html`<span><i style="background:${colour}"></i>${label} <b>${count}</b></span>`)}</p>`;
}

export function _lfbScale({ max = 5, avg = 0, counts = {} }: Cell): Html {
  const percent = Math.min(100, Math.max(0, (avg / max) * 100));
  const pips = Array.from({ length: max }, (_, at) => {
    const count = Number(counts[at + 1]) || 0;
    return html`<span class="${count ? 'num' : 'num muted'}" title="${count} at ${at + 1}">${count || '·'}</span>`;
  });
  return html`<p class="lfb-average"><b>${avg || '—'}</b> of ${max}</p>
    <div class="lfb-bar slim" aria-hidden="true"><i style="width:${percent}%"></i></div>
    <p class="lfb-pips">${pips}</p>`;
}

/** A tile for each question that somebody answered. */
export function _lfbTiles(cells: PooledCells = {}): Html {
  const tiles = Object.entries(cells).flatMap(([key, cell]) => {
    const drawn = cell.kind === 'scale' ? _lfbScale(cell) : _lfbChips(cell);
    return drawn ? [html`<div class="lfb-tile"><h4>${cell.label || key}</h4>${drawn}</div>`] : [];
  });
  return html`${tiles.length > 0 && html`<div class="lfb-tiles">${tiles}</div>`}`;
}
