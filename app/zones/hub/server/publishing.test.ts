import { randomBytes } from 'node:crypto';
import { copyFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { retries } from '#core/server/retries.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { savePhoto } from '#book/contacts/shared/photo-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { zoneStatus } from '#zones/builder/shared/launch.ts';
import { readDraft, readPrefill, saveDraft } from '#zones/builder/shared/routes.ts';
import { saveTemplate } from '#zones/builder/shared/templates.ts';
import type { BlockRow } from '../shared/blocks.ts';
import type { ZonePayload } from '../shared/payload.ts';
import { roomInbox } from '../shared/room-inbox.ts';
import {
  answerQuestion,
  archiveZone,
  deleteAct,
  deleteZone,
  markZoneSeen,
  previewZone,
  publishZone,
  pullZone,
  refreshZones,
  replyInZone,
  unpublishZone,
  zoneList,
} from '../shared/zone.ts';
import { components, publishing, zoneActivity, zoneMaterial } from './door.ts';
import { _zmCanon, _zmSweepTick } from './service/media.ts';
import { publishTestZone, type TestZone } from './testing.ts';

const people = ['ann@quill.example'] as const;
const hour = 3_600_000;
const picture = (bytes = 2000): string => `data:image/png;base64,${randomBytes(bytes).toString('base64')}`;

test.each([hour, -hour])(
  'a question waits once though the clocks differ by %i ms, and its answer is in the next poll',
  async (difference) => {
    await using world = await startWorld(features, people);
    const [app] = world.installs;
    world.cloud.now = () => Date.now() + difference;
    const { id, ref, ask } = await publishTestZone(app);
    const { publishedAt: have } = await ask('roomGet', { ref, sid: 'one' });
    await app.api(pullZone, { id });
    await app.api(markZoneSeen, { id });
    const { at = '' } = await ask('roomDelta', { ref, kind: 'question', text: 'How cold?' });
    await Promise.all([app.api(pullZone, { id }), app.api(pullZone, { id })]);
    const version = app.store.tableVersion('prospect_room');
    await app.api(pullZone, { id });
    expect(app.store.tableVersion('prospect_room')).toBe(version);
    expect(await app.api(roomInbox, { only: 'new' })).toMatchObject({
      unanswered: 1,
      newCount: 1,
      items: [{ at, name: 'Elin Berg', threadTail: true }],
    });

    await app.api(answerQuestion, { id, at, a: 'Minus 30.' });
    // Another window still showed it as open.
    expect(await app.api(answerQuestion, { id, at, a: 'Minus 10.', first: true })).toMatchObject({
      error: expect.stringContaining('answered meanwhile: “Minus 30.”'),
    });
    await app.api(replyInZone, { id, text: 'Welcome!' });
    await app.api(markZoneSeen, { id });
    expect(await ask('roomGet', { have })).toMatchObject({
      payload: { qa: [{ q: 'How cold?', a: 'Minus 30.' }] },
      comments: [{ name: 'Ann', owner: true }],
    });
    await publishTestZone(app);
    expect(await app.api(roomInbox, {})).toMatchObject({
      unanswered: 0,
      newCount: 0,
      items: [{ thread: [{ kind: 'q' }, { kind: 'a', who: 'Ann' }] }, { kind: 'view' }],
    });
    expect(await app.api(roomInbox, { replies: '1' })).toMatchObject({
      newCount: 0,
      items: [{ kind: 'reply', text: 'Welcome!', isNew: false }, { kind: 'question' }, { kind: 'view' }],
    });

    await app.store.patch('prospect_room', id, { expiresAt: '2026-01-01' });
    expect(await app.api(answerQuestion, { id, at, a: 'Minus 20.' })).toMatchObject({ error: expect.stringContaining('expired') });
    await app.store.patch('prospect_room', id, { expiresAt: undefined });

    await ask('roomSubscribe', { ref, email: 'elin@marsvik.example' });
    await app.api(deleteAct, { id, at, withAnswers: true });
    // Their confirmation alone: that an answer was taken away is no news.
    expect(world.smtp.deliveries.filter(({ to }) => to.includes('elin@marsvik.example'))).toHaveLength(1);
    expect(await ask('roomGet', { sid: 'one' })).toMatchObject({ questions: [], payload: { qa: [] } });
    expect(await app.api(pullZone, { id })).toMatchObject({ activity: [{ kind: 'view' }, { kind: 'reply' }] });
  },
);

test('what was chosen on the way to a record’s zone is found by the builder that holds the zone', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id: roomId } = await publishTestZone(app);
  await app.api(saveDraft, { entityId: 'Comp-1', snapshot: { v: 1, blocks: [], fields: [{ k: 'id:roomTitle', v: 'Ice' }] } });
  expect(await app.api(readDraft, { entityId: 'Comp-1', roomId })).toMatchObject({ draft: { snapshot: { fields: [{ v: 'Ice' }] } } });
});

