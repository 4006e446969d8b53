import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';

/** What a research run may fill in, and what each field is to hold. */
export const COMPETITOR_KNOWLEDGE = {
  website: 'the address of its website',
  hqLocation: 'the city and country of its headquarters',
  ownership: 'who owns it',
  category: 'what kind of product it sells',
  positioning: 'how it presents itself, and to whom',
  pricing: 'how it prices, with any figures known',
  priceRange: 'low, mid or high',
  strengths: 'what it does well',
  weaknesses: 'where it falls short',
  objections: 'what customers who know it say against us',
  objectionHandling: 'how to answer those objections',
  trapQuestions: 'questions for the customer that show its gaps',
  whyWeWin: 'why deals against it were won; only from real deals',
  whyWeLose: 'why deals against it were lost; only from real deals',
} as const;
export type KnowledgeKey = keyof typeof COMPETITOR_KNOWLEDGE;

export interface Competitor extends AnyRecord {
  name?: string;
  researchedDate?: string;
  researchSources?: number;
  dealsFaced?: number;
  dealsWon?: number;
  dealsLost?: number;
  /** A whole per cent of the decided deals. */
  winRate?: number;
  status?: string;
}

/** The fields in which competitors and products keep the other names that they go by. */
export const _COMP_ALIAS_KEYS = ['aliases', 'alias', 'alsoKnownAs', 'aka', 'acronym', 'formerName'] as const;

/** Types made for competitors; the field that marks them is the date of their last research. */
export function isResearchable(definition: Pick<TypeDefinition, 'fields'> | undefined): boolean {
  return definition?.fields?.includes('researchedDate') === true;
}

export function isCompetitorType(type: string, definition: Partial<TypeDefinition> | undefined): boolean {
  const called = `${definition?.labelSingular ?? ''} ${definition?.label ?? ''}`;
  return isResearchable(definition) || /^(competitor|vendor)$/i.test(type) || /\bcompetitor|\bvendor\b/i.test(called);
}

export interface CandidateDeal extends Required<Pick<Opportunity, 'id' | 'name' | 'company' | 'stage' | 'closeDate'>> {
  /** Of a decided deal. */
  outcome?: 'won' | 'lost';
}
export interface Counts {
  faced: number;
  won: number;
  lost: number;
  winRate?: number;
}
interface Which {
  type: TableName;
  id: string;
}
/** The deals that mention a competitor and are not linked to it yet. */
export const findDeals: Route<Which, { ok: true; name: string; candidates: CandidateDeal[]; alreadyLinked: number }> = route(
  'GET',
  '/api/competitor/find-deals',
);
/** The competitor's wins and losses are counted anew with it. */
export const linkDeals: Route<Which & { oppIds: string[]; unlink?: boolean | undefined }, { ok: true; linked: number; counts?: Counts }> =
  route('POST', '/api/competitor/link-deals');

export interface Researched {
  ok: true;
  filled: string[];
  /** Left as they were, because they held something. */
  kept: string[];
  /** How many sources were read. */
  sources: number;
  web: boolean;
  note?: string;
}
/** Fills a competitor's profile from what the book holds, and from the web where the user says so. */
export const researchCompetitor: Route<Which & { web: boolean; overwrite: boolean }, Researched> = route(
  'POST',
  '/api/competitor/research',
);

/** Writes texts into a competitor's profile, and into nothing else; an outside assistant may ask it. */
export const saveProfile: Route<Which & { fields: { readonly [Key in KnowledgeKey]?: string | undefined } }, { ok: true }> = route(
  'POST',
  '/api/competitor/profile',
);

/** A competitor on a deal; one that is not linked is only named in the deal's summary. */
export interface Faced {
  type: TableName;
  record: Competitor;
  isLinked: boolean;
}
export interface BattleCards {
  ok: true;
  /** No record type for competitors exists yet. */
  noType: boolean;
  competitors: Faced[];
}
export const battleCards: Route<{ oppId: string }, BattleCards> = route('GET', '/api/opportunity/battle-cards');
export const competitorChoices: Route<object, { ok: true; choices: (Which & { name: string; status: string })[] }> = route(
  'GET',
  '/api/opportunity/competitor-choices',
);
