import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes, type CustomTypes } from '#book/records/server/door.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { invitableEvents } from '#outreach/sequences/shared/invitable-events.ts';
import { changeProspects } from '../shared/prospects.ts';
import { events } from './index.ts';

test('people are put on the list of any event that is still ahead', async () => {
  const types = new Map([['open_house', { type: 'open_house', capabilities: ['event'] }]]);
  const app = await startTestApp([{ services: [provide(customTypes, () => ({ all: () => types }) as unknown as CustomTypes)] }, events]);
  const [event, house] = [tableName('marketing_event'), tableName('open_house')];
  const day = (days: number): string => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10);
  await app.store.put(event, { id: 'past', name: 'Past', date: day(-2) });
  await app.store.put(event, {
    id: 'runs',
    name: 'Runs',
    date: day(-2),
    endDate: day(2),
    inviteSeqId: 's1',
    eventUrl: 'https://x.example',
  });
  await app.store.put(house, { id: 'planned', name: 'Planned', location: 'Pier 3' });
  expect(await app.api(invitableEvents, {})).toMatchObject({
    events: [
      { id: 'runs', published: true, inviteSeqId: 's1' },
      { id: 'planned', published: false, inviteSeqId: '', date: '', location: 'Pier 3' },
    ],
  });
  for (const id of ['a', 'b']) await app.store.put('contact', { id });
  await app.api(changeProspects, { recordId: 'planned', add: ['a', 'gone'] });
  await app.api(changeProspects, { recordId: 'planned', add: ['a', 'b'] });
  expect(app.store.get(house, 'planned')).toMatchObject({ eventProspects: ['a', 'b'] });
  expect(await app.api(changeProspects, { recordId: 'none', add: ['a'] })).toMatchObject({ ok: false });
  const offered = await app.api(invitableEvents, { contactId: 'a' });
  expect(offered.ok && offered.events.map(({ id }) => id)).not.toContain('planned');
  await app.close();
});

test('a guest who is marked as not coming in a list gets no more of the event’s mails', async () => {
  const app = await startTestApp(features);
  await app.store.put(tableName('marketing_event'), { id: 'e1', name: 'Tasting', date: '2999-05-01', registeredSeqId: 's1' });
  await app.store.put('lead', { id: 'g1', email: 'guest@marsvik.example', eventId: 'e1', status: 'registered' });
  await app.store.put('scheduled_email', { id: 'r1', contactId: 'g1', sequenceId: 's1', status: 'pending', dueAt: '2999-04-30T09:00:00Z' });
  await app.api(saveField, { entityType: 'lead', entityId: 'g1', field: 'status', value: 'unregistered' });
  await expect.poll(() => app.store.get('scheduled_email', 'r1')?.status, { timeout: 20_000 }).toBe('cancelled');
  await app.close();
});
