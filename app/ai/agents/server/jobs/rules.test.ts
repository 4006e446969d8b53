import { expect, test } from 'vitest';
import { HOUR, isoWeek, workdays } from '../../shared/days.ts';
import { MailBook, mailOf, meetingBooked } from '../../shared/mail-book.ts';
import { bodyOnly, plausible } from './facts-from-mail.ts';
import { plan } from './free-times.ts';
import { titleFor, vet } from './new-people.ts';
import { bestWindow, flag, openingOf, replaceOpening, traitsFrom } from './tune-rules.ts';

const at = (time: string): number => Date.parse(time);

test('working days and weeks', () => {
  const [friday, saturday] = [at('2027-01-08T10:00'), at('2027-01-09T10:00')];
  expect([workdays(1, friday), workdays(0, saturday), workdays(0, friday)]).toEqual(['2027-01-11', '2027-01-11', '2027-01-08']);
  expect([isoWeek(at('2024-12-31T23:00')), isoWeek(at('2021-01-01T00:30'))]).toEqual(['2025-W01', '2020-W53']);
});

test.each([
  [{ to: 'x@y.example', references: '<a@b> <in@x>' }, true],
  [{ to: 'Ann <ann@h.example>', subject: 'RE: Price' }, true],
  [{ to: 'joann@h.example', subject: 'Re: Price' }, false],
  [{ to: 'ann@h.example', subject: 'Lunch' }, false],
  [{ to: 'ann@h.example', subject: 'Re: Price', sentAt: '2026-01-01' }, false],
])('whether %o answers Ann’s mail', (sent, answers) => {
  const book = new MailBook();
  book.add(mailOf({ id: 'out', status: 'sent', sentAt: '2026-01-03', ...sent }));
  expect(book.answered(mailOf({ id: 'in', from: 'ann@h.example', messageId: '<in@x>', subject: 'Price', date: '2026-01-02' }))).toBe(
    answers,
  );
});

test('a colleague’s acceptance books a meeting, a stranger’s at the same free provider does not', () => {
  const booked = (from: string, email: string) =>
    meetingBooked([mailOf({ id: 'a', from, subject: ' Accepted: Demo', date: '2026-01-02' })], [], { id: 'p', email }, 0);
  expect([
    booked('bo@h.example', 'ann@h.example'),
    booked('bo@gmail.com', 'ann@gmail.com'),
    booked('ann@gmail.com', 'ann@gmail.com'),
  ]).toEqual([true, false, true]);
});

test.each([
  [{ meetingStart: '2026-03-09T10:00:00Z' }, true],
  [{ meetingStart: '2026-02-20T10:00:00Z', status: 'done' }, false],
  [{ meetingStart: '2026-03-09T10:00:00Z', activityType: 'internal_meeting' }, false],
])('whether %o, entered after they asked for a time, is a meeting with them: %s', (meeting, booked) => {
  const entered = { id: 'm', activityType: 'meeting', companyId: 'c', createdAt: '2026-03-03T10:00:00Z', ...meeting };
  expect(meetingBooked([], [entered], { id: 'p', companyId: 'c' }, Date.parse('2026-03-02T10:00:00Z'))).toBe(booked);
});

test('a mail is cut to what its writer wrote', () => {
  expect(bodyOnly({ body: 'Thanks,\nAnn, CEO' })).toBe('');
  expect(bodyOnly({ html: '<p>I  moved.</p><div>Thanks a lot</div>On Monday Bo wrote:<br>old' })).toBe('I moved.\nThanks a lot');
  // A thanks may open a mail too.
  expect(bodyOnly({ body: 'Hi Elin,\n\nThank you!\n\nI moved to Birch last week.\n\nBest,\nAnn' })).toMatch(
    /I moved to Birch last week\.$/,
  );
  expect(bodyOnly({ body: 'I moved.\n\nThank you!\n\nAnn Lee\nCFO' })).toBe('I moved.');
  // What the user wrote is no news of the customer, however their mail program quotes it.
  for (const quoted of [
    'On Mon, Dec 28, 2026 at 10:12 AM Sam Own\n<sam@own.example> wrote:\n\nCall me on 030 1234567',
    'Am 28.12.2026 um 10:12 schrieb Sam Own:\nCall me on 030 1234567',
    '> Call me on 030 1234567',
  ])
    expect(bodyOnly({ body: `Will do.\n\n${quoted}` })).toBe('Will do.');
});

test.each([
  ['company', 'Harlow', 'Harlow North Campus', 'I joined Harlow North Campus', false],
  ['company', '', 'Birch, 120 Main Street', 'now at Birch, 120 Main Street', false],
  ['company', 'Harlow', 'Birch', 'Birch is great', false],
  ['company', 'Harlow', 'Birch', 'I have joined birch', true],
  ['jobTitle', '', 'CFO', 'I was promoted', false],
  ['phone', '', '5035550148', 'call (503) 555 01 48', true],
  ['mobile', '', '5035550149', 'call (503) 555 01 48', false],
])('%s from “%s” to “%s” on “%s”', (field, before, value, evidence, believed) => {
  expect(plausible(field, before, value, evidence)).toBe(believed);
});

