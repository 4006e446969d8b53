import { z } from 'zod';
import { auditSite, type Audit, type AuditScores } from '#book/companies/shared/analysis.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { address } from '#core/shared/addresses.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';

type Strategy = 'mobile' | 'desktop';
/** What this service calls the four things it scores. */
const categories = { performance: 'performance', accessibility: 'accessibility', bestPractices: 'best-practices', seo: 'seo' } as const;

/** An audit of a slow page takes its time. */
const patienceMs = 90_000;

interface Report {
  lighthouseResult?: { categories?: { [name: string]: { score?: number | null } | undefined } };
  error?: { message?: string };
}

async function scoresFor(app: App, url: string, strategy: Strategy): Promise<AuditScores & { error?: string }> {
  const config = app.loadConfig();
  const query = new URLSearchParams({ url, strategy, key: config.psiApiKey ?? '' });
  for (const category of Object.values(categories)) query.append('category', category);
  try {
    const reply = await app.fetch('', `${address(config, 'pageSpeedUrl')}/runPagespeed?${query}`, {
      signal: AbortSignal.timeout(patienceMs),
    });
    const report = (await reply.json()) as Report;
    const found = report.lighthouseResult?.categories;
    if (!reply.ok || !found) return { error: report.error?.message ?? `The audit service answered ${reply.status}.` };
    const score = (key: keyof typeof categories): number | null => {
      const part = found[categories[key]]?.score;
      return typeof part === 'number' ? Math.round(part * 100) : null;
    };
    return {
      performance: score('performance'),
      accessibility: score('accessibility'),
      bestPractices: score('bestPractices'),
      seo: score('seo'),
    };
  } catch (error) {
    return { error: `The audit service could not be reached: ${error instanceof Error ? error.message : error}` };
  }
}

function siteOf(typed: string): string {
  const text = typed.trim();
  return URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`)?.href ?? '';
}

export const answerSiteAudit: Answered = answer(
  auditSite,
  { entityType: z.string(), entityId: z.string(), url: z.string() },
  async ({ entityType, entityId, url }, app) => {
    const site = siteOf(url);
    if (!site) return { ok: false, error: 'This record has no website to audit.' };
    if (!isTableName(entityType) || !app.store.get(entityType, entityId)) return refuse(404, 'This record is not on file any more.');
    if (!app.loadConfig().psiApiKey) return { ok: false, error: 'Websites are audited with a PageSpeed key, and none is set yet.' };
    const [mobile, desktop] = await Promise.all([scoresFor(app, site, 'mobile'), scoresFor(app, site, 'desktop')]);
    if (mobile.error && desktop.error) return { ok: false, error: mobile.error };
    const lighthouse: Audit = { mobile, desktop, url: site, ranAt: new Date(app.now()).toISOString() };
    const saved = await app.store.patch(entityType, entityId, { lighthouse } as Partial<AnyRecord>, { actor: 'system' });
    return saved ? { ok: true } : refuse(404, 'This record is not on file any more.');
  },
);
