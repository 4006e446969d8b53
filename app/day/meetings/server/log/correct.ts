import type { App } from '#core/server/app.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { notes, type Home } from '#book/notes/server/door.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { dayOfMeeting, windowOf } from '../../shared/log.ts';
import { accountOf, gone, invitedOnFile } from './log.ts';

/** The same time of day, so many days later; a bare day stays one. */
function shifted(value: string | undefined, days: number): string | undefined {
  const at = new Date(instantOf(value ?? ''));
  if (!value || !days || Number.isNaN(at.getTime())) return value;
  at.setDate(at.getDate() + days);
  return value.length === 10 ? localDay(at) : at.toISOString();
}

const datesOfMeeting = ['meetingStart', 'meetingEnd', 'completedAt', 'date', 'dueDate', 'endDate'] as const;
const noon = (day: string): number => Date.parse(`${day}T12:00`);

/** Moves a meeting to the day on which it was held, and to the right account; its transcript, its notes and its tasks go along. */
export async function correct(
  app: App,
  { activityId, date, companyId }: { activityId: string; date?: string | undefined; companyId?: string | undefined },
): Promise<{ subject: string; changed: string[] }> {
  const { store } = app;
  const meeting = store.get('activity', activityId);
  if (!meeting) throw new Error(gone);
  if (date && date > localDay(new Date(app.now()))) throw new Error('That day is still to come: pick the day on which it was held.');
  const home = companyId ? app.use(notes).homeOf(companyId) : null;
  if (companyId && !home) throw new Error('That account is not on the books any more.');
  const was = meeting.allDay
    ? dayOfMeeting(meeting)
    : localDay(new Date(windowOf(meeting)?.start ?? instantOf(meeting.completedAt || meeting.date || '')));
  const days = date && was ? Math.round((noon(date) - noon(was)) / 86_400_000) : 0;
  const moves = home !== null && home.id !== accountOf(meeting);

  const isTheirs = (contactId: string): boolean => {
    const { companyId: company, partnerId } = store.get('contact', contactId) ?? {};
    return home !== null && [company, partnerId].includes(home.id);
  };
  /** A person of the other account would keep the row on that account's page. */
  const place = (on: Pick<Activity, 'contactId'>, { type, id }: Home): object => ({
    entityType: type,
    entityId: id,
    companyId: id,
    ...(on.contactId && !isTheirs(on.contactId) && { contactId: undefined }),
  });
  const dealOf = ({ opportunityId, oppId }: Activity) => store.get('opportunity', opportunityId || oppId || '');
  // Whoever was invited and works there is who it was with.
  const people = [...new Set([...(meeting.contactIds ?? []), ...invitedOnFile(app, meeting)])].filter(isTheirs);
  const stamps = { reason: 'the meeting was corrected' };

  const onNotes = [
    ...(await store.find('note', { activityId })),
    ...[meeting.transcriptId ? store.get('note', meeting.transcriptId) : null].filter((note) => note !== null),
  ];
  // Without an account they stand on its person or lead.
  const { contactId = '', entityId = '' } = meeting;
  const standsOn = accountOf(meeting) ? { companyId: accountOf(meeting) } : contactId ? { contactId } : { entityId };
  const tasks = moves ? await store.find('activity', { ...standsOn, sourceMeetingId: activityId }) : [];
  const transcript = meeting.transcriptId ? store.get('transcript', meeting.transcriptId) : null;
  await store.patch(
    'activity',
    activityId,
    {
      ...Object.fromEntries(datesOfMeeting.map((field) => [field, shifted(meeting[field], days)])),
      // Whoever names the day says that it was held, though its hour may still be to come.
      ...(days && meeting.heldVia === 'auto' && { heldVia: 'user' }),
      ...(moves && {
        ...place(meeting, home),
        // It names the other account, also in the mail to its people.
        afterPlan: undefined,
        ...((meeting.contactIds || people.length > 0) && { contactIds: people }),
        ...(dealOf(meeting) && dealOf(meeting)?.companyId !== home.id && { opportunityId: undefined, oppId: undefined }),
      }),
    } as Partial<Activity>,
    stamps,
  );
  if (transcript) {
    const endedAt = shifted(transcript.endedAt || transcript.createdAt, days);
    await store.patch('transcript', transcript.id, { ...(endedAt && { endedAt }), ...(moves && { companyId: home.id }) }, stamps);
  }
  for (const { id, date: written, meetingDate, contactId } of new Map(onNotes.map((note) => [note.id, note])).values()) {
    const dates = { date: shifted(written, days), ...(meetingDate && { meetingDate: shifted(meetingDate, days) }) };
    await store.patch('note', id, { ...dates, ...(moves && place({ ...(contactId && { contactId }) }, home)) } as Partial<Note>, stamps);
  }
  if (home) for (const task of tasks) await store.patch('activity', task.id, place(task, home) as Partial<Activity>, stamps);
  return {
    subject: meeting.subject ?? '',
    changed: [...(days && date ? [`held on ${nearDay(date)}`] : []), ...(moves ? [`on ${home.name}`] : [])],
  };
}
