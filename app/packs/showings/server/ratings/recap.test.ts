import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { ai, type Ai } from '#ai/models/server/door.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import type { Question } from '../../shared/showing-day.ts';
import { showingFeedback, type RecapRun } from '../door.ts';
import { _sdAdviceWorstQ, pooled, type RatedShowing } from './pool.ts';
import { cleaned } from './recap.ts';

const options = ['Love it', 'Maybe', 'No'].map((l, at) => ({ v: `${at}`, l }));
const question = (key: string, more: Partial<Question> = {}): Question => ({ key, label: key, kind: 'chips', options, ...more });

test('an answer of a model becomes plain lines, cut at a sentence', () => {
  expect(cleaned('“# The day\r\n- You liked the light.\n* And the yard.”')).toBe('The day\nYou liked the light.\nAnd the yard.');
  const words = (length: number): string => 'x'.repeat(length);
  expect(cleaned(`${words(900)}.${words(600)}`)).toHaveLength(901);
  expect(cleaned(`${words(200)}.${words(1300)}`)).toHaveLength(1100);
});

test('a day is put into words when its page goes out, once for what was said, and only for those who said it all', async () => {
  let calls = 0;
  let isReady = true;
  const model = provide(
    ai,
    () => ({ _aiReady: () => isReady, _aiGen: async () => ({ ok: true, text: `Recap ${++calls}` }) }) as unknown as Ai,
  );
  const app = await startTestApp([...features, { services: [model] }]);
  await app.api(installPack, { id: 'real_estate' });
  const said = async (day: string, feedback: string, id = `${day}-a`, more: object = {}): Promise<RatedShowing> =>
    (await app.store.put('showing', { id, showingDayId: day, stopId: 's', buyer: 'Ana', feedback, ...more })) as RatedShowing;
  const days = ['a', 'b', 'c', 'd'];
  for (const id of days) await app.store.put('showing_day', { id, date: '2030-01-04', stops: [{ id: 's', address: '1 Elm St' }] });
  const { _bzDaySummary } = app.use(showingFeedback);
  const recap = async (day: string, rows: RatedShowing[], run: RecapRun): Promise<unknown[]> => {
    const { summary, summaryPending } = await _bzDaySummary(day, rows, run);
    return [summary, summaryPending];
  };

  expect(await recap('a', [], { bake: true })).toEqual(['', false]);
  const first = await said('a', 'Bright');
  expect(await recap('a', [first], {})).toEqual(['', true]);
  expect(await recap('a', [first], { bake: true })).toEqual(['Recap 1', false]);
  expect(await recap('a', [first], { bake: true })).toEqual(['Recap 1', false]);
  const changed = await said('a', 'Dark');
  expect(await recap('a', [changed], {})).toEqual(['Recap 1', true]);
  isReady = false;
  expect(await recap('a', [changed], { bake: true })).toEqual(['Recap 1', false]);
  isReady = true;

  const run = { bake: true };
  const all = [];
  for (const day of days) all.push(await recap(day, [await said(day, 'Noisy')], run));
  expect(all).toEqual([
    ['Recap 2', false],
    ['Recap 3', false],
    ['Recap 4', false],
    ['', false],
  ]);
  // The agent's own words are no other household's.
  await said('a', 'Mine', 'agent', { role: 'agent' });
  expect(await recap('a', [await said('a', 'Noisy')], {})).toEqual(['Recap 2', false]);
  await said('a', 'We want it', 'others');
  expect(await recap('a', [await said('a', 'Noisy')], run)).toEqual(['', false]);
  await app.close();
});

test('the question that ran worst had at least two answers, which have an order', () => {
  const questions = [question('kitchen'), question('yard'), question('once'), question('price', { kind: 'scale', options: undefined })];
  const rows = [
    { answers: { kitchen: '0', yard: '1', once: '2', price: 1 }, questions },
    { answers: { kitchen: '1', yard: '2', price: 1 }, questions, role: 'agent' },
  ] as unknown as RatedShowing[];
  expect(_sdAdviceWorstQ([{ said: rows }])).toEqual({ key: 'yard', label: 'yard', avg: 0.25, n: 2 });
  expect(_sdAdviceWorstQ([{ said: rows.slice(0, 1) }])).toBeUndefined();
});

test('answers stay counted when the choices of their question were changed between two days', () => {
  const asked = (answer: string, ...choices: string[]) => ({
    answers: { price: answer },
    questions: [question('price', { options: choices.map((v) => ({ v, l: v })) })],
  });
  const rows = [asked('high', 'fair', 'high'), asked('steep', 'fair', 'steep')] as unknown as RatedShowing[];
  expect(pooled(rows).structured?.byField?.['price']).toMatchObject({
    options: [{ v: 'fair' }, { v: 'high' }, { v: 'steep' }],
    counts: { high: 1, steep: 1 },
  });
  expect(rows[0]?.questions?.[0]?.options).toHaveLength(2);
});

test('what others read of a buyer’s words has neither their name nor their number and address', () => {
  const notes = [
    'Loved the light. Call 415-555-0134, Tom',
    'At 1250000 too dear!\n\n— Tom & Sarah',
    'tom@fir.example',
    'Tom’s room is dark',
  ];
  const rows = notes.map((feedback) => ({ feedback, buyer: 'Tom & Sarah Fir' })) as RatedShowing[];
  expect(pooled(rows).narrative?.map(({ text }) => text)).toEqual([
    'Loved the light. Call …',
    'At 1250000 too dear!',
    '…',
    '…’s room is dark',
  ]);
  const will = ['It never sold, and never will.', 'Thanks Will'].map((feedback) => ({ feedback, buyer: 'Will Fir' })) as RatedShowing[];
  expect(pooled(will).narrative?.map(({ text }) => text)).toEqual(['It never sold, and never will.', 'Thanks']);
  // One of a couple signs for both.
  const both = ['Too dark.\nAna & Marcus', 'Bright, Ana and Marcus!', 'Marcus'].map((feedback, at) => ({
    feedback,
    buyer: at ? 'Marcus Fir' : 'Ana Fir',
  })) as RatedShowing[];
  expect(pooled(both).narrative?.map(({ text }) => text)).toEqual(['Too dark.', 'Bright']);
  // Nor is either named by the other within what they say.
  const of = ['Marcus loved the deck, Ana Fir didn’t. Marcus', 'Ana and Marcus would take it'].map((feedback, at) => ({
    ...both[at]!,
    feedback,
  }));
  expect(pooled(of).narrative?.map(({ text }) => text)).toEqual(['… loved the deck, … didn’t.', '… would take it']);
});
