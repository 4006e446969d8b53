import { route, type Route } from '#core/shared/route.ts';
import type { ClosingDeal } from '#book/deals/shared/closing.ts';
import type { Quota } from '#book/deals/shared/quota.ts';
import type { StallingDeal } from '#book/deals/shared/stall.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Whether follow-ups are drafted overnight; they are unless this is false. */
    briefAutoDraft: boolean;
    /** When the user wants the brief, `HH:MM`; the drafts are ready by then. */
    briefTime: string;
    /** Standing instructions that every new draft follows. */
    followupGuidance: string;
  }
}

/** A task with whom and where it is about, on every page that lists tasks of the day. */
export interface TaskRow {
  id: string;
  subject: string;
  activityType: string;
  detail: string;
  /** The linked name and the company in one line. */
  who: string;
  linkedType: string;
  linkedId: string;
  linkedName: string;
  company: string;
  /** How the link was found. */
  linkedVia: string;
  /** Who does it in the user's place: `for Dana Ruiz`. */
  doneBy?: string;
  /** `YYYY-MM-DD`. */
  dueDate?: string;
}
export interface TodayTask extends TaskRow {
  dueDate: string;
  overdue: boolean;
  meetingTime: string;
}

export interface MeetingRow {
  title: string;
  /** As it is shown. */
  time: string;
  /** ISO. */
  start: string;
  allDay: boolean;
  location: string;
  calName: string;
  color: string;
  source: string;
  activityId: string;
  activityType: string;
  detail: string;
  linkedType: string;
  linkedId: string;
  linkedName: string;
  joinUrl: string;
  prospectType: string;
  prospectId: string;
  prospectName: string;
}

/** What came of the mails to one person. */
export interface PersonEngagement {
  opens: number;
  clicks: number;
  replies: number;
  sends: number;
  /** When the last mail really went to them, in ISO form; empty when none did. */
  lastOut: string;
  lastSubject: string;
  interest: number;
}
export interface HotRow extends PersonEngagement {
  type: 'contact' | 'lead';
  id: string;
  name: string;
  company: string;
  why: string;
}

export interface SuggestionPerson {
  type: 'lead' | 'contact';
  id: string;
  name: string;
  company: string;
  why: string;
  /** A draft to them waits already. */
  hasDraft: boolean;
  /** How much they engage. */
  w?: number;
}
export interface Idea {
  title: string;
  detail: string;
  /** Of them all; `people` holds the first. */
  count: number;
  people: SuggestionPerson[];
}

/** An AI draft that waits for the user's yes. */
export interface DraftRow {
  type: 'draft';
  id: string;
  contactId: string;
  name: string;
  company: string;
  to: string;
  subject: string;
  snippet: string;
  at: string;
}
/** A step of a sequence that no machine may take. */
export interface LinkedinTouch {
  type: 'activity';
  id: string;
  contactId: string;
  name: string;
  company: string;
  subject: string;
  /** The profile, or a search for it. */
  url: string;
  message: string;
}

export interface MorningBrief {
  /** How much there is in each part, by the key of its list. */
  summary: { [part: string]: number };
  meetings: MeetingRow[];
  today: TodayTask[];
  hot: HotRow[];
  stalling: StallingDeal[];
  closing: ClosingDeal[];
  bizIdeas: Idea[];
  drafts: DraftRow[];
  linkedin: LinkedinTouch[];
}
export const morningBrief: Route<object, { ok: true } & MorningBrief> = route('GET', '/api/morning-brief');

/** An account on which nobody is known. */
export interface UncoveredAccount {
  id: string;
  name: string;
  why: string;
}
/** What the pages of the day show beside their own lists. */
export interface BriefExtras {
  quota?: Quota | undefined;
  closing: ClosingDeal[];
  coverage: UncoveredAccount[];
  /** What a line of work adds, by its own key. */
  [pack: string]: unknown;
}
export const briefExtras: Route<object, { ok: true } & BriefExtras> = route('GET', '/api/brief/extras');

export type MuteMode = 'day' | 'forever' | 'untilContact';
export interface ItemRef {
  type: string;
  id: string;
}
export interface Muted extends ItemRef {
  name: string;
  mode: MuteMode;
}
/** `anchor` is when a person was last written to; a mute until contact ends with the next mail to them. */
export const briefAction: Route<
  {
    action: 'draft' | 'task' | 'unhot' | 'dismiss';
    items: ItemRef[];
    mode?: MuteMode | undefined;
    anchor?: string | undefined;
  },
  { ok: true; done: number; drafts?: DraftRow[] }
> = route('POST', '/api/brief/action');
export const briefMutes: Route<object, { ok: true; dismissals: Muted[] }> = route('GET', '/api/brief/dismissals');
export const unmute: Route<ItemRef, { ok: true }> = route('POST', '/api/brief/dismissals');
/** Keeps a line off the brief for so many days; with none, it is back. */
export const briefSnooze: Route<{ section: string; id: string; days: number }, { ok: true; until: string }> = route(
  'POST',
  '/api/brief/snooze',
);
export const dealGuidance: Route<{ oppId: string }, { ok: true; guidance: string }> = route('POST', '/api/deal/guidance');
export const linkedinDone: Route<{ id: string }, { ok: true }> = route('POST', '/api/linkedin-task/done');

/** A page for people outside that was read today. */
export interface ZoneActivity {
  id: string;
  name: string;
  views: number;
  questions: number;
  forms: number;
  unanswered: number;
}
export interface EveningWrap {
  suggestions: { draftsReady: number; hot: number };
  /** Of them all; the lists hold the first. */
  tasksDone: number;
  tasksOpen: number;
  tasksAhead: number;
  emailsSent: number;
  replies: number;
  dealsMoved: (ItemRef & { name: string; company: string; stage: string })[];
  done: TaskRow[];
  /** Still open though they were due. */
  open: TaskRow[];
  /** Due tomorrow or later this week. */
  ahead: TaskRow[];
  zones: ZoneActivity[];
}
export const eveningWrap: Route<object, { ok: true } & EveningWrap> = route('GET', '/api/evening-wrap');