test('two zones that a merge brought to one account are each opened and published as themselves', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id } = await publishTestZone(app);
  await app.store.put('company', { id: 'Comp-2', companyName: 'Marsvik Ice' });
  const other = await app.api(publishZone, { entityId: 'Comp-2', title: 'Ice' });
  const roomId = other.ok ? other.id : '';
  await app.api(saveDraft, { entityId: 'Comp-2', roomId, snapshot: { v: 1, blocks: [], fields: [{ k: 'id:roomTitle', v: 'Ice!' }] } });
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  const [own, further] = [id, roomId].map((one) => ({ entityId: 'Comp-1', roomId: one }));
  expect(await app.api(readPrefill, further!)).toMatchObject({ room: { title: 'Ice' } });
  expect(await app.api(readPrefill, { entityId: 'Comp-1' })).toMatchObject({ room: { id } });
  // What was being written for the one is not offered on the other.
  expect(await app.api(readDraft, own!)).toEqual({ ok: true });
  expect(await app.api(readDraft, further!)).toMatchObject({ draft: { snapshot: { fields: [{ v: 'Ice!' }] } } });
  expect(await app.api(publishZone, { ...further!, title: 'More ice' })).toMatchObject({ draftCleared: true });
  expect([id, roomId].map((one) => app.store.get('prospect_room', one)?.title)).toEqual(['The cold room', 'More ice']);
  // Once the older is down, the account's zone is the one that its customer can open.
  await app.api(unpublishZone, { id });
  expect(await app.api(readPrefill, { entityId: 'Comp-1' })).toMatchObject({ room: { id: roomId } });
  expect(await app.api(zoneStatus, { companyId: 'Comp-1' })).toMatchObject({ published: true, id: roomId });
});

test('a builder that stood open while its account and a reader were merged publishes the same page, for the same people', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const elin = { name: 'Elin Berg', email: 'elin@marsvik.example' };
  for (const id of ['Cont-1234aaaa', 'Cont-1234bbbb']) await app.store.put('contact', { id, ...elin });
  await app.store.put('company', { id: 'Comp-stays', companyName: 'Marsvik Ice' });
  const blocks = [{ id: 'b1', kind: 'section', title: 'For Elin', body: 'Prices', audIds: ['Cont-1234bbbb'] }];
  const form = { contacts: [{ id: 'Cont-1234bbbb', ...elin }], blocks, rawBlocks: blocks };
  const { id, ref, room } = await publishTestZone(app, form);
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-stays', mergeIds: ['Comp-1'] });
  await app.api(dupesMerge, { type: 'contact', keepId: 'Cont-1234aaaa', mergeIds: ['Cont-1234bbbb'] });

  const sent = { entityId: 'Comp-1', roomId: id, title: 'Again', ...form };
  expect(await app.api(publishZone, sent)).toMatchObject({ ok: true, id, room });
  expect(app.store.get('prospect_room', id)).toMatchObject({
    entityId: 'Comp-stays',
    contactIds: ['Cont-1234aaaa'],
    content: { viewers: { [ref]: { id: 'Cont-1234aaaa' } }, blocks: [{ audIds: ['Cont-1234aaaa'] }] },
    rawBlocks: [{ audIds: ['Cont-1234aaaa'] }],
  });
  expect(await app.api(readPrefill, { entityId: 'Comp-1', roomId: id })).toMatchObject({ room: { id, title: 'Again' } });
});

