import { expect, onTestFinished, test, vi } from 'vitest';
import type { AccountBrief } from '../../shared/account-brief.ts';
import { dealStory } from '../../shared/deal-story.ts';
import { addEvent, _briefDealBlock, _briefWhen, _briefZoneStamp, type DealFact } from './builder.ts';
import { docSkipWhy } from './doc-fold.ts';
import { expand, parts } from './doc-parts.ts';
import { dealOf, isOurs, ourDocument, ownNamesOf, pastEventDate, quietDiff } from './hygiene.ts';
import { mailCounts, noteCounts, wordsOf } from './items.ts';
import { _dealRecordLines } from './record-lines.ts';

const now = new Date(2026, 2, 5, 15).getTime();

test.each([
  ['They attend the trade show on 26 February [note]', '2026-02-26'],
  ['Webinar on March 26', ''],
  ['Conference on April 20', '2025-04-20'],
  ['Visits on 2 March and 9 March', ''],
  ['Demo on 3/2/26', '2026-03-02'],
  ['At the trade show, March 3–6', ''],
  ['At the trade show, March 1-4, 2026', '2026-03-04'],
  ['Contract signed on 2026-01-05', ''],
  ['The event brings a decision 3 weeks later', ''],
  ['Meeting on 31 February 2026', ''],
  ['Demo on March 2 went well; go-live in June 2026', ''],
  ['Demo on 2 March 2026', '2026-03-02'],
])('“%s” tells of an event that was over on “%s”', (fact, day) => expect(pastEventDate(fact, now)).toBe(day));

test('in December an event of January is still to come', () => {
  const over = ['Demo on January 14', 'Demo on December 14'].map((fact) => pastEventDate(fact, Date.parse('2026-12-29T15:00Z')));
  expect(over).toEqual(['', '2026-12-14']);
});

test('an event that was announced lately is the one to come', () => {
  const over = ['2026-02-20', '2025-04-01', ''].map((writtenOn) => pastEventDate('Conference on April 20', now, writtenOn));
  expect(over).toEqual(['', '2025-04-20', '2025-04-20']);
});

test('an event of today is not over while it is today where the user is', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const overIn = (place: string, time: string): string => {
    vi.stubEnv('TZ', place);
    return pastEventDate('Demo on March 5', Date.parse(time));
  };
  expect(overIn('America/Los_Angeles', '2026-03-06T01:00Z')).toBe('');
  expect(overIn('Asia/Tokyo', '2026-03-05T16:00Z')).toBe('2026-03-05');
});

test('a model is told of a call in the evening under the day on which it was', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  onTestFinished(() => void vi.unstubAllEnvs());
  const told = ['2052-03-05T02:00Z', '2052-03-05T09:00Z'].map((now) => _briefWhen('2052-03-05T01:00:00.000Z', 'Date', Date.parse(now)));
  expect(told).toEqual(['Date: 2052-03-04 (today)', 'Date: 2052-03-04 (yesterday)']);
});

test.each([
  ['2026-03-05', 'Date: 2026-03-05 (today)'],
  ['2026-03-06', 'Date: 2026-03-06 (TOMORROW)'],
  ['2026-04-19', 'Date: 2026-04-19 (STILL TO COME — in 2 months)'],
  ['2025-01-29', 'Date: 2025-01-29 (1.1 years ago)'],
  ['some day in May', 'Date: some day i'],
  ['', ''],
])('a model is told of %s as “%s”', (date, line) => expect(_briefWhen(date, undefined, now)).toBe(line));

