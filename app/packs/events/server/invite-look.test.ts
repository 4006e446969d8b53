import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import type { PageBlock } from '../shared/page-design.ts';
import { ensureSequences, inviteLook, linkAttendee, setInviteLook } from '../shared/routes.ts';
import { inviteContent, invitePalette } from './invite-look.ts';
import { _eventsUnifyMigrate } from './records.ts';

const text = (words: string, more: object = {}): PageBlock => ({
  id: 't',
  kind: 'text',
  on: true,
  text: words,
  useDescription: false,
  ...more,
});

test('an invitation tells what the page tells', () => {
  const faq = (q: string, on: boolean): PageBlock => ({ id: q, kind: 'faq', on, items: [{ q, a: 'Yes' }] });
  const words =
    'Come **along**,\nall <of> you\n- cheese\n- wine\n\n**Agenda:**\n- **6:00 PM:** Doors open\n\n- Welcome\nSee you\n## Parking\nBehind\n1. the hall\n2. the pier';
  const { intro, agenda, callout } = inviteContent([
    {
      id: 'a',
      kind: 'agenda',
      on: true,
      rows: [
        { time: ' 5 PM ', item: 'Tour', who: 'Ann' },
        { time: '', item: '', who: 'Cy' },
      ],
    },
    faq('Off?', false),
    faq('Dogs?', true),
    text(words),
    text('', { useDescription: true }),
  ]);
  expect(intro).toEqual([
    '<p>Come <strong>along</strong>, all &lt;of&gt; you</p>',
    '<ul><li>cheese</li><li>wine</li></ul>',
    '<p>See you</p>',
    '<p><strong>Parking</strong></p>',
    '<p>Behind<br>1. the hall<br>2. the pier</p>',
  ]);
  expect(agenda).toEqual([
    { title: 'Tour', desc: 'Ann', time: '5 PM' },
    { title: '6:00 PM', desc: 'Doors open', time: '' },
    { title: 'Welcome', desc: '', time: '' },
  ]);
  expect(callout).toEqual({ title: 'Good to know', items: [{ q: 'Dogs?', a: 'Yes' }] });
  expect([invitePalette('#000000').hero, invitePalette('#000000').tint, invitePalette('red').hero]).toEqual([
    '#0b1220',
    '#e6e6e6',
    '#2b1d53',
  ]);
});

test('an invitation shows a host’s lists and links as the page does, and says that the event is online', async () => {
  const app = await startTestApp(features);
  const [type, id] = ['marketing_event', 'e1'];
  const a = 'By the gate:\n- north\n- south\n\nSee [the map](https://quay.example/map)';
  const pageBlocks = [{ id: 'f', kind: 'faq', on: true, items: [{ q: 'Where do I park?', a }] }];
  const online = { eventFormat: 'online', joinUrl: 'https://zoom.us/j/1' };
  await app.store.put(tableName(type), { id, name: 'Gala', date: '2027-05-04', inviteLook: 'invitation', pageBlocks, ...online });
  await app.api(ensureSequences, { type, id });
  const invite = async (): Promise<string> =>
    (await app.store.find('followup', { eventId: id })).find(({ name }) => name === 'Gala — Invite')?.body ?? '';
  expect(await invite()).toMatch(/>Online · Zoom<[^]*<li>north<\/li><li>south<\/li>[^]*<a href="https:\/\/quay\.example\/map">the map</);
  await app.store.patch(tableName(type), id, { eventFormat: 'in_person', location: 'Harbor Hall' } as object);
  await expect.poll(invite).toContain('>Harbor Hall<');
  expect(await invite()).not.toContain('Zoom');
  await app.store.patch(tableName(type), id, { eventFormat: 'hybrid' } as object);
  await expect.poll(invite).toMatch(/>Harbor Hall<[^]*>And online on Zoom</);
  await app.store.patch(tableName(type), id, { pageBlocks: [text('Doors open at eight')] } as object);
  await expect.poll(invite).toContain('Doors open at eight');
  await app.close();
});

test('an event keeps the look of its invitation, and its mail wears it once it is written anew', async () => {
  const app = await startTestApp(features);
  const [type, id] = ['marketing_event', 'e1'];
  await app.store.put(tableName(type), { id, name: 'Gala', startsAt: '2027-05-04T18:00', pageBlocks: [text('Bring a friend')] });
  await _eventsUnifyMigrate(app);
  expect(app.store.get(tableName(type), id)).toMatchObject({ date: '2027-05-04', time: expect.stringMatching(/^6:00 PM/) });
  expect(await app.api(inviteLook, { type, id })).toEqual({ ok: true, look: 'card', tagline: '' });
  expect(await app.api(inviteLook, { type: 'company', id })).toMatchObject({ error: 'an event type and id are required' });
  expect(await app.api(inviteLook, { type, id: 'gone' })).toMatchObject({ error: 'event not found' });
  expect(await app.api(setInviteLook, { type, id, look: 'Invitation' })).toMatchObject({ look: 'card' });
  await app.api(setInviteLook, { type, id, look: 'invitation' });
  const long = await app.api(setInviteLook, { type, id, tagline: ` One\nnight ${'x'.repeat(250)}` });
  expect(long).toMatchObject({ look: 'invitation', tagline: `One night ${'x'.repeat(190)}` });
  await app.api(ensureSequences, { type, id });
  const mails = await app.store.find('followup', { eventId: id });
  expect(mails.find(({ name }) => name === 'Gala — Invite')?.body).toMatch(/One night x+[^]*6:00 PM[^]*Bring a friend/);
  expect(mails.find(({ name }) => name === 'Gala — Confirmation')?.body).not.toContain('Bring a friend');

  await app.store.put(tableName('partner'), { id: 'p1', name: 'Oak' });
  await app.api(linkAttendee, { recordId: id, id: 'p1', kind: 'partner', name: 'Oak' });
  expect(app.store.getLinked(id)).toEqual(['p1']);
  expect(await app.api(linkAttendee, { recordId: id, id: 'p2', kind: 'partner', name: 'Elm' })).toMatchObject({ ok: false });
  await app.close();
});
