import { route, type Route } from '#core/shared/route.ts';
import { holds } from '#core/shared/searched.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { holdsWords } from '#day/start/shared/holds-words.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';

/** A value and how many accounts have it. */
export interface Option {
  k: string;
  n: number;
}
export interface AccountMap {
  pick: string;
  label: string;
  /** How many accounts the slice has, and how many companies there are, those without a name included. */
  count: number;
  total: number;
  ids: string[];
  options: { industries: Option[]; states: Option[] };
}
export const mapAccounts: Route<{ pick?: string; q?: string }, { ok: true } & AccountMap> = route('GET', '/api/start/map-accounts');

export const coIndustry = (company: object): string => firstText(company, 'companyIndustry', 'industry');
export const coState = (company: object): string => firstText(company, 'companyState', 'state');

const termsOf = (filter: string): string[] =>
  filter
    .split(/[,;]/)
    .map((term) => term.trim())
    .filter(Boolean);

/** So few letters are an abbreviation: a CTO is no "Director". */
const isShort = (term: string): boolean => /^[a-z]{1,3}$/i.test(term);

/** Whether a value holds one of the terms of a filter, which commas part; an empty filter lets everything through. */
export function anyTok(value: string, filter: string = ''): boolean {
  const terms = termsOf(filter);
  return terms.length === 0 || terms.some((term) => (isShort(term) ? holdsWords(value, [term.toLowerCase()]) : holds(value, term)));
}

/** The same for states, which go by their names and by their abbreviations. */
export function inState(value: string, filter: string = ''): boolean {
  const terms = termsOf(filter);
  const state = stateName(value);
  return terms.length === 0 || terms.some((term) => (stateName(term) ? stateName(term) === state : holds(value, term)));
}

/** Whether a value holds the whole text of a filter. */
export function has(value: string, filter: string = ''): boolean {
  return holds(value, filter.trim());
}
