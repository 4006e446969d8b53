/** One lane for each account over eight weeks: what happened, what is planned, and whether it picks up or slows. */
import { closedAt } from '#book/deals/shared/closed-at.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { isLost, isWon } from '#book/deals/shared/stages.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { cut, firstOf } from '#zones/hub/shared/cut.ts';
import type { AccountCall, AccountMessage } from '#zones/hub/shared/material.ts';
import type { WorkTimeline } from '#zones/hub/shared/work.ts';
import { besideMeetings, momentOf, type MeetingRow } from '../meetings.ts';

export const MAX_LANES = 60;
export const MAX_EV = 120;
export const HALF = 14;
export const QUIET_DAYS = 14;
const [back, ahead] = [42, 14];
const kinds = ['email', 'call', 'meeting', 'note', 'won', 'lost'];
const touches = new Set(['email', 'call', 'meeting']);
const paces = ['up', 'down', 'steady', 'quiet'] as const;

type Lane = WorkTimeline['lanes'][number];
type Event = Lane['ev'][number];

export interface LaneFacts {
  opps: readonly Partial<Opportunity>[];
  meetings: readonly MeetingRow[];
  calls: readonly Pick<AccountCall, 'at' | 'meeting' | 'subject'>[];
  notes: readonly { createdAt?: string; date?: string; system?: boolean }[];
  threads: readonly { msgs: readonly Pick<AccountMessage, 'at'>[] }[];
}

/** A meeting that is kept only as a note was held too. */
export function noteMeetings<Call extends Pick<AccountCall, 'at' | 'meeting'>>(
  calls: readonly Call[],
  meetings: readonly MeetingRow[],
  nowMs: number,
): Call[] {
  const dayAt = (at: string): string => localDay(new Date(momentOf(at)));
  const held = new Set(meetings.filter(({ at, done }) => done || momentOf(at) < nowMs).map(({ at }) => dayAt(at)));
  const timeOf = (at: string): number => (at.length === 10 ? Date.parse(`${at}T00:00`) : momentOf(at));
  return calls.filter(({ at, meeting }) => meeting && at && timeOf(at) <= nowMs && !held.has(dayAt(at)));
}

export function paceOf(events: readonly Event[], today: number): Pick<Lane, 'pace' | 'quiet' | 'recent' | 'prior'> {
  const touched = events.filter(([day, kind]) => touches.has(kind) && day <= today);
  const sumAfter = (after: number, until: number): number =>
    touched.reduce((sum, [day, , count]) => sum + (day > after && day <= until ? count : 0), 0);
  const recent = sumAfter(today - HALF, today);
  const prior = sumAfter(today - 2 * HALF, today - HALF);
  const quiet = touched.length ? today - Math.max(...touched.map(([day]) => day)) : -1;
  const isQuiet = quiet === -1 || quiet >= QUIET_DAYS;
  const pace = isQuiet ? 'quiet' : recent >= 3 && recent >= 1.5 * prior ? 'up' : prior >= 3 && recent <= prior / 2 ? 'down' : 'steady';
  return { pace, quiet, recent, prior };
}

/** Days between local midnights, whatever the clocks did in between. */
function daysFrom(start: number, time: number): number {
  return Math.round((new Date(time).setHours(12, 0, 0, 0) - new Date(start).setHours(12, 0, 0, 0)) / 86_400_000);
}

function eventsOf({ opps, meetings, calls, notes, threads }: LaneFacts, start: number, nowMs: number): Event[] {
  const counted = new Map<string, Event>();
  const add = (kind: string, at: string | undefined, label?: string): void => {
    const day = daysFrom(start, momentOf(at));
    if (!at || !(day >= 0 && day <= back + ahead)) return;
    const key = `${day} ${kind}`;
    const [, , count = 0, before] = counted.get(key) ?? [];
    const text = [before, label].filter(Boolean).join(' · ');
    counted.set(key, text ? [day, kind, count + 1, text] : [day, kind, count + 1]);
  };
  for (const { at } of threads.flatMap(({ msgs }) => msgs)) add('email', at);
  for (const { at, label } of meetings) add('meeting', at, label);
  for (const { at, subject } of noteMeetings(calls, meetings, nowMs)) add('meeting', at, subject);
  for (const { at, meeting } of besideMeetings(calls, meetings)) if (!meeting) add('call', at);
  for (const { date, createdAt, system } of notes) if (!system) add('note', date || createdAt);
  for (const deal of opps) {
    const kind = isWon(deal) ? 'won' : isLost(deal) && 'lost';
    if (kind) add(kind, closedAt(deal), deal.name);
  }
  // Of a very busy account the latest count.
  return [...counted.values()].sort(([a], [b]) => a - b).slice(-MAX_EV);
}

export function build(accounts: readonly { cid: string; name: string; facts: LaneFacts }[], nowMs: number): WorkTimeline | undefined {
  const start = new Date(nowMs).setHours(0, 0, 0, 0);
  const first = new Date(start).setDate(new Date(start).getDate() - back);
  const lanes = accounts
    .filter(({ cid }) => cid)
    .slice(0, MAX_LANES)
    .map(({ cid, name, facts }): Lane => {
      const ev = eventsOf(facts, first, nowMs);
      return { cid, name, ...paceOf(ev, back), ev };
    });
  return clean({ from: localDay(new Date(first)), back, ahead, lanes });
}

export function clean(given: unknown): WorkTimeline | undefined {
  const timeline = Object(given) as Partial<WorkTimeline>;
  if (!/^\d{4}-\d{2}-\d{2}$/.test(timeline.from ?? '')) return undefined;
  const within = (value: unknown, least: number, most: number): number => {
    const number = Math.round(Number(value));
    return Number.isNaN(number) ? least : Math.min(most, Math.max(least, number));
  };
  const [before, after] = [within(timeline.back, 7, 120), within(timeline.ahead, 0, 60)];
  const event = (one: unknown): Event | [] => {
    const [day, kind, count, label] = Array.isArray(one) ? (one as unknown[]) : [];
    if (!kinds.includes(String(kind))) return [];
    const text = cut(label, 300);
    const bare = [within(day, 0, before + after), String(kind), within(count, 1, 999)] as const;
    return text ? [...bare, text] : [...bare];
  };
  const lanes = firstOf(timeline.lanes, MAX_LANES)
    .map((lane): Lane => ({
      cid: cut(lane.cid, 48),
      name: cut(lane.name, 120),
      pace: paces.includes(lane.pace) ? lane.pace : 'steady',
      quiet: within(lane.quiet, -1, 999),
      recent: within(lane.recent, 0, 9999),
      prior: within(lane.prior, 0, 9999),
      // An event is a list itself, so it is wrapped for `flatMap`.
      ev: firstOf(lane.ev, MAX_EV).flatMap((one) => {
        const kept = event(one);
        return kept.length ? [kept as Event] : [];
      }),
    }))
    .filter(({ cid }) => cid);
  return { from: timeline.from!, back: before, ahead: after, lanes };
}
