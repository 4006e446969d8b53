/** Small line charts of the whole fleet, one for each counter. */
import { html, type Html } from '#core/page/html.ts';
import type { Metric } from '#team/usage/shared/usage-report.ts';
import type { SeriesPoint } from '../../shared/usage-series.ts';

const [width, height] = [260, 92];
const inner = { left: 4, right: width - 4, top: 8, bottom: height - 18 };
const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

const noon = (day: string): number => Date.parse(`${day}T12:00:00Z`);
function shortDay(day: string): string {
  const date = new Date(noon(day));
  return `${months[date.getUTCMonth()]} ${date.getUTCDate()}`;
}

interface Point {
  x: number;
  y: number;
  day: string;
  value: number;
}

/** Days stand where their date is, so a gap in the history shows as one. */
function pointsOf(series: readonly SeriesPoint<Metric>[], metric: Metric): Point[] {
  const [first = '', last = ''] = [series[0]?.day, series.at(-1)?.day];
  const [from, to] = [noon(first), first === last ? noon(last) + 86_400_000 : noon(last)];
  const values = series.map(({ v }) => v[metric] || 0);
  const top = Math.max(1, ...values) * 1.08;
  return series.map(({ day }, at) => ({
    x: inner.left + ((noon(day) - from) / (to - from)) * (inner.right - inner.left),
    y: inner.bottom - ((values[at] ?? 0) / top) * (inner.bottom - inner.top),
    day,
    value: values[at] ?? 0,
  }));
}

function changeOf(points: readonly Point[]): Html {
  const [first, last] = [points[0]!, points.at(-1)!];
  const change = last.value - first.value;
  const words = change ? `${change > 0 ? '+' : '-'}${Math.abs(change).toLocaleString()}` : 'no change';
  return html`<small class="${change > 0 ? 'own-up' : change < 0 ? 'own-down' : 'muted'}">${words} since ${shortDay(first.day)}</small>`;
}

function chart(points: readonly Point[], metric: Metric): Html {
  const line = points.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`);
  const last = points.at(-1)!;
  const data = points.map(({ x, y, day, value }) => [x.toFixed(1), y.toFixed(1), day, value].join()).join(';');
  const area = [`${inner.left},${inner.bottom}`, ...line, `${last.x.toFixed(1)},${inner.bottom}`].join(' ');
  return html`<svg class="own-chart" viewBox="0 0 ${width} ${height}" role="img" aria-label="${metric} over time" data-points="${data}">
    <line class="base" x1="${inner.left}" x2="${inner.right}" y1="${inner.bottom}" y2="${inner.bottom}"></line>
    <polygon points="${area}"></polygon><polyline points="${line.join(' ')}"></polyline>
    <circle cx="${last.x.toFixed(1)}" cy="${last.y.toFixed(1)}" r="2.5"></circle>
    <text x="${inner.left}" y="${height - 4}">${shortDay(points[0]!.day)}</text><text x="${inner.right}" y="${height - 4}" text-anchor="end">Today</text>
    <line class="at" y1="${inner.top}" y2="${inner.bottom}" hidden></line><circle class="at" r="3" hidden></circle>
  </svg>`;
}

export interface Trend {
  series: SeriesPoint<Metric>[];
  metrics: Metric[];
  labels: Partial<Record<Metric, string>>;
}

export function _zvOwnerTrendCharts({ series, metrics, labels }: Trend): Html {
  if (series.length < 2) return html`<p class="hint">Line charts appear once there are two days of history.</p>`;
  return html`${metrics.map((metric) => {
    const points = pointsOf(series, metric);
    return html`<div class="own-trend">
      <span>${labels[metric] ?? metric}</span> <b class="num">${points.at(-1)!.value.toLocaleString()}</b> ${changeOf(points)}${chart(points, metric)}
      <output></output>
    </div>`;
  })}`;
}

/** Tells the value of the day under the pointer. */
export function followPointer(place: HTMLElement): void {
  const marksOf = (drawn: Element): Element[] => [...drawn.querySelectorAll('.at')];
  place.onmousemove = ({ target, clientX }) => {
    const drawn = (target as Element).closest('svg.own-chart');
    const out = drawn?.parentElement?.querySelector('output');
    if (!drawn || !out) return;
    const box = drawn.getBoundingClientRect();
    const at = ((clientX - box.left) / box.width) * width;
    const points = (drawn.getAttribute('data-points') ?? '').split(';').map((one) => one.split(','));
    const [x = '0', y = '0', day = '', value = '0'] =
      points.toSorted(([a], [b]) => Math.abs(Number(a) - at) - Math.abs(Number(b) - at))[0] ?? [];
    const [line, dot] = marksOf(drawn);
    for (const [name, to] of [
      ['x1', x],
      ['x2', x],
    ] as const)
      line?.setAttribute(name, to);
    for (const [name, to] of [
      ['cx', x],
      ['cy', y],
    ] as const)
      dot?.setAttribute(name, to);
    for (const mark of marksOf(drawn)) mark.removeAttribute('hidden');
    out.value = `${shortDay(day)}: ${Number(value).toLocaleString()}`;
  };
  place.onmouseout = ({ target }) => {
    const drawn = (target as Element).closest('svg.own-chart');
    if (!drawn) return;
    for (const mark of marksOf(drawn)) mark.setAttribute('hidden', '');
    const out = drawn.parentElement?.querySelector('output');
    if (out) out.value = '';
  };
}
