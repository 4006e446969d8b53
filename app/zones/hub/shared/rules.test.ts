import { expect, test } from 'vitest';
import { _roomInternalView, meOf, type Act } from './acts.ts';
import { _roomUrl } from './addresses.ts';
import { _wzDropSniff } from './dropped-file.ts';
import { _roomEngagement, isAnswered } from './engagement.ts';
import { _sdPick } from './form-answers.ts';
import { _isHomepage } from './links.ts';
import { _stripCommonSig, submissionEvents, timelineOf } from './material.ts';
import { canonIn } from './media.ts';
import { _riThread } from './threads.ts';
import { workWords } from './work-acts.ts';
import { lists } from './work-lists.ts';

const config = { userName: 'Ann', userEmail: 'ann@quill.example' };
const viewers = { t: { name: 'Ben', kind: 'team' }, o: { name: 'Boss', internal: true }, b: { name: 'Elin' } };

test('a zone’s address reads well, and is tagged only on the product’s own site', () => {
  const site = { siteBaseUrl: 'https://zovira.example' };
  expect(_roomUrl(site, 'abc', ['Blue Sky Bakery, Inc.', '', 'Café Hill'])).toMatch(
    /^https:\/\/zovira.example\/r\/abc\/blue-sky-bakery-inc-cafe-hill\?.*campaign=blue-sky-bakery-inc$/,
  );
  expect(_roomUrl({ ...site, roomBaseUrl: 'https://own.example/r' }, 'abc', ['a'.repeat(59), 'b'])).toBe(
    `https://own.example/r/abc/${'a'.repeat(59)}`,
  );
});

test.each([
  ['', { ref: 't' }, true],
  ['', { name: ' ben ' }, true],
  ['', { name: 'Ann' }, true],
  ['', { ref: 'b', name: 'Ben' }, false],
  ['work', { ref: 't' }, false],
  ['work', { ref: 'o' }, true],
])('on a zone of variant "%s", %o is on the owner’s side: %s', (variant, who, expected) => {
  expect(_roomInternalView({ variant, content: { viewers } }, config, { kind: 'view', at: '', ...who })).toBe(expected);
});

test('the counts leave out the team’s visits, the owner’s acts, housekeeping and requests that are closed or old', () => {
  const activity: Act[] = [
    { kind: 'view', at: '2026-03-01', ref: 'b', name: 'Elin' },
    { kind: 'view', at: '2026-03-02', ref: 't' },
    { kind: 'question', at: '2026-03-03', byEmail: 'ANN@quill.example' },
    { kind: 'form', at: '2026-03-04', formTitle: 'wz_ack' },
    { kind: 'ping', at: '2026-03-05' },
    { kind: 'answer', at: '2026-03-05', qid: '2026-03-03', name: 'Ann' },
    ...['2026-01-01', '2026-03-06', '2026-03-07'].map((at) => ({ kind: 'quote', at, requested: true })),
  ];
  const zone = { id: 'z', roomToken: 'a', activity, content: { viewers }, quoteHandled: { '2026-03-06': true }, ownerSeenAt: '2026-02-01' };
  expect(_roomEngagement(zone, { me: meOf(config), now: Date.parse('2026-03-08') })).toEqual({
    views: 1,
    lastViewAt: '2026-03-01',
    lastViewName: 'Elin',
    unanswered: 1,
    newCount: 3,
    pings: 1,
  });
  // Nothing can be priced on a page that is down.
  expect(_roomEngagement({ ...zone, unpublishedAt: '2026-03-08' }, { me: meOf(config), now: Date.parse('2026-03-08') }).unanswered).toBe(0);
});

test('a question that the team answers on a customer’s page waits for nobody, whoever else answers or takes their name', () => {
  const question: Act = { kind: 'question', at: '1', ref: 'b' };
  const isClosedBy = (answer: Partial<Act>, variant = ''): boolean =>
    isAnswered(question, { variant, content: { viewers }, activity: [question, { kind: 'answer', at: '2', qid: '1', ...answer }] });
  const answers: Partial<Act>[] = [{ ref: 't', name: 'Ben' }, { ref: 'b' }, { ref: 'gone', name: 'Ben' }, { name: 'Ben' }];
  expect(answers.map((one) => isClosedBy(one))).toEqual([true, false, false, false]);
  expect(isClosedBy({ ref: 't' }, 'work')).toBe(false);
});

test('a thread shows an answer once, wherever it was given, in the order of time', () => {
  const activity: Act[] = [
    { kind: 'question', at: '1', text: 'How cold?' },
    { kind: 'answer', at: '3', qid: '1', text: ' Minus 30 ' },
    { kind: 'question', at: '4', parent: '1', text: 'And in May?' },
    { kind: 'answer', at: '5', qid: '1', text: 'About that', ref: 't', name: 'Prospect' },
    { kind: 'answer', at: '6', qid: '4', text: ' ' },
  ];
  const thread = _riThread({ id: 'z', activity, content: { viewers, qa: [{ at: '1', a: 'Minus 30', answeredAt: '2' }] } }, '1');
  expect(thread.map(({ who, text }) => `${who}: ${text}`)).toEqual([
    'Someone: How cold?',
    'You: Minus 30',
    'Someone: And in May?',
    'Ben: About that',
  ]);
  expect(thread.map(({ to }) => to)).toEqual([undefined, '1', undefined, undefined]);
});

