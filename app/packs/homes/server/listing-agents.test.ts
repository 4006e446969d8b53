import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { manageAgent } from '../shared/listing-agents.ts';
import { listingAgents } from './door.ts';
import { ownContact } from './own-contact.ts';

test('a listing is the user’s to book when it names them, nobody, or an agent whom they manage', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  await app.saveConfig({ userEmail: 'ida@homes.example', userName: 'Ida Berg', userPhone: '503 555 0100' });
  await app.store.put('company', { id: 'firm', companyName: 'Mill Realty' });
  await app.store.put('contact', { id: 'vi', firstName: 'Vi', lastName: 'Oak', email: 'Vi@Firm.example ', companyId: 'firm' });
  await app.store.put('contact', { id: 'other-ida', firstName: 'Ida', lastName: 'Berg', email: 'ida@elsewhere.example' });
  const { _lsMine, _lsAgentCardFor } = app.use(listingAgents);
  const whose = async (listing: object): Promise<string> => (await _lsMine(app.loadConfig(), listing)).why;
  const vis = { listingAgent: 'Vi Oak', listingAgentRef: 'contact:vi' };
  const namesake = { listingAgent: 'Ida Berg', listingAgentRef: 'contact:other-ida' };

  expect(await Promise.all([{}, { listingAgent: ' ida  BERG' }, namesake, vis, { listingAgent: 'Vi Oak' }].map(whose))).toEqual([
    'unassigned',
    'you',
    'other',
    'other',
    'other',
  ]);
  expect(await app.api(manageAgent, { on: true })).toMatchObject({ ok: false });
  await app.api(manageAgent, { contactId: 'vi', name: 'Vi Oak', on: true });
  await app.api(manageAgent, { name: 'Ida Berg', on: true });
  expect(await Promise.all([vis, { listingAgent: 'Vi Oak' }, namesake].map(whose))).toEqual(['managed', 'managed', 'managed']);

  const card = async (listing: object): Promise<object> => _lsAgentCardFor(app.loadConfig(), listing);
  expect(await card({})).toMatchObject({ name: 'Ida Berg', initials: 'IB' });
  expect(await card(vis)).toMatchObject({ name: 'Vi Oak', initials: 'VO', email: 'vi@firm.example', firm: 'Mill Realty', photo: '' });
  expect(await card({ listingAgent: 'Bo' })).toMatchObject({
    name: 'Bo',
    initials: 'B',
    email: 'ida@homes.example',
    phone: '503 555 0100',
  });

  expect(await app.api(manageAgent, { name: 'vi oak', on: false })).toMatchObject({ managed: [{ name: 'Ida Berg' }] });
  expect(await whose(vis)).toBe('other');
  await app.close();
});

test('the user’s own contact bears the title from their settings', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'ida@homes.example', userName: 'Ida Berg', userTitle: 'Broker' });
  expect(await ownContact(app)).toMatchObject({ firstName: 'Ida', jobTitle: 'Broker' });
  await app.close();
});
