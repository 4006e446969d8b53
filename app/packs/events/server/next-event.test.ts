import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { heldEvent, nextEvent } from '../shared/next-event.ts';

test('the next event has what a host would type again, and none of the guests, mails and address of the last', async () => {
  const app = await startTestApp(features);
  const events = tableName('marketing_event');
  const last = { id: 'E1', name: 'Breakfast', date: '2020-01-21', time: '7:30 AM', capacity: 100, teamRoles: { host: 'host' } };
  await app.store.put(events, {
    ...last,
    eventToken: 'T',
    eventUrl: 'https://x.example/e/T',
    inviteSeqId: 'S',
    eventProspects: ['host'],
  } as object as typeof last);
  for (const id of ['host', 'guest']) {
    await app.store.put('contact', { id, name: id });
    await app.store.link('E1', id);
  }
  const soon = { date: localDay(new Date(Date.now() + 30 * 86_400_000)) };
  const held = async (changes: object): Promise<unknown> => {
    const answer = await app.api(heldEvent, { recordId: 'E1', changes: { ...changes } });
    return answer.ok && answer.held;
  };
  expect(await held(soon)).toBeUndefined();
  await app.store.put('lead', { id: 'L1', name: 'guest', eventId: 'E1', status: 'registered' });
  expect(await held(soon)).toMatchObject({ name: 'Breakfast', guests: 1 });
  // A correction of the past.
  expect(await held({ date: '2020-01-22' })).toBeUndefined();

  const { id } = (await app.api(nextEvent, { recordId: 'E1' })) as { id: string };
  const next = app.store.get(events, id);
  expect(next).toMatchObject({ name: 'Breakfast', time: '7:30 AM', capacity: 100, eventProspects: ['host'] });
  for (const field of ['date', 'eventToken', 'eventUrl', 'inviteSeqId']) expect(next).not.toHaveProperty(field);
  expect(app.store.getLinked(id)).toEqual(['host']);
  await app.close();
});
