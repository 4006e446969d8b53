import { expect, test, vi } from 'vitest';
import { indexBook, inferOwn, matchMeeting, meetingBlock, whenWords } from './matching.ts';

const companies = [
  { id: 'harlow', companyName: 'Harlow Foods Inc', url: 'https://www.harlow.example/about' },
  { id: 'twin', companyName: 'Harlow Twin', url: 'harlow.example' },
  { id: 'marsvik', companyName: 'Marsvik Seafood', emailDomain: '@marsvik.example' },
  { id: 'quill', companyName: 'Quill', url: 'quill.example' },
  { id: 'orange', companyName: 'Orange' },
  { id: 'tide', companyName: 'Tidewater' },
  { id: 'brunvoll', name: 'Brunvoll Systems', url: 'brunvoll.example', isPartner: true },
];
const contacts = [
  { id: 'dana', firstName: 'Dana', lastName: 'Lee', email: 'Dana@gmail.com', companyId: 'marsvik', jobTitle: 'Buyer' },
  { id: 'lone', firstName: 'Lone', lastName: 'Berg', email: 'lone@harlow.example', companyId: 'gone', company: 'Berg & Co' },
  { id: 'siri', firstName: 'Siri', email: 'siri@gmail.com', partnerId: 'brunvoll' },
  { id: 't1', email: 'a@tide-mail.example', companyId: 'harlow' },
  { id: 't2', email: 'b@tide-mail.example', companyId: 'tide' },
  { id: 't3', email: 'c@tide-mail.example', companyId: 'tide' },
];
const book = await indexBook(
  {
    eachPerson: async (work) => contacts.forEach(work),
    eachAccount: async (work) => companies.forEach(work),
    person: (wanted) => contacts.find(({ id }) => id === wanted),
    account: (wanted) => companies.find(({ id }) => id === wanted),
  },
  { emails: ['me@free.example'], domains: ['quill.example'] },
);
const meeting = (subject: string, ...emails: string[]): Parameters<typeof matchMeeting>[0] => ({
  subject,
  attendees: emails.map((email) => ({ email, name: '' })),
});

test.each([
  ['the contact’s account', meeting('Hi', 'me@quill.example', 'dana@gmail.com'), 'marsvik', 'contact'],
  ['the contact, where its account is unknown', meeting('Hi', 'lone@harlow.example'), 'lone', 'contact'],
  ['the first account with the domain', meeting('Hi', 'new@harlow.example'), 'harlow', 'domain'],
  ['the account of most people at a domain', meeting('Hi', 'new@tide-mail.example'), 'tide', 'domain'],
  ['the longest name in the title', meeting('Call: Marsvik Seafood / Tidewater', 'x@gmail.com'), 'marsvik', 'subject'],
  ['the partner of a person', meeting('Hi', 'siri@gmail.com'), 'brunvoll', 'contact'],
  ['the customer, where a partner comes along', meeting('Hi', 'siri@gmail.com', 'new@harlow.example'), 'harlow', 'domain'],
  ['the partner with the domain', meeting('Hi', 'new@brunvoll.example'), 'brunvoll', 'domain'],
  ['nobody for the user’s own company', meeting('Quill all hands', 'me@quill.example'), undefined, undefined],
  ['nobody for an everyday word or a part of one', meeting('Orange juice in Tidewaters'), undefined, undefined],
])('a meeting is with %s', (_, given, id, via) => {
  const match = matchMeeting(given, book);
  expect([match.rec?.id, match.via]).toEqual([id, via]);
});

test('people count once, and a meeting for everybody is not worth a prep', () => {
  const organizer = { email: 'NEW@harlow.example', name: 'Ann' };
  const guests = ['new@harlow.example', 'me@quill.example', 'you@quill.example'].map((email) => ({ email, name: 'X' }));
  expect(matchMeeting({ organizer, attendees: guests, attendeeCount: 0 }, book)).toMatchObject({
    external: [{ email: 'new@harlow.example', name: 'Ann' }],
    internalPeople: 2,
    attendeeCount: 3,
    worth: true,
  });
  expect(matchMeeting({ organizer, attendeeCount: 200 }, book)).toMatchObject({ broadcast: true, worth: false, customer: true });
});

test('a program that takes notes is nobody to meet', () => {
  const match = matchMeeting(meeting('Hi', 'me@quill.example', 'dana@gmail.com', 'fred@fireflies.ai', 'no-reply@zoom.us'), book);
  expect([match.external.map(({ email }) => email), match.internalPeople]).toEqual([['dana@gmail.com'], 1]);
});

test('most meetings tell the user’s own domain', () => {
  const rows = [['a@own.example', 'b@x.example'], ['c@own.example'], ['d@own.example', 'e@y.example'], ['f@z.example'], ['g@gmail.com']];
  const meetings = rows.map((emails) => meeting('', ...emails));
  expect([inferOwn(meetings), inferOwn(meetings.slice(0, 2))]).toEqual(['own.example', '']);
});

test('the prompt is told of the meeting', () => {
  const now = Date.parse('2026-03-04T12:00');
  expect([
    whenWords('2026-03-04T15:05', now),
    whenWords('2026-03-05T09:00', now),
    whenWords('2026-03-12T15:05', now),
    whenWords('soon', now),
  ]).toEqual(['today at 3:05 PM', 'tomorrow at 9:00 AM', 'Thursday, Mar 12 at 3:05 PM', 'soon']);
  // Of the day before the clocks go forward, the last hour is less than a day from the day after next.
  vi.stubEnv('TZ', 'Europe/Berlin');
  const late = Date.parse('2026-03-28T23:30:00+01:00');
  expect(whenWords('2026-03-29T09:00', late)).toMatch(/^tomorrow at/);
  vi.unstubAllEnvs();
  const away = { email: 'away@x.example', name: 'Away', response: 'declined' };
  const coming = Array.from({ length: 14 }, (_, at) => ({ ...matchMeeting(meeting('', `p${at}@x.example`), book).external[0]! }));
  const external = [...matchMeeting({ attendees: [away] }, book).external, ...coming];
  const block = meetingBlock(
    {
      subject: 'Prices',
      startsAt: '2026-03-05T09:00',
      endsAt: '2026-03-05T09:30',
      location: 'Microsoft Teams Meeting',
      external,
      internalPeople: 1,
    },
    now,
  );
  expect(block).toMatch(
    /^\n\nTHIS MEETING -- prepare me for it specifically:\nTitle: Prices\nWhen: tomorrow at 9:00 AM to 9:30 AM\nAttending/,
  );
  expect(block.match(/not on file yet/g)).toHaveLength(12);
  expect(block).not.toContain('Away');
  expect(block).toMatch(/From our side: 1 person$/);
});
