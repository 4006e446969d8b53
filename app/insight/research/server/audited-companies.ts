import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { holds } from '#core/shared/searched.ts';
import { scoresOf, type Audit } from '#book/companies/shared/analysis.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import { sideAmong } from '#mail/filing/shared/wall.ts';
import { auditedCompanies, isOfSite, staleMs, type AuditedCompany, type AuditFilter, type LatestAudit } from '../shared/audit-runs.ts';

export interface AuditRun {
  isRunning: boolean;
  isStopped: boolean;
  /** Those whose old audit was tried again since the server started, lest one that fails keeps the others waiting. */
  tried: Set<string>;
}
export const auditRun: Service<AuditRun> = service('the run of website audits');

const companyFields = ['companyName', 'name', 'companyUrl', 'url', 'lighthouse'] as const;
const auditFields = ['companyId', 'site', 'ranAt', 'performance', 'accessibility', 'bestPractices', 'seo'] as const;

function fromRecord(stored: unknown): LatestAudit | undefined {
  // A copy of a few fields holds objects as their text.
  const { mobile, desktop, ranAt = '' } = (typeof stored === 'string' && stored.startsWith('{') ? JSON.parse(stored) : {}) as Audit;
  const card = mobile && !mobile.error ? mobile : desktop;
  return card && !card.error ? { ranAt, ...scoresOf(card), _fromRecord: true } : undefined;
}

type Sites = () => Promise<readonly AuditedCompany[]>;
export const auditedSites: Service<Sites> = service('the companies with their latest audits');

/** Every company with a website, by name, joined to its latest audit; made anew once a company or an audit was written. */
export function makeSites({ store }: App): Sites {
  let kept: { companies: unknown; audits: unknown; sites: AuditedCompany[] } | undefined;
  return async () => {
    const [companies, audits] = await Promise.all([
      store.findLiteSoon('company', companyFields),
      store.findLiteSoon('psi_audit', auditFields),
    ]);
    if (kept?.companies === companies && kept.audits === audits) return kept.sites;
    const latest = new Map<unknown, LatestAudit>();
    const siteOf = new Map<unknown, string>();
    await eachInSteps(companies, (company) => void siteOf.set(company.id, websiteOf(company)));
    await eachInSteps(audits, (audit) => {
      const ranAt = String(audit.ranAt ?? '');
      if (!isOfSite(audit, siteOf.get(audit.companyId) ?? '')) return;
      if (audit.companyId && ranAt > (latest.get(audit.companyId)?.ranAt ?? ''))
        latest.set(audit.companyId, { ranAt, ...scoresOf(audit as object) });
    });
    const found: AuditedCompany[] = [];
    await eachInSteps(companies, (company) => {
      if (!siteOf.get(company.id)) return;
      const [run, own] = [latest.get(company.id), fromRecord(company.lighthouse)];
      const _latest = own && own.ranAt > (run?.ranAt ?? '') ? own : run;
      const name = firstText(company, 'companyName', 'name');
      found.push({ id: company.id, name, url: firstText(company, 'companyUrl', 'url'), ...(_latest && { _latest }) });
    });
    const { compare } = new Intl.Collator();
    const sites = await sortInSteps(found, (a, b) => compare(a.name, b.name));
    kept = { companies, audits, sites };
    return sites;
  };
}

export async function sitesOf(
  app: App,
  { q = '', filter = 'all', mode }: { q?: string; filter?: AuditFilter; mode?: string },
): Promise<AuditedCompany[]> {
  const words = q.trim();
  const since = new Date(app.now() - staleMs).toISOString();
  const sideOf = isSide(mode) ? sideAmong(await app.use(wall).offWork()) : () => '' as const;
  const passes = ({ id, name, url, _latest }: AuditedCompany): boolean => {
    if (filter === 'never' ? _latest : filter === 'stale' && _latest && _latest.ranAt >= since) return false;
    return (!words || holds(`${name} ${url}`, words)) && showsIn(sideOf(id), mode);
  };
  const found: AuditedCompany[] = [];
  await eachInSteps(await app.use(auditedSites)(), (site) => void (passes(site) && found.push(site)));
  return found;
}

const atOnce = 100;

export const answerAuditedCompanies: Answered = answer(
  auditedCompanies,
  {
    q: z.string().optional(),
    filter: z.enum(['never', 'stale', 'all']).optional(),
    mode: z.string().optional(),
    from: z.coerce.number().int().min(0).optional(),
  },
  async ({ from = 0, ...asked }, app) => {
    const found = await sitesOf(app, asked);
    return { total: found.length, companies: found.slice(from, from + atOnce), isRunning: app.use(auditRun).isRunning };
  },
);
