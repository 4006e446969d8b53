// What is on file of a deal's meetings, and which steps to a decision it has taken.
import type { App } from '#core/server/app.ts';
import { _zvNoteIsTx } from '#book/notes/shared/row.ts';
import { isAmongUs, type Activity } from '#book/notes/shared/activity.ts';
import { noteTime } from '#book/notes/shared/note-when.ts';
import { notesOn } from '#book/notes/server/door.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { noteBehind } from '#book/notes/shared/promise.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { accountOf, type Opportunity } from '../../shared/opportunity.ts';
import type { Milestones, MeetingEvidence, MeetingSources } from '../../shared/rating-routes.ts';
import { happenedAt } from '../stall-signals.ts';
import type { MeetingSignals } from './factors.ts';
import { accountFile, type OnFile, tellsOf } from './on-file.ts';

const dayMs = 86_400_000;
const meets = /meet|demo|visit|on-?site/i;

export interface DealSignals {
  meetings: MeetingSignals;
  sources: MeetingSources;
  milestones: Milestones;
  /** Whether anything is on file that could tell of a meeting. */
  isKnown: boolean;
}

export interface Found extends MeetingEvidence {
  time: number;
  /** What tells of it is on the timeline already. */
  activityId?: string;
}

function sourceOf(activity: Activity): MeetingEvidence['kind'] {
  if (activity.loggedAt) return 'logged';
  if (noteBehind(activity)) return 'note';
  if (activity.transcriptId) return 'transcript';
  return activity.source === 'meeting-watch' ? 'detected' : 'logged';
}

const startOf = ({ meetingStart, dueDate }: Activity): number => Date.parse(meetingStart || dueDate || '') || 0;

/** A meeting may be logged, recorded and noted: of one day the first that tells of it counts. */
function eachOnce(found: readonly Found[]): Found[] {
  const days = new Set<string>();
  return found.filter(({ time }) => {
    const day = localDay(new Date(time));
    return !days.has(day) && days.add(day);
  });
}

const order = ['logged', 'transcript', 'detected', 'note', 'document'];

/** The meetings that were held by what is on file, the newest first. */
export function meetingsIn({ activity, note, document }: OnFile, now: number): Found[] {
  const meetings = activity.filter(({ activityType = '' }) => meets.test(activityType));
  // What was written down of one of them, perhaps days later, tells of no other.
  const known = new Set(meetings.map(({ id }) => id));
  const found = [
    ...meetings
      .filter((one) => !isAmongUs(one))
      .map((one): Found => ({
        time: happenedAt(one, now),
        at: '',
        kind: sourceOf(one),
        label: one.subject || 'Meeting',
        activityId: one.id,
      })),
    ...note
      .filter((one) => _zvNoteIsTx(one) && !one.system && !known.has(one.activityId ?? ''))
      .map((one): Found => ({ time: noteTime(one, now), at: '', kind: 'transcript', label: one.title || 'Transcript' })),
    ...document
      .filter(({ filename, name }) => ofMeeting.test(filename || name || ''))
      .map(({ filename, name, uploadedAt, createdAt }): Found => ({
        time: Date.parse(uploadedAt || createdAt || ''),
        at: '',
        kind: 'document',
        label: filename || name || '',
      })),
  ];
  return eachOnce(
    found.filter(({ time }) => time > 0 && time <= now).toSorted((a, b) => order.indexOf(a.kind) - order.indexOf(b.kind)),
  ).toSorted((a, b) => b.time - a.time);
}
export const evidenceOf = ({ time, kind, label }: Found): MeetingEvidence => ({
  at: new Date(time).toISOString(),
  kind,
  label: label.slice(0, 120),
});

const agreedSecrecy = /\b(?:signed (?:the |an |our )?(?:nda|non-?disclosure)|(?:nda|non-?disclosure agreement) (?:is |was )?signed)\b/i;
const namesSecrecy = /(?<!\p{L})(?:nda|non[-_ ]?disclosure)(?!\p{L})/iu;
const ofMeeting = /(?<!\p{L})(?:minutes|meeting[-_ ]?(?:notes|summary)|call[-_ ]?notes|transcript)(?!\p{L})/iu;

const eachRecord = <Type extends { id: string }>(...lists: Type[][]): Type[] => [
  ...new Map(lists.flat().map((one) => [one.id, one])).values(),
];

export async function signalsOf({ store, use, now: clock }: App, deal: Opportunity): Promise<DealSignals> {
  const now = clock();
  const companyId = accountOf(deal);
  const entityId = [deal.id];
  const [ofAccount, ownActivities, ownNotes, ownDocuments] = await Promise.all([
    companyId ? use(accountFile)(companyId) : { activity: [], note: [], document: [] },
    store.findAny('activity', { entityId, opportunityId: entityId, oppId: entityId }),
    notesOn(store, 'opportunity', deal.id),
    store.findAny('document', { entityId }),
  ]);
  const activities = eachRecord(ofAccount.activity, ownActivities);
  const allNotes = eachRecord(ofAccount.note, ownNotes);
  const documents = eachRecord(ofAccount.document, ownDocuments);
  const own = activities.filter((activity) => tellsOf(deal.id, activity));
  const notes = allNotes.filter((note: Note) => tellsOf(deal.id, note) && !note.system);

  const found = meetingsIn({ activity: own, note: notes, document: documents }, now);

  const booked = own.filter((one) => one.status !== 'cancelled' && !happenedAt(one, now) && startOf(one) > now);
  const bookedMeetings = booked.filter((one) => meets.test(one.activityType ?? '') && !isAmongUs(one));
  const next = Math.min(...bookedMeetings.map(startOf));
  const count = (kind: MeetingEvidence['kind']): number => found.filter((one) => one.kind === kind).length;
  const isOn = (words: RegExp, all: readonly Activity[]): boolean =>
    all.some(({ activityType, subject }) => words.test(`${activityType} ${subject}`));
  const past = own.filter((one) => happenedAt(one, now) > 0);
  return {
    // A task that is still to be done says nothing of meetings.
    isKnown: found.length + bookedMeetings.length > 0 || activities.some((one) => happenedAt(one, now) > 0),
    meetings: {
      meetingCount: found.length,
      upcomingCount: bookedMeetings.length,
      daysSinceLast: found[0] ? Math.floor((now - found[0].time) / dayMs) : null,
      daysToNext: bookedMeetings.length ? Math.floor((next - now) / dayMs) : null,
    },
    sources: {
      logged: count('logged'),
      fromNotes: count('note'),
      fromTranscripts: count('transcript'),
      fromDetected: count('detected'),
      fromDocuments: count('document'),
      evidence: found.slice(0, 20).map(evidenceOf),
      companyId,
    },
    milestones: {
      nda:
        documents.some(({ filename, name }) => namesSecrecy.test(filename || name || '')) ||
        notes.some((note) => agreedSecrecy.test(textOf(note))),
      discovery: isOn(/discovery/i, past),
      discoveryBooked: isOn(/discovery/i, booked),
      demoHeld: isOn(/\bdemo/i, past),
      demoBooked: isOn(/\bdemo/i, booked),
    },
  };
}
