import { expect, test } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { feedbackOut, feedbackPreview, summaryOut, summaryPreview } from '../../shared/showing-day.ts';
import type { OfferRead } from '#packs/values/shared/home-reads.ts';
import type { RatedShowing } from '../ratings/pool.ts';
import { filledBar, tiles } from './bars.ts';
import { _sdBuyerSummaryMail, offerHtml } from './summaries.ts';

const options = [
  { v: 'want', l: 'Want <it>' },
  { v: 'no', l: 'Not for us' },
];
const questions = [{ key: 'like', label: 'Interested?', kind: 'chips', options }];

test('agents read what was said of their own homes and no name, buyers their own words, and a second press writes to nobody', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate' });
  const person = (id: string, firstName: string) => ida.store.put('contact', { id, firstName, email: `${id}@mail.example` });
  await Promise.all([person('vi', 'Vi'), person('ana', 'Ana'), person('ben', 'Ben'), person('me', 'Ida')]);
  await ida.saveConfig({ agentContactId: 'me' });
  const stop = (id: string, agentContactId: string) => ({ id, address: `${id} Street`, agentContactId });
  const today = localDay(new Date());
  const stops = [stop('One', 'vi'), stop('Two', 'me'), stop('Three', 'vi'), stop('Four', 'vi')];
  await ida.store.put('showing_day', { id: 'day', date: today, stops, confirm: { Four: { status: 'declined', at: '' } } });
  for (const id of ['ana', 'ben']) await ida.store.link('day', id);
  const say = (who: string, stopId: string, like: string, feedback = '') => {
    const said = {
      id: `${who}${stopId}`,
      showingDayId: 'day',
      stopId,
      buyer: who,
      buyerRef: `contact:${who}`,
      answers: { like },
      feedback,
      questions,
    };
    return ida.store.put('showing', said);
  };
  await say('ana', 'One', 'want', 'Lovely light');
  await say('ben', 'One', 'no');
  await say('ana', 'Two', 'no');

  const recordId = 'day';
  const agents = { agents: [{ name: 'Vi', email: 'vi@mail.example', homes: ['One Street'], fresh: true }] };
  expect(await ida.api(feedbackPreview, { recordId, preview: true })).toMatchObject(agents);
  expect(await ida.api(feedbackOut, { recordId })).toMatchObject({ sent: 1, failed: [] });
  expect(await ida.api(feedbackOut, { recordId })).toMatchObject({ sent: 0, note: expect.stringContaining('has had') });
  const textOf = (at: number): string => String(world.smtp.deliveries[at]?.source).replaceAll('=\r\n', '');
  expect(textOf(0)).toMatch(/Interested\? Want <it> \(1\), Not for us \(1\)[^]*Lovely light/);
  expect(textOf(0)).not.toMatch(/\bAna\b|\bBen\b|Two Street/i);
  await say('ben', 'One', 'want');
  expect(await ida.api(feedbackPreview, { recordId, preview: true })).toMatchObject(agents);

  expect(await ida.api(summaryPreview, { recordId, preview: true })).toMatchObject({
    rated: true,
    people: [{ fresh: true }, { fresh: true }],
  });
  const { now } = ida;
  ida.now = () => now() - 2 * 86_400_000;
  for (const route of [summaryOut, feedbackOut])
    expect(await ida.api(route, { recordId })).toMatchObject({ ok: false, error: 'This day is still to come.' });
  ida.now = now;
  expect(await ida.api(summaryOut, { recordId })).toMatchObject({ sent: 2, failed: [] });
  expect(
    world.smtp.deliveries
      .map(({ to }) => to[0])
      .slice(1)
      .toSorted(),
  ).toEqual(['ana@mail.example', 'ben@mail.example', 'ida@homes.example']);
  const bens = world.smtp.deliveries.findIndex(({ to }) => to[0] === 'ben@mail.example');
  expect(textOf(bens)).toMatch(/Three Street/);
  // Nor of a home that they could not see.
  expect(textOf(bens)).not.toMatch(/Lovely light|Four Street/);
  const declined = { status: 'declined' as const, at: '' };
  await ida.store.patch('showing_day', 'day', { confirm: { Three: declined, Four: declined } });
  expect(await ida.api(summaryOut, { recordId })).toMatchObject({ sent: 0 });
  await ida.store.patch('contact', 'ben', { status: 'opt-out' });
  await say('ben', 'Three', 'want');
  const note = 'Not written to: ben@mail.example: opted out of email';
  expect(await ida.api(summaryOut, { recordId })).toMatchObject({ failed: [], note });
  expect(await ida.api(summaryOut, { recordId: 'gone' })).toMatchObject({ ok: false, error: 'That showing day is gone.' });
});

test('the recap of a day keeps its paragraphs in the mail, and a note its lines', async () => {
  const app = await startTestApp(features);
  const said = [{ id: 's', buyer: 'Ana', feedback: 'Bright.\nToo small?' }] as unknown as RatedShowing[];
  const day = { day: { id: 'day', date: '2030-01-03' }, stops: [{ stop: { id: 'a' }, label: 'Elm', said }] };
  const { html } = _sdBuyerSummaryMail(app, day, { from: 'Ida', recap: 'You liked Elm.\n\nOak fell away.' });
  expect(html).toContain('<p>You liked Elm.</p><p>Oak fell away.</p>');
  expect(html).toContain('“Bright.<br>Too small?”');
  const undated = _sdBuyerSummaryMail(app, { ...day, day: { id: 'day' } }, { from: 'Ida' });
  expect([undated.subject, undated.text]).toEqual(['Your copy: the showing day', expect.stringContaining('the homes we saw.')]);
  await app.close();
});

test('answers are drawn two beside each other, escaped, and only where somebody gave one', () => {
  const cell = { label: 'Interested?', kind: 'chips', options, counts: { want: 2, no: 1 } };
  const drawn = tiles({ a: cell, b: { kind: 'scale', max: 5, avg: 4, counts: { 4: 1 } }, c: cell, d: { kind: 'chips', counts: {} } });
  expect(drawn.match(/width="50%"/g)).toHaveLength(4);
  expect(drawn).toMatch(/width="67%".*Want &lt;it&gt; <b>2<\/b>/);
  expect(tiles({ d: { kind: 'chips', options, counts: { want: 0 } } })).toBe('');
  // A mail program gives a cell of no width half the line.
  expect([0, 40, 100].map((part) => filledBar(part, 6).match(/<td(?: width="\d+%")?/g))).toEqual([
    ['<td'],
    ['<td width="40%"', '<td'],
    ['<td width="100%"'],
  ]);
});

test('what to offer stands on a home that has an aim; its buyers read that it is from their agent', () => {
  const offer = { target: 438_000, targetPct: -3, opening: 425_000, openingPct: -6, walkAway: 451_000, walkAwayPct: 0, listPrice: 451_000 };
  const read = { ...offer, why: ['42 days <on> the market'], confidence: 'medium', at: '2030-01-03T09:00' } as unknown as OfferRead;
  const [forBuyer, forAgent] = [offerHtml(read, false), offerHtml(read, true)];
  expect(forBuyer).toMatch(
    /What to offer<\/b> · from your agent.*\$425,000.*6% under.*\$438,000.*at the list price.*List price.*&lt;on&gt;/,
  );
  expect(forBuyer).not.toMatch(/read/);
  expect(forAgent).toMatch(/medium read · 2030-01-03/);
  expect(offerHtml({ ...read, listPrice: 0 }, false)).not.toMatch(/List price/);
  expect(offerHtml({ ...read, target: 0 }, false)).toBe('');
});
