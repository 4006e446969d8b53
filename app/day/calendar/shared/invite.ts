import type { Activity } from '#book/notes/shared/activity.ts';

export interface Guest {
  name: string;
  email?: string | undefined;
}

const stamp = (time: string | number): string => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');
const clean = (text: string): string => text.replace(/[\\;,]/g, '\\$&').replace(/\r?\n/g, '\\n');

/** Lines of a calendar file hold 75 bytes at most; a longer one goes on after a space. */
function folded(line: string): string {
  const pieces: string[] = [''];
  let size = 0;
  for (const mark of line) {
    const bytes = new TextEncoder().encode(mark).length;
    if (size + bytes > 74) size = pieces.push('') && 0;
    pieces[pieces.length - 1] += mark;
    size += bytes;
  }
  return pieces.join('\r\n ');
}

/** The invitation to a meeting, as calendar programs take it. */
export function inviteFile(
  { id, subject = '', meetingStart = '', meetingEnd = '' }: Activity,
  guests: readonly Guest[],
  location: string,
  now: number = Date.now(),
): string {
  const invited = guests.filter(({ email }) => email);
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//zovira//meetings//EN',
    'METHOD:PUBLISH',
    'BEGIN:VEVENT',
    `UID:${id}@zovira`,
    `DTSTAMP:${stamp(now)}`,
    `DTSTART:${stamp(meetingStart)}`,
    `DTEND:${stamp(meetingEnd)}`,
    `SUMMARY:${clean(subject || 'Meeting')}`,
    ...(location ? [`LOCATION:${clean(location)}`] : []),
    ...invited.map(
      ({ name, email }) => `ATTENDEE;CN="${name.replace(/["\r\n]/g, '')}";RSVP=TRUE:mailto:${(email ?? '').replace(/[\r\n]/g, '')}`,
    ),
    'END:VEVENT',
    'END:VCALENDAR',
  ];
  return `${lines.map(folded).join('\r\n')}\r\n`;
}
