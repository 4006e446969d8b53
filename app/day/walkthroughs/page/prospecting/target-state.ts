import { _zvRevenueParse } from '#book/records/shared/typed-number.ts';
import type { OfferedSequence } from '../../shared/make-list.ts';
import {
  cleanList,
  type CompanySearch,
  type LastSearch,
  type PeopleGroup,
  type PickedPerson,
  type TargetCompany,
  type TargetPerson,
  type TargetSetup,
} from '../../shared/target-list.ts';
import type { FlowState } from '../flow.ts';

type Ticked<Row> = Row & { on: boolean };
export type TickedCompany = Ticked<TargetCompany>;
export interface TickedGroup extends Omit<PeopleGroup, 'people'> {
  people: Ticked<TargetPerson>[];
}

export interface TargetState extends FlowState {
  listId?: string;
  companyIds?: string[];
  o: LastSearch & {
    source: 'provider' | 'ai';
    /** Absent until they were searched. */
    companies?: TickedCompany[] | undefined;
    /** The answers that they were searched for. */
    askedFor?: string;
    groups?: TickedGroup[] | undefined;
    /** The companies and answers that they were searched for. */
    peopleFor?: string;
    reveal: boolean;
    score: boolean;
    listName: string;
    sequenceId: string;
    remember: boolean;
    provider: TargetSetup['provider'];
    ai: boolean;
    icp: TargetSetup['icp'];
    sequences: OfferedSequence[];
    /** The install uses its own key at the provider. */
    own: boolean;
    coBusy: boolean;
    coErr: string;
    ppBusy: boolean;
    ppErr: string;
    searched: boolean;
  };
}
export type Targets = TargetState['o'];

export function targetsFrom({ provider, ai, icp, last, sequences, limits }: TargetSetup): Targets {
  const fresh = { keywords: icp.industry, locations: '', sizes: [], revMin: '', revMax: '', titles: '', perCompany: 2, want: 25 };
  return {
    ...fresh,
    ...last,
    source: provider.ok || !ai ? 'provider' : 'ai',
    reveal: false,
    score: ai,
    listName: '',
    sequenceId: '',
    remember: true,
    provider,
    ai,
    icp,
    sequences,
    own: limits.own,
    coBusy: false,
    coErr: '',
    ppBusy: false,
    ppErr: '',
    searched: false,
  };
}

export interface Band {
  key: string;
  label: string;
  min: number;
  /** Absent for the largest. */
  max?: number;
}
export const bands: readonly Band[] = [
  { key: 'micro', label: 'Up to 10 people', min: 1, max: 10 },
  { key: 'small', label: '11 to 50 people', min: 11, max: 50 },
  { key: 'medium', label: '51 to 200 people', min: 51, max: 200 },
  { key: 'large', label: '201 to 1,000 people', min: 201, max: 1000 },
  { key: 'huge', label: 'More than 1,000 people', min: 1001 },
];
const bandsOf = ({ sizes }: Pick<Targets, 'sizes'>): Band[] => bands.filter(({ key }) => sizes.includes(key));
export const sizeWords = (o: Pick<Targets, 'sizes'>): string =>
  bandsOf(o)
    .map(({ label }) => label.toLowerCase())
    .join(' or ');

/** From the smallest to the largest that is ticked. */
export function boundsOf(
  o: Pick<Targets, 'sizes' | 'revMin' | 'revMax'>,
): Pick<CompanySearch, `${'min' | 'max'}${'Employees' | 'Revenue'}`> {
  const ticked = bandsOf(o);
  const amount = (typed: string): number | undefined => {
    const read = typed.trim() ? _zvRevenueParse(typed) : undefined;
    return typeof read === 'number' ? read : undefined;
  };
  return {
    minEmployees: ticked[0]?.min,
    maxEmployees: ticked.at(-1)?.max,
    minRevenue: amount(o.revMin),
    maxRevenue: amount(o.revMax),
  };
}

/** Why the search can't begin; nothing when it can. */
export function searchTrouble(o: Targets): string | undefined {
  if (o.source === 'ai' && !o.ai) return 'No AI provider is set up — Settings → AI — or connect a data provider.';
  if (o.source === 'provider' && !o.provider.ok)
    return 'No data provider is connected — add an Apollo API key in Settings → Integrations, or pick the AI search.';
  const unread = [o.revMin, o.revMax].find((typed) => typed.trim() && typeof _zvRevenueParse(typed) !== 'number');
  if (unread) return `“${unread}” is not an amount. Type a revenue such as 5m.`;
  const { minEmployees, minRevenue, maxRevenue } = boundsOf(o);
  const asks = cleanList(o.keywords).length || cleanList(o.locations).length || minEmployees || minRevenue || maxRevenue;
  return asks ? undefined : 'Give it something to search for: an industry, a place, a size.';
}

const mostWithoutKey = 100;
const most = 100_000;
/** How many companies to ask for when the user wants more. */
export function wantMore({ want, own, source }: Pick<Targets, 'want' | 'own' | 'source'>): number {
  const now = want || 25;
  return Math.min(own && source === 'provider' ? most : mostWithoutKey, now + (now >= 100 ? 100 : 25));
}

const keyOf = ({ domain, name }: TargetCompany): string => domain || name;
/** Companies that were there before keep their tick; of the others those come ticked that are not on file. */
export function tickedAgain(found: readonly TargetCompany[], before: readonly TickedCompany[] = []): TickedCompany[] {
  const ticks = new Map(before.map((company) => [keyOf(company), company.on]));
  return found.map((company) => ({ ...company, on: ticks.get(keyOf(company)) ?? !company.existingId }));
}

/** Other answers find other companies. */
export const askedBy = ({ keywords, locations, sizes, revMin, revMax, want, source }: Targets): string =>
  JSON.stringify([keywords, locations, sizes, revMin, revMax, want, source]);

export const tickedCompanies = ({ companies = [] }: Targets): TickedCompany[] => companies.filter(({ on }) => on);
export const peopleAskedBy = (o: Targets): string => JSON.stringify([tickedCompanies(o).map(keyOf), o.titles, o.perCompany]);
export function pickedPeople({ groups = [] }: Targets): (PickedPerson & { partial: boolean })[] {
  return groups.flatMap(({ domain, company, people }) =>
    people
      .filter(({ on }) => on)
      .map(({ apolloId, first_name, last_name, title, linkedin_url, city, state, partial }) => {
        return { domain, company, apolloId, first_name, last_name, title, linkedin_url, city, state, partial };
      }),
  );
}

const fits: { readonly [grade: string]: 'strong' | 'moderate' | 'weak' } = {
  A: 'strong',
  B: 'strong',
  C: 'moderate',
  D: 'weak',
  F: 'weak',
};
/** What the scoring came to, by the letters that the analysis stores. */
export function scoreLine(grades: readonly string[], failed: number): string {
  const of = (fit: string): number => grades.filter((grade) => fits[grade.charAt(0).toUpperCase()] === fit).length;
  const lost = failed ? ` (${failed} could not be scored)` : '';
  const scored = `${grades.length} ${grades.length === 1 ? 'company' : 'companies'}`;
  return `ICP fit scored for ${scored}: ${of('strong')} strong, ${of('moderate')} moderate, ${of('weak')} weak${lost}. The grade is on each company record.`;
}
