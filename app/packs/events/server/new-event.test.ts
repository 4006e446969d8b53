import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { calendarFeeds } from '#day/calendar/shared/feeds.ts';
import { eventSetup, evWhenErr, makeEvent, type NewEvent } from '../shared/new-event.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { eventTable } from './new-event.ts';

const plan: NewEvent = {
  type: 'event',
  name: 'Supper',
  kind: 'in_person',
  date: '2999-01-07',
  start: '18:00',
  end: '20:00',
  location: 'The cannery',
  address: '',
  joinUrl: '',
  description: '',
  banner: '',
  team: [],
  fields: [],
  capacity: 0,
  fromName: 'Us',
  replyTo: '',
  invite: [],
  inviteNow: false,
  kickoff: true,
  summary: false,
};

test.each<[Partial<NewEvent>, string]>([
  [{ name: ' ' }, 'Give it a name.'],
  [{ date: '2020-01-01' }, 'That day has passed.'],
  [{ end: '18:00' }, 'The end time has to be after the start.'],
  [{ location: '' }, 'Where is it? A venue or an address.'],
  [{ location: '', address: 'Pier 1' }, ''],
  [{ kind: 'online', location: '', joinUrl: 'https://zoom.us/j/1' }, ''],
  [{ kind: 'hybrid', joinUrl: 'zoom.us/j/1' }, 'The join link for people online (Zoom, Teams, Meet…).'],
])('of %j: “%s”', (change, sentence) => expect(evWhenErr({ ...plan, ...change }, '2026-12-27')).toBe(sentence));

test('events go into their own table, whatever the user called it', () => {
  expect([['site', 'marketing_event'], ['open_house_event', 'community_event'], ['open_house_event']].map(eventTable)).toEqual([
    'marketing_event',
    'community_event',
    'marketing_event',
  ]);
});

test('without the page’s service the event and its invite list stand, nobody is written to, and that is told', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'me@us.example' });
  for (const [id, email] of [
    ['me', 'me@us.example'],
    ['ann', 'ann@b.example'],
  ] as const)
    await app.store.put('contact', { id, firstName: id, email });
  const setup = await app.api(eventSetup, {});
  expect(setup).toMatchObject({ me: { id: 'me', role: 'host' } });
  const type = setup.ok ? setup.type : '';
  const team = [{ kind: 'contact', id: 'me', role: 'host' } as const, { kind: 'contact', id: 'gone', role: 'support' } as const];
  const made = await app.api(makeEvent, { ...plan, date: '2039-01-07', type, team, invite: ['ann'], inviteNow: true, capacity: 40 });
  expect(made.ok && made.parts.map(({ ok }) => ok)).toEqual([true, true, false, true, false]);
  expect(made.ok && app.store.get(tableName(made.type), made.id)).toMatchObject({ teamRoles: { me: 'host' }, eventProspects: ['ann'] });
  expect(await app.store.find('scheduled_email', {})).toEqual([]);
  expect(await app.api(calendarFeeds, { from: '2039-01-01', to: '2039-01-31' })).toMatchObject({
    feeds: [{ name: 'Events', isOwn: true }],
    events: [{ title: 'Supper', allDay: false, location: 'The cannery', of: { id: made.ok && made.id } }],
  });
  expect(await app.api(calendarFeeds, { from: '2039-02-01', to: '2039-02-28' })).toMatchObject({ feeds: [], events: [] });
  const again = await app.api(makeEvent, { ...plan, date: '2039-01-07', type, team, invite: ['ann'], inviteNow: true });
  expect(again.ok && again.id).toBe(made.ok && made.id);
  // Its seats were taken out again.
  expect(again.ok && app.store.get(tableName(again.type), again.id)).not.toHaveProperty('capacity');
  if (made.ok) await app.store.patch(tableName(made.type), made.id, { status: 'Cancelled' } as object);
  const anew = await app.api(makeEvent, { ...plan, date: '2039-01-07', type });
  expect(anew.ok && anew.id).not.toBe(made.ok && made.id);
  expect(await app.api(makeEvent, { ...plan, type: 'contact' })).toMatchObject({ ok: false });
  await app.close();
});

test('an event that is live stays one when it is set up again, and nobody is written to twice', async () => {
  await using world = await startWorld(features, ['me@us.example']);
  const [app] = world.installs;
  for (const id of ['ann', 'ben', 'host']) await app.store.put('contact', { id, firstName: id, email: `${id}@b.example` });
  const setup = await app.api(eventSetup, {});
  const team = [{ kind: 'contact', id: 'host', role: 'host' } as const];
  const fields = ['diet', 'title'].map((key) => ({ key, label: key, type: 'text' as const, required: false }));
  const asked = { ...plan, type: setup.ok ? setup.type : '', date: '2039-01-07', description: 'With music', fields, team, inviteNow: true };
  const d = `data:image/jpeg;base64,${btoa('picture')}`;
  const first = await app.api(makeEvent, { ...asked, invite: ['ann'], banner: d, mailImage: { d, w: 560, h: 112 } });
  expect(app.loadConfig().eventRooms).toMatchObject([{ mailImage: { w: 560, h: 112 } }]);
  const again = await app.api(makeEvent, { ...asked, description: '', fields: fields.slice(1), invite: ['ann', 'ben'] });
  expect(again).toMatchObject({ ok: true, id: first.ok && first.id, url: first.ok && first.url });
  expect(again.ok && app.store.get(tableName(again.type), again.id)).toMatchObject({ description: 'With music', pageForm: { fields } });
  expect(await app.api(makeEvent, { ...asked, location: 'Pier 3', team: [] })).not.toMatchObject({ id: first.ok && first.id });
  const invites = (await app.store.find('scheduled_email', {})).filter(({ stepNum }) => stepNum === 1);
  expect(invites.map(({ contactId }) => contactId).toSorted()).toEqual(['ann', 'ben']);
  expect(world.smtp.deliveries.map(({ to }) => to)).toEqual([['host@b.example']]);
});
