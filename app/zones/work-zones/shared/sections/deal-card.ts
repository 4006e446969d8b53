/** The card of an account's deal: its grade, why it is what it is, its risks and what comes next. */
import { choiceFields } from '#book/deals/shared/summary-fields.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { OppRating } from '#book/deals/shared/rating-routes.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { DealCard } from '#zones/hub/shared/work.ts';
import { liveSteps } from './live-dates.ts';
import { inLine, listed, plural } from './lines.ts';

export const LABELS: { readonly [factor: string]: string } = {
  relationship: 'Relationship',
  power: 'Power',
  qual: 'Qualification',
  stage: 'Stage',
  meetings: 'Meetings',
  icp: 'Fit',
};
type Factor = NonNullable<DealCard['factors']>[number];
type Rated = Pick<OppRating, 'letter' | 'score'> & Partial<OppRating>;

const grades = ['A', 'B', 'C', 'D', 'F'];
const phrases = [
  [85, 'As good as it gets — CLOSE IT!'],
  [70, 'Solid momentum'],
  [55, 'Some legs to it'],
  [40, 'Not looking good'],
  [-Infinity, 'Pure garbage, nothing here…'],
] as const;
const mostRisks = 6;

/** Rounded, and held between 0 and 100. */
const share = (value: unknown): number => Math.min(100, Math.max(0, Math.round(Number(value)) || 0));
const linesOf = (text: string | undefined): string[] => listed(text).slice(0, 5);

export function phraseOf(score: number | null | undefined, stage: string | undefined = ''): string {
  const plain = stage.toLowerCase().replace(/[\s_-]/g, '');
  if (plain.includes('closedwon')) return 'You did it!! CLOSED WON!';
  if (plain.includes('closedlost')) return 'Closed Lost';
  if (score === undefined || score === null) return '';
  return phrases.find(([least]) => score >= least)?.[1] ?? '';
}

export function whyOf(factors: readonly Factor[], risk: { level?: string | undefined; penalty: number }): string {
  const byWeight = factors.toSorted((a, b) => b.weight - a.weight);
  const strong = byWeight.filter(({ known, score }) => known && score >= 70).slice(0, 2);
  const weak = byWeight.filter(({ known, score }) => !known || score < 55).slice(0, 3);
  const held = weak.map(({ label, known, score }) => `${label} (${known ? score : 'nothing on file'})`);
  if (risk.penalty > 0) held.push(`${risk.level ? `${risk.level} risk` : 'risk'} (−${risk.penalty})`);
  const list = new Intl.ListFormat('en-US');
  return [
    strong.length > 0 && `Strong on ${list.format(strong.map(({ label, score }) => `${label} (${score})`))}.`,
    held.length > 0 && `Held back by ${list.format(held)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

export function dealOf(deal: Partial<Opportunity> | null | undefined, rated: Rated | undefined, nowMs: number): DealCard | undefined {
  if (!deal || !rated?.letter) return undefined;
  const summary = deal.dealSummary ?? {};
  const factors = firstOf(rated.factors, Infinity).flatMap(({ key, score, weight, known }) =>
    Object.hasOwn(LABELS, key) ? { key, label: LABELS[key]!, score: share(score), weight: share(weight), known } : [],
  );
  const risk = { level: summary['riskLevel'] ?? '', penalty: share(rated.riskPenalty) };
  return {
    name: cut(deal.name || deal.title || 'Deal', 120),
    grade: rated.letter,
    word: phraseOf(rated.score, deal.stage),
    score: share(rated.score),
    note: cut(rated.note, 200),
    why: cut(whyOf(factors, risk), 320),
    factors,
    risk,
    qual: choiceFields.flatMap(({ key, label, group }) =>
      group === 'qual' && summary[key] ? { label, value: cut(summary[key], 40) } : [],
    ),
    risks: linesOf(summary['risks']),
    nextSteps: linesOf(liveSteps(summary['nextSteps'] ?? '', nowMs)),
  };
}

interface OnRecord {
  contacts: readonly unknown[];
  partners?: readonly { name?: string }[];
  account?: string;
}

function flagOf({ factors = [] }: DealCard, { contacts, partners = [], account = '' }: OnRecord): string {
  const name = cut(account, 120) || 'the account';
  if (!contacts.length) {
    const through = partners
      .map((one) => cut(one.name, 80))
      .filter(Boolean)
      .slice(0, 2)
      .join(' and ');
    const rest = through && ` Conversations so far run through ${through}.`;
    return `No one at ${name} is on file, so there is no access to power yet.${rest}`;
  }
  if (factors.some(({ key, known }) => key === 'power' && known)) return '';
  return `No decision-maker is identified among the ${contacts.length} ${plural(contacts.length, 'contact')} on file at ${name}.`;
}

/** Puts what the record itself shows at the head of the risks. */
export function withRecord(card: DealCard, record: OnRecord): DealCard {
  const flag = flagOf(card, record);
  if (!flag) return card;
  const others = card.risks?.filter((risk) => risk.toLowerCase() !== flag.toLowerCase()) ?? [];
  return { ...card, flagged: 1, risks: [flag, ...others].slice(0, mostRisks) };
}

/** A card that comes from elsewhere, with its known fields alone; nothing for one without a grade. */
export function cleanDeal(given: unknown): DealCard | undefined {
  const card = Object(given) as Partial<DealCard>;
  if (!grades.includes(card.grade ?? '')) return undefined;
  const texts = (list: unknown, most: number): string[] =>
    firstOf(list as string[], Infinity)
      .map((text) => inLine(text, 220))
      .filter(Boolean)
      .slice(0, most);
  const flagged = Math.min(2, Math.round(Number(card.flagged)) || 0);
  return {
    name: cut(card.name, 120),
    grade: card.grade!,
    word: cut(card.word, 60),
    score: share(card.score),
    note: cut(card.note, 200),
    why: cut(card.why, 320),
    factors: firstOf(card.factors, Infinity)
      .filter(({ key }) => Object.hasOwn(LABELS, key))
      .slice(0, 6)
      .map(({ key, score, weight, known }) => ({
        key,
        label: LABELS[key]!,
        score: share(score),
        weight: share(weight),
        known: Boolean(known),
      })),
    risk: { level: cut(card.risk?.level, 20), penalty: share(card.risk?.penalty) },
    qual: firstOf(card.qual, Infinity)
      .map(({ label, value }) => ({ label: cut(label, 30), value: cut(value, 40) }))
      .filter(({ label, value }) => label && value)
      .slice(0, 6),
    risks: texts(card.risks, mostRisks),
    nextSteps: texts(card.nextSteps, 5),
    ...(flagged > 0 && { flagged }),
  };
}