test('a reader who stood twice on a page keeps both links once their records are merged', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const elin = { name: 'Elin Berg', email: 'elin@marsvik.example' };
  const [first, second] = [
    { ...elin, id: 'Cont-1234aaaa' },
    { ...elin, id: 'Cont-1234bbbb', email: 'berg@marsvik.example' },
  ];
  for (const one of [first, second]) await app.store.put('contact', one);
  const { id, ask } = await publishTestZone(app, { contacts: [first, second], password: 'ice' });
  const links = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  await app.api(dupesMerge, { type: 'contact', keepId: first.id, mergeIds: [second.id] });
  // A second publish knows it from the first.
  for (const _ of [1, 2]) await publishTestZone(app, { contacts: [first], keepPassword: true });
  for (const ref of links)
    expect(await ask('roomGet', { ref, dev: ref })).toMatchObject({ payload: { viewers: { [ref]: { name: 'Elin Berg' } } } });
  const [own] = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  const pulled = await app.api(pullZone, { id });
  expect(pulled.ok && pulled.activity.map(({ ref }) => ref)).toEqual([own, own]);

  await publishTestZone(app, { contacts: [], keepPassword: true });
  for (const ref of links) expect(await ask('roomGet', { ref, dev: ref })).toMatchObject({ needPassword: true });
});

test('what is taken down while the service is away goes once it is back; an unpublished zone returns on its link', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const later = (): Promise<void> => {
    const now = app.now() + 2 * hour;
    app.now = () => now;
    return app.use(retries).tryDue();
  };
  const { id, url, ask } = await publishTestZone(app);
  await world.restartCloud(async () => {
    expect(await app.api(unpublishZone, { id })).toMatchObject({ ok: false, error: expect.stringContaining('still up') });
    expect(await app.api(publishZone, { entityId: 'Comp-1' })).toEqual({
      ok: false,
      error: 'The zones service could not be reached: No connection.',
    });
    expect(await app.api(zoneList, {})).toMatchObject({ rooms: [{ published: false, stillOpen: expect.stringContaining('reached') }] });
  });
  // After a day in trains nobody waits an hour longer.
  await app.use(retries).tryDue();
  expect(await ask('roomGet')).toMatchObject({ gone: true });
  expect(await app.api(zoneList, {})).not.toHaveProperty('rooms[0].stillOpen');
  expect(await app.api(answerQuestion, { id, at: 'x', a: 'No' })).toMatchObject({ ok: false });

  // A take-down that still waits must not hit the page that was published since.
  await world.restartCloud(() => app.api(unpublishZone, { id }));
  expect(await publishTestZone(app)).toMatchObject({ id, url });
  await later();
  expect(await ask('roomGet')).toMatchObject({ ok: true });

  await world.restartCloud(async () => {
    expect(await app.api(zoneList, { sync: '1' })).toMatchObject({
      rooms: [{ published: true, syncError: 'The zones service could not be reached: No connection.' }],
    });
    expect(await app.api(deleteZone, { id })).toEqual({ ok: true, remoteRemoved: false });
  });
  await later();
  expect(await ask('roomGet')).toMatchObject({ gone: true });
  expect(world.cloud.db.prepare('SELECT * FROM room_acts').all()).toEqual([]);
  expect(await app.api(deleteZone, { id })).toMatchObject({ error: expect.stringContaining('not found') });
});

test('a page that was put away stays so while it is up, and is back in the lists once it comes up again', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id } = await publishTestZone(app);
  const isArchived = (): boolean => Boolean(app.store.get('prospect_room', id)?.archivedAt);
  await app.api(archiveZone, { id, on: true });
  await publishTestZone(app);
  expect(isArchived()).toBe(true);
  await app.api(unpublishZone, { id });
  expect(isArchived()).toBe(true);
  await publishTestZone(app);
  expect(isArchived()).toBe(false);
});

