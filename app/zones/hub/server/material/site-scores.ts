// An account's website audits, as zones and mails show them.
import type { App } from '#core/server/app.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { scoresOf, type Audit, type AuditScores } from '#book/companies/shared/analysis.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { ScoreGroup } from '../../shared/component.ts';
import type { PsiContext } from '../door.ts';

type Run = AuditScores & { error?: string; ranAt?: string; url?: string };
/** The latest good scores of one page. */
export interface ScoreSet {
  url: string;
  key: string;
  mobile?: Run;
  desktop?: Run;
  ranAt: string;
}

const categories = { performance: 'Performance', accessibility: 'Accessibility', bestPractices: 'Best practices', seo: 'SEO' };
const categoryKeys = Object.keys(categories) as (keyof typeof categories)[];
const strategies = { mobile: 'Mobile', desktop: 'Desktop' };
const strategyKeys = ['mobile', 'desktop'] as const;

export function _pluckLh(record: { lighthouse?: Audit } | null): Pick<ScoreSet, 'mobile' | 'desktop'> {
  const { ranAt, url, mobile, desktop } = record?.lighthouse ?? {};
  const dated = (scores: unknown): Run | undefined => (scores && typeof scores === 'object' ? { ranAt, url, ...scores } : undefined);
  return { mobile: dated(mobile), desktop: dated(desktop) };
}

/** The pages of a record that were audited, the latest first. */
export async function scoreSets({ store }: App, type: string, id: string): Promise<ScoreSet[]> {
  const record = isTableName(type) ? store.get(type, id) : null;
  const logged = type === 'company' ? await store.find(tableName('psi_audit'), { companyId: id }) : [];
  const runs = [
    ...logged.map((audit) => [firstText(audit, 'strategy'), audit as Run] as const),
    ...Object.entries(_pluckLh(record as { lighthouse?: Audit } | null)),
  ];
  const sets = new Map<string, ScoreSet>();
  for (const [strategy, run] of runs) {
    const url = run?.url || firstText(record ?? {}, 'companyUrl', 'url');
    const key = url
      .trim()
      .toLowerCase()
      .replace(/^(https?:\/\/)?(www\.)?|\/?([?#].*)?$/g, '');
    if (!run || run.error || !key) continue;
    const { ranAt = '' } = run;
    const set = sets.get(key) ?? { url, key, ranAt };
    const slot = /desktop/i.test(strategy) ? 'desktop' : 'mobile';
    if (!set[slot] || ranAt > (set[slot].ranAt ?? '')) set[slot] = run;
    sets.set(key, { ...set, ranAt: ranAt > set.ranAt ? ranAt : set.ranAt });
  }
  return [...sets.values()].sort((a, b) => b.ranAt.localeCompare(a.ranAt));
}

export function scoreGroups(set: ScoreSet): ScoreGroup[] {
  return categoryKeys.flatMap((category) => {
    const metrics = strategyKeys.flatMap((strategy) => {
      const score = scoresOf(set[strategy])[category];
      return Number.isFinite(score) ? { label: strategies[strategy], value: String(score), score } : [];
    });
    return metrics.length ? { label: categories[category], metrics } : [];
  });
}

/** A score as a round badge that mail programs draw alike; empty for what is no score. */
export function _scoreBadge(score: unknown): string {
  const text = String(score ?? '').trim();
  const number = Number(text);
  const percent = text.includes('%') ? Number.parseInt(text, 10) : Math.round(number <= 1 ? number * 100 : number);
  if (!text || Number.isNaN(percent)) return '';
  const colour = percent >= 90 ? '#188038' : percent >= 50 ? '#f9ab00' : '#d93025';
  const style = `width:25px;height:25px;border-radius:13px;background:${colour};color:#fff;font:bold 10px Arial;line-height:25px;mso-line-height-rule:exactly`;
  return `<table align="center" cellpadding="0" cellspacing="0" role="presentation"><tr><td align="center" style="${style}">${percent}</td></tr></table>`;
}

function scoresTable(set: ScoreSet): string {
  const line = (cells: string[]): string =>
    `<tr>${cells.map((cell) => `<td style="padding:4px 10px;font:12px Arial">${cell}</td>`).join('')}</tr>`;
  // As a percentage, for a score of 1 is no fraction here.
  const badges = (run: Run | undefined): string[] => categoryKeys.map((category) => _scoreBadge(`${scoresOf(run)[category]}%`));
  const rows = strategyKeys.flatMap((strategy) => (set[strategy] ? line([strategies[strategy], ...badges(set[strategy])]) : []));
  return `<table cellpadding="0" cellspacing="0">${line(['', ...Object.values(categories)])}${rows.join('')}</table>`;
}

/** The variables and the table of a record's latest audit. */
export async function buildPsiContext(app: App, id: string, type: string = 'company'): Promise<PsiContext> {
  const [set] = await scoreSets(app, type, id);
  if (!set) return { vars: {}, table: '' };
  const scores = strategyKeys.flatMap((strategy) =>
    categoryKeys.map((category) => [`psi_${strategy}_${category.replace('bestP', 'best_p')}`, scoresOf(set[strategy])[category] ?? '']),
  );
  return { vars: { ...Object.fromEntries(scores), psi_ran_at: set.ranAt, psi_url: set.url }, table: scoresTable(set) };
}