test('our side is known from the settings alone, and a document that is mostly about us is ours', () => {
  const own = ownNamesOf({ orgName: 'Quillstone', userEmail: 'elin@gmail.com', gmailEmail: 'elin@mail.brightloop.example' });
  expect([own, ownNamesOf({ userEmail: 'elin@gmail.com' })]).toEqual([['quillstone', 'brightloop'], []]);
  expect(ownNamesOf({ userEmail: 'elin@brightloop.com.au', companyName: 'Bright Loop, Inc.' })).toEqual(['bright loop', 'brightloop']);
  const text = (ours: number, theirs: number): object => ({ extractedText: 'Quillstone '.repeat(ours) + 'Marsvik '.repeat(theirs) });
  const isOurDocument = (document: object): boolean => ourDocument(document as { [field: string]: unknown }, own, 'Marsvik');
  expect([text(3, 1), text(4, 1), text(2, 0), { docCategory: 'Quote', source: 'proposal' }].map(isOurDocument)).toEqual([
    false,
    true,
    false,
    true,
  ]);
  const proposal = { extractedText: `${'The offer of Quillstone for the rooms. '.repeat(6)} To The Ridge Hotel` };
  expect(ourDocument(proposal, own, 'The Ridge Hotel')).toBe(true);
  expect(['Quillstone opens an office', 'They are currently on Quillstone', 'Quillstones'].map((fact) => isOurs(fact, own))).toEqual([
    true,
    false,
    false,
  ]);
});

test('a mail is read whole, though it says "less than" above quoted lines', () => {
  const bodyText = 'We have <50 seats.\nWe decide on Friday.\n\nElin <elin@quill.example> wrote:\n> How many?';
  expect(wordsOf({ kind: 'mail', at: '', rec: { id: 'm', bodyText } })).toBe(
    'We have <50 seats.\nWe decide on Friday.\n\nElin wrote:\n> How many?',
  );
});

test('meetings that go by one name are each told, and what one form said once', () => {
  const brief: AccountBrief = { id: 'b' };
  for (const what of ['Meeting: Weekly call [meeting]', 'Ann sent a form [zone]'])
    for (const date of ['2026-03-02', '2026-03-09', '2026-03-09']) addEvent(brief, { date, what });
  expect([brief.timeline, brief.milestones].map((events) => events?.map(({ date }) => date))).toEqual([
    ['2026-03-02', '2026-03-02', '2026-03-09'],
    ['2026-03-02', '2026-03-02', '2026-03-09'],
  ]);
});

test('an item belongs to the deal that it names, that of its activity, or the only open one', () => {
  const context = { actDeal: new Map([['a1', 'd2']]), open: [{ id: 'd9' }] as never };
  const rows = [{ opportunityId: 'd1', activityId: 'a1' }, { entityType: 'opportunity', entityId: 'd3' }, { activityId: 'a1' }, {}];
  expect(rows.map((rec) => dealOf({ kind: 'note', at: '', rec: { id: 'x', ...rec } }, context))).toEqual(['d1', 'd3', 'd2', 'd9']);
  expect(dealOf({ kind: 'note', at: '', rec: { id: 'x' } }, { ...context, open: [] })).toBe('');
});

test('a fact that a fuller one covers was reworded, and not removed', () => {
  expect(quietDiff(['Cold chain: no loss in summer, nor in winter'], ['No loss in summer', 'Hiring'])).toEqual({
    added: ['Cold chain: no loss in summer, nor in winter'],
    removed: ['Hiring'],
    reworded: 1,
  });
});

test('a text is cut into parts at a blank, and so often at most', () => {
  expect([6000, 6001].map((length) => parts('x'.repeat(length)).length)).toEqual([1, 2]);
  expect(parts(`${'x'.repeat(5000)} ${'y'.repeat(5000)}`).map((part) => part.length)).toEqual([5000, 5000]);
  expect(parts(`${'x'.repeat(3000)} ${'y'.repeat(5000)}`).map((part) => part.length)).toEqual([6000, 2001]);
  expect(parts('word '.repeat(8000)).length).toBe(6);
  const long = { kind: 'document', at: '', rec: { id: 'd', filename: 'A.pdf', extractedText: 'x'.repeat(13_000) } };
  expect(expand([long, { ...long, part: 1 }, { ...long, kind: 'note' }]).map(({ rec, part }) => [part, rec['name']])).toEqual([
    [1, 'A.pdf (part 1 of 3)'],
    [2, 'A.pdf (part 2 of 3)'],
    [3, 'A.pdf (part 3 of 3)'],
    [1, undefined],
    [undefined, undefined],
  ]);
});

