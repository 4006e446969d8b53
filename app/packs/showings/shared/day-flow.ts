/** The way from "who" to a day that stands, and that day at a glance. */
import { route, type Route } from '#core/shared/route.ts';
import { findable } from '#core/shared/searched.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import type { Break, ConfirmState } from './showing-day.ts';
import type { BreakRow, PlannedStop, StopRow } from './plan.ts';

export interface DayBuyer {
  /** `zone:` or `contact:`, and an id. */
  key: string;
  zoneId: string;
  zoneName: string;
  live: boolean;
  contactIds: string[];
  name: string;
  sub: string;
  zone: string;
}

export interface DayHome {
  id: string;
  type: string;
  addr: string;
  town: string;
  zip: string;
  price: string;
  priceRaw: string;
  beds: string;
  baths: string;
  facts: string;
  status: string;
  lat: number | null;
  lon: number | null;
  agentContactId: string;
  /** Of another agent, who may be asked to confirm. */
  asksAgent: boolean;
  thumb: string;
  _photo: string;
}

export interface PickedHome {
  id: string;
  type: string;
  /** For the agent alone. */
  note: string;
  /** Its agent is asked to confirm. */
  confirm: boolean;
  at?: string;
  mins?: number;
}
export interface DayPlan {
  homes: PickedHome[];
  start: string;
  mins: number;
  breaks: Break[];
}

export interface DayProof {
  dayId: string;
  name: string;
  weekday: string;
  date: string;
  range: string;
  homes: number;
  breaks: number;
  who: string;
  zone: { id: string; name: string; live: boolean } | null;
  zevir: { ok: boolean; people?: number; preview?: string; error?: string };
  confirmAsked: number;
}

export type DayStopRow = StopRow & {
  n: number;
  addr: string;
  town: string;
  /** In its place the status of a home that has left the market. */
  price: string;
  isGone: boolean;
  facts: string;
  listingId: string;
  listingType: string;
  agent: string;
  /** The user's own listing, about which they ask nobody. */
  isOwn: boolean;
  note: string;
  confirm: ConfirmState | '';
};
export interface DaySummary {
  id: string;
  name: string;
  date: string;
  range: string;
  phase: 'before' | 'during' | 'after';
  status: string;
  people: { id: string; name: string; link: string }[];
  route: (DayStopRow | BreakRow)[];
  /** `behind` while the page tells of the day as it was. */
  zevir: { live: boolean; preview: string; closed: boolean; behind: boolean };
  zone: DayProof['zone'];
  /** On the road between the homes, in minutes. */
  drive: number;
}
export interface DayLabel {
  id: string;
  label: string;
}

type Done<More> = { ok: true } & More;
export const dayBuyers: Route<{ q?: string }, Done<{ buyers: DayBuyer[] }>> = route('GET', '/api/sdflow/buyers');
/** Those that hold the words, or those of a household: what they liked, what fits them, and these `ids`. */
export const dayHomes: Route<{ q?: string; zoneId?: string; contactIds?: string[]; ids?: string[] }, Done<{ homes: DayHome[] }>> = route(
  'POST',
  '/api/sdflow/homes',
);
export const planTimes: Route<DayPlan, Done<{ rows: (StopRow | BreakRow)[]; range: string; stops: PlannedStop[] }>> = route(
  'POST',
  '/api/sdflow/plan',
);
export const createDay: Route<DayPlan & { contactIds: string[]; date: string }, Done<DayProof>> = route('POST', '/api/sdflow/create');
export const comingDays: Route<object, Done<{ count: number; days: DayLabel[]; next: DayLabel | null }>> = route('GET', '/api/sdflow/next');
export const daySummary: Route<{ id: string }, Done<DaySummary>> = route('GET', '/api/sdflow/day');
/** Without a status the stop was not asked about. */
export const confirmStop: Route<{ id: string; stopId: string; status: string }, Done<{ status: ConfirmState | '' }>> = route(
  'POST',
  '/api/sdflow/confirm',
);

/** What people say around the names themselves, as in "Ana and Marcus" or "Mr. and Mrs. Whitfield". */
const aroundNames = /(?<=\S )(?:and|&) (?=\S)|\b(?:mr|mrs|ms|dr)\.? (?=\S)|(?<=\S) family$/g;

/** "Ana Whitfield" is one of "Ana & Marcus Whitfield". */
export function goesBy({ name, zoneName }: Pick<DayBuyer, 'name' | 'zoneName'>, typed: string): boolean {
  const names = findable(`${name} ${zoneName}`);
  return comparableName(typed)
    .replace(aroundNames, '')
    .split(/[ ,]+/)
    .every((word) => names.includes(word));
}

/** What several people are called together: by one last name where they share it. */
export function namesTogether(people: readonly { name: string; lastName: string }[]): string {
  const named = people.filter(({ name }) => name);
  const last = named[0]?.lastName ?? '';
  const isFamily = named.length > 1 && last !== '' && named.every(({ lastName }) => lastName.toLowerCase() === last.toLowerCase());
  if (!isFamily)
    return named
      .slice(0, 3)
      .map(({ name }) => name)
      .join(' & ');
  const first = named.map(({ name }) => {
    const isAtEnd = name.toLowerCase().endsWith(last.toLowerCase());
    return (isAtEnd ? name.slice(0, -last.length).trim() : name) || name;
  });
  return `${first.slice(0, -1).join(', ')} & ${first.at(-1)} ${last}`;
}
