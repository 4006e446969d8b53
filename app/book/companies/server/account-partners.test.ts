import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { clean, line } from '../shared/account-partners.ts';
import { _acctPartners } from './door.ts';

test('partners are those linked or named, each once, with the open deal first', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik' });
  await app.store.put('partner', { id: 'p', name: 'Birch' });
  await app.store.link('sea', 'p');
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', jobTitle: 'CTO', partnerId: 'p' });
  await app.store.put('contact', { id: 'nameless', partnerId: 'p' });
  // Ole has left them.
  await app.store.put('contact', { id: 'ole', firstName: 'Ole', partnerId: 'p', status: 'inactive' });
  for (const [name, stage, partnerName] of [
    ['Old', 'Closed Won', 'BIRCH'],
    ['New', 'Proposal', 'birch'],
    ['Third', 'Proposal', 'Oak'],
  ] as const)
    await app.store.put('opportunity', { id: name, name, stage, partnerName, companyId: 'sea' });
  const partners = await app.use(_acctPartners).forAccount('sea');
  expect([line(partners), partners.map(({ id }) => id)]).toEqual(['Birch (on New, Old): Ann Lee, CTO | Oak (on Third)', ['p', '']]);
  await app.store.patch('opportunity', 'Third', { teamSyncOff: true });
  const told = async (toOthers: boolean): Promise<string[]> =>
    (await app.use(_acctPartners).forAccount('sea', { toOthers })).map(({ name }) => name);
  expect([await told(false), await told(true)]).toEqual([['Birch', 'Oak'], ['Birch']]);
  await app.close();
});

test.each([
  ['birch.example:8443/a', 'https://cdn.example/a.png', 'https://birch.example:8443/a', 'https://cdn.example/a.png'],
  ['javascript:alert(1)//x.example', 'http://cdn.example/a.png', '', ''],
  ['birch', 'data:text/html,x', '', ''],
])('a page may carry of %s and %s', (url, logo, keptUrl, keptLogo) => {
  expect(clean([{ name: 'Birch', url, logo }, {}])).toMatchObject([{ url: keptUrl, logo: keptLogo }]);
});
