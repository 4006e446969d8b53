/**
 * An account's engagement from 1 to 10, where 5 is what a standard deal shows at the same point. Only what their side
 * does raises it: the user's own mail sets what the answers are read against.
 */
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { cleanBaseline, within, type Baseline, type DealKind, type Numbers } from './baseline.ts';
import { clocksOf, cyclesOf, DAY, isTheirs, peopleIn, type Act, type Clocks, type Cycle, type EngagementEvent } from './cycles.ts';

export interface Part {
  key: string;
  label: string;
  /** From 0 to 1, where 0.5 is standard; null where the part does not apply. */
  v: number | null;
  /** What was seen. */
  text: string;
}
export interface Gap {
  key: string;
  text: string;
  todo: string;
}
export interface CycleRead {
  score: number;
  label: string;
  status: 'open' | 'ended';
  parts: Part[];
  start: string;
  end: string;
  days: number;
  heard: boolean;
  /** Days since their last act. */
  since: number;
  chased: number;
  counts: Record<'out' | 'in' | 'people' | 'meetings' | 'calls' | 'clicks' | 'zone', number>;
}
export interface Reading extends Partial<Omit<CycleRead, 'score' | 'status'>> {
  score: number | null;
  label: string;
  /** `closed` where the account's deal is, and the reading stops there. */
  status: CycleRead['status'] | 'none' | 'closed';
  parts: Part[];
  gaps: Gap[];
  cycles: Pick<CycleRead, 'start' | 'end' | 'days' | 'heard'>[];
  cycleNo?: number;
  history: { d: string; s: number }[];
  clocks?: Clocks;
  baseline: Baseline;
  kind: DealKind;
  productId: string;
}
export interface Signs {
  hasZone?: boolean | undefined;
  hasTracking?: boolean | undefined;
}

const weights: { readonly [part: string]: number } = { reply: 25, meetings: 25, people: 15, zone: 15, recency: 15, clicks: 5 };
const labels = [
  [8, 'Strong'],
  [6, 'Ahead of standard'],
  [5, 'Standard'],
  [3, 'Behind standard'],
  [1, 'Cold'],
] as const;
/** The share of the user's mails that a standard deal answers, and of those with tracked links that it acts on. */
const [answerRate, clickRate] = [0.5, 0.2];

/** Nothing is 0, standard 0.5, twice that 0.85, and three times or more 1. */
function valueOf(seen: number, expected: number): number {
  const times = Math.min(3, seen / expected);
  return times <= 1 ? times / 2 : times <= 2 ? 0.5 + (times - 1) * 0.35 : 0.85 + (times - 2) * 0.15;
}

const daysWord = (days: number): string => (days < 1 ? 'under a day' : counted(Math.round(days), 'day'));

/** How many days each of their answers took, from the first mail that was still unanswered. */
function waitsIn(acts: readonly Act[]): number[] {
  const waits: number[] = [];
  let asked: number | undefined;
  for (const { kind, time } of acts) {
    if (kind === 'out') asked ??= time;
    if (kind !== 'in' || asked === undefined) continue;
    waits.push((time - asked) / DAY);
    asked = undefined;
  }
  return waits.toSorted((a, b) => a - b);
}

/** How many of the user's mails they have had the usual time to answer. The others are not held against them. */
const dueAnswers = ({ events }: Cycle, { replyDays }: Numbers, asOf: number): number =>
  events.filter(({ kind, time }) => kind === 'out' && asOf - time >= replyDays * DAY).length;

function replyPart(
  { events }: Cycle,
  { out, in: back }: CycleRead['counts'],
  { replyDays }: Numbers,
  due: number,
): Omit<Part, 'key' | 'label'> {
  if (!back) return { v: due ? 0 : null, text: out ? `no answer to ${counted(out, 'email')}` : 'no emails yet' };
  const waits = waitsIn(events);
  const wait = waits[Math.floor(waits.length / 2)];
  const pace = wait === undefined ? 1 : within(Math.sqrt(replyDays / wait), 0.5, 1.5, 1);
  const text = `${counted(back, 'email')} from them to your ${out}${wait === undefined ? '' : `, usually within ${daysWord(wait)}`}`;
  return { v: valueOf(back * pace, Math.max(1, due * answerRate)), text };
}

