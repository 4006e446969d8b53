import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { listingReport } from '../../shared/listing-report.ts';

test('a home’s report is filed on its listing, and made anew only when something changed', async () => {
  const printed: string[] = [];
  const printer = provide(pdfPrinter, () => ({ htmlToPdfBuffer: async (html: string) => Buffer.from(`%PDF ${printed.push(html)}`) }));
  const app = await startTestApp([...features, { services: [printer] }]);
  await app.saveConfig({ userEmail: 'ida@homes.example', userName: 'Ida Berg' });
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('property', { id: 'P', address: '18 Juniper <Lane>', city: 'Cedar Bend', beds: 3 });
  await app.store.put('on_market', { id: 'L', propertyRef: 'property:P', listPrice: 438_000, listingStatus: 'Active' });
  const build = (): Promise<unknown> => app.api(listingReport, { type: 'on_market', id: 'L' });

  const first = await build();
  expect(first).toMatchObject({
    ok: true,
    address: '18 Juniper <Lane>',
    agent: 'Ida Berg',
    filename: expect.stringMatching(/^18 Juniper Lane.*\.pdf$/),
  });
  expect(printed[0]).toMatch(/18 Juniper &lt;Lane&gt;.*\$438,000.*Ida Berg/s);
  expect(await build()).toEqual(first);
  await app.store.patch('on_market', 'L', { listPrice: 425_000 });
  await build();
  expect(printed).toHaveLength(2);
  expect(await app.store.find('document', { entityId: 'L' })).toHaveLength(2);
  expect(await app.api(listingReport, { type: 'on_market', id: 'gone' })).toMatchObject({ ok: false });
  await app.close();
});
