import { expect, test } from 'vitest';
import { openTestStore } from '#core/server/store/testing.ts';
import { startTestApp } from '#core/server/testing.ts';
import { workbookOf } from '#core/server/workbook/testing.ts';
import { features } from '#features.server.ts';
import { dealMetrics, previewMetrics, saveAnswers, saveMetrics } from '../../shared/pricing-routes.ts';
import type { MetricsUpload } from '../door.ts';
import { _oppPricingFields, _oppProducts } from './deal-products.ts';
import { _pmInterpret } from './interpret.ts';
import { _pmGridFromUpload } from './upload.ts';

test('a deal has the products that it names in any way, and their metrics once', async () => {
  const store = openTestStore();
  await store.put('product', { id: 'p1', name: 'Chill', pricingMetrics: ['## Size', 'Seats', ' '] });
  await store.put('product', { id: 'p2', name: 'Freeze', pricingMetrics: ['Seats', '##Term', 'Months'] });
  await store.put('product', { id: 'p3', name: 'Advice' });
  await store.link('d1', 'p3');
  const deal = { id: 'd1', productIds: ['p1', 'gone'], product: 'freeze; CHILL ,unknown' };
  expect(_oppProducts(store, deal).map(({ id }) => id)).toEqual(['p1', 'p2', 'p3']);
  const { products, fields } = _oppPricingFields(store, deal);
  expect(products.at(-1)).toEqual({ id: 'p3', name: 'Advice', metrics: [] });
  expect(fields).toEqual(['## Chill', '## Chill — Size', 'Seats', '## Freeze', '## Freeze — Term', 'Months']);
  await store.put('product', { id: 'p4', pricingMetrics: ['Sites'] });
  expect(_oppProducts(store, { id: 'd3' })).toEqual([]);
  expect(_oppPricingFields(store, { id: 'd2', products: ['Freeze'], product: 'Chill' }).fields).toEqual(['Seats', '##Term', 'Months']);
});

async function metricsIn(upload: MetricsUpload): Promise<{ [product: string]: string[] }> {
  const { groups } = _pmInterpret(await _pmGridFromUpload(upload));
  return Object.fromEntries(groups.map(({ product, metrics }) => [product, metrics]));
}
const file = (filename: string, text: string): MetricsUpload => ({
  filename,
  data: `data:text/plain;base64,${Buffer.from(text).toString('base64')}`,
});

test('metrics are read from every way in which people keep them', async () => {
  const sized = ['## Size', 'Seats', 'Sites, open', '## Term', 'Months'];
  const asked: [MetricsUpload, { [product: string]: string[] }][] = [
    [{ text: '## Size\nSeats\nSites, open\n\n##Term\nMonths\nSeats' }, { '': sized }],
    [{ text: '### Size\n•\tSeats\n- Sites, open\n## Term\n2. Months' }, { '': sized }],
    [{ text: '# of seats\n24 hour service' }, { '': ['# of seats', '24 hour service'] }],
    [{ text: 'Seats,Sites', commaSplit: true }, { '': ['## Seats', 'Sites'] }],
    [{ text: 'Size\tSeats\nSize\tSites, open\nTerm\tMonths' }, { '': sized }],
    [
      file('M.CSV', 'Product,Group,Question\r\nChill,Size,Seats\r\nChill,Size,"Sites, open"\r\nFreeze,,Months'),
      { Chill: sized.slice(0, 3), Freeze: ['Months'] },
    ],
    [{ text: 'Produkt\tAbschnitt\tFrage\nChill\tSize\tSeats\nChill\tSize\tSites, open' }, { Chill: sized.slice(0, 3) }],
    [
      { text: 'Product\tMetric\nChill\tSeats\n\tMonths\nFreeze\tSites\nCHILL\tDoors' },
      { Chill: ['Seats', 'Months', 'Doors'], Freeze: ['Sites'] },
    ],
    [file('m.json', '{"Chill":["Seats"],"Freeze":["Months","Seats"]}'), { Chill: ['Seats'], Freeze: ['Months', 'Seats'] }],
    [
      file('m.json', '[{"section":"Size","metric":"Seats"},{"group":"Term","field":"Months"}]'),
      { '': ['## Size', 'Seats', '## Term', 'Months'] },
    ],
    [file('m.json', '{"metrics":["Seats","Months"]}'), { '': ['Seats', 'Months'] }],
    [file('m.json', 'Seats\nMonths'), { '': ['Seats', 'Months'] }],
  ];
  for (const [upload, metrics] of asked) expect(await metricsIn(upload), JSON.stringify(upload)).toEqual(metrics);
  const book = workbookOf({ A: [[' Seats '], [], ['Sites,\nopen']] }, { bookType: 'biff8' });
  expect(await metricsIn({ filename: 'm.XLS', data: book.toString('base64') })).toEqual({ '': ['Seats', 'Sites, open'] });
  await expect(metricsIn(file('m.xlsx', 'Seats'))).rejects.toThrow();
  const long = Array.from({ length: 75 }, (_, at) => [`Question ${at}`]);
  expect(_pmInterpret(long)).toMatchObject({ groups: [{ metrics: { length: 60 }, leftOut: 15 }] });
  expect(_pmInterpret([['SKU'], ['Chill']])).toEqual({ multi: true, groups: [] });
});

