import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { repair } from './lead-activities.ts';

test('what was logged on a converted lead goes to the contact, once', async () => {
  const app = await startTestApp(features);
  await app.store.put('lead', { id: 'L', converted: true, contactId: 'C', companyId: 'sea' });
  await app.store.put('lead', { id: 'open', contactId: 'C' });
  await app.store.put('activity', { id: 'filed', entityType: 'lead', entityId: 'L' });
  await app.store.put('activity', { id: 'shared', contactId: 'bo', contactIds: ['L', 'bo', 'C'], companyId: 'own' });
  await app.store.put('activity', { id: 'other', leadId: 'open' });
  expect([await repair(app.store), await repair(app.store)]).toEqual([
    { leads: 1, moved: 2 },
    { leads: 1, moved: 0 },
  ]);
  expect(app.store.getAll('activity')).toMatchObject([
    { entityType: 'contact', entityId: 'C', contactId: 'C', companyId: 'sea' },
    { contactId: 'bo', contactIds: ['C', 'bo'], companyId: 'own' },
    expect.not.objectContaining({ contactId: 'C' }),
  ]);
  await app.close();
});
