/** What was written about a meeting stands on its row: notes, entries logged just now, and those of a second row. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { textOf, type Mention, type Note } from '#book/notes/shared/note.ts';
import { _zvNoteIsTx } from '#book/notes/shared/row.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import { reachedNobody } from '#outreach/engagement/shared/contact-comm.ts';
import { isMeeting, windowOf } from '../../shared/log.ts';
import { gone, type Log } from './log.ts';
import { ownMeetingsBetween } from './meetings-between.ts';

const hour = 3_600_000;
/** An entry logged just now may be about a meeting that began so long ago, or is about to. */
const JOIN_BACK = 10 * hour;
const JOIN_AHEAD = hour / 2;
const longestText = 20_000;

const typeOf = ({ activityType, type }: Partial<Activity>): string => activityType || type || '';
const mayJoin = (type: string): boolean => _isMeetingType(type) || /call/i.test(type);

/** The meeting that an activity being logged is about: the latest of its account or person around now. */
export function sameMeeting(activity: Partial<Activity>, activities: readonly Activity[], now: number): Activity | null {
  const { dueDate, meetingStart, status, subject = '', companyId, contactId = '' } = activity;
  // "Left a voicemail" is no word on a meeting that may not have been.
  if (reachedNobody(activity)) return null;
  if (dueDate || meetingStart || status !== 'done' || !subject.trim() || !mayJoin(typeOf(activity)) || !(companyId || contactId))
    return null;
  let [latest, at] = [null as Activity | null, -Infinity];
  for (const meeting of activities) {
    const start = windowOf(meeting)?.start ?? NaN;
    const isTheirs =
      (companyId && companyId === meeting.companyId) ||
      (contactId && (contactId === meeting.contactId || meeting.contactIds?.includes(contactId)));
    const isOff = /cancel/i.test(meeting.status ?? '') || meeting.outcome === 'not_held';
    if (!meeting.id || !isMeeting(meeting) || isOff || !isTheirs) continue;
    if (start >= now - JOIN_BACK && start <= now + JOIN_AHEAD && start > at) [latest, at] = [meeting, start];
  }
  return latest;
}

/** The record on which a meeting's notes are filed. */
export function recordOf({ companyId, contactId, entityType = '', entityId = '' }: Partial<Activity>): [type: string, id: string] {
  return companyId ? ['company', companyId] : contactId ? ['contact', contactId] : [entityType, entityId];
}

interface Written {
  activity: Activity;
  note: Note;
}
export interface MeetingNotes {
  /** Each fails with a sentence. */
  addNote(given: { activityId: string; text: string; mentions?: Mention[] | undefined }): Promise<Written>;
  foldLogged(activity: Partial<Activity>): Promise<Written | null>;
  merge(fromId: string, intoId: string): Promise<{ activity: Activity; moved: number }>;
}

export function makeMeetingNotes(app: App, { markHeld }: Pick<Log, 'markHeld'>): MeetingNotes {
  const { store, log, now } = app;

  function write(meeting: Activity, text: string, mentions: Mention[] = []): Promise<Note> {
    const { companyId = '', contactId = '' } = meeting;
    const [onType, onId] = recordOf(meeting);
    const [id, written] = [newId('Note-'), new Date(now()).toISOString()];
    return store.put('note', {
      id,
      cardId: `Card-${id}`,
      entityType: onType,
      entityId: onId,
      companyId: companyId || (onType === 'company' ? onId : ''),
      contactId,
      text: text.slice(0, longestText),
      kind: 'meeting_note',
      source: 'meeting',
      activityId: meeting.id,
      activityType: meeting.activityType || 'meeting',
      mentions,
      createdAt: written,
      date: written,
    });
  }

  const addNote: MeetingNotes['addNote'] = async ({ activityId, text, mentions }) => {
    const meeting = store.get('activity', activityId);
    if (!meeting) throw new Error(gone);
    if (!text.trim()) throw new Error('Write the note first.');
    const note = await write(meeting, text, mentions);
    const hasBegun = (windowOf(meeting)?.start ?? Infinity) <= now();
    // "A no-show" tells of no meeting.
    const isWriteUp = !reachedNobody({ subject: text.slice(0, 100) });
    if (isWriteUp && meeting.status !== 'done' && hasBegun) await markHeld(meeting, { via: 'user' });
    else if (isWriteUp && meeting.status === 'done' && meeting.heldVia === 'auto')
      await store.patch('activity', activityId, { heldVia: 'user' });
    log(`[meetings] a note on "${(meeting.subject ?? '').slice(0, 70)}"`);
    return { activity: store.get('activity', activityId) ?? meeting, note };
  };

  function peopleIn(ids: readonly string[]): Mention[] {
    try {
      const people = store.findLeanIds('contact', ids);
      return people.map((person) => ({ type: 'contact', id: person.id, label: displayName('contact', person) }));
    } catch {
      return [];
    }
  }

  return {
    addNote,
    async foldLogged(activity) {
      const meeting = sameMeeting(activity, await ownMeetingsBetween(app, now() - JOIN_BACK, now() + JOIN_AHEAD), now());
      if (!meeting) return null;
      const mentions = [...peopleIn(activity.contactIds ?? []), ...(activity.mentions ?? [])];
      const text = [activity.subject, activity.notes].filter((words) => words?.trim()).join('\n\n');
      return addNote({ activityId: meeting.id, text, mentions });
    },
    async merge(fromId, intoId) {
      const [extra, kept] = [store.get('activity', fromId), store.get('activity', intoId)];
      if (!extra || !kept || fromId === intoId) throw new Error('Pick two different meetings.');
      if ((extra.companyId ?? '') !== (kept.companyId ?? '')) throw new Error('Those are on different accounts.');
      const ownType = typeOf(extra).toLowerCase();
      let moved = 0;
      for (const note of await store.find('note', { activityId: fromId })) {
        const text = textOf(note).trim();
        if (!text || text.toLowerCase() === ownType) {
          await store.remove('note', note.id).catch(() => {});
          continue;
        }
        // A transcript may be marked as one by its kind alone.
        const mark = _zvNoteIsTx(note) && { isTranscript: true };
        await store.patch('note', note.id, { activityId: intoId, kind: 'meeting_note', source: 'meeting', ...mark });
        moved += 1;
      }
      // What was written into the row itself would go with it.
      const own = extra.notes?.trim();
      if (own && own !== kept.notes?.trim()) {
        await write(kept, own);
        moved += 1;
      }
      await store.remove('activity', fromId, { reason: 'merged', into: intoId }).catch((error: unknown) => {
        throw new Error(`The extra row could not be removed: ${reasonOf(error)}`);
      });
      const [from, into] = [extra, kept].map(({ subject = '' }) => `"${subject.slice(0, 50)}"`);
      log(`[meetings] merged ${from} into ${into}, ${moved} notes moved`);
      return { activity: kept, moved };
    },
  };
}
