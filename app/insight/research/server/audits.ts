import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { domOf } from '#core/shared/domain.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { managedAi } from '#ai/models/server/door.ts';
import { isManaged } from '#ai/models/shared/vendors.ts';
import { auditSite, type Audit, type AuditScores } from '#book/companies/shared/analysis.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import {
  auditCompany,
  bulkDoneLine,
  isOfSite,
  latestAudit,
  runAudits,
  saveAuditDomains,
  stopAudits,
  storedAudits,
  type AuditChoice,
  type AuditedFields,
  type AuditTaskResult,
  type PsiAudit,
} from '../shared/audit-runs.ts';
import { cleanSiteUrl, type Strategy } from '../shared/site-audit.ts';
import { auditRun, type AuditRun, sitesOf } from './audited-companies.ts';
import { runAudit, runAuditPool, type AuditAnswer, type AuditOptions } from './runner.ts';

/** The server's way to an audit: by the settings, and for an install without a key of its own through the maker's service. */
export function _runAudit(app: App, siteUrl: string, { strategy = 'mobile', backend }: AuditOptions): Promise<AuditAnswer> {
  const config = app.loadConfig();
  const { psiBackend = 'api', psiApiKey: apiKey = '' } = config;
  const chosen = backend || psiBackend;
  if (chosen !== 'local' && !apiKey && isManaged(config)) return app.use(managedAi)._managedPsiAudit(siteUrl, strategy);
  return runAudit(app, siteUrl, { strategy, backend: chosen, apiKey });
}

const hasSite = (company: object): boolean => websiteOf(company) !== '';
const siteOf = (company: object): string => (hasSite(company) ? firstText(company, 'companyUrl', 'url') : '');

/** One company at a time: its audit is stored, and stands among its notes. */
async function auditOne(app: App, company: Company, strategy: Strategy, backend?: string): Promise<AuditTaskResult> {
  const companyName = displayName('company', company);
  const url = siteOf(company);
  const about = { companyId: company.id, companyName, url, strategy };
  if (!url) return { ok: false, error: 'There is no website on the account.', ...about };
  const result = await _runAudit(app, url, { strategy, ...(backend && { backend }) });
  if (!result.ok) return { ...about, url: result.url || url, ok: false, error: result.error };
  const { ranAt, scores, vitals } = result;
  const id = `PSI-${randomBytes(5).toString('hex')}`;
  const audit: PsiAudit = { id, ...about, site: websiteOf(company), url: result.url, backend: result.backend, ranAt, ...scores, ...vitals };
  await app.store.put('psi_audit', audit);
  const { lcp, cls, tbt } = vitals;
  const text = `Lighthouse audit ran (${strategy === 'desktop' ? 'Desktop' : 'Mobile'} · ${backend || app.loadConfig().psiBackend || 'api'})`;
  const psi = { ...scores, strategy, backend: result.backend, lcp, cls, tbt, url: result.url };
  await app.use(notes).addNoteToEntity('company', company.id, { text, system: true, kind: 'audit', date: ranAt, psi } as object);
  return { ok: true, companyId: company.id, strategy, audit };
}

async function companiesFor(app: App, { companyIds, filter = 'never', mode = '' }: AuditChoice): Promise<Company[]> {
  const ids = companyIds ?? (await sitesOf(app, { filter, mode })).map(({ id }) => id);
  return ids.flatMap((id) => app.store.get('company', id) ?? []);
}