const extractedText = 'x'.repeat(40);
test.each([
  [null, 'gone'],
  [{ extractedText: 'x'.repeat(39) }, 'nothing readable in it'],
  [{ extractedText, docCategory: 'Meeting prep' }, 'written by zovira from the brief'],
  [{ extractedText, receipt: {} as never, entityType: 'folder' }, 'a receipt in a folder'],
  [{ extractedText, receipt: {} as never, entityType: 'contact' }, ''],
])('document %#: “%s”', (document, why) => expect(docSkipWhy(document)).toBe(why));

test('what people wrote counts as conversation, and what an AI or a machine wrote does not', () => {
  const text = 'They like it.';
  const notes = [
    {},
    { text: 'Only eleven' },
    { system: true },
    { kind: 'ai_summary', promptName: 'POV' },
    { syncedFromInstall: 'i', promptName: 'POV' },
    { promptName: 'Meeting summary' },
    { aiGenerated: true },
  ];
  expect(notes.map((note) => noteCounts({ id: 'n', text, ...note }))).toEqual([true, false, false, false, true, true, false]);
  const mails = [{}, { direction: 'out' }, { listUnsub: '<x>' }, { mailClass: 'newsletter' }, { subject: 'Accepted: Visit' }];
  expect(mails.map((mail) => mailCounts({ id: 'm', subject: 'Hello', ...mail }))).toEqual([true, false, false, false, false]);
});

test('what a zone sent in stands in the brief once, a pricing form also as a signal', () => {
  const brief: AccountBrief = {
    id: 'b',
    timeline: Array.from({ length: 12 }, (_, at) => ({ date: `2026-01-${at + 10}`, what: `Step ${at}` })),
  };
  const item = {
    kind: 'zone',
    at: new Date(2026, 2, 1, 10).toISOString(),
    rec: { id: 'z', name: 'Dana', formTitle: 'Quote form', requested: false, oppName: 'Trucks', oppId: 'd1' },
  };
  _briefZoneStamp(brief, [item, item]);
  const what = 'Dana submitted pricing metrics for a quote on Trucks via the zone [zone]';
  expect([brief.timeline?.length, brief.timeline?.at(-1), brief.signals]).toEqual([12, { date: '2026-03-01', what, deal: 'd1' }, [what]]);
  expect(brief.timeline?.[0]).toMatchObject({ what: 'Step 1' });
});

test('closed deals are told as closed, and old ones not at all', () => {
  const deal: DealFact = {
    id: 'd1',
    name: 'Trucks',
    amount: 0,
    stage: 'Closed Lost',
    closeDate: '',
    won: false,
    lost: true,
    open: false,
    closedAt: '2026-03-01',
    closedDay: '2026-03-01',
  };
  expect(_briefDealBlock([deal], now)).toContain('- Trucks, Closed Lost (2026-03-01 (4 days ago)) [deal d1]');
  expect(_briefDealBlock([{ ...deal, closedAt: '2020-01-01' }], now)).toBe('');
});

test('a record is told by its own fields, and without any by nothing', () => {
  const record = {
    id: 'x',
    name: 'Oak House',
    bedRooms: 3,
    photo: 'data:image/png',
    tags: ['a', 'b'],
    deep: { a: 1 },
    note: ' two\n words ',
  };
  expect(_dealRecordLines(record)).toEqual(['THE RECORD: Oak House', '  Bed rooms: 3', '  Tags: a, b', '  Note: two words']);
  expect([_dealRecordLines({ id: 'x', name: 'Oak House' }), _dealRecordLines(null)]).toEqual([[], []]);
});

test('a brief is told by open deal; what belongs to none stands across them', () => {
  const brief: AccountBrief = {
    id: 'b',
    priorities: ['Cold chain [note]', 'Price'],
    meta: { 'cold chain': { deal: 'd1' }, price: { deal: 'closed' } },
    timeline: [{ what: 'Call', deal: 'd1' }, { what: 'Mail' }],
  };
  expect(dealStory(brief, [{ id: 'd1' }])).toMatchObject({
    acrossDeals: { priorities: ['Price'] },
    deals: [{ priorities: ['Cold chain [note]'], timeline: [{ what: 'Call' }] }],
  });
});
