import { capital } from '#core/shared/capital.ts';
import { route, type Route } from '#core/shared/route.ts';

/** What an audit of a web page gave, each from 0 to 100; one that was not measured is absent. */
export interface AuditScores {
  performance?: number | null;
  accessibility?: number | null;
  seo?: number | null;
  bestPractices?: number | null;
  /** How long its largest part took, in milliseconds; how much it jumped about; how long it was blocked, in milliseconds. */
  lcp?: number | null;
  cls?: number | null;
  tbt?: number | null;
}
type Scored = 'performance' | 'accessibility' | 'seo' | 'bestPractices';
/** What an audit keeps on a record; older ones hold scores as parts of one. */
export interface Audit {
  mobile?: AuditScores & { error?: string };
  desktop?: AuditScores & { error?: string };
  url?: string;
  /** An ISO time. */
  ranAt?: string;
  /** In a few words. */
  summary?: string;
}

/** Whole numbers up to 100; null for what was not measured. Older audits hold parts of one: then none is above it. */
export function scoresOf(scores: AuditScores | undefined): Record<Scored, number | null> {
  const all = (['performance', 'accessibility', 'seo', 'bestPractices'] as const).map((key) => scores?.[key] ?? 0);
  const scale = all.some((score) => score > 1) ? 1 : 100;
  const one = (key: Scored): number | null => {
    const score = scores?.[key];
    return typeof score === 'number' ? Math.round(score * scale) : null;
  };
  return { performance: one('performance'), accessibility: one('accessibility'), seo: one('seo'), bestPractices: one('bestPractices') };
}

export interface Fit {
  /** A letter. */
  icpGrade: string;
  /** From 0 to 100. */
  icpScore: number;
}
export interface StoredAnalysis extends Partial<Fit> {
  ok: true;
  /** One finding a line, most of them beginning with a short label and a colon. */
  fit: string;
  /** When the fit was looked at, an ISO time; empty when it never was. */
  analyzedAt: string;
  lighthouse: { hasData: boolean; mobile: AuditScores; desktop: AuditScores; ranAt?: string };
}
/** What is stored; it runs neither an audit nor an AI. */
export const companyAnalysis: Route<{ companyId: string }, StoredAnalysis> = route('GET', '/api/company-analysis');
/** Scores how well the account fits the customer whom the user looks for, and keeps the result on it. */
export const analyzeCompany: Route<{ companyId: string; name?: string; url?: string }, { ok: true; fit: string } & Fit> = route(
  'POST',
  '/api/company-analysis',
);

/** Audits a website and keeps the scores on the record. */
export const auditSite: Route<{ entityType: string; entityId: string; url: string }, { ok: true; lighthouse: Audit }> = route(
  'POST',
  '/api/entity-lighthouse',
);

export interface Verdict {
  /** From 0 to 100. */
  score: number;
  grade: string;
  band: string;
}
const scoreForms = [/\bfit\b\D{0,20}(\d{1,3})/i, /ICP\s*score\D{0,10}(\d{1,3})/i, /(\d{1,3})\s*\/\s*100/];
const leastScores = { A: 85, B: 70, C: 55, D: 40 };

/** What a model says in words of how well a company fits, such as "Fit: 78/100 — Moderate"; nothing without a score and a band. */
export function _zvIcpVerdictParse(text: string): Verdict | undefined {
  const figure = scoreForms.map((form) => form.exec(text)?.[1]).find(Boolean);
  const band = /\b(?:strong|moderate|weak)\b/i.exec(text)?.[0];
  if (!figure || !band) return undefined;
  const score = Math.min(100, Number(figure));
  return { score, grade: Object.entries(leastScores).find(([, least]) => score >= least)?.[0] ?? 'F', band: capital(band.toLowerCase()) };
}
