import { expect, test } from 'vitest';
import type { App } from '#core/server/app.ts';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { heldEvent, nextEvent } from '../shared/next-event.ts';
import type { EventRoom } from '../shared/room.ts';
import { deleteEventPage, type PublishEvent, publishEvent } from '../shared/routes.ts';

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
  const soon = { date: localDay(new Date(inDays(30))) };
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

test('the page of the next event wears the header picture of the last, also once that page is deleted', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@oak.example']);
  const [ann, ben] = world.installs;
  const events = tableName('marketing_event');
  const picture = (words: string): string => `data:image/png;base64,${Buffer.from(words).toString('base64')}`;
  await ann.store.put(events, { id: 'last', name: 'Breakfast', date: '2030-01-21' } as object as { id: string });
  const sent = { recordId: 'last', headerImage: picture('sunrise'), mailImage: { d: picture('small'), w: 5, h: 2 } };
  const published = async (app: App, page: PublishEvent): Promise<EventRoom> => {
    const answer = await app.api(publishEvent, page);
    if (!answer.ok) throw new Error(answer.error);
    return answer.room;
  };
  const last = await published(ann, sent);
  const { id: recordId } = (await ann.api(nextEvent, { recordId: 'last' })) as { id: string };
  await ann.store.patch(events, recordId, { date: '2030-02-21' } as object);
  const next = await published(ann, { recordId });
  await ann.api(deleteEventPage, { id: last.id, keepRecord: true });
  const read = async (address = ''): Promise<string> => (await fetch(address)).text();
  expect([await read(next.headerImage), await read(next.mailImage?.url)]).toEqual(['sunrise', 'small']);
  expect(next.mailImage).toMatchObject({ w: 5, h: 2 });

  // Nobody gets a picture of somebody else's page this way.
  await ben.store.put(events, { id: 'his', name: 'Lunch', date: '2030-01-21', _pictures: { headerImage: next.headerImage } } as object as {
    id: string;
  });
  expect((await published(ben, { recordId: 'his' })).headerImage).toBe('');
});