test('a product keeps its questions and a deal its answers; who answered stays until the answer changes', async () => {
  const app = await startTestApp(features);
  const { api, store } = app;
  await store.put('product', { id: 'p1', name: 'Logger', sku: 'LG-1' });
  await store.put('opportunity', { id: 'o1', name: 'Pilot', productIds: ['p1'] });
  expect(await api(saveMetrics, { productId: 'p1', metrics: ['## Site', ' Rooms ', '', 'Doors'] })).toEqual({
    ok: true,
    metrics: ['## Site', 'Rooms', 'Doors'],
  });
  await api(saveAnswers, { opportunityId: 'o1', values: { Rooms: '3', Doors: '' }, source: 'zone' });
  await api(saveAnswers, { opportunityId: 'o1', values: { Rooms: '3', Doors: '2' }, source: 'seller' });
  const read = await api(dealMetrics, { opportunityId: 'o1' });
  expect(read).toMatchObject({
    fields: ['## Site', 'Rooms', 'Doors'],
    values: { Rooms: '3', Doors: '2' },
    valuesMeta: { Rooms: { source: 'zone' }, Doors: { source: 'seller' } },
    products: [{ id: 'p1' }],
  });
  await api(saveAnswers, { opportunityId: 'o1', values: { Rooms: '' }, source: 'seller' });
  expect(store.get('opportunity', 'o1')).toMatchObject({ pricingValues: { Doors: '2' } });

  const preview = (text: string, filename = 'm.csv'): Promise<object> =>
    api(previewMetrics, { productId: 'p1', filename, data: Buffer.from(text).toString('base64') });
  expect(await preview('Product,Metric\nlogger,Rooms\nGateway,Sites')).toMatchObject({
    groups: [
      { productId: 'p1', product: 'Logger', metrics: ['Rooms'] },
      { product: 'Gateway', metrics: ['Sites'] },
    ],
  });
  expect(await preview('SKU,Metric\nlg-1,Rooms')).toMatchObject({ groups: [{ productId: 'p1', product: 'Logger' }] });
  expect(await api(previewMetrics, { productId: 'p1', text: 'Section,Metric\nSite,Rooms', commaSplit: true })).toMatchObject({
    groups: [{ metrics: ['## Site', 'Rooms'] }],
  });
  expect([await preview('Rooms\nDoors', 'm.txt'), await preview('no workbook', 'm.xlsx'), await preview('')]).toMatchObject([
    { groups: [{ productId: 'p1', metrics: ['Rooms', 'Doors'] }] },
    { ok: false },
    { ok: false },
  ]);
  await app.close();
});
