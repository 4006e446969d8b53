import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { revealPanel, shownPanel } from '#core/page/panels.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Refused } from '#core/shared/route.ts';
import {
  planTimes,
  type DayBuyer,
  type DayHome,
  type DayLabel,
  type DayPlan,
  type DayProof,
  type DaySummary,
} from '../../shared/day-flow.ts';
import type { BreakRow, PlannedStop, StopRow } from '../../shared/plan.ts';
import type { Break } from '../../shared/showing-day.ts';
import { fillNext } from '../home-slot.ts';
import { leftPage } from '../left-page.ts';

export const panelKey = 'showing-day';

export interface Plan {
  rows: (StopRow | BreakRow)[];
  range: string;
  stops: PlannedStop[];
}
/** What the user set for one home. */
export interface HomeMeta {
  note?: string;
  confirm?: boolean;
  at?: string;
  mins?: number;
  /** Nobody chose its start: it only stays there while its end is moved. */
  isHeld?: boolean;
}
/** Whom and what a day begins with; `who` is words that name the buyer. */
export interface Opening {
  contactId?: string;
  /** Several who come along together. */
  contactIds?: string[];
  zoneId?: string;
  who?: string;
  homes?: unknown[];
}
export interface Flow {
  step: 1 | 2 | 3 | 4;
  q: string;
  buyers?: DayBuyer[];
  buyer?: DayBuyer;
  tab: 'zone' | 'search';
  search: string;
  homes?: DayHome[];
  /** What could not be read, in place of the buyers or the homes. */
  unread?: string;
  picked: DayHome[];
  meta: { [homeId: string]: HomeMeta };
  date: string;
  start: string;
  mins: number;
  breaks: Break[];
  plan?: Plan | undefined;
  busy: boolean;
  result?: DayProof;
  error: string;
  /** What the user came with, for as long as the buyer may still change. */
  opening: Opening;
  preIds?: string[] | undefined;
}
export interface DayPage {
  id: string;
  summary?: ({ ok: true } & DaySummary) | Refused;
  others: DayLabel[];
}

/** What the page shows: the way to a new day, or one that stands. */
export const sheet: {
  flow?: Flow | undefined;
  day?: DayPage | undefined;
  /** A plan that was left before its day was made: the next one's first step offers it. */
  left?: Flow | undefined;
  paint(): void;
} = { paint: () => undefined };

/** Puts another plan, or none, in the place of the one that is up. */
export function changeFlow(next?: Flow): void {
  const { flow } = sheet;
  if (flow?.picked.length && !flow.result) sheet.left = flow;
  sheet.flow = next;
}

/** Today, where that is a Saturday. */
function comingSaturday(): string {
  const day = new Date();
  day.setDate(day.getDate() + ((6 - day.getDay() + 7) % 7));
  return localDay(day);
}

export function newFlow(opening: Opening = {}): Flow {
  return {
    opening,
    step: 1,
    q: '',
    tab: 'zone',
    search: '',
    picked: [],
    meta: {},
    date: comingSaturday(),
    start: '10:00',
    mins: 25,
    breaks: [],
    busy: false,
    error: '',
  };
}

export const isShown = (): boolean => shownPanel() === panelKey;

/** Takes the main area, and notes whose it was. */
export async function showSheet(): Promise<void> {
  if (isShown()) return sheet.paint();
  leftPage.key = shownPanel() || leftPage.key;
  await on.goPanel(panelKey);
}

/** Gives the main area back as it was left. */
export function _sdfClose(): void {
  changeFlow();
  sheet.day = undefined;
  if (isShown() && !revealPanel(leftPage.key)) void on.goPanel('summary');
  void fillNext();
}

/** The homes in the order of the last plan, then those that it doesn't hold yet. */
export function planOf({ picked, meta, start, mins, breaks, plan }: Flow): DayPlan {
  const placed = plan?.stops.map(({ id }) => id) ?? [];
  const place = ({ id }: DayHome): number => (placed.includes(id) ? placed.indexOf(id) : placed.length);
  const homes = picked
    .toSorted((a, b) => place(a) - place(b))
    .map(({ id, type }) => {
      const { note = '', confirm = true, at, mins: own } = meta[id] ?? {};
      return { id, type, note, confirm, ...(at && { at }), ...(own && { mins: own }) };
    });
  return { homes, start, mins, breaks };
}

let waiting: ReturnType<typeof setTimeout> | undefined;
let latest = 0;
/** Works the times out anew once the settings rest; a plan that was overtaken is dropped. */
export function askPlan(flow: Flow): void {
  clearTimeout(waiting);
  const turn = ++latest;
  waiting = setTimeout(async () => {
    const answer = await ask(planTimes, planOf(flow));
    if (turn !== latest || sheet.flow !== flow) return;
    if (answer.ok) flow.plan = answer;
    flow.error = answer.ok ? '' : answer.error || 'Could not work out the times.';
    sheet.paint();
  }, 120);
}