test('a first publish that stopped between the service and the record is taken up on the same page', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { put } = app.store;
  app.store.put = (table, ...rest) => (table === 'prospect_room' ? Promise.reject(new Error('killed')) : put(table, ...rest));
  await expect(publishTestZone(app)).rejects.toThrow('killed');
  app.store.put = put;
  const { room, id } = await publishTestZone(app);
  expect(world.cloud.db.prepare('SELECT token FROM rooms').pluck().all()).toEqual([room]);
  // Once deleted, its record gets a new page.
  await app.api(deleteZone, { id });
  expect((await publishTestZone(app)).room).not.toBe(room);
});

test('a picture used twice is stored once and named by its address; the tidy counts first, then removes what no zone shows', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const [logo, cover, reused] = [picture(), picture(), picture()];
  const blocks = [{ kind: 'unheard-of', deep: { er: [{ logo }] } }];
  const first = await publishTestZone(app, { logoMine: reused });
  const image = app.store.get('prospect_room', first.id)!.content!.logoMine;
  await app.api(saveTemplate, { name: 'For next time', content: { blocks: [{ kind: 'docs', rows: [{ image }] }] } });
  await publishTestZone(app, { logoMine: cover });
  const { id, ask } = await publishTestZone(app, { logoMine: logo, blocks });
  const { content } = app.store.get('prospect_room', id)!;
  expect(JSON.stringify([content, await ask('roomGet')])).not.toContain('data:');
  expect(_zmCanon(content?.blocks)).toEqual(_zmCanon(blocks));
  const shown = Buffer.from(await (await fetch(content!.logoMine!)).arrayBuffer());
  expect(logo).toContain(shown.toString('base64'));

  const stored = (): unknown => world.cloud.db.prepare('SELECT count(*) FROM room_files').pluck().get();
  for (const [days, left] of [
    [8, 3],
    [10, 2],
  ] as const) {
    app.now = world.cloud.now = () => Date.now() + days * 24 * hour;
    await _zmSweepTick(app);
    expect(stored()).toBe(left);
  }
  expect(app.lines).toContain('[zone-media] tidy (count only, first time): 3 stored, 2 in use, 0 too new to judge, 1 would be removed');

  const heavy = [{ kind: 'docs', title: 'Deck', rows: [{ pages: [picture(1_600_000)] }] }];
  expect(await app.api(publishZone, { entityId: 'Comp-1', blocks: heavy })).toMatchObject({
    error: expect.stringContaining('Deck [docs] (2083 KB of that is images/slides)'),
  });
  expect(app.store.get('prospect_room', id)?.content).toEqual(content);
});

