import { html, type Html } from '#core/page/html.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { Bar, Line, RateColumn, Stage, Tile } from '../shared/charts.ts';
import { followTips } from './tips.ts';

export const percent = (rate: number): string => `${Math.round(rate * 100)}%`;
/** A picture's tips, for who can't point at it: a sentence for each. */
const aloud = (tips: readonly string[]): string => tips.map((tip) => `${tip.replaceAll('\n', ', ')}.`).join(' ');
const nothing = (text: string): Html => html`<p class="zvc-none">${text}</p>`;

/** Figures side by side, each over its name. */
function tiles(host: HTMLElement | null, list: readonly Tile[]): void {
  if (!host) return;
  const tile = ({ label, value, sub, tone, tip, rate }: Tile): Html =>
    html`<div class="zvc-tile" data-tip="${tip ?? ''}">
      <strong class="figure">${value}${rate && html` <small>${rate}</small>`}</strong>
      <span>${tone && html`<i class="zvc-dot ${tone}"></i>`}${label}</span>
      ${sub && html`<small>${sub}</small>`}
    </div>`;
  rewrite(host, html`<div class="zvc-tiles">${list.map(tile)}</div>`);
  followTips(host);
}

/** How many reached each stage; the share of the stage before stands beside it. */
function funnel(host: HTMLElement | null, stages: readonly Stage[]): void {
  if (!host) return;
  const most = Math.max(...stages.map(({ value }) => value), 0);
  const row = ({ label, value }: Stage, at: number): Html => {
    const before = stages[at - 1]?.value;
    const share = before ? percent(value / before) : '';
    const tip = `${label}: ${value}${share && ` · ${share} of ${stages[at - 1]?.label}`}`;
    return html`<div class="zvc-stage" data-tip="${tip}">
      <span class="cut">${label}</span>
      <i style="width:${most ? Math.max(1, (value / most) * 100) : 0}%"></i>
      <b class="figure">${value.toLocaleString('en-US')}</b><small>${share}</small>
    </div>`;
  };
  rewrite(host, html`<div class="zvc-funnel">${stages.map(row)}</div>`);
  followTips(host);
}

/** A bar for each row, as long as its value; `most` fixes the scale, such as 1 for rates. */
function bars(rows: readonly Bar[], { most, none = 'Nothing yet.' }: { most?: number; none?: string } = {}): Html {
  if (!rows.length) return nothing(none);
  const scale = most ?? Math.max(...rows.map(({ value }) => value), 0);
  const row = ({ label, sub, value, text, tip, colour }: Bar): Html => {
    const width = scale > 0 ? Math.max(1, Math.min(100, Math.round((value / scale) * 100))) : 0;
    return html`<div class="zvc-bar" data-tip="${[sub ? `${label} — ${sub}` : label, tip].filter(Boolean).join('\n')}">
      <span><span class="cut">${label}</span>${sub && html`<small class="cut">${sub}</small>`}</span>
      <i><i style="width:${width}%${colour && `;background:${colour}`}"></i></i>
      <b class="figure">${text ?? (most === 1 ? percent(value) : value.toLocaleString('en-US'))}</b>
    </div>`;
  };
  return html`<div class="zvc-bars">${rows.map(row)}</div>`;
}

/** A column for each rate; the best with at least `least` behind it stands out. */
function rateColumns(columns: readonly RateColumn[], least = 3): Html {
  if (!columns.length) return nothing('Nothing yet.');
  const counted = columns.filter(({ n }) => n > 0);
  const top = Math.min(1, Math.max(0.1, Math.ceil(Math.max(...counted.map(({ rate }) => rate), 0) * 10 - 1e-9) / 10));
  const [best] = counted.filter(({ n }) => n >= least).toSorted((a, b) => b.rate - a.rate);
  const every = Math.ceil(columns.length / 12);
  const tip = ({ label, rate, n }: RateColumn): string => `${label}: ${n ? `${percent(rate)} of ${n}` : 'no sends'}`;
  const column = (one: RateColumn, at: number): Html => {
    const { label, rate, n } = one;
    const state = !n ? 'unused' : one === best ? 'best' : '';
    return html`<div class="${state}" data-tip="${tip(one)}">
      <span><i style="height:${n ? Math.min(100, (rate / top) * 100) : 1}%">${one === best && html`<b>${percent(rate)}</b>`}</i></span>
      <small>${at % every === 0 && label}</small>
    </div>`;
  };
  return html`<div class="zvc-columns" role="img" aria-label="${aloud(counted.map(tip)) || 'No sends'}">
    <div class="zvc-axis">${[top, top / 2, 0].map((rate) => html`<small>${percent(rate)}</small>`)}</div>
    ${columns.map(column)}
  </div>`;
}

const height = 120;

/** Columns with lines over them, one place for each label; all but rates share one scale. */
function series(labels: readonly string[], columns: Line, lines: readonly Line[]): Html {
  if (!labels.length) return nothing('Nothing yet.');
  const counts = [columns, ...lines].filter(({ isRate }) => !isRate);
  const most = Math.max(...counts.flatMap(({ values }) => values), 1);
  const y = (value = 0, scale = most): number => height - (value / scale) * (height - 8);
  const path = ({ values, isRate }: Line): string => {
    const scale = isRate ? Math.max(...values, 0.01) : most;
    return values.map((value, at) => `${at ? 'L' : 'M'}${at * 10 + 5} ${y(value, scale).toFixed(1)}`).join('');
  };
  const written = ({ values, isRate }: Line, at: number): string => (isRate ? percent(values[at] ?? 0) : String(values[at] ?? 0));
  const tip = (label: string, at: number): string =>
    [label, ...[columns, ...lines].map((one) => `${one.label}: ${written(one, at)}`)].join('\n');
  const every = Math.ceil(labels.length / 8);
  return html`<div class="zvc-series">
    <svg viewBox="0 0 ${labels.length * 10} ${height}" preserveAspectRatio="none" role="img" aria-label="${aloud(labels.map(tip))}">
      ${labels.map((label, at) => {
        const value = y(columns.values[at]);
        return html`<g data-tip="${tip(label, at)}">
          <rect class="hit" x="${at * 10}" y="0" width="10" height="${height}" />
          <rect x="${at * 10 + 1.5}" y="${value}" width="7" height="${height - value}" />
        </g>`;
      })}
      ${lines.map((line, at) => html`<path class="line-${at}" d="${path(line)}" vector-effect="non-scaling-stroke" />`)}
    </svg>
    <div class="zvc-days">${labels.map((label, at) => at % every === 0 && html`<small>${label}</small>`)}</div>
    <div class="zvc-key">${[columns, ...lines].map(({ label }, at) => html`<small><i class="key-${at}"></i>${label}</small>`)}</div>
  </div>`;
}

/** The drawings that screens share. The first two fill their place; the others give markup, whose tips `tips` brings to life. */
export interface Charts {
  tiles: typeof tiles;
  funnel: typeof funnel;
  bars: typeof bars;
  rateColumns: typeof rateColumns;
  series: typeof series;
  tips: typeof followTips;
}
export const zvChart: Charts = { tiles, funnel, bars, rateColumns, series, tips: followTips };