test('only people whom the text bears out are new', () => {
  const text = 'We met Dana Castell, their head of purchasing, and Tom Reed, Ann Lee, Pia. Elin Hale presented to Harlow Foods.';
  const named = ['Dana Castell', 'Dana Castell', 'Tom Reed', 'Pia', 'Ann Lee', 'Made Up', 'Harlow Foods'].map((name) => ({
    name,
    side: 'Customer',
    email: 'x@y.example',
  }));
  expect(vet([...named, { name: 'Elin Hale', side: 'seller' }], text, new Set(['ann lee']), 'Harlow Foods Inc')).toMatchObject([
    { lastName: 'Castell', title: 'Head', email: '', quote: expect.stringContaining('We met Dana') },
    { name: 'Tom Reed', title: '' },
  ]);
  const people = ['Mr. Reed', 'Dr. Anna Müller', 'Bob Reed', "Siobhan O'Brien"].map((name) => ({ name, side: 'customer' }));
  const onFile = new Set(['anna muller', 'robert reed']);
  expect(vet(people, 'Mr. Reed, Bob Reed, Dr. Anna Müller and Siobhan O’Brien (CFO) came.', onFile, 'Harlow')).toMatchObject([
    { firstName: 'Siobhan', title: 'CFO' },
  ]);
  const [weber] = vet([{ name: 'Dr. J. Weber', side: 'customer' }], 'It works. We met Dr. J. Weber. He signs.', new Set(), 'Harlow');
  expect(weber?.quote).toBe('We met Dr. J. Weber.');
  expect([titleFor('Bo Ek', 'Bo Ek (plant manager) came'), titleFor('Bo Ek', 'Bo Ek, who is at home')]).toEqual(['Plant manager', '']);
});

test('a meeting takes their time where it is free, else three others, their day first', () => {
  const now = at('2027-01-04T09:00');
  const theirs = (date: string, time: string) => ({ proposed: [{ date, time }] });
  expect(plan({ ...theirs('2027-01-05', '9:30'), minutes: 120 }, [], now)).toEqual({
    offers: [at('2027-01-05T09:30')],
    minutes: 90,
    theirs: at('2027-01-05T09:30'),
  });
  expect(plan({ ...theirs('2027-01-04', '10:00'), minutes: 5 }, [], now)).toMatchObject({
    offers: ['04T11', '05T10', '06T10'].map((day) => at(`2027-01-${day}:00`)),
    minutes: 15,
  });
  const afternoon = plan({ part: 'afternoon', minutes: 60 }, [[at('2027-01-05T14:00'), at('2027-01-05T15:00')]], now);
  expect(afternoon.offers).toEqual(['05T15', '06T14', '07T14'].map((day) => at(`2027-01-${day}:00`)));
  expect(plan({ from: '2027-01-09', to: '2027-01-11' }, [[at('2027-01-11T10:15'), at('2027-01-11T11:00')]], now).offers[0]).toBe(
    at('2027-01-11T14:00'),
  );
  expect(plan({}, [[now, now + 1000 * HOUR]], now).offers).toEqual([]);
});

test('what makes a template weak, and when mail is opened', () => {
  const account = { n: 500, openRate: 0.5, clickRate: 0.1 };
  const { hurts } = traitsFrom([
    { label: 'Question', withN: 10, withoutN: 10, clickLift: -0.3, clickSignificant: true },
    { label: 'Has a number', withN: 9, withoutN: 90, clickLift: -0.9 },
  ]);
  expect(flag({ n: 40, openRate: 0.24, clickRate: 0.1 }, '5 minutes?', account, hurts)).toEqual([
    '24% open on 40 sends — this account averages 50%',
    'Subject asks a question: -30% clicks on this account (significant)',
  ]);
  expect([flag({ ...account, n: 19, openRate: 0 }, '', account, hurts), flag(account, 'Why?', account, hurts)]).toEqual([[], []]);
  expect(
    bestWindow(
      [{ ...account, hour: 14 }],
      [
        { ...account, dow: 2 },
        { n: 9, openRate: 1, clickRate: 0, dow: 0 },
      ],
    ),
  ).toBe('Tuesdays around 2pm (50% open)');
});

test.each([
  [
    '<p>Hi {{FirstName}},</p><p class="a">We <b>sell</b>.</p><p>Bye</p>',
    'We sell .',
    '<p>Hi {{FirstName}},</p><p class="a">A &amp; B</p><p>Bye</p>',
  ],
  ['Hello Ann\n\n\nWe sell\nthings.\n\nBye', 'We sell things.', 'Hello Ann\n\n\nA & B\n\nBye'],
  [
    '<p>Sehr geehrter Herr {{LastName}},</p><p>R&amp;D isn&#39;t cheap.</p>',
    "R&D isn't cheap.",
    '<p>Sehr geehrter Herr {{LastName}},</p><p>A &amp; B</p>',
  ],
  ['Bonjour {{FirstName}},\n\nWe sell.', 'We sell.', 'Bonjour {{FirstName}},\n\nA & B'],
  ['<div>We sell.</div>', '', '<div>We sell.</div>'],
  ['<p>See <a href="https://quill.example">our offer</a>.</p>', '', '<p>See <a href="https://quill.example">our offer</a>.</p>'],
])('the opening of %j', (body, opening, replaced) => {
  expect([openingOf(body), replaceOpening(body, 'A & B'), replaceOpening(body, '')]).toEqual([opening, replaced, body]);
});
