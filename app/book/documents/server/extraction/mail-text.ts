import { readFile, stat } from 'node:fs/promises';
import type ICAL from 'ical.js';
import type { App } from '#core/server/app.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { Extraction } from '../../shared/extraction.ts';
import type { Invite } from '../../shared/invite.ts';

/** The zones that Windows names most often in an invitation that doesn't define them. */
const windowsZones = new Map(
  Object.entries({
    Pacific: 'America/Los_Angeles',
    Mountain: 'America/Denver',
    Central: 'America/Chicago',
    Eastern: 'America/New_York',
    GMT: 'Europe/London',
    'W. Europe': 'Europe/Berlin',
    Romance: 'Europe/Paris',
    'Central Europe': 'Europe/Budapest',
    'Central European': 'Europe/Warsaw',
    India: 'Asia/Kolkata',
    China: 'Asia/Shanghai',
    Tokyo: 'Asia/Tokyo',
    'AUS Eastern': 'Australia/Sydney',
  }).map(([name, zone]) => [`${name} Standard Time`, zone]),
);

/** The moment at which a zone's clocks show this time; nothing for an unknown zone. */
function inZone({ year, month, day, hour, minute, second }: ICAL.Time, tzid: string): Date | undefined {
  const wall = Date.UTC(year, month - 1, day, hour, minute, second);
  try {
    const format = new Intl.DateTimeFormat('sv', { timeZone: windowsZones.get(tzid) ?? tzid, dateStyle: 'short', timeStyle: 'medium' });
    const offsetAt = (time: number): number => Date.parse(`${format.format(time).replace(' ', 'T')}Z`) - time;
    return new Date(wall - offsetAt(wall - offsetAt(wall)));
  } catch {
    return undefined;
  }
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

const largestMail = 40 * 1024 ** 2;

/** A mail file as text: its headers, its letter, the names of its files and the meeting it invites to. */
export async function _emlExtractFromPath(app: App, path: string): Promise<Extraction & { invite?: Invite }> {
  if ((await stat(path)).size > largestMail) return { text: '', method: 'eml', error: 'This mail is too large to be read here.' };
  const { parseMessage, _emlStripHtml } = app.use(mailReading);
  const { headers, body, plainAll, html, attachments } = parseMessage(await readFile(path));
  const calendar = attachments.find((file) => file.calendar && file.b64)?.b64;
  const invite = calendar ? await _emlInviteFrom(Buffer.from(calendar, 'base64').toString()) : null;
  const files = attachments.filter((file) => !file.inline && !file.calendar).map(({ name }) => name);
  const head = [
    ...['From', 'To', 'Cc', 'Subject', 'Date'].map((name) => [name, headers.get(name.toLowerCase())]),
    ['Attachments', files.join(', ')],
    ['Meeting', invite && [invite.summary, invite.startsAt, invite.location].filter(Boolean).join(' · ')],
  ].flatMap(([name, value]) => (value ? `${name}: ${value}` : []));
  const letter = [plainAll ?? body, _emlStripHtml(html)].reduce((one, other) => (other.length > 1.5 * one.length ? other : one));
  return { text: `${head.join('\n')}\n\n${letter}`.trim(), method: 'eml', ...(invite && { invite }) };
}
