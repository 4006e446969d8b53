import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { backfill } from './company-name.ts';
import { orphans } from './door.ts';

test('contacts without an account find the only one that fits, and are told why none does', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const accounts = {
    one: ['Harlow & Sons, Inc.', 'https://www.harlow.example/about'],
    twinA: ['Twin', 'a.example'],
    twinB: ['Twin', 'b.example'],
  };
  for (const [id, [companyName, companyUrl]] of Object.entries(accounts)) await store.put('company', { id, companyName, companyUrl });
  const contacts = [
    { id: 'p1', name: 'Ada', company: 'harlow and sons' },
    { id: 'p2', name: 'Bo', company: 'Twin', email: 'bo@b.example' },
    { id: 'p3', name: 'Cy', company: 'Twin', email: 'cy@harlow.example' },
    { id: 'p4', name: 'Di', email: 'di@harlow.example' },
    { id: 'p5', name: 'Ed', email: 'ed@gmail.com' },
    { id: 'p6', name: 'Flo', partnerId: 'x', company: 'Twin' },
  ];
  const book = { contacts, companies: store.getAll('company') };
  const { matchOrphans, describe, contactCounts, applyMatches } = app.use(orphans);
  const run = await matchOrphans(book);
  expect(describe(run, 2).split('\n')).toEqual([
    '5 contacts with no account link: 3 can be linked by name or mail domain, 2 cannot.',
    'Would link to: Harlow & Sons, Inc. (2), Twin (1).',
    '  Ada → Harlow & Sons, Inc. (name)',
    '  Bo → Twin (name+domain)',
    '  … and 1 more',
    'Cannot be linked: 1 × 2 accounts are called …; 1 × no company and no work email on the contact.',
    '  Cy says "Twin"',
  ]);
  expect(Object.fromEntries(await contactCounts(book))).toEqual({ one: 3, twinB: 1 });

  for (const contact of contacts) await store.put('contact', contact);
  await store.patch('contact', 'p1', { companyId: 'twinA', company: '' });
  expect(await applyMatches(run.matches)).toBe(2);
  expect(store.get('contact', 'p4')).toMatchObject({ companyId: 'one', company: 'Harlow & Sons, Inc.', companyLinkedBy: 'orphans' });
  expect(await backfill(store)).toEqual({ scanned: 1, filled: 1 });
  expect(store.get('contact', 'p1')).toMatchObject({ companyId: 'twinA', company: 'Twin' });
});
