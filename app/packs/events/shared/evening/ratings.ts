/** What the hosts thought of the guests they met, and what the evening's numbers say. */
import { text } from '#book/records/shared/first-text.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Config } from '#core/shared/config.ts';
import { registrationState } from '../event.ts';

export const ratingValues = ['hot', 'warm', 'ice', 'noclue'] as const;
export type Rating = (typeof ratingValues)[number];

/** One host's rating of a guest, as the lead keeps it. */
export interface HostRating {
  rating: string;
  /** The host's name. */
  by?: string;
  email?: string;
}
export interface HostNote {
  text: string;
  byName: string;
  byEmail: string;
}

declare module '#book/leads/shared/lead.ts' {
  interface Lead {
    /** A list, or the same list as JSON text. */
    eventRatingList?: HostRating[] | string;
    /** What the hosts wrote about the guest. */
    eventNoteList?: HostNote[];
    attendanceMarkedBy?: string;
    /** The mark that came from the check-in page last: one that was changed here since stays. */
    checkinMark?: boolean | null;
  }
}

type Table<Value> = { readonly [rating: string]: Value };
export const ZV_RATE_VAL: Table<number> = { hot: 2, warm: 1, ice: -1 };
export const ZV_RATE_QUALITY: Table<number> = { hot: 100, warm: 65, ice: 0 };
export const ZV_RATE_LABEL: Table<string> = { hot: 'Hot', warm: 'Warm', ice: 'Ice', noclue: 'No clue', split: 'Split' };
export const ratingColors: Table<string> = { hot: '#b42318', warm: '#a15c07', ice: '#1d5fd1', noclue: '#5b6475' };

const known = <Value>(table: Table<Value>, rating: unknown): Value | undefined => {
  const key = String(rating ?? '').toLowerCase();
  return Object.hasOwn(table, key) ? table[key] : undefined;
};

export type RolledUp = 'hot' | 'warm' | 'ice' | 'split' | '';
/** Several hosts in one word. Where one would go on and another would not, a person has to look. */
export function _evRollupRating(ratings: readonly { rating: string }[]): RolledUp {
  const values = ratings.flatMap(({ rating }) => known(ZV_RATE_VAL, rating) ?? []);
  if (!values.length) return '';
  if (values.some((value) => value > 0) && values.some((value) => value < 0)) return 'split';
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
  if (mean >= 1.5) return 'hot';
  return mean > 0 ? 'warm' : 'ice';
}

export function rlOf({ eventRatingList: list = [] }: Pick<Lead, 'eventRatingList'>): HostRating[] {
  try {
    const read: unknown = typeof list === 'string' ? JSON.parse(list) : list;
    return Array.isArray(read) ? read.filter((one): one is HostRating => Boolean(one) && typeof one === 'object') : [];
  } catch {
    return [];
  }
}

export interface AttendanceStats {
  /** All who held a seat, walk-ins included. */
  registered: number;
  attended: number;
  noShow: number;
  neverMarked: number;
  walkIns: number;
  turnoutPct: number;
  ratings: Record<Rating, number>;
  ratedPeople: number;
  ratingCount: number;
  /** Out of 100; null while nobody was rated. */
  quality: number | null;
  /** Out of 100; null while nobody was registered. */
  score: number | null;
  grade: 'A' | 'B' | 'C' | 'D' | 'F' | '';
}

export const onRoster = ({ status }: Pick<Lead, 'status'>): boolean => registrationState(status) === 'registered';
export const missedIt = ({ attended, noShow }: Pick<Lead, 'attended' | 'noShow'>): boolean =>
  attended !== true && (noShow === true || attended === false);

function gradeOf(score: number | null): AttendanceStats['grade'] {
  if (score === null) return '';
  if (score >= 85) return 'A';
  if (score >= 70) return 'B';
  if (score >= 55) return 'C';
  return score >= 40 ? 'D' : 'F';
}

/** Always counted from the leads: attendance may be set by hand too, and everything that tells of an evening must agree. */
export function _evAttendanceStats(leads: readonly Lead[]): AttendanceStats {
  const roster = leads.filter(onRoster);
  const [registered, attended] = [roster.length, roster.filter((lead) => lead.attended === true).length];
  const noShow = roster.filter(missedIt).length;
  const lists = roster.map(rlOf);
  const given = lists.flat().map(({ rating }) => String(rating).toLowerCase());
  const points = given.flatMap((rating) => known(ZV_RATE_QUALITY, rating) ?? []);
  const quality = points.length ? Math.round(points.reduce((sum, one) => sum + one, 0) / points.length) : null;
  const turnoutPct = registered ? Math.round((attended * 100) / registered) : 0;
  // Whole numbers until the end: 84.5 must round up.
  const weighed = quality === null ? turnoutPct : Math.round((turnoutPct * 55 + quality * 45) / 100);
  const score = registered ? weighed : null;
  return {
    registered,
    attended,
    noShow,
    neverMarked: Math.max(0, registered - attended - noShow),
    walkIns: roster.filter(({ walkIn }) => walkIn === true).length,
    turnoutPct,
    ratings: Object.fromEntries(ratingValues.map((value) => [value, given.filter((one) => one === value).length])) as Record<
      Rating,
      number
    >,
    ratedPeople: lists.filter((list) => list.length).length,
    ratingCount: points.length,
    quality,
    score,
    grade: gradeOf(score),
  };
}

export interface EventHost {
  name: string;
  email: string;
  role: 'organizer' | '';
}
export interface EventHosts {
  hosts: EventHost[];
  emails: Set<string>;
  /** In lower case. */
  names: Set<string>;
}

/** Who ran the room: the user, and all whom the records show at work there. */
export function _evHostsFromRoster(config: Config, roster: readonly Lead[]): EventHosts {
  const all: EventHosts = { hosts: [], emails: new Set(), names: new Set() };
  const add = (givenName: unknown, givenEmail: unknown, role: EventHost['role'] = ''): void => {
    const [name, email] = [text(givenName), text(givenEmail).toLowerCase()];
    if (!name && !email) return;
    if (email ? all.emails.has(email) : all.names.has(name.toLowerCase())) return;
    if (email) all.emails.add(email);
    if (name) all.names.add(name.toLowerCase());
    all.hosts.push({ name: name || email, email, role });
  };
  add(config.userName, config.userEmail, 'organizer');
  for (const { by, email } of roster.flatMap(rlOf)) add(by, email);
  // A mark bears a name alone, which any of the others may have told with an address.
  for (const lead of roster) add(lead.attendanceMarkedBy, '');
  return all;
}

export type Tone = 'positive' | 'negative' | '';
type Entry = { byEmail: string; byName: string };

/** What the author of a note thought of the guest. */
export function rateOf(ratings: readonly (Entry & { rating: string })[], { byEmail, byName }: Entry): string {
  const same = (one: string, other: string): boolean => one !== '' && one.toLowerCase() === other.toLowerCase();
  const found = ratings.find((one) => same(byEmail, one.byEmail)) ?? ratings.find((one) => same(byName, one.byName));
  return found?.rating.toLowerCase() ?? '';
}

export function toneFor(attended: boolean | null | undefined, own: string, rolledUp: RolledUp): Tone {
  if (attended === false || own === 'ice') return 'negative';
  if (own === 'hot' || own === 'warm') return 'positive';
  if (attended === true && (rolledUp === 'hot' || rolledUp === 'warm')) return 'positive';
  return rolledUp === 'ice' ? 'negative' : '';
}
