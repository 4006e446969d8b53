/** Words and marks for when an install was seen and used, and how its counters moved. */
import { html, type Html } from '#core/page/html.ts';
import type { Metric } from '#team/usage/shared/usage-report.ts';
import type { OwnerUsage } from '../../shared/owner-routes.ts';

export const _ownerShort = (installId: string, most: number = 12): string =>
  installId.length > most ? `${installId.slice(0, most)}…` : installId;

const ago = (days: number): string => (days <= 0 ? 'today' : days === 1 ? 'yesterday' : `${days}d ago`);

export function _ownerSeenChip(days: number | null): Html {
  if (days === null) return html`<span class="muted">never</span>`;
  const tone = days <= 1 ? 'fresh' : days <= 7 ? 'recent' : days <= 30 ? 'stale' : 'gone';
  return html`<span class="own-seen ${tone}">${ago(days)}</span>`;
}

/** An app that is left open sends heartbeats too, so where seen and used disagree, it says so. */
export function _ownerUsedChip(used: number | null, seen: number | null): Html {
  if (used === null) return html`<small class="muted">not reported</small>`;
  const gap = used - (seen ?? 0);
  if (gap < 2) return html`<span>${ago(used)}</span>`;
  return html`<span class="own-idle">${ago(used)}<small>open, untouched ${gap}d</small></span>`;
}

export function _ownerDelta(delta: number | null, pct: number | null = null): Html {
  if (delta === null) return html`<span class="muted" title="No snapshot that far back yet">—</span>`;
  if (!delta) return html`<span class="muted">no change</span>`;
  const share = pct !== null && html`<span class="own-share"> (${pct > 0 ? '+' : ''}${pct}%)</span>`;
  return html`<b class="${delta > 0 ? 'own-up' : 'own-down'}">${delta > 0 ? '↑' : '↓'} ${Math.abs(delta).toLocaleString()}${share}</b>`;
}

export interface Mover {
  key: Metric;
  label: string;
  delta: number;
  pct: number | null;
}

/** What moved most, in proportion where there is one. */
export function _ownerMovers(
  { windows, labels }: Pick<OwnerUsage, 'windows' | 'labels'>,
  window: 'wow' | 'mom',
  count: number = 4,
): Mover[] {
  const all = Object.entries(windows[window].metrics) as [Metric, { delta: number | null; pct: number | null }][];
  const size = ({ delta, pct }: Mover): number => Math.abs(pct ?? delta);
  return all
    .flatMap(([key, { delta, pct }]) => (delta ? [{ key, label: labels[key] ?? key, delta, pct }] : []))
    .toSorted((a, b) => size(b) - size(a))
    .slice(0, count);
}