test('a payload gets the account’s material, and two presses make one zone', async () => {
  const photo = 'data:image/jpeg;base64,AAAA';
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { store } = app;
  await store.put('company', {
    id: 'Comp-1',
    companyName: 'Marsvik Seafood',
    lighthouse: { url: 'https://marsvik.example', desktop: { performance: 0.93 }, mobile: { error: 'No' } },
  });
  await store.put('company', { id: 'Comp-2', companyName: 'Kestrel Cooling', companyLogo: 'https://kestrel.example/logo.png' });
  await store.put('partner', { id: 'Part-1', companyName: 'Kestrel Cooling' });
  await store.put('contact', { id: 'Cont-9', firstName: 'Ida', email: 'ida@kestrel.example', phone: '555 0100', partnerId: 'Part-1' });
  await store.put('contact', { id: 'Cont-1', firstName: 'Elin', email: 'elin@marsvik.example', companyId: 'Comp-1' });
  // The last one only sends a file.
  for (const [n, body] of ['<b>Yes</b>, please', 'Cold is <5 °C, warm >30', 'word '.repeat(300), ''].entries())
    await store.put('email', {
      id: `m${n}`,
      messageId: `<m${n}@marsvik.example>`,
      subject: 'Re: Cold',
      from: 'Elin Berg <elin@marsvik.example>',
      contactEmail: 'elin@marsvik.example',
      direction: 'inbound',
      date: `2026-03-0${n + 1}T10:00:00Z`,
      body: `${body}\nElin\nPlant Manager\n\nOn Monday, Ann <ann@quill.example> wrote:\n> Our margin`,
    });
  const on = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1' };
  const asked = {
    companyId: 'Comp-1',
    from: 'ann@quill.example',
    sentAt: '2026-03-03T10:00:00Z',
    status: 'sent',
    body: 'How low can we go?',
  };
  await store.put('email_send', { ...asked, id: 's1', subject: 'Fwd: Cold', to: 'ben@quill.example' });
  await store.put('email_send', { ...asked, id: 's2', subject: 'Re: Cold', to: 'ida@kestrel.example', references: '<m0@marsvik.example>' });
  await store.put('activity', { id: 'a1', ...on, activityType: 'meeting', subject: 'Kick-off', status: 'done', date: '2026-03-04' });
  await store.put('activity', { id: 'a2', ...on, activityType: 'call', subject: 'Planned', status: 'open', date: '2026-03-09' });
  await store.put('note', { id: 'n1', ...on, title: 'Kick-off', isTranscript: true, date: '2026-03-04', text: 'Hello' });
  await store.put('note', { id: 'n2', ...on, title: 'Price floor', isTranscript: true, internal: true, date: '2026-03-05' });
  await store.put(tableName('room_draft'), { id: 'd1', ...on, variant: '' });
  for (const scope of ['all', 'aud', 'internal'])
    await app.use(components).upsertComponent({ entityId: 'Comp-1', kind: 'Table', provider: scope, scope, data: { rows: [['a']] } });

  const threadKeys = (await app.use(zoneMaterial)._roomEntityEmails('company', 'Comp-1')).map(({ key }) => key);
  const componentIds = (await app.use(components)._roomEntityComponents('company', 'Comp-1')).map(({ id }) => id).reverse();
  const body = {
    entityId: 'Comp-1',
    partnerIds: ['Cont-9'],
    contacts: [{ id: 'Cont-9', name: 'Ida', photo: 'https://kestrel.example/old.png' }],
    agendaText: '9:00 | Welcome | Ann | more\n\nLunch\n10:00 |',
    accent: '1A7F5A',
    logoMine: 'quill.example/logo.png',
    blocks: [
      { kind: 'emails', threadKeys },
      { kind: 'component', componentIds },
      { kind: 'form', body: '## Size\nSeats\n## \n' },
      { kind: 'section', hidden: true },
      { kind: 'pricing', quoteFields: ['Seats'], oppName: 'Squeeze them' },
      { kind: 'schedule', calUrl: 'meet.example/ann', rows: [{ label: 'Friday', url: 'mailto:ann@quill.example' }] },
      { kind: 'calllog', calls: [{ title: 'Kick-off', url: 'calls.example/1' }] },
      {
        kind: 'embed',
        html: '<img src="logo.png">',
        base: 'quill.example/prices',
        rows: [{ image: 'cdn.example/a.png' }, { image: photo }],
      },
    ],
  };
  await app.api(savePhoto, { id: 'Cont-9', photo });
  const preview = await app.api(previewZone, body);
  expect(preview).toMatchObject({
    payload: {
      contacts: [{ name: 'Ida', photo }],
      accent: '#1a7f5a',
      logoMine: 'https://quill.example/logo.png',
      agenda: [{ time: '9:00', label: 'Welcome', who: 'Ann' }, { label: 'Lunch' }],
      partners: [{ org: 'Kestrel Cooling', name: 'Ida', jobTitle: '', logo: 'https://kestrel.example/logo.png', photo }],
      autoEvents: [{ id: 'n1', title: 'Kick-off', at: '2026-03-04' }],
      blocks: [
        {
          threads: [
            {
              msgs: [
                { dir: 'in', from: 'Elin Berg', body: 'Yes , please' },
                { body: 'Cold is <5 °C, warm >30' },
                { body: expect.stringMatching(/word …$/) },
              ],
            },
          ],
        },
        { items: [{ provider: 'all' }, { data: { groups: [{ label: 'Performance', metrics: [{ label: 'Desktop', score: 93 }] }] } }] },
        { fields: ['Seats'], groups: [{ label: 'Size', at: 0 }] },
        { quoteFields: ['Seats'] },
        { calUrl: 'https://meet.example/ann', rows: [{ url: 'mailto:ann@quill.example' }] },
        { calls: [{ url: 'https://calls.example/1' }] },
        { base: 'https://quill.example/prices', rows: [{ image: 'https://cdn.example/a.png' }, { image: photo }] },
      ],
    },
  });
  expect(JSON.stringify(preview)).not.toMatch(/0100|Squeeze/);
  expect(store.count('prospect_room')).toBe(0);
  expect(await Promise.all([app.api(publishZone, body), app.api(publishZone, body)])).toMatchObject([
    { draftCleared: true, notified: 0 },
    { draftCleared: false },
  ]);
  expect(store.count('prospect_room')).toBe(1);
});

