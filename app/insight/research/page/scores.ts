// How the scores of a website are drawn, wherever they show.
import { attributes, html, type Html } from '#core/page/html.ts';
import { scoresOf, type Audit, type AuditScores } from '#book/companies/shared/analysis.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { staleMs, type LatestAudit, type LighthouseRun } from '../shared/audit-runs.ts';

/** A stored score as a whole number up to 100; null for what is none. */
export function _ceLhNorm(value: unknown): number | null {
  return typeof value === 'number' || (typeof value === 'string' && value.trim())
    ? scoresOf({ performance: Number(value) }).performance || 0
    : null;
}

const toneOf = (score: number): 'green' | 'amber' | 'red' => (score >= 90 ? 'green' : score >= 50 ? 'amber' : 'red');

export function _ceLhScoreChip(label: string, score: number | null | undefined): Html {
  const known = typeof score === 'number' && Number.isFinite(score);
  return html`<div><dd class="num ${known ? toneOf(score) : 'muted'}">${known ? score : '—'}</dd><dt>${label}</dt></div>`;
}

function scoreRow(card: AuditScores): Html {
  const { performance, accessibility, bestPractices, seo } = scoresOf(card);
  return html`<dl>${_ceLhScoreChip('Perf', performance)}${_ceLhScoreChip('A11y', accessibility)}${_ceLhScoreChip('Best', bestPractices)}${_ceLhScoreChip('SEO', seo)}</dl>`;
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

function column(title: string, card: (AuditScores & { error?: string }) | undefined): Html {
  if (!card || card.error) return html`<div class="scores"><h4>${title}</h4><p class="late sm">${card?.error || 'failed'}</p></div>`;
  const { lcp, cls, tbt } = card;
  const measures = [
    isNumber(lcp) && `LCP ${(lcp / 1000).toFixed(1)}s`,
    isNumber(cls) && `CLS ${cls.toFixed(3)}`,
    isNumber(tbt) && `TBT ${Math.round(tbt)}ms`,
  ].filter(Boolean);
  return html`<div class="scores"><h4>${title}</h4>${scoreRow(card)}${measures.length > 0 && html`<p class="num muted sm">${measures.join(' · ')}</p>`}</div>`;
}

/** What an audit of an address found on a phone and on a desktop. */
export function _lhBodyHtml(audit: Audit | null | undefined): Html | '' {
  if (!audit) return '';
  const { mobile, desktop, url = '', ranAt = '' } = audit;
  return html`<div class="score-columns">${column('Mobile', mobile)}${column('Desktop', desktop)}</div>
    ${url && html`<p class="audit-foot muted sm"><span class="cut">${url}</span> · audited ${nearDay(ranAt)}</p>`}`;
}

const mostRuns = 6;

/** How a score went over the last runs; nothing for fewer than two. */
export function _lhTrendRow(log: readonly LighthouseRun[], key: 'mPerf' | 'dPerf', label: string): Html | '' {
  const values = log.flatMap((run) => (isNumber(run[key]) ? run[key] : [])).slice(-mostRuns);
  if (values.length < 2) return '';
  const change = values.at(-1)! - values[0]!;
  const [arrow, tone, by] = change > 0 ? ['↑', 'green', `+${change}`] : change < 0 ? ['↓', 'red', `−${-change}`] : ['→', 'muted', '0'];
  return html`<p class="sm num">${label} perf: ${values.join(' → ')} <span class="${tone}">${arrow} ${by}</span> <span class="muted">(${values.length} audits)</span></p>`;
}

/** The runs of one address; those that name none were of the record's own. */
export function _lhTrendHtml(log: readonly LighthouseRun[] | undefined, domain = '', isPrimary = false): Html | '' {
  if (!Array.isArray(log)) return '';
  const own = log.filter((run) => !domain || run.domain === domain || (isPrimary && !run.domain));
  const rows = [_lhTrendRow(own, 'mPerf', 'Mobile'), _lhTrendRow(own, 'dPerf', 'Desktop')].filter(Boolean);
  return rows.length ? html`<div class="audit-foot">${rows}</div>` : '';
}

/** A score as a round badge, small beside others. */
export function _psiBadge(label: string, score: number | null | undefined, compact = false): Html {
  const shown = isNumber(score) ? String(score) : '—';
  const own = {
    class: `psi-badge num ${isNumber(score) ? toneOf(score) : 'muted'} ${compact ? 'small' : ''}`,
    title: `${label}: ${shown}`,
  };
  return html`<span${attributes(own)}><b>${shown}</b><i>${label}</i></span>`;
}

/** A measure of how a page loads, coloured where it is known what is good. */
export function _psiVital(label: string, value: number | null | undefined, unit: string, threshold?: { good: number; poor: number }): Html {
  const tone = !isNumber(value) || !threshold ? 'muted' : value <= threshold.good ? 'green' : value <= threshold.poor ? 'amber' : 'red';
  const forms: { [unit: string]: (given: number) => string } = {
    s: (given) => `${(given / 1000).toFixed(2)} s`,
    ms: (given) => `${Math.round(given)} ms`,
    num: (given) => given.toFixed(3),
  };
  const shown = isNumber(value) ? (forms[unit] ?? ((given) => String(Math.round(given))))(value) : '—';
  return html`<div><dd class="num ${tone}">${shown}</dd><dt>${label}</dt></div>`;
}

export function _lhScore(label: string, score: unknown): Html | '' {
  const shown = isNumber(score) ? score : Number.NaN;
  return Number.isNaN(shown) ? '' : html`<span class="audit-score num ${toneOf(shown)}" title="${label}">${shown}</span>`;
}

export interface Freshness {
  label: string;
  tone: 'muted' | 'green' | 'amber';
  key: 'never' | 'fresh' | 'stale';
}

export function _lhFreshness(audit: LatestAudit | undefined): Freshness {
  if (!audit?.ranAt) return { label: 'Never audited', tone: 'muted', key: 'never' };
  const isFresh = Date.now() - Date.parse(audit.ranAt) <= staleMs;
  return isFresh ? { label: 'Fresh', tone: 'green', key: 'fresh' } : { label: 'Stale', tone: 'amber', key: 'stale' };
}

/** How old the last audit is, and its day. */
export function freshnessHtml(audit: LatestAudit | undefined): Html {
  const { label, tone } = _lhFreshness(audit);
  return html`<span class="${tone}">${label}</span>${audit?.ranAt && html`<span class="num muted sm">${nearDay(audit.ranAt)}</span>`}`;
}
