import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { placeOn } from '#day/calendar/shared/activity-routes.ts';
import type { Attendee, Meeting } from '#day/calendar/shared/meeting.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { JobContext } from '../door.ts';

const fields = ['subject', 'startsAt', 'endsAt', 'attendees', 'organizer', 'from', 'prepAt', 'rec', 'loggedAs', 'doneAt'] as const;

type Place = Pick<Activity, 'entityType' | 'entityId' | 'companyId' | 'contactId' | 'opportunityId'>;
export type CalendarRow = Lite<(typeof fields)[number]> & Place;

/**
 * The meetings that stand on a calendar or in a mail alone, with the record that each is about in the fields of an activity.
 * Of one that was logged its activity tells whether it was held; one that the user declined was none.
 */
export async function calendarRows({ app, rows }: JobContext): Promise<CalendarRow[]> {
  const own = _ownMailIdentity(app.loadConfig()).emails;
  const found: CalendarRow[] = [];
  const hasDeclined = (attendees: string): boolean =>
    attendees.includes('"declined"') &&
    (JSON.parse(attendees) as Attendee[]).some(({ email, response }) => response === 'declined' && own.includes(email.toLowerCase()));
  await eachInSteps(await rows(tableName('meeting'), fields), (row) => {
    // Off the day before it began: its organizer moved it or called it off.
    const isOff = row.doneAt && Date.parse(text(row.doneAt)) < Date.parse(text(row.startsAt));
    if (row.loggedAs || isOff || hasDeclined(text(row.attendees))) return;
    const { type = '', ...record } = JSON.parse(text(row.rec) || '{}') as Partial<NonNullable<Meeting['rec']>> & { companyId?: string };
    const place: Place = record.id ? placeOn(type, { ...record, id: record.id }) : {};
    found.push({ ...row, ...place });
  });
  return found;
}
