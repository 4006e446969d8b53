import { afterAll, beforeAll, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { customTypes } from '#book/records/server/door.ts';
import { features } from '#features.server.ts';
import { _shareStripInternal } from '#mail/inbox/shared/summary-rules.ts';
import { showingFeedback } from '#packs/showings/server/door.ts';
import { _reContextForAI } from './ai-context.ts';
import { _hzWordsMigrate } from './word-renames.ts';

let app: TestApp;
const stops = [
  {
    at: '10:00',
    label: '1 Pier Rd',
    listingId: 'L',
    score: 0,
    said: [
      { who: 'Ann Lee', note: 'Dark' },
      { who: 'Bo', note: 'Too\nloud' },
    ],
  },
  { said: [{}] },
];
const feedback = provide(showingFeedback, () => ({
  _sdDayFeedback: async (dayId) => (dayId === 'next' ? null : { name: 'Saturday', live: true, stops }),
  answersLine: () => '',
  _bzDaySummary: async () => ({ summary: '', summaryAt: '', summaryPending: false }),
}));
const put = (type: string, record: { id: string; [field: string]: unknown }): Promise<unknown> => app.store.put(tableName(type), record);

beforeAll(async () => {
  app = await startTestApp([...features, { services: [feedback] }]);
  await app.use(customTypes).change((types) => {
    for (const type of ['buyer_need', 'buyer_zone', 'showing_day', 'property']) types.set(type, { type });
    types.set('on_market', { type: 'on_market', isPlace: true, fieldTypes: { listingAgent: 'ref:contact' } });
  });
});
afterAll(() => app.close());

test('a buyer comes with their searches, their page and their days', async () => {
  await put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee' });
  await put('buyer_need', { id: 'N', name: 'Coast', contactId: 'ann', budget: '500k', beds: '3+', areas: 'Astoria, Seaside' });
  await put('buyer_zone', { id: 'Z', roomToken: 't', zoneUrl: 'https://z.test/t', zoneLinks: { ann: 'https://z.test/t?ann' } });
  await put('showing_day', { id: 'D' });
  const planned = [{ id: 's1', at: '11:00', address: '7 Mill Court', town: 'Astoria', price: '349000', listingId: 'M' }];
  await put('showing_day', { id: 'next', name: 'Sunday', date: '2027-01-03', stops: planned });
  const activity = Array.from({ length: 10 }, (_, at) => ({ kind: 'question', at: `t${at}`, text: `Q${at}` }));
  await put('prospect_room', { id: 'R', entityType: 'buyer_zone', entityId: 'Z', activity, content: { qa: [{ at: 't9', a: 'Yes' }] } });
  for (const id of ['Z', 'D', 'next']) await app.store.link('ann', id);

  const lines = (await _reContextForAI('contact', 'ann', app)).split('\n');
  expect(lines).toEqual(
    expect.arrayContaining([
      'Search "Coast" [Active] (id N)',
      '  Wants: price any to $500,000 | 3+ beds | areas: Astoria, Seaside',
      '  This search has not been run yet: the Matches card on the buyer runs it.',
      'Rudi Zadu "Z" (id Z) - stage: not set - LIVE at https://z.test/t - people on it: Ann Lee',
      '  Their own link: https://z.test/t?ann',
      '  Questions asked on the page (10, 9 unanswered):',
      '  - Someone: "Q9" -> answered: "Yes"',
      'Showing day "Saturday" - Vozi Zevir page is live:',
      '- 10:00 1 Pier Rd [listing L] - rated 0/100 by 2',
      '    Ann Lee: no ratings - wrote: "Dark"',
      '    Bo: no ratings - wrote: "Too loud" (internal)',
      '- a stop - no feedback yet',
      'Showing day "Sunday" on 2027-01-03, no feedback yet:',
      '- 11:00 7 Mill Court, Astoria [listing M] - $349,000',
    ]),
  );
  expect(lines.filter((line) => line.includes('Someone'))).toHaveLength(8);
  await put('contact', { id: 'tom', firstName: 'Tom' });
  await app.store.link('tom', 'Z');
  expect(await _reContextForAI('contact', 'tom', app)).toContain('Search "Coast"');
  // Whoever writes from the day's page may write to the agent or the seller of a home.
  const toOthers = _shareStripInternal(await _reContextForAI('showing_day', 'D', app));
  expect(toOthers).toContain('1 Pier Rd');
  expect(toOthers).not.toMatch(/Ann|Bo:|loud|500,000/);
  await app.store.patch(tableName('buyer_zone'), 'Z', { unpublishedAt: '2026-01-01' });
  expect(await _reContextForAI('contact', 'ann', app)).not.toContain('https://');
});

test('a home comes with its listing, what buyers thought and what was asked', async () => {
  await put('property', { id: 'P', address: '1 Pier Rd', garage: 'N/A', beds: 3 });
  const sdFeedback = { structured: { n: 1, byField: { price: { counts: { high: 1, low: 0 }, avg: 2 } } }, narrative: [{ text: 'Dark' }] };
  await put('on_market', {
    id: 'L',
    propertyRef: 'property:P',
    listPrice: 400_000,
    originalPrice: '400000',
    listDate: localDay(new Date(inDays(-12))),
    sdFeedback,
    faq: [{ q: 'Roof?', a: '2019' }, { q: 'Open' }],
  });
  expect((await _reContextForAI('property', 'P', app)).split('\n')).toEqual([
    '=== LISTINGS ===',
    'Listing "L" [on_market L] - status unknown - $400,000 - 12 days on market',
    '  Property: address: 1 Pier Rd, beds: 3',
    '  Buyer feedback, pooled from 1 showing without names:',
    '  - price: high 1 (avg 2 of 5)',
    '  - wrote: "Dark"',
    '  FAQ on this listing (0 public):',
    '  - Q: Roof? A: 2019 (internal)',
  ]);
});

test('stored labels take the present word once, and the user’s own stay', async () => {
  const relatedCards = [{ id: 'a', targetType: 'buyer_zone', label: 'Buyer Zones' }];
  await app.use(customTypes).change((types) => {
    types
      .set('buyer_zone', { type: 'buyer_zone', label: 'Buyer Zones', labelSingular: 'buyer zone' })
      .set('property', { type: 'property', relatedCards });
  });
  await app.saveConfig({ navItems: [{ id: 'custom:buyer_zone', label: 'Buyer Zones' }] });
  await _hzWordsMigrate(app);
  await _hzWordsMigrate(app);
  expect(app.lines.filter((line) => line.startsWith('[words]'))).toEqual(['[words] renamed Buyer Zones -> Rudi Zadus (2 stores)']);
  const types = app.use(customTypes).all();
  expect([types.get('buyer_zone')?.labelSingular, types.get('property')?.relatedCards?.[0]?.label]).toEqual(['buyer zone', 'Rudi Zadus']);
});
