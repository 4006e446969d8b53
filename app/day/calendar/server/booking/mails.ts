/** What a visitor and their host are told of a booking. */
import type { App } from '#core/server/app.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import type { MailToSend } from '#mail/mailbox/shared/outgoing.ts';
import { whenOf } from '../../shared/invites.ts';
import { _bookingIcs, type Person } from '../invite/calendar-text.ts';
import { organizerOf } from '../invite/invites.ts';
import { hostOf } from './page.ts';
import { _bkFirstName, _bookingCfg } from './slots.ts';
import { type Booking, titleForVisitor } from './booking.ts';

function whenIn(time: string | number, zone: string): string {
  const form = { dateStyle: 'full', timeStyle: 'short' } as const;
  try {
    return zone
      ? `${new Date(time).toLocaleString('en-US', { ...form, timeZone: zone })} (${zone.replaceAll('_', ' ')})`
      : whenOf(time, 'en-US');
  } catch {
    return whenOf(time, 'en-US');
  }
}

/** Everybody is greeted by first name, or nobody. */
function greeting(people: readonly Person[]): string {
  const names = people.map(({ name = '', email }) => /^\p{L}{2}.*/u.exec(firstNameOf(name))?.[0] || _bkFirstName(email));
  if (names.some((name) => !name)) return people.length > 1 ? 'Hi all,' : 'Hi,';
  return `Hi ${names.length > 1 ? `${names.slice(0, -1).join(', ')} and ${names.at(-1)}` : names[0]},`;
}

export async function confirmation(app: App, booking: Booking, meeting: Activity): Promise<MailToSend> {
  const config = app.loadConfig();
  const [host, { location }] = [hostOf(config), _bookingCfg(config)];
  const people = [{ name: booking.name, email: booking.email }, ...booking.guests];
  const { meetingStart = '', meetingEnd = '' } = meeting;
  const subject = titleForVisitor(app, booking.name);
  const text = _bookingIcs(
    {
      uid: `${meeting.id}@zovira`,
      start: Date.parse(meetingStart),
      end: Date.parse(meetingEnd),
      subject,
      description: booking.note,
      location,
      ...(await organizerOf(app)),
      attendees: people,
    },
    app.now(),
  );
  const words = [
    greeting(people),
    `Your meeting with ${host.name} is booked: ${whenIn(meetingStart, booking.zone)}.`,
    location && `Where: ${location}`,
    'The invitation is attached: open it to put the meeting on your calendar. To change the time, just reply to this email.',
    host.name,
  ];
  return {
    purpose: 'service',
    to: people.map(({ email }) => email),
    subject: `Booked: ${subject}`,
    text: words.filter(Boolean).join('\n\n'),
    calendar: { method: 'REQUEST', text },
    attachments: [{ name: 'invite.ics', mime: 'text/calendar; method=REQUEST; charset=UTF-8', data: Buffer.from(text).toString('base64') }],
    track: false,
  };
}

/** This computer was off or asleep from when the time was picked until it had come. */
const wasMissed = (app: App, { start }: Booking): boolean => start < app.now();

export function apology(app: App, booking: Booking, url = ''): MailToSend {
  const { name } = hostOf(app.loadConfig());
  const when = Number.isNaN(booking.start) ? 'The time that you picked' : whenIn(booking.start, booking.zone);
  const [subject, why] = wasMissed(app, booking)
    ? ['Your booking reached me too late', `You picked ${when}, and I saw it only after that. I am sorry about that.`]
    : ['That time was just taken', `${when} is not free any more: somebody was a moment faster. I am sorry about that.`];
  const words = [greeting([booking]), why, `These times are open now: ${url}`, name];
  return { purpose: 'service', to: [booking.email], subject, text: words.filter(Boolean).join('\n\n'), track: false };
}

/** Without a meeting it tells who came too late. */
export function notice(app: App, booking: Booking, meeting: Activity | null): MailToSend {
  const { name, email, note, guests, start } = booking;
  const missed = !meeting && wasMissed(app, booking);
  const why = missed ? 'and this computer was not on to confirm it before then' : 'which was not free any more';
  const words = [
    meeting
      ? `${name} (${email}) booked ${whenIn(meeting.meetingStart ?? '', '')}.`
      : `${name} (${email}) wanted ${Number.isNaN(start) ? 'a time' : whenIn(start, '')}, ${why}.`,
    guests.length > 0 && `With: ${guests.map((guest) => guest.email).join(', ')}`,
    note,
    meeting ? 'The meeting is on your calendar in zovira.' : 'They were asked to pick another time.',
  ];
  const to = [hostOf(app.loadConfig()).email];
  return {
    purpose: 'service',
    to,
    subject: `${meeting ? 'New booking' : missed ? 'Missed booking' : 'Came too late'}: ${name}`,
    text: words.filter(Boolean).join('\n\n'),
    track: false,
  };
}