async function runAll(app: App, choice: AuditChoice, run: AuditRun): Promise<{ total: number; results: AuditTaskResult[] }> {
  const strategies: Strategy[] = choice.both ? ['mobile', 'desktop'] : [choice.strategy ?? 'mobile'];
  const tasks = (await companiesFor(app, choice)).flatMap((company) => strategies.map((strategy) => ({ company, strategy })));
  const done = await runAuditPool(tasks, app.loadConfig().psiConcurrency || 3, async ({ company, strategy }) => {
    if (run.isStopped) return undefined;
    app.broadcast({ type: 'log', text: `Auditing https://${websiteOf(company)} (${strategy})` });
    const result = await auditOne(app, company, strategy, choice.backend);
    const who = `${displayName('company', company) || siteOf(company)} (${strategy})`;
    const told = result.ok ? `  ✓ ${who}: perf ${result.audit.performance ?? '—'}` : `  ✗ ${who}: ${result.error}`;
    app.broadcast({ type: 'log', text: told, level: result.ok ? 'ok' : 'error' });
    return result;
  });
  const results = done.flatMap((one): AuditTaskResult[] => {
    if (!one) return [];
    return 'item' in one ? [{ ok: false, error: one.error, companyId: one.item.company.id, strategy: one.item.strategy }] : [one];
  });
  return { total: tasks.length, results };
}

const mostAgain = 20;

/** Audits again what was audited so many days ago, a few at a time, where the settings ask for it. */
export async function auditAgain(app: App): Promise<void> {
  const { psiAutoRefreshDays: days = 0 } = app.loadConfig();
  const run = app.use(auditRun);
  if (days <= 0 || run.isRunning) return;
  const since = new Date(app.now() - days * 86_400_000).toISOString();
  const old = (await sitesOf(app, {})).filter(({ _latest }) => _latest && _latest.ranAt < since);
  const companyIds = old.flatMap(({ id }) => (run.tried.has(id) ? [] : id)).slice(0, mostAgain);
  if (!companyIds.length) return run.tried.clear();
  for (const id of companyIds) run.tried.add(id);
  Object.assign(run, { isRunning: true, isStopped: false });
  const { results } = await runAll(app, { companyIds }, run).finally(() => (run.isRunning = false));
  app.log(`[psi] ${results.filter(({ ok }) => ok).length} of ${results.length} websites audited again`);
}

const cardOf = (result: AuditAnswer): AuditScores & { error?: string } =>
  result.ok ? { ...result.scores, lcp: result.vitals.lcp, cls: result.vitals.cls, tbt: result.vitals.tbt } : { error: result.error };

function summaryOf({ mobile, desktop }: Audit): string {
  const told = Object.entries({ Mobile: mobile, Desktop: desktop }).flatMap(([name, card]) => {
    return typeof card?.performance === 'number' ? `${name} ${card.performance}` : [];
  });
  return told.join(' · ');
}

const mostRuns = 200;
const hostOf = (address: string): string => domOf(cleanSiteUrl(address).url);

/** Keeps a result on its record: that of a further address beside the record's own, and never over it. */
function kept(record: AnyRecord & AuditedFields, asked: string, lighthouse: Audit): AuditedFields {
  // A site may lead on to another domain, and is the record's own all the same.
  const host = hostOf(asked);
  const own = domOf(siteOf(record) || firstText(record, 'url', 'website'));
  const isOwn = !own || host === own;
  const { mobile, desktop, ranAt: at = '' } = lighthouse;
  const run = { at, mPerf: mobile?.performance ?? null, dPerf: desktop?.performance ?? null, ...(!isOwn && { domain: host }) };
  const lighthouseLog = [...(record.lighthouseLog ?? []), run].slice(-mostRuns);
  if (!isOwn) return { lighthouseLog, lighthouseExtra: { ...record.lighthouseExtra, [host]: lighthouse } };
  return { lighthouseLog, lighthouse, lighthouseSummary: lighthouse.summary ?? '' };
}

const gone = 'This record is not on file any more.';
const strategy = z.enum(['mobile', 'desktop']).optional();
const record = { entityType: z.string(), entityId: z.string() };

