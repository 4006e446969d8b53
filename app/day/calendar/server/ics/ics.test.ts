import { expect, test } from 'vitest';
import { workedMs } from '#core/shared/testing.ts';
import { agendaOf } from '../../shared/agenda.ts';
import { parseLine, textOfBytes } from './lines.ts';
import { meetingsFromIcs } from './occurrences.ts';

const block = (kind: string, ...lines: string[]): string => [`BEGIN:${kind}`, ...lines, `END:${kind}`].join('\r\n');
const part = (kind: string, start: string, offset: string, rule: string): string =>
  block(kind, `DTSTART:${start}T020000`, `TZOFFSETTO:${offset}`, `RRULE:FREQ=YEARLY;${rule}`);
const east = block(
  'VTIMEZONE',
  'TZID:East',
  part('STANDARD', '19671029', '-0500', 'BYMONTH=10;BYDAY=-1SU;UNTIL=20061029T060000Z'),
  part('STANDARD', '20071104', '-0500', 'BYMONTH=11;BYDAY=1SU'),
  part('DAYLIGHT', '20070311', '-0400', 'BYMONTH=3;BYDAY=2SU'),
);
const south = block(
  'VTIMEZONE',
  'TZID:South',
  part('STANDARD', '16010101', '+1000', 'BYMONTH=4;BYDAY=1SU'),
  part('DAYLIGHT', '16010101', '+1100', 'BYMONTH=10;BYDAY=1SU'),
);
const event = (...lines: string[]): string => block('VEVENT', 'UID:1', ...lines);
const read = (...events: string[]): ReturnType<typeof meetingsFromIcs> =>
  meetingsFromIcs(block('VCALENDAR', east, south, ...events), Date.parse('2025-01-01'), Date.parse('2026-01-01'));
const starts = (...events: string[]): string[] => read(...events).map(({ start }) => new Date(start).toISOString().slice(5, 16));

test('a weekly series keeps its hour when the clocks change, with one date moved and two taken out', () => {
  expect(
    starts(
      event('DTSTART;TZID=East:20250303T090000', 'RRULE:FREQ=WEEKLY;UNTIL=20250331T130000Z', 'EXDATE;TZID=East:20250317T090000'),
      event('RECURRENCE-ID;TZID=East:20250310T090000', 'DTSTART;TZID=East:20250311T1100'),
      event('RECURRENCE-ID;TZID=East:20250324T090000', 'DTSTART;TZID=East:20250324T090000', 'STATUS:CANCELLED'),
    ),
  ).toEqual(['03-03T14:00', '03-11T15:00', '03-31T13:00']);
});

test('a link to join and a person’s address are found where other calendars write them', () => {
  const organizer = 'ORGANIZER;CN="Elin Moe";EMAIL="Elin@marsvik.example":/aMTIz/principal/';
  const [meeting] = read(event('DTSTART:20250303T090000Z', 'X-GOOGLE-CONFERENCE:https://meet.google.com/abc-defg-hij', organizer));
  expect(meeting).toMatchObject({
    joinUrl: 'https://meet.google.com/abc-defg-hij',
    organizer: { email: 'elin@marsvik.example', name: 'Elin Moe' },
  });
});

test.each([
  ['East:20251029T090000', '10-29T13:00'],
  ['East:20251103T090000', '11-03T14:00'],
  ['South:20250115T120000', '01-15T01:00'],
  ['South:20250715T120000', '07-15T02:00'],
])('%s follows the rule of its own year', (time, utc) => {
  expect(starts(event(`DTSTART;TZID=${time}`))).toEqual([utc]);
});

test.each(['East', 'America/New_York'])('a meeting in an hour that the clocks of %s skip is an hour later by them, and as long', (zone) => {
  const times = [`DTSTART;TZID=${zone}:20250309T023000`, `DTEND;TZID=${zone}:20250309T030000`];
  expect(read(event(...times))).toMatchObject([{ start: Date.parse('2025-03-09T07:30Z'), end: Date.parse('2025-03-09T08:00Z') }]);
  const at = (time: string): string[] => starts(event(`DTSTART;TZID=${zone}:${time}`));
  expect(['20250309T013000', '20250309T033000', '20251102T003000', '20251102T023000'].flatMap(at)).toEqual([
    '03-09T06:30',
    '03-09T07:30',
    '11-02T04:30',
    '11-02T07:30',
  ]);
});

test.each([
  ['20250131', 'MONTHLY;COUNT=3', '01-31 03-31 05-31'],
  ['20250131', 'MONTHLY;BYMONTHDAY=-1;COUNT=2', '01-31 02-28'],
  ['20250430', 'MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1;COUNT=3', '04-30 05-30 06-30'],
  ['20250131', 'MONTHLY;BYDAY=-1FR;COUNT=2', '01-31 02-28'],
  ['20250124', 'MONTHLY;BYDAY=-2FR;COUNT=2', '01-24 02-21'],
  ['20250106', 'WEEKLY;INTERVAL=2;BYDAY=MO,SU;COUNT=3;WKST=XX', '01-06 01-12 01-20'],
  ['20250106', 'WEEKLY;INTERVAL=2;BYDAY=MO,SU;COUNT=3;WKST=SU', '01-06 01-19 01-20'],
  ['20241230', 'DAILY;INTERVAL=0;COUNT=4', '01-01 01-02'],
  ['20200301', 'YEARLY', '03-01'],
  ['20240229', 'YEARLY', ''],
  ['20250101', 'HOURLY', ''],
])('from %s, %s', (day, rule, days) => {
  expect(
    starts(event(`DTSTART:${day}T100000Z`, `RRULE:FREQ=${rule}`))
      .map((start) => start.slice(0, 5))
      .join(' '),
  ).toBe(days);
});

