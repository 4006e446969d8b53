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

function heldOn(meeting: Activity): string {
  if (meeting.allDay) return dayOfMeeting(meeting);
  return localDay(new Date(windowOf(meeting)?.start ?? instantOf(meeting.completedAt || meeting.date || '')));
}

/** What a correction changes. */
interface Correction {
  /** So many days later. */
  days: number;
  /** The account that it goes to, where that is another one. */
  home: Home | null;
}

function worksAt(app: App, contactId: string, { id }: Home): boolean {
  const { companyId, partnerId } = app.store.get('contact', contactId) ?? {};
  return [companyId, partnerId].includes(id);
}

/** The fields that put a row on an account. A person of the other one would keep it on that account's page. */
function placeOn(app: App, { contactId }: Pick<Activity, 'contactId'>, home: Home | null): object {
  if (!home) return {};
  const isOther = contactId && !worksAt(app, contactId, home);
  return { entityType: home.type, entityId: home.id, companyId: home.id, ...(isOther && { contactId: undefined }) };
}

/** What a meeting says of its people, its deal and what comes after it, once it stands on another account. */
function ofAccount(app: App, meeting: Activity, home: Home): Partial<Activity> {
  const deal = app.store.get('opportunity', meeting.opportunityId || meeting.oppId || '');
  // Whoever was invited and works there is who it was with.
  const people = [...new Set([...(meeting.contactIds ?? []), ...invitedOnFile(app, meeting)])].filter((id) => worksAt(app, id, home));
  return {
    // It names the other account, also in the mail to its people.
    afterPlan: undefined,
    ...((meeting.contactIds || people.length > 0) && { contactIds: people }),
    ...(deal && deal.companyId !== home.id && { opportunityId: undefined, oppId: undefined }),
  };
}

function corrected(app: App, meeting: Activity, { days, home }: Correction): Partial<Activity> {
  return {
    ...Object.fromEntries(datesOfMeeting.map((field) => [field, shifted(meeting[field], days)])),
    // Whoever names the day says that it was held, though its hour may still be to come.
    ...(days && meeting.heldVia === 'auto' && { heldVia: 'user' }),
    ...placeOn(app, meeting, home),
    ...(home && ofAccount(app, meeting, home)),
  };
}

async function notesOf({ store }: App, { id, transcriptId }: Activity): Promise<Note[]> {
  const transcript = transcriptId ? store.get('note', transcriptId) : null;
  const found = [...(await store.find('note', { activityId: id })), ...(transcript ? [transcript] : [])];
  return [...new Map(found.map((note) => [note.id, note])).values()];
}

/** Without an account they stand on its person or lead. */
async function tasksOf({ store }: App, meeting: Activity): Promise<Activity[]> {
  const { contactId = '', entityId = '' } = meeting;
  const standsOn = accountOf(meeting) ? { companyId: accountOf(meeting) } : contactId ? { contactId } : { entityId };
  return store.find('activity', { ...standsOn, sourceMeetingId: meeting.id });
}

/** Moves a meeting to the day on which it was held, and to the right account; its transcript, its notes and its tasks go along. */
export async function correct(
  app: App,
  { activityId, date, companyId }: { activityId: string; date?: string | undefined; companyId?: string | undefined },
): Promise<{ subject: string; changed: string[] }> {
  const { store } = app;
  const meeting = store.get('activity', activityId);
  if (!meeting) throw new Error(gone);
  if (date && date > localDay(new Date(app.now()))) throw new Error('That day is still to come: pick the day on which it was held.');
  const account = companyId ? app.use(notes).homeOf(companyId) : null;
  if (companyId && !account) throw new Error('That account is not on the books any more.');
  const was = heldOn(meeting);
  const days = date && was ? Math.round((noon(date) - noon(was)) / 86_400_000) : 0;
  const home = account && account.id !== accountOf(meeting) ? account : null;

  const onNotes = await notesOf(app, meeting);
  const tasks = home ? await tasksOf(app, meeting) : [];
  const transcript = meeting.transcriptId ? store.get('transcript', meeting.transcriptId) : null;
  const stamps = { reason: 'the meeting was corrected' };
  await store.patch('activity', activityId, corrected(app, meeting, { days, home }), stamps);
  if (transcript) {
    const endedAt = shifted(transcript.endedAt || transcript.createdAt, days);
    await store.patch('transcript', transcript.id, { ...(endedAt && { endedAt }), ...(home && { companyId: home.id }) }, stamps);
  }
  for (const { id, date: written, meetingDate, contactId } of onNotes) {
    const dates = { date: shifted(written, days), ...(meetingDate && { meetingDate: shifted(meetingDate, days) }) };
    await store.patch('note', id, { ...dates, ...placeOn(app, { ...(contactId && { contactId }) }, home) }, stamps);
  }
  for (const task of tasks) await store.patch('activity', task.id, placeOn(app, task, home), stamps);
  return {
    subject: meeting.subject ?? '',
    changed: [...(days && date ? [`held on ${nearDay(date)}`] : []), ...(home ? [`on ${home.name}`] : [])],
  };
}
