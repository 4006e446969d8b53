import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { openTestStore } from '#core/server/store/testing.ts';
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
  expect(_oppPricingFields(store, { id: 'd2', products: ['Freeze'], product: 'Chill' }).fields).toEqual(['Seats', '##Term', 'Months']);
});

async function metricsIn(upload: MetricsUpload): Promise<{ [product: string]: string[] }> {
  const { groups } = _pmInterpret(await _pmGridFromUpload(upload));
  return Object.fromEntries(groups.map(({ product, metrics }) => [product, metrics]));
}
const file = (filename: string, text: string): MetricsUpload => ({ filename, data: `data:text/plain;base64,${Buffer.from(text).toString('base64')}` });

test('metrics are read from every way in which people keep them', async () => {
  const sized = ['## Size', 'Seats', 'Sites, open', '## Term', 'Months'];
  const asked: [MetricsUpload, { [product: string]: string[] }][] = [
    [{ text: '## Size\nSeats\nSites, open\n\n##Term\nMonths\nSeats' }, { '': sized }],
    [{ text: 'Seats,Sites', commaSplit: true }, { '': ['## Seats', 'Sites'] }],
    [{ text: 'Size\tSeats\nSize\tSites, open\nTerm\tMonths' }, { '': sized }],
    [file('M.CSV', 'Product,Group,Question\r\nChill,Size,Seats\r\nChill,Size,"Sites, open"\r\nFreeze,,Months'), { Chill: sized.slice(0, 3), Freeze: ['Months'] }],
    [file('m.json', '{"Chill":["Seats"],"Freeze":["Months","Seats"]}'), { Chill: ['Seats'], Freeze: ['Months', 'Seats'] }],
    [file('m.json', '[{"section":"Size","metric":"Seats"},{"group":"Term","field":"Months"}]'), { '': ['## Size', 'Seats', '## Term', 'Months'] }],
    [file('m.json', '{"metrics":["Seats","Months"]}'), { '': ['Seats', 'Months'] }],
    [file('m.json', 'Seats\nMonths'), { '': ['Seats', 'Months'] }],
  ];
  for (const [upload, metrics] of asked) expect(await metricsIn(upload), JSON.stringify(upload)).toEqual(metrics);
  const book = zipSync({
    'xl/workbook.xml': strToU8('<workbook><sheets><sheet name="A" r:id="r1"/></sheets></workbook>'),
    'xl/_rels/workbook.xml.rels': strToU8('<Relationships><Relationship Id="r1" Target="a.xml"/></Relationships>'),
    'xl/a.xml': strToU8('<worksheet><row><c r="A1" t="inlineStr"><is><t> Seats </t></is></c></row><row/></worksheet>'),
  });
  expect(await metricsIn({ filename: 'm.XLSX', data: Buffer.from(book).toString('base64') })).toEqual({ '': ['Seats'] });
  await expect(metricsIn(file('m.xlsx', 'Seats'))).rejects.toThrow();
  expect(_pmInterpret([['SKU'], ['Chill']])).toEqual({ multi: true, groups: [] });
});
