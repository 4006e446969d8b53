import { expect, test } from 'vitest';
import { _parseFollowupOffsetDays, followUpDay } from './follow-up.ts';
import { _notesDetectTasks, _zvTidySubject, taskDay } from './detect-tasks.ts';
import { _detectNextSteps } from './next-steps.ts';
import { _classifyNoteActivity } from './note-activity.ts';
import { noteWhen } from './note-when.ts';

test.each([
  ['Called, no answer, will follow up in 2 weeks', 14],
  ['circle back in a month', 30],
  ['Check back within 3 days', 3],
  ['Let’s connect next week', 7],
  ['touch base in a couple of weeks', 14],
  ['Reach out tomorrow', 1],
  ['follow up soon', null],
  ['Delivery in 2 weeks', null],
])('%s: %s', (text, days) => expect(_parseFollowupOffsetDays(text)).toBe(days));

// Written on Wednesday, 4 March 2026.
test.each([
  ['@Dana wants a quote, follow up on Tuesday', '2026-03-10'],
  ['Circle back Thursday', '2026-03-05'],
  ['Follow up Wednesday', '2026-03-11'],
  ['Follow up on Friday next week', '2026-03-13'],
  ['Touch base next week on Monday', '2026-03-09'],
  ['They met on Monday. Follow up in 2 weeks', '2026-03-18'],
  ['Follow up tomorrow, they decide on Friday', '2026-03-05'],
  ['The truck comes on Tuesday', null],
  ['It shipped in 3 weeks. Follow up with Dr. Smith on Mar. 30', '2026-03-30'],
  ['Follow up in two weeks', '2026-03-18'],
  ['Follow up with J. Keller on Friday', '2026-03-06'],
  ['They signed. No need to follow up next week', null],
  ['follow up 3/20', '2026-03-20'],
  ['Follow up by the 2nd', '2026-04-02'],
  ['Follow up on the offer of February 20', null],
  ['Follow up in May', '2026-05-01'],
  ['Check in early April, they may have news', '2026-04-01'],
  ['Good talk. On Friday I’ll follow up with Dana', '2026-03-06'],
  ['3/20: follow up', '2026-03-20'],
  ['Met Dana Monday, will follow up', null],
  ['Monday follow-up call went well', null],
  ['Follow up: 3/20', '2026-03-20'],
  ['Check in Mon 3/16', '2026-03-16'],
  ['Follow up 15.03.', '2026-03-15'],
  ['Follow up later this week', '2026-03-06'],
  ['Follow up in 6 mos', '2026-09-04'],
  ['She is away until March 16. Will follow up then.', '2026-03-16'],
  ['Called Monday. Follow up, then send the quote', null],
  ['Out of office until March 16. Follow up when she’s back', '2026-03-16'],
  ['Our follow up call on Monday went well', null],
  ['Last follow-up was on Monday', null],
  ['Follow up sent on Friday', null],
  ['Touch base after the 15th', '2026-03-15'],
  ['Reminder: follow-up call 3/12 at 10', '2026-03-12'],
  ['Follow up by EOW', '2026-03-06'],
  ['Check back next quarter', '2026-04-01'],
  ['Follow up early next month', '2026-04-01'],
  ['Check back in the middle of next month', '2026-04-15'],
  ['Follow up late next week', '2026-03-13'],
  ['Reach out in the new year', '2027-01-01'],
  ['Follow up in Q3', '2026-07-01'],
  ['Next steps: their budget for next year', null],
])('%s: %s', (text, day) => expect(followUpDay(text, new Date(2026, 2, 4, 16))).toBe(day));

test('a day that this month lacks is that of the next which has it', () => {
  const by = (day: string, written: Date): string | null => followUpDay(`Follow up by the ${day}`, written);
  expect([by('30th', new Date(2028, 1, 29)), by('30th', new Date(2028, 0, 31))]).toEqual(['2028-03-30', '2028-03-30']);
  expect([by('31st of next month', new Date(2028, 2, 1)), by('last day of the month', new Date(2028, 1, 28))]).toEqual([
    '2028-04-30',
    '2028-02-29',
  ]);
  expect(['10', '11', '12'].map((day) => followUpDay('Follow up this weekend', new Date(`2028-03-${day}T09:00`)))).toEqual([
    '2028-03-11',
    '2028-03-11',
    '2028-03-12',
  ]);
  expect([by('31st', new Date(2028, 3, 30)), by('31st', new Date(2028, 11, 31))]).toEqual(['2028-05-31', '2028-12-31']);
});

