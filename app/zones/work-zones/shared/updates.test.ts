import { expect, test } from 'vitest';
import type { UpdateEntry } from '#zones/hub/shared/work-zone.ts';
import type { Work, WorkAccount } from '#zones/hub/shared/work.ts';
import { noteChanges } from './differences.ts';
import { contextOf, dueMail, fold, settleMail, tidy } from './updates.ts';

const entry = (at: string, more: Partial<UpdateEntry>): UpdateEntry => ({
  id: at,
  at,
  cid: 'c',
  account: 'Marsvik',
  kind: 'mail',
  text: '',
  ...more,
});
const mail = (at: string, nin: number, nout: number): UpdateEntry => entry(at, { nin, nout, detail: [at] });

test('entries of one account, day and kind are one line; a call on a meeting’s day is its write-up', () => {
  const held = { kind: 'meeting_held', on: '2026-11-20T09:00' };
  const list = [
    mail('2026-11-20T08:00', 2, 1),
    entry('2026-11-20T08:30', { ...held, text: 'Meeting held: AW: Einladung: Layout' }),
    entry('2026-11-20T08:40', { ...held, text: 'Meeting held: layout' }),
    entry('2026-11-20T09:00', { kind: 'call', n: 1 }),
    entry('2026-11-21T09:00', { kind: 'call', n: 1, text: '1 new call logged' }),
    mail('2026-11-20T10:00', 1, 0),
  ];
  expect(tidy(list).map(({ id, text }) => [id, text])).toEqual([
    ['2026-11-20T08:40', 'Meeting held: Layout'],
    ['2026-11-21T09:00', '1 new call logged'],
    ['2026-11-20T10:00', '4 new emails (3 in, 1 out)'],
  ]);
  expect(fold([mail('2026-11-20', 1, 0), mail('2026-11-22', 0, 1), entry('x', { kind: 'mail', text: 'old' })])).toMatchObject([
    { text: '2 new emails (1 in, 1 out)', at: '2026-11-22', detail: ['2026-11-22', '2026-11-20'] },
    { text: 'old' },
  ]);
});

const zone = { email: 'ben@quill.example', url: 'https://zones.example/r/1' };
const now = new Date(2026, 10, 20, 18, 0).getTime();
const ago = (minutes: number): string => new Date(now - minutes * 60_000).toISOString();
const stage = (minutes: number): UpdateEntry => entry(ago(minutes), { kind: 'deal_stage' });
const morning = new Date(2026, 10, 23, 8, 0).getTime();

test.each([
  ['a change that has settled', { updates: [stage(30)] }, now, true],
  ['one that may still go on', { updates: [stage(5)] }, now, false],
  ['one soon after the last mail', { updates: [stage(30)], updatesMailedAt: ago(40) }, now, false],
  ['one long after it', { updates: [stage(30)], updatesMailedAt: ago(300) }, now, true],
  ['mail alone', { updates: [mail(ago(30), 9, 0)] }, now, false],
  ['an account that left the page', { updates: [{ ...stage(30), gone: true as const }] }, now, false],
  ['a new account', { updates: [entry(ago(1), { kind: 'account_new' })], updatesMailedAt: ago(40) }, now, true],
  ['what changed while the mails were off', { updates: [stage(300)], updatesMailedAt: ago(9000), updatesFrom: ago(290) }, now, false],
  ['no published page', { updates: [stage(30)], url: '' }, now, false],
  ['a page without mails', { updates: [stage(30)], notify: 'off' as const }, now, false],
  ['an evening of daily mails', { updates: [stage(30)], notify: 'daily' as const }, now, false],
  ['a Saturday morning', { updates: [stage(30)], notify: 'daily' as const }, morning - 2 * 86_400_000, false],
  ['the next weekday morning', { updates: [stage(30)], notify: 'daily' as const }, morning, true],
])('a mail about %s: %#', (_, more, at, isDue) => {
  expect(dueMail({ ...zone, ...more }, at) !== undefined).toBe(isDue);
});

