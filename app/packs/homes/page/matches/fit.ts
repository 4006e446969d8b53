/** How well homes and searches fit, in one bar and one line of reasons. */
import { html, type Html } from '#core/page/html.ts';
import type { FitCounts } from '../../shared/home-records.ts';
import { _lbWhyMiss } from '../../shared/score.ts';
import { _LBFIT } from '../gates.ts';
import './matches.css';

export const bands = ['high', 'mid', 'low'] as const;
export type Band = (typeof bands)[number];
type Counts = Partial<Pick<FitCounts, Band>>;

const totalOf = (counts: Counts): number => bands.reduce((sum, band) => sum + (Number(counts[band]) || 0), 0);

/** One bar, however many there are, with what its parts stand for; `tail` ends that line. Empty when nothing fits. */
export function _lbFitBarCore(counts: Counts, tail: Html | string = ''): Html | '' {
  const total = totalOf(counts);
  if (!total) return '';
  const shown = bands.flatMap((band) => (counts[band] ? [{ count: counts[band], words: _LBFIT[band][0], bar: _LBFIT[band][3] }] : []));
  return html`<div class="fit-bar">${shown.map(({ count, words, bar }) => html`<i style="width:${(count / total) * 100}%;background:${bar}" title="${words}: ${count}"></i>`)}</div>
    <p class="fit-legend">${shown.map(({ count, words, bar }) => html`<span><i style="background:${bar}"></i>${words.toLowerCase()} <b class="num">${count}</b></span>`)}${tail}</p>`;
}

export const searchesSaid = (count: number): string => `${count} saved search${count === 1 ? '' : 'es'}`;

/** The same for a home's buyers, among all the searches that were looked at. */
export function _lbFitBar(counts: Counts, searches = 0): Html | '' {
  return _lbFitBarCore(counts, html`<span class="muted">of ${searchesSaid(searches || totalOf(counts))}</span>`);
}

const mostMisses = 3;

/** A score's reasons in one line: what keeps it from a better band, else the best of what speaks for it. */
export function _lbWhyChips(why: readonly string[] = []): Html | '' {
  const said = why.filter((reason) => reason?.trim());
  if (!said.length) return '';
  const misses = said.filter(_lbWhyMiss);
  const all = [...misses, ...said.filter((reason) => !_lbWhyMiss(reason))];
  const shown = misses.length ? misses.slice(0, mostMisses) : all.slice(0, 1);
  const one = (reason: string, at: number): Html =>
    html`${at > 0 && html`<i class="muted"> · </i>`}<span class="${misses.length ? 'late' : 'muted'}">${reason.replace(/^has: /i, '')}</span>`;
  const left = all.length - shown.length;
  return html`<span class="cut" title="${all.join(' · ')}">${shown.map(one)}${left > 0 && html` <span class="muted">+${left}</span>`}</span>`;
}

/** The head of a band's rows, the same for homes and for buyers. */
export function bandHead(band: Band, count: number): Html {
  const [label, ink] = _LBFIT[band];
  return html`<div class="fit-head" role="heading" aria-level="3" style="--ink:${ink}">${label.toUpperCase()} <span class="num muted">${count}</span></div>`;
}