test.each([
  ['Follow up with procurement next week', 'Follow up with Procurement'],
  ['follow up with next', 'Follow up with Next'],
  ["Follow-up with mary-kate o'neil. She decides", "Follow up with Mary-Kate O'Neil"],
  ['Follow up with Dr. Smith’s office in 2 weeks', "Follow up with Dr. Smith's Office"],
  ['Follow up with Dana\nSend the quote', 'Follow up with Dana'],
  ['Follow up with J. Smith (buyer) if no reply', 'Follow up with J. Smith'],
  ['Follow up with Dana re: pricing', 'Follow up with Dana'],
  ['Left a message. Follow up with her on Friday', 'Schedule follow-up'],
  ['Follow up with her boss', 'Follow up with Her Boss'],
  ['Follow up with Dana within 3 days', 'Follow up with Dana'],
  ['Follow up with Dana March 12', 'Follow up with Dana'],
  ['Follow up with Dana end of month', 'Follow up with Dana'],
  ['Follow up with Dana tomorrow morning', 'Follow up with Dana'],
  ['Follow up w/ @Dana van den Berg 3/20', 'Follow up with Dana Van Den'],
  ['Schedule an internal sync, then a call with our partner', 'Schedule internal call|Schedule call with partner'],
  ['Need to book a demo; circle back', 'Schedule follow-up|Set up meeting'],
  ['Bookings met with doubt', ''],
])('%s: %s', (text, subjects) =>
  expect(
    _detectNextSteps(text)
      .map(({ subject }) => subject)
      .join('|'),
  ).toBe(subjects),
);

test.each([
  ['Called, no answer, will follow up in 2 weeks', 'Outreach attempt (no answer)'],
  ['Had a great meeting, demo was strong', 'Demo'],
  ['Called, left him a message', 'Outreach attempt (no answer)'],
  ['Could not reach her', 'Outreach attempt (no answer)'],
  ['Sent the helmet with the strap', undefined],
  ['Hopped on a call.', 'Call'],
  ['Met w/ Dana', 'Meeting'],
  ['Met w/o Dana', undefined],
  ['Meeting online', 'Meeting'],
  ['Onsite\nlunch', 'Onsite meeting'],
])('%s: %s', (text, subject) => expect(_classifyNoteActivity(text)?.subject).toBe(subject));

test('a note happened on its own date, unless that can’t be or lies ahead', () => {
  const now = Date.parse('2026-03-04T12:00:00Z');
  const createdAt = '2026-03-04T10:00:00Z';
  const dates = ['2026-02-01', '2026-03-05T11:00:00Z', '2026-03-06T12:00:00Z', 'soon', undefined];
  expect(dates.map((date) => noteWhen({ ...(date && { date }), createdAt }, now))).toEqual([
    dates[0],
    dates[1],
    createdAt,
    createdAt,
    createdAt,
  ]);
  expect([noteWhen({ date: 'soon' }, now), noteWhen({}, now)]).toEqual(['soon', '']);
});

test('a note’s tasks stand in its own words, cut on a whole word', () => {
  const note =
    'Good talk with Dana.\n- [ ] Order the samples\nWe need to review the inspection report with the sellers and agree the repair credits with the agents. I will send the offer Friday; they liked it. Shall I call her?';
  expect(_notesDetectTasks(note).map(({ subject }) => subject)).toEqual([
    'Order the samples',
    'We need to review the inspection report with the sellers and agree the repair credits…',
    'I will send the offer Friday',
  ]);
  const told = [
    'Call with Dana went well',
    'Call went to voicemail',
    'Email from Bob: no budget',
    'Order #4711 shipped',
    'Schedule is tight',
  ];
  told.push('We will see', 'I will be out next week', 'Call me at 555-0100', 'I should have called first');
  expect(told.flatMap(_notesDetectTasks)).toEqual([]);
  const asked = [
    'Call with Dana on Friday',
    'Call Dana at 3 p.m. Friday',
    'Order the samples by 3 p.m.',
    'Send the offer by 08.01.',
    'Email the quote to Bob',
    'I will be in touch on Friday',
    'The quote must be sent on Friday',
    'I promised him a new probe by Friday',
    'We’ve promised to call them back',
  ];
  expect(asked.flatMap(_notesDetectTasks).map(({ subject }) => subject)).toEqual(asked);
  const named = '- Call Dr. Weber on Monday. He decides.\n2. Send Holt & Co. KG the plan by 3 p.m. on Jan. 8';
  expect(_notesDetectTasks(named).map(({ subject }) => subject)).toEqual([
    'Call Dr. Weber on Monday',
    'Send Holt & Co. KG the plan by 3 p.m. on Jan. 8',
  ]);
  expect(_zvTidySubject('Ask about the budget — then bo…')).toBe('Ask about the budget — then bo…');
  const long = 'Review the inspection report with the sellers and agree the repair credits with the agen…';
  expect(_zvTidySubject(long)).toBe('Review the inspection report with the sellers and agree the repair credits with…');
});

test('a note’s task is due on the day that was meant when the note was written', () => {
  const [monday, wednesday] = [new Date(2026, 2, 2, 9), new Date(2026, 2, 4, 9)];
  const texts = ['Call on Thursday', 'Call in 2 days', 'Call tomorrow', 'Call him'];
  expect(texts.map((notes) => taskDay({ notes }, monday, wednesday))).toEqual(['2026-03-05', '2026-03-04', '2026-03-04', '2026-03-04']);
});
