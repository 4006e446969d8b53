import { expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { customTypes, type CustomTypes } from '#book/records/server/door.ts';
import { invitableEvents } from '../shared/invites.ts';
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
