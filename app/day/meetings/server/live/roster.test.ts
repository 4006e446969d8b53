import { expect, test } from 'vitest';
import type { SeenPerson } from '../../shared/detected.ts';
import { _meetAttendance, _meetMergeAttendees, _rosterMatchPerson } from './attendance.ts';
import { _rosterNamesFromLines, canonicalName } from './roster-names.ts';

test.each([
  ['Dana Castell (You)', [{ name: 'Dana Castell', own: true }]],
  ['Vance, Robert (Guest)', [{ name: 'Robert Vance', own: false }]],
  ['Jean-Luc de la Tour …', [{ name: 'Jean-Luc de la Tour', own: false }]],
  ['Dana C.', [{ name: 'Dana C.', own: false }]],
  ['Dana Castell (Host, me)', [{ name: 'Dana Castell', own: true }]],
  ['Vance, Robert (Harlow)', [{ name: 'Robert Vance', own: false }]],
  ['Can Yilmaz', [{ name: 'Can Yilmaz', own: false }]],
  [{ t: 'Ada Lind', c: 0.2 }, []],
  ['Raise hand', []],
  ['Weitere Aktionen', []],
  ['Jörg Weiß (Sie)', [{ name: 'Jörg Weiß', own: true }]],
  ['Share Screen', []],
  ['Ada Lind | Harlow Foods', [{ name: 'Ada Lind', own: false }]],
  ['AI Companion', []],
  ['All Bookmarks', []],
  ['Dana’s Notetaker', []],
  ['Dana’s MacBook Pro', []],
  ['Ai Tanaka', [{ name: 'Ai Tanaka', own: false }]],
  ['IN THIS MEETING', []],
  ['Quarterly Review', []],
  ['Dana', []],
  ['dana@harlow.example', []],
  ['Room 12 Lind', []],
  ['Price Talk', []],
  [`Ada ${'Lindqvist'.repeat(6)}`, []],
])('%j holds these people: %j', (line, names) => {
  expect(_rosterNamesFromLines([line, line], 'Price talk with Marsvik')).toEqual(names);
});

const contacts = [
  { id: 'bob', firstName: 'Robert', lastName: 'Vance', companyId: 'harlow', jobTitle: 'Buyer' },
  { id: 'ada1', firstName: 'Ada', lastName: 'Lind', companyId: 'harlow' },
  { id: 'ada2', firstName: 'Ada', lastName: 'Lind', partnerId: 'marsvik' },
  { id: 'anna', firstName: 'Анна', lastName: 'Белова' },
];
const match = (name: string, companyId = ''): object =>
  _rosterMatchPerson(
    name,
    canonicalName(name),
    contacts,
    [{ id: 'Inst-2', name: 'Ingrid Moreau' }],
    [{ name: 'Ada Lind', contactId: '', email: '' }],
    companyId,
    'Dana Castell',
  );

test('a name is the one contact who goes by it, and nobody when several do', () => {
  expect(match('Bob Vance')).toEqual({ contactId: 'bob', companyId: 'harlow', title: 'Buyer', invited: false });
  expect(match('Bob V.')).toMatchObject({ contactId: 'bob' });
  expect(match('Ada Lind')).toEqual({ ambiguous: 2, invited: true });
  expect(match('Ada Lind', 'marsvik')).toMatchObject({ contactId: 'ada2', companyId: 'marsvik' });
  expect(match('Ingrid Moreau')).toMatchObject({ colleague: true, teamId: 'Inst-2' });
  expect(match('Dana Castell')).toEqual({ own: true });
  expect([match('Анна Белова'), match('Иван Серов')]).toEqual([expect.objectContaining({ contactId: 'anna' }), { invited: false }]);
});

test('who was seen often enough came, and is added to the guests once', () => {
  const seen: SeenPerson[] = [
    { name: 'Dana Castell', own: true, hits: 5 },
    { name: 'Bob Vance', contactId: 'bob', invited: true, hits: 4 },
    { name: 'Ingrid Moreau', colleague: true, hits: 4 },
    { name: 'Jonas Okafor', hits: 3 },
    { name: 'Menu Bar', hits: 1 },
  ];
  const activity = { attendees: [{ name: 'Robert Vance', id: 'bob' }, 'Ada Lind'], contactId: 'carl' };
  const attendance = _meetAttendance({ roster: { seen, samples: 5, lastAt: '' } }, activity);
  expect(attendance).toMatchObject({ absent: [{ name: 'Ada Lind' }], unexpected: [{ name: 'Jonas Okafor' }] });
  const merged = _meetMergeAttendees(activity.attendees, attendance!);
  expect(merged).toEqual([...activity.attendees, { name: 'Jonas Okafor', attended: true }]);
  expect(_meetMergeAttendees(merged, attendance!)).toEqual(merged);
  expect(_meetAttendance({ roster: { seen: seen.slice(4), samples: 2, lastAt: '' } }, null)?.attended).toHaveLength(1);
});
