import { z } from 'zod';
import { assistant, recordContext } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import type { AiPersona } from '#ai/models/shared/prompt-library.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Refused } from '#core/shared/route.ts';
import { _flatItem, itemTexts } from '#book/notes/shared/evaluation.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { isOfSite } from '#insight/research/shared/audit-runs.ts';
import {
  _zvIcpVerdictParse,
  analyzeCompany,
  type AuditScores,
  companyAnalysis,
  scoresOf,
  type Fit,
  type StoredAnalysis,
} from '../shared/analysis.ts';
import type { Company } from '../shared/company.ts';

const gone = 'This company is not on file any more.';
const grades = ['A', 'B', 'C', 'D', 'F'];

function task(target: string): string {
  return `A seller looks for customers like this:
${target}

Say how well the company in the context fits. Answer with one JSON object and nothing else:
{"grade": "A, B, C, D or F", "score": 0 to 100, "findings": ["Industry: what speaks for or against it, in one short sentence", "Size: …", "Need: …"]}
Begin each finding with a label of one word. Use only what the context says and what is commonly known of the company.
A grade or score of its fit that the context holds is an earlier one: judge anew.`;
}

function targetOf({ targetCustomer, targetPersona, contacts, valueProp }: AiPersona = {}): string {
  return [targetCustomer, targetPersona || contacts, valueProp].filter(Boolean).join('\n');
}

/** Of a hundred; "82/100", "8.2 out of 10" and 0.82 are all 82. */
function scoreIn(said: string): number {
  const [, figure = '', of] = /^\D*?(\d+(?:\.\d+)?)(?:\s*(?:\/|out of|of)\s*(\d+))?/i.exec(said) ?? [];
  const most = Number(of) || (/^0?\.\d/.test(figure) ? 1 : 100);
  return figure ? Math.round((Number(figure) / most) * 100) : NaN;
}

/** Findings without the marks of a list or of bold letters, for each stands in a line of its own. */
const plainLines = (text: string): string => withoutMarks(text).replace(/^\s*[-•]\s+/gm, '');

function findingsIn(said: unknown): string {
  // Some models write them as one text.
  const findings = typeof said === 'string' ? said.split('\n') : said;
  const lines = itemTexts(findings).map((finding) => finding.replace(/\s+/g, ' '));
  return plainLines(lines.join('\n'));
}

/** An answer without a grade and a score is no result. */
function readFit(text: string): (Fit & { fit: string }) | null {
  const found = answerObject(text);
  // A small model answers in words, whatever it was asked for.
  const verdict = !found && _zvIcpVerdictParse(text);
  if (verdict) return { icpGrade: verdict.grade, icpScore: verdict.score, fit: plainLines(text) };
  const [icpGrade = ''] =
    /\b[A-F](?:[+-]|\b)/i.exec(_flatItem(found?.['grade']).replace(/grade/i, ''))?.map((grade) => grade.toUpperCase()) ?? [];
  const icpScore = scoreIn(_flatItem(found?.['score']));
  if (!grades.includes(icpGrade.charAt(0)) || !(icpScore >= 0 && icpScore <= 100)) return null;
  return { icpGrade, icpScore, fit: findingsIn(found?.['findings']) };
}

async function fitOf({ use, loadConfig }: App, companyId: string): Promise<(Fit & { fit: string }) | Refused> {
  const target = targetOf(loadConfig().aiPersona);
  if (!target) return { ok: false, error: 'Describe your target customer in Settings → Integrations → AI, first.' };
  const said = await use(assistant).answer({
    task: 'classify',
    kind: 'json',
    entityType: 'company',
    entityId: companyId,
    text: task(target),
    history: [],
    context: await use(recordContext)('company', companyId),
  });
  if (!said.ok) return { ok: false, error: said.error };
  return readFit(said.text) ?? { ok: false, error: 'The AI’s answer could not be read. Try again.' };
}

/** The latest scores of a company's website: an audit of its record is kept there, one of many in a table of its own. */
async function auditsOf({ store }: App, company: Company): Promise<Omit<StoredAnalysis['lighthouse'], 'hasData'>> {
  const { id, lighthouse } = company;
  const site = websiteOf(company);
  const runs = (await store.find('psi_audit', { companyId: id }))
    .filter((run) => isOfSite(run, site))
    .toSorted((a, b) => b.ranAt.localeCompare(a.ranAt));
  const latest = (strategy: 'mobile' | 'desktop'): { scores: AuditScores; ranAt: string } => {
    const [own, run] = [lighthouse?.[strategy], runs.find((one) => one.strategy === strategy)];
    const isOwn = own && !own.error && (lighthouse?.ranAt ?? '') >= (run?.ranAt ?? '');
    return { scores: scoresOf(isOwn ? own : run), ranAt: (isOwn ? lighthouse?.ranAt : run?.ranAt) ?? '' };
  };
  const [mobile, desktop] = [latest('mobile'), latest('desktop')];
  const ranAt = mobile.ranAt > desktop.ranAt ? mobile.ranAt : desktop.ranAt;
  return { mobile: mobile.scores, desktop: desktop.scores, ...(ranAt && { ranAt }) };
}

export const answerAnalysis: Answered[] = [
  answer(companyAnalysis, { companyId: z.string() }, async ({ companyId }, app) => {
    const company = app.store.get('company', companyId);
    if (!company) return refuse(404, gone);
    const { icpGrade, icpScore, icpAnalysis: fit = '', icpAnalyzedAt: analyzedAt = '' } = company;
    const scored = icpScore === undefined || icpScore === '' ? {} : { icpScore: Number(icpScore) };
    const audits = await auditsOf(app, company);
    const hasData = [audits.mobile, audits.desktop].some((scores) => Object.values(scores).some((score) => score !== null));
    return { ok: true, ...(icpGrade && { icpGrade }), ...scored, fit, analyzedAt, lighthouse: { hasData, ...audits } };
  }),
  answer(analyzeCompany, { companyId: z.string(), name: z.string().optional(), url: z.string().optional() }, async ({ companyId }, app) => {
    if (!app.store.get('company', companyId)) return refuse(404, gone);
    const found = await fitOf(app, companyId);
    if ('error' in found) return found;
    const { icpGrade, icpScore, fit } = found;
    const saved = await app.store.patch('company', companyId, {
      icpGrade,
      icpScore,
      icpAnalysis: fit,
      icpAnalyzedAt: new Date(app.now()).toISOString(),
    });
    return saved ? { ok: true, icpGrade, icpScore, fit } : refuse(404, gone);
  }),
];