function countsOf(events: readonly Act[]): CycleRead['counts'] {
  const count = (...kinds: string[]): number => events.filter(({ kind }) => kinds.includes(kind)).length;
  return {
    out: count('out'),
    in: count('in'),
    people: peopleIn(events.filter(isTheirs)),
    meetings: count('meeting'),
    calls: count('call'),
    clicks: count('click'),
    zone: count('zoneVisit', 'zoneAct'),
  };
}

/** How far a deal has come: `days` since it began, `since` their last act, and how many of the user's mails they could answer. */
type Standing = Pick<CycleRead, 'counts' | 'days' | 'since'> & { due: number };

/** Each part of the score, beside what a standard deal shows by now. */
function partsOf(cycle: Cycle, { counts, days, since, due }: Standing, baseline: Numbers, { hasZone, hasTracking }: Signs): Part[] {
  const progress = within(days / baseline.cycleDays, 0.15, 1, 1);
  const [meetings, people] = [baseline.meetings * progress, Math.max(1, baseline.contacts * progress)];
  const usual = (expected: number, one: string, many?: string): string => {
    const count = Math.max(1, Math.round(expected));
    return `where ${counted(count, one, many)} ${count === 1 ? 'is' : 'are'} usual by now`;
  };
  const usualSilence = Math.max(baseline.replyDays * 2, baseline.cycleDays / 8);
  const tracked = cycle.events.filter(({ kind, n }) => kind === 'out' && n > 0).length;
  return [
    { key: 'reply', label: 'Answers', ...replyPart(cycle, counts, baseline, due) },
    {
      key: 'meetings',
      label: 'Meetings',
      // A call is half a meeting; none is expected in the first days.
      v: meetings < 1 && !counts.meetings && !counts.calls ? null : valueOf(counts.meetings + counts.calls / 2, Math.max(1, meetings)),
      text: `${counted(counts.meetings, 'meeting')}${counts.calls ? ` and ${counted(counts.calls, 'call')}` : ''}, ${usual(meetings, 'meeting')}`,
    },
    {
      key: 'people',
      label: 'Their people',
      v: valueOf(counts.people, people),
      text: `${counted(counts.people, 'person', 'people')}, ${usual(people, 'person', 'people')}`,
    },
    {
      key: 'zone',
      label: 'Zone',
      v: hasZone ? valueOf(counts.zone, Math.max(1, meetings * 1.5)) : null,
      text: hasZone ? `${counted(counts.zone, 'time')} on the zone` : 'no zone is shared',
    },
    {
      key: 'recency',
      label: 'Last heard',
      v: cycle.heard ? valueOf(usualSilence, Math.max(since, usualSilence / 3)) : 0,
      text: !cycle.heard ? 'nothing from them yet' : since ? `last heard ${counted(since, 'day')} ago` : 'heard from today',
    },
    {
      key: 'clicks',
      label: 'Clicks',
      v: counts.clicks || (hasTracking && tracked * clickRate >= 1) ? valueOf(counts.clicks, Math.max(1, tracked * clickRate)) : null,
      text: `${counted(counts.clicks, 'click')}${tracked ? ` in ${counted(tracked, 'tracked email')}` : ''}`,
    },
  ];
}

/** The mean of the parts that apply, each by its weight. */
function meanOf(parts: readonly Part[]): number {
  const applying = parts.flatMap(({ key, v }) => (v === null ? [] : [{ v, weight: weights[key] ?? 0 }]));
  const weight = applying.reduce((sum, part) => sum + part.weight, 0);
  return weight ? applying.reduce((sum, part) => sum + part.v * part.weight, 0) / weight : 0;
}

