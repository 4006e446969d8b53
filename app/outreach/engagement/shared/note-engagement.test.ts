import { expect, test } from 'vitest';
import { _contactNoteEngagement, _followupExpectation, _isContactDataNote, _isScorableNote } from './note-engagement.ts';
import { _effPower } from './ratings.ts';
import { _isTrade } from './trade.ts';

test('a note that only holds addresses tells of no engagement', () => {
  const notes = {
    'Email: dana@x.example\nPhone: 503-555-0148': true,
    'Email: dana@x.example\nPhone: 503-555-0148\nThe call went well': false,
    '  ': true,
    'linkedin.com/in/dana\nwww.x.example\nBuys fish': true,
    'Reach her at dana@x.example': true,
    'Likes long walks with her dog': false,
    '+1 (503) 555-0148': true,
    Renegotiating: false,
  };
  for (const [text, isData] of Object.entries(notes)) expect(_isContactDataNote(text), text).toBe(isData);
});

test('the notes that count say how far a person is engaged, and until when they wait', () => {
  const dana = { id: 'd', firstName: 'Dana', lastName: 'Whit' };
  const date = '2026-03-01T09:00:00.000Z';
  const notes = [
    { id: '1', text: 'dana wants to see it; circle back next month', date, contactId: 'd' },
    { id: '2', text: 'Follow up in 2 weeks', date: '2026-03-20T09:00:00.000Z', mentions: [{ id: 'd' }] },
    { id: '3', text: 'Dana Whit talked', date: '2026-04-01', kind: 'ai_summary' },
    { id: '4', text: 'Danae talked', date: '2026-04-02' },
    { id: '5', text: 'Dana: dana@x.example', date: '2026-04-03' },
  ];
  const now = Date.parse('2026-05-01');
  expect(_contactNoteEngagement(dana, notes, now)).toEqual({ mentions: 2, lastDate: notes[1]!.date });
  // "Will call" names nobody, and a Dana that two people are is neither.
  const will = { id: 'w', firstName: 'Will', lastName: 'Moss' };
  const plans = [
    { id: '6', text: 'Will call on Monday', date },
    { id: '7', text: 'Will Moss was there', date },
  ];
  expect([_contactNoteEngagement(will, plans, now).mentions, _contactNoteEngagement(dana, notes, now, true).mentions]).toEqual([1, 1]);
  const jose = { id: 'j', firstName: 'Dr. José', lastName: 'García' };
  expect(_contactNoteEngagement(jose, [{ id: '8', text: 'Jose asked for a quote', date }], now).mentions).toBe(1);
  expect(_followupExpectation(notes, dana, now)).toMatchObject({ expectedTs: Date.parse('2026-04-03T09:00:00Z'), offsetDays: 14 });
  expect([_followupExpectation([], dana), _followupExpectation(notes, { id: 'x' })]).toEqual([null, null]);
  expect(
    [null, { id: 'a', scorable: false }, { id: 'a', system: true }, { id: 'a', kind: 'call' }].map((note) => _isScorableNote(note)),
  ).toEqual([false, false, false, true]);
  expect([_effPower(95, 'A'), _effPower(null, 'F').score]).toMatchObject([{ score: 95, letter: 'A', weight: 1 }, 0]);
});

test('somebody of the user’s own trade is known by their company, linked or written, or by their job', () => {
  const rule = {
    on: true,
    person: new Set(['p']),
    co: new Set(['c']),
    names: new Set(['oak homes']),
    TRADE_CO_RE: /realty/i,
    TRADE_TITLE_RE: /realtor/i,
  };
  const people = [
    { id: 'p' },
    { companyId: 'c' },
    { company: ' Oak Homes ' },
    { company: 'Elm Realty' },
    { title: 'Realtor' },
    { jobTitle: 'Buyer', company: 'Oak' },
  ];
  expect(people.map((person) => _isTrade(person, rule))).toEqual([true, true, true, true, true, false]);
  expect([_isTrade(null, rule), _isTrade(people[0], { ...rule, on: false }), _isTrade(people[0], null)]).toEqual([false, false, false]);
});