test('a reader’s numbers land on the account and on the timeline, and the page stays locked', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id, ref, ask } = await publishTestZone(app, { password: 'herring' });
  const { publishedAt } = await ask('roomGet', { ref, dev: 'phone' });
  await ask('roomSubscribe', { ref, dev: 'phone', email: 'elin@marsvik.example' });
  await ask('roomDelta', { ref, dev: 'phone', kind: 'quote', fields: { Seats: '5' } });
  await app.api(pullZone, { id });
  // What they sent is no news from the seller.
  expect(world.smtp.deliveries.filter(({ to }) => to.includes('elin@marsvik.example'))).toHaveLength(1);
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ roomIntake: [{ formTitle: 'Quote metrics', fields: { Seats: '5' } }] });
  expect(await ask('roomGet', { ref, dev: 'phone' })).toMatchObject({
    payload: { publishedAt, autoEvents: [{ title: 'Pricing metrics received — Elin Berg' }] },
  });
  expect(await ask('roomGet')).toMatchObject({ needPassword: true });
  expect(await app.api(refreshZones, { entityId: 'Comp-1' })).toEqual({
    ok: true,
    unchanged: true,
    refreshed: 0,
    rooms: [{ id, unchanged: true }],
  });
});

test('a form on a deal’s zone is answered on the deal', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1' });
  const { id, ask } = await publishTestZone(app, { entityType: 'opportunity', entityId: 'Opp-1' });
  await ask('roomDelta', { kind: 'form', formTitle: 'Your site', name: 'Elin', fields: { 'Floor load': '2 t' } });
  await app.api(pullZone, { id });
  expect(await app.store.find('note', { entityId: 'Opp-1' })).toMatchObject([{ text: 'Your site — Elin\nFloor load: 2 t' }]);
  expect(await ask('roomGet')).toMatchObject({ payload: { autoEvents: [{ title: 'Your site — Elin' }] } });
});

test('the first full read brings back only what was said lately, and the sweep reaches every zone in turn', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id, ask } = await publishTestZone(app);
  for (const [days, kind] of [
    [40, 'question'],
    [10, 'comment'],
    [9, 'ping'],
  ] as const) {
    world.cloud.now = () => Date.now() - days * 24 * hour;
    await ask('roomDelta', { kind, text: 'Hi' });
  }
  await app.store.patch('prospect_room', id, { lastPulledAt: new Date().toISOString() });
  expect(await app.api(pullZone, { id })).toMatchObject({ activity: [{ kind: 'comment' }] });

  for (let n = 0; n < 44; n += 1) await app.use(publishing).publish({ payload: {}, fields: {} });
  const pulled = (): number => app.store.getAll('prospect_room').filter(({ reread1120 }) => reread1120).length;
  for (const count of [41, 45]) {
    await app.use(zoneActivity)._bzActivitySweep();
    expect(pulled()).toBe(count);
  }
});