test('a build tells what differs from the one before it, and no flood after mail is counted anew', () => {
  const account: WorkAccount = {
    cid: 'c',
    name: 'Marsvik',
    opps: [{ id: 'o', name: 'Room', stage: 'Proposal', closeDate: '2026-12-01' }],
    upcoming: [{ at: '2026-11-25T09:00', label: 'Layout' }],
    held: [],
    counts: { emailsIn: 2, emailsOut: 1, calls: 0, notes: 0 },
    todos: [],
  };
  const build = (accounts: WorkAccount[], before: object = {}, at = now) => noteChanges(before, { accounts } as Work, at);
  const first = build([account]);
  expect(first).toMatchObject({ shown: [], fields: { updates: [] } });
  const moved: WorkAccount = {
    ...account,
    opps: [{ id: 'o', name: 'Room', stage: 'Negotiation', closeDate: '2026-12-01' }],
    upcoming: [],
    held: account.upcoming!,
    counts: { ...account.counts, emailsIn: 4 },
    todos: [{ id: 't', text: 'Join', offer: true }],
  };
  const second = build([moved, { cid: 'd', name: 'Isfjord' }], first.fields);
  expect(second.shown.map(({ text }) => text).toReversed()).toEqual([
    'Room moved from Proposal to Negotiation',
    'Meeting held: Layout',
    'For you: Join',
    '2 new emails (2 in)',
    'New on your page',
  ]);
  expect(build([moved, { cid: 'd', name: 'Isfjord' }], second.fields).fields.updates).toHaveLength(5);
  expect(build([moved], second.fields).fields.updates?.filter(({ gone }) => gone)).toHaveLength(1);
  expect(build([moved], { ...second.fields, acks: { [second.shown[0]!.id]: { at: '', text: '' } } }).shown.length).toBeLessThan(5);

  // What was called off, moved or done before anybody heard of it is no news.
  const booked = { ...moved, upcoming: [{ at: '2026-12-02T09:00', label: 'Doors' }] };
  const third = build([booked], second.fields).fields;
  const off = build([{ ...booked, upcoming: [{ at: '2026-12-03T09:00', label: 'Doors' }], todos: [] }], third).shown;
  expect(off.flatMap(({ text, on }) => (/booked|For you/.test(text) ? [text, on] : []))).toEqual([
    'Meeting booked: Doors',
    '2026-12-03T09:00',
  ]);

  // Under another name a meeting or an account is the same one.
  const renamed = { ...booked, name: 'Marsvik Hotels', upcoming: [{ at: '2026-12-02T09:00', label: 'Doors and windows' }] };
  const again = build([renamed], third);
  expect(again.fields.updates).toHaveLength(third.updates!.length);
  expect(again.shown).toContainEqual(expect.objectContaining({ account: 'Marsvik Hotels', text: 'Meeting booked: Doors and windows' }));

  // The mail of the night comes in after the morning's build, and is told by its subject.
  const mails = (...times: string[]): WorkAccount => ({
    ...account,
    counts: { ...account.counts, emailsIn: times.length },
    mailTop: times.map((time) => ({ title: `Sent ${time}`, at: `2026-11-20T${time}` })),
  });
  const night = build([mails('03:00', '02:00', '01:00')], { ...build([mails('01:00')]).fields, publishedAt: '2026-11-20T08:00' });
  expect(night.shown).toMatchObject([{ text: '2 new emails (2 in)', detail: ['Sent 03:00', 'Sent 02:00'] }]);

  // A weekly meeting that moves up in a full list was booked long ago; a deal is won beside six that are open.
  const week = (at: number) => ({ at: `2026-12-${String(at).padStart(2, '0')}T09:00`, label: 'Weekly' });
  const deal = (id: string) => ({ id, name: id, stage: 'Proposal' });
  const busy = { ...account, upcoming: [1, 2, 3, 4, 5, 6].map(week), opps: ['a', 'b', 'c', 'd', 'e', 'f'].map(deal) };
  const later = {
    ...busy,
    upcoming: [2, 3, 4, 4.5, 5, 7].map((at) => (at === 4.5 ? { at: '2026-12-04T15:00', label: 'Doors' } : week(at))),
    opps: ['b', 'c', 'd', 'e', 'f', 'g'].map(deal),
    closed: [
      { id: 'a', name: 'a', won: true, at: '2026-11-20' },
      { id: 'z', name: 'Imported', won: true, at: '2026-08-01' },
    ],
  };
  const told = build([later], { ...build([busy]).fields, publishedAt: '2026-11-19T10:00:00Z' }).shown;
  expect(told.map(({ text }) => text).sort()).toEqual(['Meeting booked: Doors', 'a was won']);

  // Nor does a deal that closed long ago get another day to close on.
  const closedOn = (closeDate: string) => ({ ...account, opps: [{ id: 'old', name: 'old', stage: 'Closed Won', closeDate }] });
  expect(build([closedOn('2025-01-31')], build([closedOn('2025-02-28')]).fields).shown).toEqual([]);

  const held = { ...stage(0), kind: 'meeting_held' };
  const caughtUp = settleMail(
    { updates: [mail(ago(60), 9, 3), mail(ago(60), 1, 0)], snapMailV: 0 },
    [mail(ago(0), 40, 0), held, stage(0)],
    now,
  );
  expect([caughtUp.updates.length, caughtUp.fresh.map(({ kind }) => kind)]).toEqual([1, ['deal_stage']]);
});

test('the mail says where each account stands', () => {
  const won = {
    headline: 'won',
    wonDeal: 'Room',
    wonAt: '2026-11-02',
    closed: [{ id: 'o', name: 'Room', won: true, amount: 1200, at: '' }],
    openNext: { name: 'Doors', stage: 'Proposal' },
  };
  const accounts = [
    { cid: 'a', name: 'A', ...won },
    { cid: 'b', name: 'B', status: 'previous' },
    {
      cid: 'c',
      name: 'C',
      stage: 'Qualified',
      closeDate: '2026-12-01',
      todos: [
        { id: '1', text: 'Mine', own: true },
        { id: '2', text: 'Join' },
      ],
    },
  ];
  expect([...contextOf({ accounts }).values()]).toEqual([
    { line: 'Closed Won · $1,200 · Nov 2 · next: Doors (Proposal)', todos: [] },
    { line: 'previous', todos: [] },
    { line: 'Qualified · closes Dec 1', todos: ['Join'] },
  ]);
});