test('only a signature that two messages of one direction share is taken out', () => {
  const signature = '\n\nAnn\nSales Manager\n\n555 0100\n';
  const given: ['in' | 'out', string][] = [
    ['out', `One${signature}`],
    ['out', `Two${signature}`],
    ['out', signature],
    ['in', `Three${signature}`],
    ['in', 'A\nThanks'],
    ['in', 'B\nThanks'],
  ];
  const messages = given.map(([dir, body]) => ({ dir, body }));
  _stripCommonSig(messages);
  expect(messages.map(({ body }) => body)).toEqual(['One', 'Two', '', `Three${signature}`, 'A\nThanks', 'B\nThanks']);
});

test('what was written to two people in the same words stays, and loses only the signature that another mail has too', () => {
  const signature = 'Ann Lee\nSales Manager\n555 0100';
  const letters = ['Hello Elin,', 'Hi Tom,'].map((greeting) => `${greeting}\n\nThe doors cost less now.\nIs Tuesday good?\n\n${signature}`);
  const strip = (bodies: string[]): string[] => {
    const messages = bodies.map((body) => ({ dir: 'out' as const, body }));
    _stripCommonSig(messages);
    return messages.map(({ body }) => body);
  };
  expect(strip(letters)).toEqual(letters);
  const told = 'The doors cost less now.\nIs Tuesday good?';
  expect(strip([...letters, `See you.\n${signature}`])).toEqual([`Hello Elin,\n\n${told}`, `Hi Tom,\n\n${told}`, 'See you.']);
});

test('a timeline follows the call log and the unticked steps, and leaves out the owner’s own submissions and what the plan names itself', () => {
  const calls = ['c1', 'c2', 'c3', 'Review'].map((id) => ({ id, subject: id, at: new Date('2026-03-04T23:30').toISOString(), txId: '' }));
  const sent = submissionEvents(
    [
      { at: '2026-03-09', name: 'Elin', formTitle: 'Quote requested' },
      { at: '2026-03-08', name: ' ann' },
    ],
    'Ann',
  );
  const blocks = [
    { kind: 'calllog', calls: [{ id: 'c1', title: 'Kick-off', at: '2026-03-01' }] },
    {
      kind: 'tasks',
      autoOff: ['c3'],
      rows: ['2026-03-04', '2026-03-05'].map((due) => ({ label: due.endsWith('4') ? 'review' : 'c2', due })),
    },
  ];
  expect(timelineOf(calls, sent, blocks).map(({ at, title }) => `${at} ${title}`)).toEqual([
    '2026-03-09 Quote requested — Elin',
    '2026-03-04 c2',
    '2026-03-01 Kick-off',
  ]);
});

const office = 'application/vnd.openxmlformats-officedocument';
test.each([
  ['image/png', '\xFF\xD8\xFF', 'not a PNG'],
  ['IMAGE/WEBP', 'RIFF1234WEBP', ''],
  [`${office}.wordprocessingml.document`, 'PK\x03\x04 word/VBAPROJECT.bin', 'macros'],
  [`${office}.spreadsheetml.sheet`, 'PK\x03\x04 word/', 'not a Excel file'],
  ['text/csv', `${'a'.repeat(9000)}\0`, ''],
  ['text/plain', 'a\0', 'not a text file'],
  ['text/html', '<p>', 'not accepted'],
])('a dropped %s is judged by its bytes', (mime, bytes, why) => {
  expect(
    _wzDropSniff(
      Uint8Array.from(bytes, (letter) => letter.charCodeAt(0)),
      mime,
    ),
  ).toEqual(why ? { ok: false, error: expect.stringContaining(why) } : { ok: true });
});

test('front doors, passes, loose keys and long lists', () => {
  expect(['https://a.example', 'HTTP://a.example/EN/?x', 'a.example/story', 'https://a.example/story'].map(_isHomepage)).toEqual([
    true,
    true,
    true,
    false,
  ]);
  const name = 'a'.repeat(64);
  expect(canonIn([{ body: `![](https://c.example/r/gate/pass.1/${name})` }])).toEqual([{ body: `![](https://c.example/r/media/${name})` }]);
  expect(_sdPick({ Interest_Level: ' ', interestlevel: 'High' }, ['rating', 'interestLevel'])).toBe('High');
  expect(
    lists({ lists: { pipeline: [{ deal: 'No account' }, ...Array.from({ length: 75 }, () => ({ account: 'A' }))] } }).pipeline,
  ).toHaveLength(59);
});

test('the owner reads all that a partner tells of a deal of their own', () => {
  const fields = { deal: 'Twenty loggers', accountName: 'Quayside Fish', stage: 'Prospecting', amount: '12500', note: 'They called us' };
  expect(workWords({ kind: 'form', at: '', formTitle: 'wz_deal', fields })?.text).toBe(
    'Twenty loggers · Quayside Fish · Prospecting · $12,500 · They called us',
  );
});