test.each([
  ['a line that names its encoding over and over', 'quoted-printable'.repeat(10_000)],
  [
    'a series that is counted from long ago',
    event(
      'DTSTART:19300101T090000Z',
      'RRULE:FREQ=YEARLY;BYMONTH=1,2,3,4,5,6,7,8,9,10,11,12;BYDAY=SU,MO,TU,WE,TH,FR,SA;BYSETPOS=399;COUNT=99999',
    ),
  ],
  [
    'thousands of series',
    event('DTSTART:19300101T090000Z', 'RRULE:FREQ=DAILY;BYMONTH=13;COUNT=99999').repeat(1000).replaceAll('END:VEVENTB', 'END:VEVENT\r\nB'),
  ],
])('whoever mails %s doesn’t bring the app to a standstill', (_, calendar) => {
  const since = workedMs();
  expect(read(calendar)).toEqual([]);
  expect(workedMs() - since).toBeLessThan(2000);
});

test('a series of whole days has its last day, however its end is written', () => {
  // The last is midnight in New York.
  const ends = ['20250103', '20250103T000000Z', '20250103T050000Z'];
  const days = ends.map((until) => read(event('DTSTART;VALUE=DATE:20250101', `RRULE:FREQ=DAILY;UNTIL=${until}`)).length);
  expect(days).toEqual([3, 3, 3]);
});

test('a whole day that Exchange sends is the same day everywhere, and a time with dashes is read', () => {
  const times = ['DTSTART;TZID=Asia/Tokyo:20250310T000000', 'DTEND;TZID=Asia/Tokyo:20250311T000000'];
  const day = { allDay: true, start: new Date(2025, 2, 10).getTime(), end: new Date(2025, 2, 11).getTime() };
  expect(read(event(...times, 'X-MICROSOFT-CDO-ALLDAYEVENT:TRUE'))).toMatchObject([day]);
  expect(starts(event('DTSTART:2025-03-10T09:00:00Z'))).toEqual(['03-10T09:00']);
  const old = 'SUMMARY;ENCODING=QUOTED-PRINTABLE;CHARSET=UTF-8:R=C3=A9union =\r\nclient';
  expect(read(event(old, 'URL:https://x.example/?a=', 'DTSTART:20250310T090000Z'))).toMatchObject([{ summary: 'Réunion client' }]);
});

test('a date without its series is a meeting, with its people and its link', () => {
  const lines = ['RECURRENCE-ID:20250310T090000Z', 'DTSTART:20250310T100000Z', 'DURATION:PT45M', 'SUMMARY:Cold\\, \r\n dry'];
  const guests = [
    'ATTENDEE;CN="Lee; Dana: CFO":mailto:Dana@x.example',
    'ATTENDEE;CN="Müller, Hans":mailto:hm@x.example',
    'ATTENDEE;CUTYPE=ROOM;CN=Fjord:mailto:fjord@x.example',
  ];
  expect(read(event(...lines, ...guests, 'LOCATION:https://a.zoom.us/j/1'))).toMatchObject([
    {
      summary: 'Cold, dry',
      end: Date.parse('2025-03-10T10:45Z'),
      override: true,
      recurring: true,
      attendees: [
        { name: 'Lee; Dana: CFO', email: 'dana@x.example' },
        { name: 'Hans Müller', email: 'hm@x.example' },
      ],
      joinUrl: 'https://a.zoom.us/j/1',
    },
  ]);
  expect(parseLine('x;=1;a=b=c')).toEqual({ name: 'X', params: { A: 'b=c' }, value: '' });
});

test.each([
  ['Eastern Standard Time', '2025-03-10T13:00:00.000Z'],
  ['Asia/Tokyo', '2025-03-10T00:00:00.000Z'],
  ['"(UTC+01:00) Amsterdam, Berlin, Rome"', '2025-03-10T08:00:00.000Z'],
  ['Mars/Olympus', new Date(2025, 2, 10, 9).toISOString()],
])('a zone that the calendar doesn’t define is the one of that name: %s', (zone, start) => {
  expect(read(event(`DTSTART;TZID=${zone}:20250310T090000`, 'DURATION:PT1H')).map((one) => new Date(one.start).toISOString())).toEqual([
    start,
  ]);
});

test('a description that was formatted is read as text, and one that only holds an address in brackets stays', () => {
  const about = (text: string): string | undefined => read(event('DTSTART:20250310T090000Z', `DESCRIPTION:${text}`))[0]?.description;
  expect(about('<b>Prices</b><br>R&amp;D\\n\\nBring <i>samples</i>')).toBe('Prices\nR&D\n\nBring samples');
  expect(about('Write to <a@x.example>\\n  1 < 2')).toBe('Write to <a@x.example>\n  1 < 2');
});

test('a line that was folded within a letter is read whole', () => {
  const [head, tail] = [Buffer.from('SUMMARY:Kü').subarray(0, -1), Buffer.from('ü').subarray(1)];
  expect(textOfBytes(Buffer.concat([head, Buffer.from('\r\n '), tail, Buffer.from('hlräume')]))).toBe('SUMMARY:Kühlräume');
});

test('an agenda ends where the way to join begins', () => {
  expect(agendaOf('<p>Prices</p>\r\n\r\nDates\njoin zoom meeting\n123')).toBe('Prices \nDates');
  expect(agendaOf('x'.repeat(5000))).toHaveLength(900);
});
