import type { App } from '#core/server/app.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import type { Timed } from '#day/start/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { everyoneAt, type Meeting, namesOfActivity, namesOfMeeting } from '../shared/meeting.ts';
import { nameOfMeeting } from '../shared/meeting-name.ts';
import { startingBetween } from './starting.ts';

const hour = 3_600_000;

/** The meetings between two moments that a calendar or an invitation holds and that are not on the books; each once. */
export async function calendarMeetings(app: Pick<App, 'store' | 'use'>, from: number, to: number): Promise<Meeting[]> {
  const { store } = app;
  const isOwn = ownOnes(app);
  const onBooks = (await startingBetween(store, 'activity', from, to)).filter(isOwn);
  const known = new Set(onBooks.flatMap(namesOfActivity));
  const found = (await startingBetween(store, 'meeting', from, to)).filter((meeting) => {
    if (!isOwn(meeting)) return false;
    const names = namesOfMeeting(meeting);
    const isKnown = names.some((name) => known.has(name));
    for (const name of names) known.add(name);
    return !isKnown && !meeting.doneAt && !meeting.loggedAs;
  });
  return found.map((meeting) => ({ ...meeting, subject: nameOfMeeting(meeting) }));
}

/** Those of a day, `YYYY-MM-DD`. */
export function calendarMeetingsOn(app: Pick<App, 'store' | 'use'>, date: string): Promise<Meeting[]> {
  return calendarMeetings(app, Date.parse(`${date}T00:00`), Date.parse(`${date}T24:00`) - 1);
}

/** Whom a meeting is with, as far as its calendar says; somebody on file is called as there. */
export function peopleOf({ store, use, loadConfig }: Pick<App, 'store' | 'use' | 'loadConfig'>, meeting: Meeting): string {
  if (meeting.rec?.name) return meeting.rec.name;
  const own = [..._ownMailIdentity(loadConfig()).emails, meeting.mine && meeting.organizer?.email.toLowerCase()];
  const [first, ...others] = everyoneAt(meeting).filter(({ email }) => email && !own.includes(email.toLowerCase()));
  if (!first) return meeting.from ?? '';
  const known = store.get('contact', use(notes).getContactIdByEmail(first.email.toLowerCase()) ?? '');
  const name = (known && displayName('contact', known)) || first.name || first.email;
  return `${name}${others.length ? ` and ${others.length} more` : ''}`;
}

/** What the user's calendars have on a day, for the page that shows it. */
export async function dayEntries(date: string, app: App): Promise<Timed[]> {
  return (await calendarMeetingsOn(app, date)).map((meeting) => {
    const { id, subject, startsAt = '', endsAt = '', url, rec } = meeting;
    const [start, end] = [Date.parse(startsAt), Date.parse(endsAt)];
    return {
      start,
      entry: {
        of: 'meetings',
        kind: 'Meeting',
        time: [start, ...(end > start ? [end] : [])].map((at) => _clock(at)).join(' – '),
        title: subject || 'Meeting',
        sub: peopleOf(app, meeting) || firstText(meeting, 'calendar'),
        ...(rec?.type && { ref: { type: rec.type, id: rec.id } }),
        ...(url && { url }),
        ...((end > start ? end : start + hour) < app.now() && { past: true }),
        ackId: id,
      },
    };
  });
}
