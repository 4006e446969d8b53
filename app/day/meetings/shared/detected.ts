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
  endedAt?: string;
  /** What the calendar had at that time; empty for a meeting that is on none. */
  activityId: string;
  companyId: string;
  companyName: string;
  participants: { name: string }[];
  roster?: Roster;
  /** The user said no to a recording. */
  declined?: boolean;
  /** `live`; then `logged`, `pending` until the user says whether it was a meeting, or `dropped`. */
  state: 'live' | 'logged' | 'pending' | 'dropped';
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
type Live = Pick<DetectedMeeting, 'id' | 'app' | 'title' | 'activityId' | 'companyId'>;
export interface LiveMeetings extends Done {
  /** False when offers are off. */
  recordOffer: boolean;
  live: Live[];
  pending: (Pick<DetectedMeeting, 'id' | 'app' | 'title' | 'companyId' | 'companyName'> & { durationMin: number })[];
}
export const liveMeetings: Route<object, LiveMeetings> = route('GET', '/api/meeting/live');
