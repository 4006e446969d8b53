import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { features } from '#features.server.ts';
import { anyTok, has, inState, mapAccounts } from '../shared/accounts.ts';

test('the accounts are sliced by what hangs on them, as the book stands now', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const companies = [
    { id: 'a', companyName: 'Marsvik', companyIndustry: 'Seafood', companyState: 'TX' },
    { id: 'b', companyName: 'Corvane', industry: 'Cold storage', state: 'tx' },
    { id: 'c', companyName: 'Harlow', companyIndustry: 'Seafood', companyState: 'CA' },
    { id: 'd', companyIndustry: 'Seafood' },
    { id: 'dentist', companyName: 'Smile', companyState: 'TX', space: 'life' as const },
  ];
  for (const company of companies) await store.put('company', company);
  await store.put('contact', { id: 'p', firstName: 'Dana', companyId: 'a', hot: true });
  // Found by an AI, and nobody has said yes.
  await store.put('contact', { id: 'q', firstName: 'Bo', companyId: 'b', hot: true, _pendingConfirm: true } as object as Contact);
  await store.put('opportunity', { id: 'o', name: 'Room', companyId: 'b', stage: 'Negotiation' });
  await store.put('opportunity', { id: 'w', name: 'Won', companyId: 'c', stage: 'Closed Won' });
  const slice = async (pick?: string, q?: string): Promise<unknown> => {
    const answer = await app.api(mapAccounts, { ...(pick && { pick }), ...(q && { q }) });
    return answer.ok && [answer.pick, answer.label, answer.ids.join(''), answer.total];
  };
  expect(await Promise.all([slice(), slice('hot'), slice('deals'), slice('nocontacts'), slice('what')])).toEqual([
    ['all', 'All accounts', 'abc', 4],
    ['hot', 'Accounts with hot people', 'a', 4],
    ['deals', 'Accounts with an open deal', 'b', 4],
    ['nocontacts', 'Accounts with nobody in them yet', 'bc', 4],
    ['what', 'All accounts', 'abc', 4],
  ]);
  expect(await Promise.all([slice('industry'), slice('industry', 'seafood, steel'), slice('state', ' tx ')])).toEqual([
    ['industry', 'By industry', 'abc', 4],
    ['industry', 'seafood, steel', 'ac', 4],
    ['state', 'TX', 'ab', 4],
  ]);
  await store.patch('contact', 'p', { hot: false });
  expect(await slice('hot')).toEqual(['hot', 'Accounts with hot people', '', 4]);
  expect(await app.api(mapAccounts, {})).toMatchObject({ options: { industries: [{ k: 'Seafood', n: 3 }, { k: 'Cold storage' }] } });
  await app.close();
});

test.each([
  [anyTok, 'Operations director', 'CEO, CTO', false],
  [anyTok, 'Quality and audits', 'IT', false],
  [anyTok, 'CTO and founder', 'ceo, cto', true],
  [anyTok, 'Co-owner', 'owner', true],
  [anyTok, 'Geschäftsführerin', 'geschaftsfuhrer', true],
  [inState, 'Québec', 'quebec', true],
  [has, 'O’Brien & Sons', "o'brien", true],
])('%o of "%s" by "%s"', (matches, value, filter, isMatch) => {
  expect(matches(value, filter)).toBe(isMatch);
});
