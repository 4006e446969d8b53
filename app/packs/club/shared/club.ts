import type { BaseRecord } from '#core/shared/records.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { route, type Route } from '#core/shared/route.ts';
import { str } from '#packs/registry/shared/fields.ts';

/** A number, which older records and forms hold as text. */
type Figure = string | number;

export interface ClubMember extends BaseRecord {
  name?: string;
  role?: string;
  group?: string;
  season?: string;
  /** Who pays for the member and is written to: contacts by name, id or address. */
  contact?: string;
  /** What the payer is called on Venmo. */
  venmoName?: string;
  status?: string;
  duesAmount?: Figure;
  duesWaived?: string;
  duesStatus?: string;
  duesPaid?: Figure;
  duesPaidDate?: string;
  racer?: string;
  category?: string;
}
export interface ClubSeason extends BaseRecord {
  name?: string;
  startDate?: string;
  endDate?: string;
  status?: string;
  duesAmount?: Figure;
  duesDue?: string;
  venmoHandle?: string;
}
export interface DuesPayment extends BaseRecord {
  name?: string;
  member?: string;
  memberId?: string;
  memberRef?: string;
  payer?: string;
  amount?: Figure;
  paidDate?: string;
  method?: string;
  season?: string;
  seasonRef?: string;
  status?: string;
  paymentNote?: string;
  /** Whom it might be for, while that is not known. */
  suggest?: string[];
  sourceId?: string;
  vertical?: string;
}
export interface PracticeSeries extends BaseRecord {
  name?: string;
  status?: string;
  days?: string;
  startDate?: string;
  endDate?: string;
  skipDates?: string;
  startTime?: string;
  endTime?: string;
  location?: string;
  group?: string;
  coach?: string;
  capacity?: Figure;
}
export interface Practice extends BaseRecord {
  name?: string;
  status?: string;
  practiceDate?: string;
  startTime?: string;
  endTime?: string;
  location?: string;
  group?: string;
  coach?: string;
  capacity?: Figure;
  series?: string;
  seriesRef?: string;
  attendedIds?: string[];
  attendanceCount?: Figure;
  vertical?: string;
}
export interface Race extends BaseRecord {
  name?: string;
  raceDate?: string;
  location?: string;
  registrationDeadline?: string;
  registrationUrl?: string;
  entryFee?: Figure;
}
export interface RaceEntry extends BaseRecord {
  name?: string;
  member?: string;
  memberRef?: string;
  race?: string;
  raceRef?: string;
  category?: string;
  registered?: string;
  feePaid?: string;
  place?: string;
  raceTime?: string;
  vertical?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    club_member: ClubMember;
    club_season: ClubSeason;
    dues_payment: DuesPayment;
    practice_series: PracticeSeries;
    practice: Practice;
    race: Race;
    race_entry: RaceEntry;
  }
}

/** Who asked to join or waits for a place is no member yet, and owes nothing. */
const wantsIn = /^(?:interested|wait|appli|prospect|pending)/i;
const isGone = new RegExp(
  rawLines`
    ^(?:inactive|not active|left|former|quit|resign|withdr|cancel|dropped|paused|suspended|on hold|lapsed|expired|moved|deceased|archived|
    alumn)
  `,
  'i',
);
export const hasLeft = ({ status }: ClubMember): boolean => isGone.test(str(status));
export const isActive = (member: ClubMember): boolean => !hasLeft(member) && !wantsIn.test(str(member.status));

/** A practice for all names no group. */
export const groupOf = ({ group }: { group?: string }): string => (/^(?:everyone|all)$/i.test(str(group)) ? '' : str(group));

export const methods = ['venmo', 'cash', 'check', 'zelle', 'card', 'other'] as const;

export interface Dues {
  owed: number;
  paid: number;
  /** Never below 0. */
  balance: number;
  status: 'Waived' | 'No dues set' | 'Paid' | 'Partial' | 'Unpaid';
  lastPaid: string;
  payments: { id: string; payer: string; amount: number; paidDate: string; method: string; note: string }[];
}
export interface Person {
  id: string;
  name: string;
  email: string;
}
export interface MemberDues {
  ok: true;
  member: { id: string; name: string; role: string; venmoName: string };
  season: { id: string; name: string; duesDue: string } | null;
  dues: Dues;
  people: Person[];
}
export const memberDues: Route<{ id: string }, MemberDues> = route('GET', '/api/club/member');

