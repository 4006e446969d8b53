import { isTableName } from '#core/shared/records.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { CardContract } from '#ai/models/server/door.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { DEAL_SUMMARY_FIELDS } from '#book/deals/shared/summary-fields.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import type { Company } from '../shared/company.ts';

const mostDeals = 6;
const block = (heading: string, lines: readonly string[]): string => (lines.length ? [heading, ...lines].join('\n') : '');

function fitLines(company: Company): string[] {
  const [grade, score, notes] = [company.icpGrade, firstText(company, 'icpScore'), firstText(company, 'icpFit', 'icpAnalysis')];
  if (!grade && !score && !notes) return [];
  return [`ICP fit: ${grade || '?'}${phrase(' (', score, '/100)')}`, phrase('ICP notes: ', notes.slice(0, 600))].filter(Boolean);
}

function dealLines({ name, stage, dealGrade, dealScore, dealSummary = {} }: Opportunity): string[] {
  const head = `Deal "${name || 'opportunity'}"${phrase(' [', stage, ']')}${dealGrade ? ` grade ${dealGrade}${phrase('/', dealScore)}` : ''}`;
  const known = DEAL_SUMMARY_FIELDS.flatMap(({ key, label }) => phrase(`  ${label}: `, firstText(dealSummary, key).slice(0, 300)) || []);
  if (known.length) return [`${head} qualification:`, ...known];
  const fields = DEAL_SUMMARY_FIELDS.map(({ label }) => label.toLowerCase().replace(' / pain', ''));
  return [`${head}: no qualification is captured yet (${fields.join(', ')}).`];
}

const analysis: CardContract = {
  async aiContext(type, id, { store }) {
    const company = type === 'company' ? store.get('company', id) : null;
    if (!company) return '';
    const known = (await store.find('opportunity', { companyId: id })).filter((deal) => !isUnderReview(deal));
    // What is still to be won comes before what an old customer once bought.
    const deals = known.toSorted((a, b) => Number(isOpen(b)) - Number(isOpen(a))).slice(0, mostDeals);
    const hint =
      'These values are readable and editable. To set or change a deal field (budget, risks, next steps, objections, timeline and the others), call the update_deal_summary tool.';
    return block(`=== ANALYSIS (ICP fit + deal qualification) ===\n${hint}`, [...fitLines(company), ...deals.flatMap(dealLines)]);
  },
};

const techStack: CardContract = {
  aiContext(type, id, { store }) {
    const stack = type === 'company' ? store.get('company', id)?.companyTechStack : undefined;
    if (!stack || Array.isArray(stack)) return '';
    const lines =
      typeof stack === 'string' ? [stack.trim()] : Object.entries(stack).map(([key, used]) => (used ? `- ${key}: ${used}` : ''));
    return block('=== TECH STACK ===', lines.filter(Boolean));
  },
};

const accountTeam: CardContract = {
  aiContext(type, id, { store }) {
    const team = isTableName(type) ? store.get(type, id)?.['accountTeam'] : undefined;
    const lines = (Array.isArray(team) ? team : []).map((member) => {
      const { name, email, role, company, isOwner } = Object(member);
      return `- ${name || email || 'Member'}${phrase(', ', role)}${phrase(' (', company, ')')}${isOwner ? ' [Account Owner]' : ''}`;
    });
    return block('=== ACCOUNT TEAM (internal) ===', lines);
  },
};

export const companyCards: { readonly [kind: string]: CardContract } = { analysis, techStack, accountTeam };
