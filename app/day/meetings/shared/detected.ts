import { route, type Route } from '#core/shared/route.ts';
import type { BaseRecord } from '#core/shared/records.ts';

/** Someone whose name was read off the meeting's window, with who that is on file. */
export interface SeenPerson {
  name: string;
  /** The user's own line. */
  own?: boolean;
  contactId?: string;
  companyId?: string;
  title?: string;
  /** How many contacts match, when more than one does. */
  ambiguous?: number;
  colleague?: boolean;
  teamId?: string;
  invited?: boolean;
  /** In how many samples the name was read. */
  hits: number;
}
export interface Roster {
  seen: SeenPerson[];
  samples: number;
  lastAt: string;
}

/** A live meeting that the desktop shell saw by its window; its id is the `sessionId` of whoever speaks of it. */
export interface DetectedMeeting extends BaseRecord {
  app: string;
  windowTitle: string;
  title: string;
  startedAt: string;
  /** When the shell last said that it is live. */
  seenAt: string;
  endedAt?: string;
  /** What the calendar had at that time; empty for a meeting that is on none. */
  activityId: string;
  companyId: string;
  companyName: string;
  participants: { name: string }[];
  /** The row of the user's calendar that it is, when nobody put that on the books yet. */
  calendarId?: string;
  roster?: Roster;
  /** The user said no to a recording, when the window had these titles. */
  declined?: boolean;
  titles: string[];
  /** The user recorded it, which says that it was a meeting. */
  recorded?: boolean;
  /** `live`; then `logged`, `pending` until the user says whether it was a meeting, or `dropped`. */
  state: 'live' | 'logged' | 'pending' | 'dropped';
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** False once the user wants no more offers to record. */
    meetingRecordOffer?: boolean;
    /** How many offers in a row were declined. */
    meetingNoes?: number;
  }
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    detected_meeting: DetectedMeeting;
  }
}

/** A meeting that may be offered for recording. */
export interface MeetingOffer {
  sessionId: string;
  app: string;
  title: string;
  windowTitle?: string;
  activityId: string;
  companyId: string;
  companyName?: string;
  participants?: { name: string }[];
  /** It stands on the user's calendar, and not among their activities yet. */
  onCalendar?: boolean;
}
export interface MeetingEnd {
  sessionId: string;
  app: string;
  title: string;
  logged: boolean;
  pending: boolean;
  companyId: string;
  companyName: string;
  durationMin: number;
}
/** A meeting that ended and was on no calendar: the user says whether it was one. */
export type MeetingQuestion = Omit<MeetingEnd, 'logged' | 'pending'>;

interface Done {
  ok: true;
}

/** What the desktop shell tells of the windows that it sees. A meeting is opened first, and gets its `sessionId` from the answer. */
export type MeetingNotice =
  | WatchStatus
  | { state: 'open'; app: string; title: string }
  | { state: 'title'; sessionId: string; title: string }
  /** `at` is when the window was last seen, ISO. */
  | { state: 'end'; sessionId: string; at: string };
export interface WatchStatus {
  state: 'status';
  /** The access to the screen's contents, as the system names it. */
  screen: string;
  windows: number;
  /** Those of them whose title can be read. */
  titled: number;
  live: number;
  /** The ids of the live ones, so that a meeting whose end was missed is not taken for live for ever. */
  sessions: string[];
  /** The state of the reader of names. */
  ocr: string;
}
export interface Observed extends Done {
  sessionId?: string;
  /** What the page is to be told. */
  offer?: MeetingOffer;
  renamed?: { sessionId: string; title: string };
  ended?: MeetingEnd;
}
export const observeMeeting: Route<MeetingNotice, Observed> = route('POST', '/api/meeting/observe');

/** A line of text in a picture of the meeting's window, with the confidence that it was read right, from 0 to 1. */
export interface TextLine {
  t?: string;
  text?: string;
  c?: number;
}
export interface RosterSample {
  sessionId: string;
  app: string;
  title: string;
  at: string;
  width: number;
  height: number;
  lines: TextLine[];
}
export const rosterSample: Route<RosterSample, Done & { changed: boolean; seen: SeenPerson[] }> = route('POST', '/api/meeting/roster');

type Live = Pick<DetectedMeeting, 'id' | 'app' | 'title' | 'activityId' | 'companyId'> & Pick<MeetingOffer, 'onCalendar'>;
export interface LiveMeetings extends Done {
  /** False when offers are off. */
  recordOffer: boolean;
  live: Live[];
  pending: (Pick<DetectedMeeting, 'id' | 'app' | 'title' | 'companyId' | 'companyName'> & { durationMin: number })[];
}
/** What may still be offered, and what still waits for the user's word. */
export const liveMeetings: Route<object, LiveMeetings> = route('GET', '/api/meeting/live');

/** `meeting` is never offered again; `always` ends all offers, and so does the second no in a row. */
export type NoScope = 'meeting' | 'always';
export interface No {
  sessionId: string;
  app: string;
  title: string;
  scope?: NoScope;
}
export const declineRecording: Route<No, Done & { offer: boolean }> = route('POST', '/api/meeting/record-decline');
/** The user's word on a meeting that was on no calendar. */
export const confirmMeeting: Route<{ sessionId: string; log: boolean }, Done & { logged: boolean }> = route('POST', '/api/meeting/confirm');
/** Has the system ask for the permission to see the windows of other apps. */
export const requestAccess: Route<object, Done> = route('POST', '/api/meeting/request-access');

export interface RecordPrefs extends Done {
  /** False when offers are off. */
  offer: boolean;
  /** The number of meetings that the user said no to. */
  declined: number;
}
export const recordPrefs: Route<object, RecordPrefs> = route('GET', '/api/meeting/record-prefs');
/** `clear` forgets the declined meetings. */
export const changeRecordPrefs: Route<{ offer?: boolean; clear?: boolean }, RecordPrefs> = route('POST', '/api/meeting/record-prefs');

export interface RecentMeetings extends Done {
  /** The shell's last report; absent where none watches. */
  status?: Omit<WatchStatus, 'state'> & { at: string };
  recent: (DetectedMeeting & { durationMin: number })[];
}
export const recentMeetings: Route<object, RecentMeetings> = route('GET', '/api/meeting/recent');