export interface BoardRow extends Omit<Dues, 'payments'> {
  id: string;
  name: string;
  role: string;
  group: string;
  venmoName: string;
  contact: string;
  hasContact: boolean;
}
export interface DuesBoard {
  ok: true;
  season: { id: string; name: string; duesAmount: number; duesDue: string; venmoHandle: string };
  totals: { expected: number; collected: number; outstanding: number; paidUp: number; owing: number };
  members: BoardRow[];
  /** All that was paid for the season, also by those who have gone on to another. */
  received: number;
  needs: { id: string; payer: string; amount: number; paidDate: string; note: string; suggest: string[] }[];
  lastScan: string | null;
}
export const duesBoard: Route<{ id: string }, DuesBoard> = route('GET', '/api/club/dues');

export interface PaymentToMark {
  memberId: string;
  /** The balance when empty. */
  amount?: string;
  method?: string;
  date?: string;
  note?: string;
  payer?: string;
}
export const markPaid: Route<PaymentToMark, { ok: true; payment: { id: string; amount: number; method: string }; dues: Dues }> = route(
  'POST',
  '/api/club/mark-paid',
);

export const venmoScan: Route<object, { ok: true; looked: number; filed: number; matched: number; needs: number }> = route(
  'POST',
  '/api/club/venmo-scan',
);
export interface Assignment {
  paymentId: string;
  memberIds?: string[];
  /** Sets the payment aside. */
  notDues?: boolean;
}
export type Assigned = { ok: true; assigned: { id: string; name: string; amount: number }[] } | { ok: true; notDues: true };
export const assignPayment: Route<Assignment, Assigned> = route('POST', '/api/club/assign');

export interface SeriesPlan {
  ok: true;
  series: {
    id: string;
    name: string;
    days: string;
    daysOk: boolean;
    startTime: string;
    endTime: string;
    location: string;
    capacity: number;
    endDate: string;
  };
  upcoming: { id: string; name: string; date: string; label: string; status: string; attendance: number }[];
  counts: { total: number; upcoming: number; past: number; cancelled: number; avgAttendance: number };
  toMake: number;
}
export const seriesPlan: Route<{ id: string }, SeriesPlan> = route('GET', '/api/club/series');
export const makePractices: Route<{ id: string }, { ok: true; made: number; dates: string[] }> = route('POST', '/api/club/practices-make');

export interface RollMember {
  id: string;
  name: string;
  group: string;
  role: string;
  here: boolean;
}
export interface RollCall {
  ok: true;
  practice: {
    id: string;
    name: string;
    date: string;
    label: string;
    startTime: string;
    location: string;
    status: string;
    capacity: number;
    group: string;
  };
  riders: RollMember[];
  coaches: RollMember[];
  /** The riders who are present. */
  here: number;
}
export const rollCall: Route<{ id: string }, RollCall> = route('GET', '/api/club/roll-call');
export const saveRollCall: Route<{ id: string; status?: string; attended?: string[] }, RollCall> = route('POST', '/api/club/roll-call');

export interface Racers {
  ok: true;
  race: { id: string; name: string; date: string; deadline: string; deadlineDays: number | null; url: string; fee: number };
  entries: { id: string; member: string; category: string; registered: boolean; feePaid: boolean; place: string; raceTime: string }[];
  notYet: { id: string; name: string; category: string }[];
}
export const racers: Route<{ id: string }, Racers> = route('GET', '/api/club/racers');
/** Enters all racers who are not in yet, or these. */
export const addRacers: Route<{ id: string; memberIds?: string[] }, Racers & { made: number }> = route('POST', '/api/club/racers');
export const changeEntry: Route<{ id: string; patch: { [field: string]: unknown } }, { ok: true }> = route('POST', '/api/club/entry');

export interface MailGroup {
  key: string;
  label: string;
  members: number;
  contacts: Person[];
  /** Members whose people have no address. */
  noContact: string[];
}
export const mailGroups: Route<{ seasonId?: string }, { ok: true; season: { id: string; name: string } | null; groups: MailGroup[] }> =
  route('GET', '/api/club/groups');
export interface GroupList {
  key: string;
  id: string;
  type: string;
  name: string;
  count: number;
  added: number;
  removed: number;
}
export const syncGroups: Route<{ seasonId?: string }, { ok: true; lists: GroupList[] }> = route('POST', '/api/club/groups-sync');

/** The season that holds the day; else the one marked as running, else the one that starts last. */
export function seasonFor(seasons: readonly ClubSeason[], day: string): ClubSeason | undefined {
  const latest = (list: readonly ClubSeason[]): ClubSeason | undefined =>
    list.toSorted((a, b) => str(b.startDate).localeCompare(str(a.startDate)))[0];
  const held = seasons.filter(
    ({ startDate, endDate }) => str(startDate) && str(startDate).slice(0, 10) <= day && (!str(endDate) || str(endDate).slice(0, 10) >= day),
  );
  return latest(held) ?? seasons.find(({ status }) => /\b(?:active|current|open)/i.test(str(status))) ?? latest(seasons);
}
