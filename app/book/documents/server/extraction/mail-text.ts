import { readFile, stat } from 'node:fs/promises';
import type ICAL from 'ical.js';
import type { App } from '#core/server/app.ts';
import { whenOf } from '#day/calendar/shared/invites.ts';
import { _tzNormalize, momentIn } from '#day/calendar/shared/time-zones.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { Extraction } from '../../shared/extraction.ts';
import { _emlIsEml } from '../../shared/file-kind.ts';
import type { Invite } from '../../shared/invite.ts';
import { extractText } from './extract-text.ts';

/** The moment at which a zone's clocks show this time; nothing for an unknown zone. */
function inZone({ year, month, day, hour, minute, second }: ICAL.Time, tzid: string): Date | undefined {
  const zone = _tzNormalize(tzid);
  return zone ? new Date(momentIn(zone, Date.UTC(year, month - 1, day, hour, minute, second))) : undefined;
}

/** Empty for a time that is missing or can't be read. */
function timeOf(property: ICAL.Property | null): string {
  try {
    const time = property?.getFirstValue() as ICAL.Time;
    const tzid = time.zone.tzid === 'floating' && !time.isDate && property?.getFirstParameter('tzid');
    return ((tzid && inZone(time, tzid)) || time.toJSDate()).toISOString();
  } catch {
    return '';
  }
}

const addressIn = (value: unknown): string =>
  String(value ?? '')
    .replace(/^mailto:/i, '')
    .toLowerCase();

/** The first event of a calendar; null when there is none with a start. */
export async function _emlInviteFrom(calendar: string): Promise<Invite | null> {
  const { default: ical } = await import('ical.js');
  try {
    const whole = ical.Component.fromString(calendar);
    const event = whole.getFirstSubcomponent('vevent');
    const startsAt = timeOf(event?.getFirstProperty('dtstart') ?? null);
    if (!event || !startsAt) return null;
    const text = (name: string, of = event): string =>
      String(of.getFirstPropertyValue(name) ?? '')
        .replaceAll('\n', ' ')
        .trim();
    return {
      uid: text('uid'),
      method: text('method', whole).toUpperCase() || 'PUBLISH',
      summary: text('summary'),
      location: text('location'),
      organizer: addressIn(text('organizer')),
      status: text('status').toUpperCase(),
      sequence: Number.parseInt(text('sequence'), 10) || 0,
      allDay: (event.getFirstPropertyValue('dtstart') as ICAL.Time).isDate,
      startsAt,
      endsAt: timeOf(event.getFirstProperty('dtend')),
      attendees: event.getAllProperties('attendee').map((one) => ({
        email: addressIn(one.getFirstValue()),
        name: one.getFirstParameter('cn') ?? '',
        partstat: (one.getFirstParameter('partstat') ?? '').toUpperCase(),
      })),
    };
  } catch {
    return null;
  }
}

const dayOrTime = ({ allDay, startsAt }: Invite): string => (allDay ? localDay(new Date(startsAt)) : whenOf(startsAt));

const largestMail = 40 * 1024 ** 2;

/** A mail file as text: its headers, its letter, the names of its files and the meeting it invites to. */
export async function _emlExtractFromPath(app: App, path: string): Promise<Extraction & { invite?: Invite }> {
  if ((await stat(path)).size > largestMail) return { text: '', method: 'eml', error: 'This email is too large to be read here.' };
  const { parseMessage, _emlStripHtml } = app.use(mailReading);
  const { headers, body, plainAll, html, attachments } = parseMessage(await readFile(path));
  const calendar = attachments.find((file) => file.calendar && file.b64)?.b64;
  const invite = calendar ? await _emlInviteFrom(Buffer.from(calendar, 'base64').toString()) : null;
  const files = attachments.filter((file) => !file.inline && !file.calendar).map(({ name }) => name);
  const head = [
    ...['From', 'To', 'Cc', 'Subject', 'Date'].map((name) => [name, headers.get(name.toLowerCase())]),
    ['Attachments', files.join(', ')],
    ['Meeting', invite && [invite.summary, dayOrTime(invite), invite.location].filter(Boolean).join(' · ')],
  ].flatMap(([name, value]) => (value ? `${name}: ${value}` : []));
  const letter = [plainAll ?? body, _emlStripHtml(html)].reduce((one, other) => (other.length > 1.5 * one.length ? other : one));
  return { text: `${head.join('\n')}\n\n${letter}`.trim(), method: 'eml', ...(invite && { invite }) };
}

/** What people read in a file: its text by its format, and of a mail its letter, not its source. */
export async function textToRead(app: App, path: string, mimeType: string, filename: string): Promise<Extraction> {
  return _emlIsEml(filename, mimeType) ? _emlExtractFromPath(app, path) : extractText(path, mimeType, filename);
}