export function scoreOf(cycle: Cycle, asOf: number, baseline: Numbers, signs: Signs = {}): CycleRead {
  const { events, start, end, heard, lastTheirs, chased = 0 } = cycle;
  const counts = countsOf(events);
  const days = Math.max(0, Math.floor(((end ?? asOf) - start) / DAY));
  const since = Math.max(0, Math.floor((asOf - lastTheirs) / DAY));
  const due = dueAnswers(cycle, baseline, asOf);
  const measured = partsOf(cycle, { counts, days, since, due }, baseline, signs);
  // Whom the user has only just written to is neither cold nor quiet.
  const isTooEarly = !heard && !due && end === undefined;
  const parts = isTooEarly ? measured.map((part) => ({ ...part, v: null })) : measured;
  const score = Math.max(1, Math.round(meanOf(parts) * 10));
  return {
    score,
    label: isTooEarly ? 'Just begun' : (labels.find(([least]) => score >= least)?.[1] ?? ''),
    status: end === undefined ? 'open' : 'ended',
    parts,
    start: localDay(new Date(start)),
    end: end === undefined ? '' : localDay(new Date(end)),
    days,
    heard,
    since,
    chased,
    counts,
  };
}

function adviceFor(key: string, { out, in: back, people }: CycleRead['counts']): readonly [lead: string, todo: string] | undefined {
  const advice = {
    reply: [
      'They are not answering',
      out >= 6 && !back
        ? 'Stop sending the same thing. Try a call, or go through someone else there.'
        : 'Change the channel or the message; ask one question that is easy to answer.',
    ],
    meetings: ['Fewer meetings than usual', 'Ask for the next meeting with a reason to hold it: a demo of one thing, a number to review.'],
    people: [
      'Too few of their people',
      people <= 1
        ? 'You are on one thread. Ask who else needs to see this, and invite them to the zone.'
        : 'Bring in the person who signs, or the person who will use it.',
    ],
    zone: ['The zone is hardly used', 'Send the link again with one thing to look at, and say what it answers.'],
    recency: ['It has gone quiet', 'Give them a reason to come back this week; if there is none, ask whether the timing moved.'],
    clicks: ['Your emails are not being acted on', 'Shorter emails with one link worth clicking.'],
  } as const;
  return Object.hasOwn(advice, key) ? advice[key as keyof typeof advice] : undefined;
}

const noZone: Gap = {
  key: 'nozone',
  text: 'No zone is shared with them, so what they read cannot be seen.',
  todo: 'Share a zone: it shows who looks, at what, and for how long.',
};

/** What holds the score down, the weakest first. */
export function gapsOf({ status, heard, since, chased, parts, counts }: CycleRead, { hasZone }: Signs = {}): Gap[] {
  if (status === 'ended') {
    const silence = heard ? `nothing from them for ${since} days` : 'nothing came back after you wrote';
    const text = `They went quiet: ${silence}${chased ? `, and ${counted(chased, 'email')} since with no answer` : ''}.`;
    return [{ key: 'ended', text, todo: 'Park it, or start again with something new to say: a different person, a different reason.' }];
  }
  const weak = parts.filter(({ v }) => v !== null && v < 0.4).toSorted((a, b) => Number(a.v) - Number(b.v));
  const gaps = weak.flatMap(({ key, text }) => {
    const advice = adviceFor(key, counts);
    return advice ? [{ key, text: `${advice[0]}: ${text}.`, todo: advice[1] }] : [];
  });
  return [...gaps, ...(!hasZone && counts.out + counts.in >= 3 ? [noZone] : [])].slice(0, 4);
}

export interface Comparison {
  of: number;
  rank?: number;
  median?: number;
  text: string;
}

export function compareOf(score: number, openScores: readonly unknown[] = []): Comparison {
  const scores = openScores.filter((one): one is number => typeof one === 'number' && one >= 1).toSorted((a, b) => a - b);
  const [of, median = 0] = [scores.length, scores[Math.floor(scores.length / 2)]];
  if (of < 3) return { of, text: '' };
  const rank = Math.min(of, scores.filter((one) => one > score).length + 1);
  const text =
    score === median
      ? `About the middle of your open deals (${rank} of ${of}).`
      : `${score > median ? 'More' : 'Less'} engaged than most of your open deals (${rank} of ${of}; the middle one is a ${median}).`;
  return { of, rank, median, text };
}