export const answerAudits: Answered[] = [
  answer(auditSite, { ...record, url: z.string() }, async ({ entityType, entityId, url }, app) => {
    if (!url.trim()) return { ok: false, error: 'This record has no website to audit.' };
    if (!isTableName(entityType) || !app.store.get(entityType, entityId)) return refuse(404, gone);
    const [mobile, desktop] = await Promise.all((['mobile', 'desktop'] as const).map((way) => _runAudit(app, url, { strategy: way })));
    if (!mobile!.ok && !desktop!.ok) return { ok: false, error: mobile!.error };
    const reached = mobile!.ok ? mobile!.url : (desktop!.url ?? url);
    const found: Audit = { mobile: cardOf(mobile!), desktop: cardOf(desktop!), url: reached, ranAt: new Date(app.now()).toISOString() };
    const lighthouse = { ...found, summary: summaryOf(found) };
    const current = app.store.get(entityType, entityId) as (AnyRecord & AuditedFields) | null;
    const saved =
      current && (await app.store.patch(entityType, entityId, kept(current, url, lighthouse) as Partial<AnyRecord>, { actor: 'system' }));
    return saved ? { ok: true, lighthouse } : refuse(404, gone);
  }),

  answer(
    saveAuditDomains,
    { ...record, domains: z.array(z.string().trim().min(1)).max(50) },
    async ({ entityType, entityId, domains }, { store }) => {
      const stored = isTableName(entityType) ? (store.get(entityType, entityId) as AuditedFields | null) : null;
      // What was found at an address goes with it.
      const hosts = new Set(domains.map(hostOf));
      const extra = stored?.lighthouseExtra && {
        lighthouseExtra: Object.fromEntries(Object.entries(stored.lighthouseExtra).filter(([host]) => hosts.has(host))),
      };
      const saved =
        isTableName(entityType) &&
        (await store.patch(entityType, entityId, { lighthouseDomains: domains, ...extra } as Partial<AnyRecord>));
      return saved ? { ok: true } : refuse(404, gone);
    },
  ),

  answer(
    runAudits,
    {
      companyIds: z.array(z.string()).optional(),
      filter: z.enum(['never', 'stale', 'all']).optional(),
      mode: z.string().optional(),
      backend: z.enum(['api', 'local', 'auto']).optional(),
      both: z.boolean().optional(),
      strategy,
    },
    async (choice, app) => {
      const run = app.use(auditRun);
      if (run.isRunning) return refuse(409, 'Websites are being audited already. Stop that run first, or wait until it is done.');
      Object.assign(run, { isRunning: true, isStopped: false });
      try {
        const { total, results } = await runAll(app, choice, run);
        const succeeded = results.filter(({ ok }) => ok).length;
        const errors = results.length - succeeded;
        return { ok: true, succeeded, errors, total, summary: bulkDoneLine(succeeded, errors, results), results };
      } finally {
        run.isRunning = false;
      }
    },
  ),
  answer(stopAudits, {}, (_, app) => {
    app.use(auditRun).isStopped = true;
    return { ok: true };
  }),
  answer(auditCompany, { companyId: z.string(), strategy }, async ({ companyId, strategy: way }, app) => {
    const company = app.store.get('company', companyId);
    if (!company) return refuse(404, gone);
    const result = await auditOne(app, company, way ?? 'mobile');
    return result.ok ? { ok: true, audit: result.audit } : { ok: false, error: result.error };
  }),

  answer(latestAudit, { companyId: z.string() }, async ({ companyId }, { store }) => {
    const site = websiteOf(store.get('company', companyId) ?? {});
    const [audit] = newestFirst((await store.find('psi_audit', { companyId })).filter((one) => isOfSite(one, site)));
    return audit ? { audit } : {};
  }),
  answer(storedAudits, { companyId: z.string().optional() }, async ({ companyId }, { store }) => {
    const audits = await store.find('psi_audit', companyId ? { companyId } : {});
    await eachInSteps(audits, () => {});
    return { audits: newestFirst(audits) };
  }),
];

const newestFirst = (audits: readonly PsiAudit[]): PsiAudit[] => audits.toSorted((a, b) => b.ranAt.localeCompare(a.ranAt));