test('a zone tells when its owner last wrote it, which a form opened afterwards is not behind; a goal without a day is kept', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id } = await publishTestZone(app, { goalLabel: 'Go live' });
  const { writtenAt = '', content } = app.store.get('prospect_room', id)!;
  expect(content?.goal).toEqual({ date: '', label: 'Go live' });
  const published = content?.publishedAt ?? '';
  expect(writtenAt && writtenAt <= published).toBe(true);

  await app.use(publishing).republish(id, (payload) => ({ ...payload, title: 'Refreshed' }));
  expect(app.store.get('prospect_room', id)).toMatchObject({ writtenAt, content: { title: 'Refreshed' } });
  await publishTestZone(app);
  expect((app.store.get('prospect_room', id)?.writtenAt ?? '') > published).toBe(true);
});

test('a step that a reader ticked is ticked in the builder too, and stays the reader’s when the zone is published as it was shown', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const publish = (rows: BlockRow[]): Promise<TestZone> => {
    const blocks = [{ kind: 'tasks' as const, rows }];
    return publishTestZone(app, { tasks: rows, blocks, rawBlocks: blocks });
  };
  const { id, ref, ask } = await publish([{ id: 't1', label: 'Sign', done: false }]);
  const published = (): BlockRow | undefined => app.store.get('prospect_room', id)?.content?.blocks?.[0]?.rows?.[0];
  const shown = async (done: boolean): Promise<BlockRow> => {
    await ask('roomDelta', { ref, kind: 'task', taskId: 't1', done });
    await app.api(pullZone, { id });
    const answer = await app.api(readPrefill, { entityId: 'Comp-1' });
    return (answer.ok && answer.room?.rawBlocks?.[0]?.rows?.[0]) || {};
  };
  for (const done of [true, false, true]) {
    const row = await shown(done);
    expect(row.done).toBe(done);
    await publish([row]);
    expect(published()).toEqual({ id: 't1', label: 'Sign', done });
  }
  await publish([{ ...(await shown(true)), done: false }]);
  expect(published()).toMatchObject({ done: false, doneAt: expect.any(String) });
});

test('a step that the seller ticks or opens after a reader did stands as the seller says', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const publish = async (done: boolean): Promise<ZonePayload> => {
    const rows = [{ id: 't1', label: 'Sign', done }];
    const { id } = await publishTestZone(app, { tasks: rows, blocks: [{ kind: 'tasks', rows }] });
    return app.store.get('prospect_room', id)?.content ?? {};
  };
  const timeIn = ({ tasks = [], blocks = [] }: ZonePayload): string => {
    expect(blocks[0]?.rows?.[0]?.doneAt).toBe(tasks[0]?.doneAt);
    return tasks[0]?.doneAt ?? '';
  };
  expect(timeIn(await publish(false))).toBe('');
  const tickedAt = timeIn(await publish(true));
  expect(tickedAt).not.toBe('');
  expect(timeIn(await publish(true))).toBe(tickedAt);
  expect(timeIn(await publish(false)) > tickedAt).toBe(true);
});