export interface ToRead extends Signs {
  events?: readonly EngagementEvent[];
  baseline?: Baseline;
  nowMs: number;
  /** The stored reading, whose history goes on. */
  prev?: Pick<Reading, 'history'> | null;
  kind?: DealKind;
  productId?: string;
}

export function readOf({ events, nowMs, hasZone, hasTracking, prev, kind = 'new', productId = '', baseline: given }: ToRead): Reading {
  const baseline = given ?? { ...cleanBaseline({}), source: 'preset', label: '' };
  const clocks = clocksOf(baseline);
  const cycles = cyclesOf(events, clocks, nowMs);
  const [current, history] = [cycles.at(-1), prev?.history ?? []];
  if (!current)
    return { score: null, label: 'Nothing yet', status: 'none', parts: [], gaps: [], cycles: [], history, baseline, kind, productId };
  const read = scoreOf(current, nowMs, baseline, { hasZone, hasTracking });
  const past = cycles.slice(-7, -1).map((cycle) => scoreOf(cycle, cycle.end ?? nowMs, baseline, { hasZone }));
  const today = localDay(new Date(nowMs));
  return {
    ...read,
    gaps: gapsOf(read, { hasZone }),
    cycles: past.map(({ start, end, days, heard }) => ({ start, end, days, heard })),
    cycleNo: cycles.length,
    // A deal that was closed is read as of that day, which may lie before the last point.
    history: [...history.filter(({ d }) => d && d !== today), { d: today, s: read.score }]
      .toSorted((a, b) => a.d.localeCompare(b.d))
      .slice(-180),
    clocks,
    baseline,
    kind,
    productId: productId || (baseline.productId ?? ''),
  };
}

export interface PageView
  extends Pick<Reading, 'label' | 'kind' | 'parts' | 'gaps' | 'history'>, Pick<CycleRead, 'score' | 'start' | 'end' | 'days'> {
  status: 'open' | 'ended' | 'closed';
  cycleNo: number;
  compare: string;
  basis: string;
}

/** A reading as zone pages show it, each value within its bounds; a page view gives itself again. */
export function forPage(
  reading: (Partial<Reading> & { compare?: string | Comparison; basis?: string }) | null | undefined,
): PageView | null {
  if (reading?.score === null || reading?.score === undefined) return null;
  const { score, label, status, start, end, days, cycleNo, kind, parts, gaps, compare, basis, baseline, history } = reading;
  const cut = (text: unknown, most: number): string =>
    String(text ?? '')
      .trim()
      .slice(0, most);
  const listed = <Item>(list: Item[] | undefined): Item[] => (Array.isArray(list) ? list.map(Object) : []);
  return {
    score: within(Number(score), 1, 10, 1),
    label: cut(label, 30),
    status: status === 'ended' || status === 'closed' ? status : 'open',
    start: cut(start, 10),
    end: cut(end, 10),
    days: Number(days) || 0,
    cycleNo: Number(cycleNo) || 1,
    kind: kind === 'existing' ? kind : 'new',
    parts: listed(parts)
      .slice(0, 8)
      .map((part) => ({
        key: cut(part.key, 12),
        label: cut(part.label, 40),
        v: part.v === null || part.v === undefined ? null : within(Number(part.v), 0, 1, 0),
        text: cut(part.text, 200),
      })),
    gaps: listed(gaps)
      .slice(0, 4)
      .map(({ key, text, todo }) => ({ key: cut(key, 12), text: cut(text, 260), todo: cut(todo, 260) })),
    compare: cut(typeof compare === 'string' ? compare : compare?.text, 200),
    basis: cut(typeof basis === 'string' ? basis : baseline?.label, 160),
    history: listed(history)
      .slice(-60)
      .map(({ d, s }) => ({ d: cut(d, 10), s: within(Number(s), 1, 10, 1) })),
  };
}
