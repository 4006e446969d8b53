import type { Refused } from '#core/shared/route.ts';
import { route, type Route } from '#core/shared/route.ts';
import { counted } from '#core/shared/counted.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import type { Audit, AuditScores } from '#book/companies/shared/analysis.ts';
import type { SiteAudit, Strategy } from './site-audit.ts';

/** One audit of a company's website, kept for good. */
export interface PsiAudit extends BaseRecord, SiteAuditFigures {
  companyId: string;
  companyName: string;
  /** The account's website by then; absent on old ones. */
  site?: string;
  url: string;
  strategy: Strategy;
  backend: string;
  ranAt: string;
}
type SiteAuditFigures = SiteAudit['scores'] & SiteAudit['vitals'];

/** One run of an address of a record, in the order of time. */
export interface LighthouseRun {
  at: string;
  mPerf: number | null;
  dPerf: number | null;
  /** Absent for the record's own address. */
  domain?: string;
}
/** What audits keep on any record. */
export interface AuditedFields {
  lighthouse?: Audit;
  lighthouseSummary?: string;
  lighthouseLog?: LighthouseRun[];
  /** Further addresses that are audited with the record's own, and their latest results by host. */
  lighthouseDomains?: string[];
  lighthouseExtra?: { [host: string]: Audit };
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    psi_audit: PsiAudit;
  }
}

/** Whether an audit tells of the website that an account has by now. */
export const isOfSite = ({ site }: { site?: unknown }, website: string): boolean => !site || site === website;

export type AuditTaskResult =
  | { ok: true; companyId: string; strategy: Strategy; audit: PsiAudit }
  | (Refused & { companyId?: string; companyName?: string; url?: string; strategy?: Strategy });

export type AuditFilter = 'never' | 'stale' | 'all';
export interface AuditChoice {
  companyIds?: string[];
  /** In place of the ids: those without an audit, those whose last is a month old, or all with a website. */
  filter?: AuditFilter;
  /** With a filter: those of work or of life alone. */
  mode?: string;
  backend?: 'api' | 'local' | 'auto';
  both?: boolean;
  strategy?: Strategy;
}
export interface AuditsDone {
  ok: true;
  succeeded: number;
  errors: number;
  total: number;
  summary: string;
  results: AuditTaskResult[];
}
/** Audits companies; answers when all are done. Its progress comes as lines of the log. */
export const runAudits: Route<AuditChoice, AuditsDone> = route('POST', '/api/run-lighthouse-bulk');
/** Begins no further audit; the run then answers with what was done. */
export const stopAudits: Route<object, { ok: true }> = route('POST', '/api/run-lighthouse-stop');
export const auditCompany: Route<{ companyId: string; strategy?: Strategy }, { ok: true; audit: PsiAudit }> = route(
  'POST',
  '/api/run-lighthouse',
);
export const saveAuditDomains: Route<{ entityType: string; entityId: string; domains: string[] }, { ok: true }> = route(
  'POST',
  '/api/entity-lighthouse-domains',
);
export const latestAudit: Route<{ companyId: string }, { audit?: PsiAudit }> = route('GET', '/api/psi-audit-latest');
/** The newest first. */
export const storedAudits: Route<{ companyId?: string }, { audits: PsiAudit[] }> = route('GET', '/api/psi-audits');

export interface LatestAudit extends AuditScores {
  ranAt: string;
  /** Run from a record's card. */
  _fromRecord?: true;
}
export interface AuditedCompany {
  id: string;
  name: string;
  url: string;
  _latest?: LatestAudit;
}
export interface AuditedCompanies {
  /** How many pass the search and the filter; `companies` holds the next of them. */
  total: number;
  companies: AuditedCompany[];
  /** Websites are being audited now, whichever window or timer began it. */
  isRunning: boolean;
}
/** The companies with a website, by name. */
export const auditedCompanies: Route<{ q?: string; filter?: AuditFilter; mode?: string; from?: number }, AuditedCompanies> = route(
  'GET',
  '/api/lighthouse-companies',
);

export const staleMs: number = 30 * 86_400_000;

/** How a run over many ended, in one line with the first reasons of its failures. */
export function bulkDoneLine(succeeded: number, errors: number, results: readonly AuditTaskResult[]): string {
  const start = `Done: ${succeeded} succeeded, ${counted(errors, 'error')}`;
  const reasons = new Map<string, Set<string>>();
  for (const result of results) {
    if (result.ok) continue;
    const reason = (result.error || 'no reason given').replace(/\s+/g, ' ').trim();
    const names = reasons.get(reason) ?? new Set();
    const name = (result.companyName || result.url || result.companyId || '').trim();
    reasons.set(reason, name ? names.add(name) : names);
  }
  if (!reasons.size) return start;
  const told = [...reasons].slice(0, 2).map(([reason, all]) => {
    const names = [...all];
    const more = names.length > 3 ? ` and ${names.length - 3} more` : '';
    return names.length ? `${names.slice(0, 3).join(', ')}${more}: ${reason}` : reason;
  });
  const others = reasons.size - told.length;
  return `${start} — ${told.join(' | ')}${others ? ` | and ${counted(others, 'other reason')}` : ''}`;
}
