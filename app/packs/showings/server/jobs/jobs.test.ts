import { expect, test } from 'vitest';
import { z } from 'zod';
import { answer } from '#core/server/feature.ts';
import { tableName } from '#core/shared/records.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { startAgentApp } from '../../../../../tests/kit/agents.ts';
import { dayFrom } from '#ai/agents/shared/days.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { offerRead } from '#packs/values/shared/home-reads.ts';
import { confirmText, itineraryText } from '../../shared/day-mails.ts';
import { summaryPreview } from '../../shared/showing-day.ts';

const table = tableName('showing_day');
const stop = {
  id: 's1',
  at: '13:05',
  address: '4 Elm St',
  town: 'Astoria',
  headline: 'Sea view',
  price: '1,250,000',
  mins: 30,
  agentContactId: 'bo',
};

test('the mails of a day are written from its stops', () => {
  const day = { id: 'd', date: '2027-01-09', stops: [stop, { id: 's2', at: '00:30' }] };
  expect(itineraryText(day, '', '')).toMatch(
    /^Hi there,\n\nHere is our plan for Saturday, January 9:\n\n1\. 1:05 PM — 4 Elm St, Astoria\n {3}Sea view · \$1,250,000\n2\. 12:30 AM — A stop\n\nI’ll send.*\n\nSee you then!$/,
  );
  expect(confirmText(day, stop, 'Bo', 'Elin')).toContain(
    'showing at 4 Elm St, Astoria on Saturday, January 9 at 1:05 PM (about 30 minutes).',
  );
});

test('a stop that moves by an hour earns fresh mails, in place of those that wait', async () => {
  const app = await startAgentApp();
  await app.store.put('contact', { id: 'bo', email: 'bo@homes.example' });
  await app.store.put(table, { id: 'day', date: dayFrom(Date.now(), 1), stops: [stop, { ...stop, id: 's2', at: '15:00' }] });
  await app.store.link('day', 'ann');
  await app.store.patch(table, 'day', { status: 'Cancelled' });
  expect(await app.runFor('itinerary', 'confirm')).toEqual([]);
  await app.store.patch(table, 'day', { status: 'Planned' });
  expect((await app.runFor('itinerary', 'confirm')).map(({ kind }) => kind)).toEqual(['qvl.itinerary', 'qvl.confirm', 'qvl.confirm']);
  expect(await app.runFor('itinerary', 'confirm')).toEqual([]);
  await app.store.patch(table, 'day', { stops: [stop, { ...stop, id: 's2', at: '16:00' }] });
  expect(await app.runFor('itinerary', 'confirm')).toMatchObject(
    [1, 2].map(() => ({ preview: { body: expect.stringContaining('4:00 PM') } })),
  );
  expect(await app.use(proposals).pending()).toHaveLength(3);
  await app.store.patch(table, 'day', { confirm: { s2: { status: 'declined' } } } as object);
  expect(await app.runFor('itinerary')).toMatchObject([{ preview: { body: expect.not.stringContaining('4:00 PM') } }]);

  // The buyer reads what the home costs by now.
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('on_market', { id: 'elm', listPrice: 1_190_000, listingStatus: 'Active' });
  await app.store.patch(table, 'day', { stops: [{ ...stop, listingId: 'elm' }] });
  expect(await app.runFor('itinerary')).toMatchObject([{ preview: { body: expect.stringContaining('$1,190,000') } }]);
  await app.store.patch('on_market', 'elm', { listPrice: 1_150_000 });
  expect(await app.runFor('itinerary')).toMatchObject([{ preview: { body: expect.stringContaining('$1,150,000') } }]);

  // What to offer is worked out for a price, and for a home that can be bought.
  await app.api(offerRead, { type: 'on_market', id: 'elm', force: true });
  expect(await app.runFor('offer_read')).toEqual([]);
  await app.store.patch('on_market', 'elm', { listPrice: 1_100_000, listingStatus: 'Sold' });
  expect(await app.runFor('offer_read')).toEqual([]);
  await app.store.patch('on_market', 'elm', { listingStatus: 'Active' });
  await app.store.patch(table, 'day', { hosted: { agentName: 'Vi Moss' } });
  expect(await app.runFor('offer_read')).toEqual([]);
  await app.store.patch(table, 'day', { hosted: undefined } as object);
  expect(await app.runFor('offer_read')).toMatchObject([{ why: [{}, 'Its price has changed since its read'] }]);
});

test('once the last home has been seen, nobody is told of the plan or asked to confirm', async () => {
  const app = await startAgentApp();
  await app.store.put('contact', { id: 'bo', email: 'bo@homes.example' });
  await app.store.put(table, { id: 'day', date: '2033-01-06', stops: [stop] });
  await app.store.link('day', 'ann');
  const found: number[] = [];
  for (const time of ['13:20', '13:40']) {
    app.now = () => Date.parse(`2033-01-06T${time}`);
    found.push((await app.runFor('itinerary', 'confirm')).length);
    await app.store.patch(table, 'day', { stops: [{ ...stop, town: 'Salem', at: '13:06' }] });
  }
  expect(found).toEqual([2, 0]);
});

test('a rated day of the last three is recapped, and again when somebody else waits', async () => {
  const people = [{ email: 'ann@harlow.example', name: 'Ann', fresh: true }];
  const sent = { recordId: z.string(), preview: z.literal(true) };
  const app = await startAgentApp({ routes: [answer(summaryPreview, sent, () => ({ ok: true, rated: true, people }))] });
  for (const days of [0, -4]) await app.store.put(table, { id: `day${days}`, name: 'Tour', date: dayFrom(Date.now(), days) });
  const found = await app.runFor('day_recap');
  expect(found).toMatchObject([{ entityId: 'day0', title: 'Send the summary for Tour to 1 person' }]);
  await app.use(proposals).resolve(found[0]!.id, 'skip');
  expect(await app.runFor('day_recap')).toEqual([]);
  people.push({ email: 'bo@x.example', name: 'Bo', fresh: true });
  expect(await app.runFor('day_recap')).toHaveLength(1);
});

test('a day is not recapped while its homes are still being shown', async () => {
  const people = [{ email: 'ann@harlow.example', name: 'Ann', fresh: true }];
  const sent = { recordId: z.string(), preview: z.literal(true) };
  const app = await startAgentApp({ routes: [answer(summaryPreview, sent, () => ({ ok: true, rated: true, people }))] });
  await app.store.put(table, { id: 'day', date: '2033-01-06', stops: [stop, { ...stop, id: 's2', at: '16:00' }] });
  const found: number[] = [];
  for (const time of ['13:40', '16:31']) {
    app.now = () => Date.parse(`2033-01-06T${time}`);
    found.push((await app.runFor('day_recap')).length);
  }
  expect(found).toEqual([0, 1]);
});