test('pages that the service lost with its last hours return on their links, an erased one does not', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const first = await publishTestZone(app);
  const backup = `${world.cloud.db.name}.copy`;
  await world.cloud.db.backup(backup);
  await publishTestZone(app, { title: 'The new cold room' });
  const made: TestZone[] = [];
  for (const entityId of ['Comp-2', 'Comp-3', 'Comp-4']) {
    await app.store.put('company', { id: entityId, companyName: entityId });
    made.push(await publishTestZone(app, { entityId, title: entityId, ...(entityId === 'Comp-3' && { password: 'sesame' }) }));
  }
  const [open, locked, erased] = made as [TestZone, TestZone, TestZone];
  const file = world.cloud.db.name;
  await world.restartCloud(() => copyFileSync(backup, file));
  expect(await open.ask('roomGet')).toMatchObject({ ok: false, gone: true });

  await app.api(zoneList, { sync: '1' });
  await expect.poll(() => open.ask('roomGet')).toMatchObject({ ok: true, payload: { title: 'Comp-2' } });
  await expect.poll(() => first.ask('roomGet')).toMatchObject({ payload: { title: 'The new cold room' } });
  // Without its password it would be open to anybody.
  expect(await locked.ask('roomGet')).toMatchObject({ gone: true });
  const again = { entityId: 'Comp-3', roomId: locked.id, title: 'Comp-3' };
  expect(await app.api(publishZone, { ...again, keepPassword: true })).toMatchObject({
    ok: false,
    error: expect.stringContaining('password'),
  });
  expect(await app.api(publishZone, { ...again, password: 'sesame' })).toMatchObject({ ok: true, url: locked.url });
  expect(await locked.ask('roomGet')).toMatchObject({ ok: false });

  const kept = app.store.get('prospect_room', erased.id)!;
  await app.api(deleteZone, { id: erased.id });
  await app.store.put('prospect_room', kept);
  await app.api(pullZone, { id: erased.id });
  expect(await app.api(publishZone, { entityId: 'Comp-4', roomId: erased.id, title: 'Comp-4' })).toMatchObject({ ok: false });
});

test('what is pressed while answers get lost on the way stands on the page as in the app, and no reply stands there twice', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id, ask } = await publishTestZone(app);
  const { at = '' } = await ask('roomDelta', { kind: 'comment', text: 'Is it quiet?' });
  await app.api(pullZone, { id });
  const { fetch } = app;
  const unheard = async (work: () => Promise<unknown>): Promise<void> => {
    app.fetch = async (...sent) => {
      await fetch(...sent);
      throw new Error('The line was cut.');
    };
    expect(await work()).toMatchObject({ ok: false });
    app.fetch = fetch;
  };
  await unheard(() => app.api(replyInZone, { id, at, text: 'Very.' }));
  expect(await app.api(replyInZone, { id, at, text: 'Very.' })).toMatchObject({ ok: true });
  expect((await ask('roomGet')).comments).toMatchObject([{ text: 'Is it quiet?' }, { text: 'Very.' }]);

  const title = 'The quiet room';
  await unheard(() => app.api(publishZone, { entityId: 'Comp-1', title }));
  await app.api(pullZone, { id });
  expect(app.store.get('prospect_room', id)).toMatchObject({ title, content: { title } });

  // Whoever is told that the page did not go up must be able to rely on it.
  await app.api(unpublishZone, { id });
  await unheard(() => app.api(publishZone, { entityId: 'Comp-1', title }));
  await expect.poll(() => ask('roomGet')).toMatchObject({ gone: true });
});

test('what a customer of the owner’s name asks on their own link waits for its answer', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id, ref, ask } = await publishTestZone(app, { contacts: [{ id: 'Cont-1', name: 'Ann', email: 'ann@marsvik.example' }] });
  await ask('roomDelta', { ref, kind: 'question', name: 'Ann', text: 'How cold?' });
  await app.api(pullZone, { id });
  expect(await app.api(roomInbox, {})).toMatchObject({ unanswered: 1, items: [{ kind: 'question', name: 'Ann' }] });
});

test('a reply or an answer settles what it is for, and what else is new there still waits', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const { id, ask } = await publishTestZone(app);
  await ask('roomDelta', { kind: 'request', text: 'A quote by Friday, please' });
  const { at = '' } = await ask('roomDelta', { kind: 'comment', text: 'Is it quiet?' });
  const { at: question = '' } = await ask('roomDelta', { kind: 'question', text: 'How cold?' });
  await app.api(pullZone, { id });
  await app.api(replyInZone, { id, at, text: 'Very.' });
  await app.api(answerQuestion, { id, at: question, a: 'Minus 30.' });
  expect(await app.api(roomInbox, { only: 'new' })).toMatchObject({ newCount: 1, items: [{ kind: 'request' }] });
});
