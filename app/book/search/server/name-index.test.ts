import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { nameIndex } from './door.ts';

test('companies and people are found by whole words, addresses and numbers, and the index follows what is written', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('company', { id: 'harlow', companyName: 'Harlow & Sons, Inc.' });
  await store.put('company', { id: 'art', companyName: 'Art' });
  await store.put('company', { id: 'jaeger', companyName: 'Jäger Kühlung GmbH & Co. KG' });
  await store.put('company', { id: 'volga', companyName: 'Волга' });
  await store.put('contact', { id: 'ann', name: 'Ann O’Neil', email: 'Ann@harlow.example', mobile: '+1 (503) 555-0148' });
  await store.put('contact', { id: 'juergen', firstName: 'Dr. Jürgen', lastName: 'Krüger' });
  await store.put('contact', { id: 'karen', name: 'Karen Hill, MBA' });
  await store.put('lead', { id: 'lead', firstName: 'Jo', lastName: 'Art', email: 'ann@harlow.example' });
  const named = async (text: string): Promise<string[]> =>
    (await app.use(nameIndex)()).mentionedIn(text).map((one) => `${one.text}: ${one.records.map(({ id }) => id).join()}`);

  expect(await named("Start: ann o'neil of Harlow and Sons met Jo Art at ВОЛГА")).toEqual([
    "ann o'neil: ann",
    'Harlow and Sons: harlow',
    'Jo Art: lead',
    'ВОЛГА: volga',
  ]);
  expect(await named('Ann ONeil, Juergen Krueger of Jaeger Kuehlung')).toEqual([
    'Ann ONeil: ann',
    'Juergen Krueger: juergen',
    'Jaeger Kuehlung: jaeger',
  ]);
  expect(await named('Karen Hill called; Karen Hill, MBA')).toEqual(['Karen Hill: karen', 'Karen Hill, MBA: karen']);
  const names = await app.use(nameIndex)();
  const found = [names.withAddress(' ANN@harlow.example'), names.withAddress('joann@harlow.example'), names.withPhone('5035550148')];
  expect(found.map((people) => people.map(({ id }) => id))).toEqual([['ann', 'lead'], [], ['ann']]);

  await store.remove('company', 'harlow');
  await store.patch('company', 'volga', { companyName: 'Don' });
  await store.put('company', { id: 'new', companyName: 'Art' });
  expect(await named('Harlow & Sons, Волга, Don, Art')).toEqual(['Don: volga', 'Art: art,new']);
});
