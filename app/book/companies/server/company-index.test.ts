import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { companies } from './door.ts';

test('the index follows accounts that come, change and go; what one caller adds is its own', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const { index } = app.use(companies);
  const harlow = async (): Promise<unknown[]> => {
    const [now] = await Promise.all([index(), index()]);
    return [now.named('HARLOW Ltd.'), now.onlyNamed('Harlow'), now.at('https://www.harlow.example/about')];
  };
  expect(await harlow()).toEqual([undefined, undefined, undefined]);
  await store.put('company', { id: 'a', companyName: 'Harlow Inc' });
  expect(await harlow()).toEqual(['a', 'a', undefined]);
  await store.patch('company', 'a', { companyUrl: 'harlow.example' });
  expect(await harlow()).toEqual(['a', 'a', 'a']);
  await store.put('company', { id: 'b', companyName: 'Harlow' });
  const both = await index();
  expect([both.onlyNamed('Harlow Ltd.'), both.allNamed('harlow')]).toEqual([undefined, ['a', 'b']]);
  // Who writes one of the two names as it is means that one.
  for (const [name, id] of Object.entries({ 'harlow, Inc.': 'a', Harlow: 'b' }))
    expect([both.named(name), both.onlyNamed(name)]).toEqual([id, id]);
  await store.remove('company', 'a');
  await store.put('company', { id: 'c', companyName: 'Orlick' });
  expect(await harlow()).toEqual(['b', 'b', undefined]);
  await store.patch('company', 'b', { companyName: 'Marsh' });
  expect(await harlow()).toEqual([undefined, undefined, undefined]);

  await store.put('company', { id: 'sg', companyName: 'Société Générale SA' });
  await store.put('company', { id: 'jp', companyName: 'J.P. Orlick & Co.' });
  await store.put('company', { id: 'mk', companyName: 'Müller Kältetechnik' });
  const spelled = await index();
  const named = ['Societe Generale', 'JP Orlick', 'J. P. Orlick', 'Mueller Kaeltetechnik', 'Mueller Kältetechnik'];
  expect(named.map((name) => spelled.onlyNamed(name))).toEqual(['sg', 'jp', 'jp', 'mk', 'mk']);

  const own = await index();
  own.add({ id: 'd', companyName: 'Harlow' });
  expect([own.named('Harlow'), (await index()).named('Harlow')]).toEqual(['d', undefined]);
});

test('accounts whose website reads “n/a” have no site in common', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const id of ['a', 'b']) await app.store.put('company', { id, companyName: `Voss ${id}`, companyUrl: 'n/a' });
  const index = await app.use(companies).index();
  expect([index.allAt('n/a'), index.at('N/A')]).toEqual([[], undefined]);
});

test('of an account that was split for work and for life, the one at work is meant', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const about = { companyName: 'Tolland', companyUrl: 'tolland.example' };
  await app.store.put('company', { id: 'home', ...about, space: 'life' });
  const only = await app.use(companies).index();
  expect([only.named('Tolland'), only.onlyNamed('Tolland'), only.at('tolland.example')]).toEqual(['home', 'home', 'home']);
  await app.store.put('company', { id: 'work', ...about, space: 'work' });
  const both = await app.use(companies).index();
  expect([both.named('Tolland'), both.onlyNamed('Tolland'), both.at('tolland.example')]).toEqual(['work', 'work', 'work']);
});
