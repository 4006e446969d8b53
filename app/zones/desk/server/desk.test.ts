import { expect, test, vi } from 'vitest';
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { retries } from '#core/server/retries.ts';
import { features } from '#features.server.ts';
import { eveningWrap } from '#day/briefs/shared/morning-brief.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { shareKeys, transport } from '#team/sharing/server/door.ts';
import { acceptItem, shareInbox } from '#team/sharing/shared/received.ts';
import { components, publishing, rooms } from '#zones/hub/server/door.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { roomInbox } from '#zones/hub/shared/room-inbox.ts';
import { publishZone, pullZone, type Zone } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { stat, windowOf } from '../shared/board.ts';
import { boardZone, changeZones, shareZone, unshareZone, zonesHome, zoneUsage } from '../shared/routes.ts';
import { handOver } from './teammates.ts';

async function publish(app: App, fields: Partial<Zone>, email = 'dana@marsvik.example'): Promise<Zone> {
  return (await app.use(publishing).publish({ payload: { title: 'Cold', viewers: { d: { name: 'Dana', email } } }, fields })).zone;
}

test('home counts a person once, and a look for many skips what has its own and never revives a page', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const live = await publish(app, { entityName: 'Marsvik' });
  const work = await publish(app, { entityName: 'Ben', entityType: 'work_zone' }, 'DANA@marsvik.example');
  const down = await publish(app, { entityName: 'Corvane' }, 'tom@corvane.example');
  await app.use(publishing).unpublish(down.id);
  await world.post('/transport', { op: 'roomDelta', room: live.roomToken, ref: 'd', kind: 'question', name: 'Dana', text: 'When?' });
  expect(await app.api(zonesHome, { sync: '1' })).toMatchObject({
    needs: [{ type: 'question', roomName: 'Marsvik', text: 'When?' }],
    summary: { live: 2, total: 3, needs: 1, people: 1, kinds: { customer: 2, work: 1 } },
  });

  const ids = [live.id, work.id, down.id, 'gone'];
  expect(await app.api(changeZones, { op: 'look', ids, look: 'midnight' })).toMatchObject({ done: 1, skipped: 2, failed: 1 });
  expect(await world.post('/transport', { op: 'roomGet', room: live.roomToken })).toMatchObject({
    payload: { look: 'midnight', lookSet: 1 },
  });
  expect(await app.api(changeZones, { op: 'archive', ids: [down.id] })).toMatchObject({ done: 1 });
  const { rows = [] } = { ...(await app.api(zonesHome, {})) } as { rows?: { id: string }[] };
  // A visit is no update.
  const { publishedAt: updatedAt } = app.store.get('prospect_room', live.id)!;
  expect(rows.find(({ id }) => id === live.id)).toMatchObject({ look: 'Midnight', lookPicked: true, needs: 1, updatedAt });
  expect(rows.find(({ id }) => id === down.id)).toMatchObject({ live: false, archived: true });
  await world.restartCloud(async () =>
    expect(await app.api(changeZones, { op: 'update', ids: [live.id] })).toMatchObject({ ok: true, done: 0, failed: 1 }),
  );
});

test('a request tells its owner what kind it is, and whom it names outside their team', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const sharedBy = { name: 'Ann Quill', email: 'ann@quill.example' };
  const { zone } = await app.use(publishing).publish({ payload: { title: 'Cold', sharedBy }, fields: {} });
  const to = ['ann@quill.example', 'Legal team'];
  const asked = { op: 'roomDelta', room: zone.roomToken, kind: 'request', name: 'Dana', category: 'Access', text: 'For two of us', to };
  await world.post('/transport', asked);
  expect(String(world.smtp.deliveries.at(-1)?.source)).toContain('To: Legal team');
  expect(await app.api(zonesHome, { sync: '1' })).toMatchObject({ needs: [{ type: 'request', label: 'Access', text: 'For two of us' }] });
  expect(await app.api(roomInbox, {})).toMatchObject({ items: [{ kind: 'request', fields: { To: 'Legal team' } }] });
});

test('two zones that a merge brought to one account are told apart by their titles', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  for (const title of ['Ice', 'Rooms']) await publish(app, { entityId: title, entityName: 'Marsvik', title });
  await publish(app, { entityName: 'Corvane', title: 'Shelves' });
  const home = await app.api(zonesHome, {});
  expect(home.ok && home.rows.map(({ name }) => name).toSorted()).toEqual(['Corvane', 'Marsvik · Ice', 'Marsvik · Rooms']);
});

test('the board names the sections as readers open them, so that none of them is said to be gone', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const blocks: Block[] = [
    { kind: 'tasks', rows: [{ label: 'Sign' }] },
    { kind: 'overview', body: 'Where things stand' },
    { kind: 'links', rows: [{ label: 'Site', url: 'https://a.example' }] },
    { kind: 'docs', rows: [{ label: 'Plan', url: 'https://a.example/plan' }] },
    { kind: 'pricing', title: 'Offer', rows: [{ item: 'Cold room', price: '9' }] },
    { kind: 'section', title: 'Not written yet' },
  ];
  const sections = async (payload: ZonePayload): Promise<unknown> => {
    const { zone } = await app.use(publishing).publish({ payload, fields: {} });
    const answer = await app.api(boardZone, { id: zone.id });
    return answer.ok && answer.sections;
  };
  expect(await sections({ blocks, agenda: [{ time: '9', label: 'Start', who: '' }] })).toEqual([
    'Overview',
    'Demo agenda',
    'Links & video',
    'Offer',
    'Q&A',
  ]);
});

test('an update brings what the account holds now, and only what is new to a page is mailed to who follows it', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const { id: one } = await app.use(components).upsertComponent({ entityId: 'Comp-1', kind: 'summary', data: { text: 'Old' } });
  const { id, room } = await askSelf(app, publishZone, { entityId: 'Comp-1', blocks: [{ kind: 'component', componentIds: [one] }] });
  await world.post('/transport', { op: 'roomSubscribe', room, email: 'dana@marsvik.example' });
  const told = async (op: 'update' | 'look'): Promise<number> => {
    const before = world.smtp.deliveries.length;
    expect(await app.api(changeZones, { op, ids: [id], look: 'midnight' })).toMatchObject({ done: 1 });
    return world.smtp.deliveries.length - before;
  };
  expect([await told('update'), await told('look')]).toEqual([0, 0]);
  await app.use(components).deleteComponent(one);
  expect(await told('update')).toBe(1);
  expect(await world.post('/transport', { op: 'roomGet', room })).toMatchObject({ payload: { look: 'midnight', blocks: [{ items: [] }] } });
});

test('a visit of the owner’s own side counts nowhere, so that every page tells the same number', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const viewers = {
    d: { name: 'Dana', email: 'dana@marsvik.example', kind: 'buyer' },
    b: { name: 'Ben', email: 'ben@quill.example', kind: 'team' },
  };
  const { zone } = await app.use(publishing).publish({ payload: { title: 'Cold', viewers }, fields: { entityName: 'Marsvik' } });
  const visits = ['d', 'b', 'b', 'd', 'b'].map((ref, at) => ({ kind: 'view', ref, at: new Date(Date.now() - 1000 * at).toISOString() }));
  await app.store.patch('prospect_room', zone.id, { activity: visits });
  const [home, inbox, usage, wrap] = await Promise.all([
    app.api(zonesHome, {}),
    app.api(roomInbox, {}),
    app.api(zoneUsage, { id: zone.id }),
    app.api(eveningWrap, {}),
  ]);
  const { readers = [], others = [] } = usage.ok ? usage : {};
  expect([
    home.ok && home.rows[0]?.views,
    inbox.ok && stat(inbox.items ?? [], windowOf(7)).visits,
    [...readers.filter(({ ownSide }) => !ownSide), ...others].reduce((total, one) => total + one.visits, 0),
    wrap.ok && wrap.zones[0]?.views,
  ]).toEqual([2, 2, 2, 2]);
});

test('a teammate reads a zone’s activity while it is shared; a stop that misses the service holds once that is back', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const toEmail = 'ben@quill.example';
  await ben.use(shareKeys)._e2eEnsureKeys();
  await ben.use(shareKeys).publish();
  const { id, roomToken = '' } = await publish(ann, { entityName: 'Marsvik' });
  const read = (): Promise<unknown> => ben.use(rooms)._roomFnCall(ben.loadConfig(), { op: 'roomActivity', room: roomToken });
  await expect(read()).rejects.toThrow();

  expect(await ann.api(shareZone, { id, toEmail: ' Ben@quill.example', notify: true })).toEqual({ ok: true, waiting: false });
  await read();
  expect(world.smtp.deliveries).toMatchObject([{ to: [toEmail] }]);
  expect(await ben.use(transport).shareHubPull(toEmail, { all: true, fresh: true })).toMatchObject([
    { kind: 'shared_item', entityType: 'zone', payload: { roomToken } },
  ]);

  const shareId = ann.store.getAll('zone_share')[0]?.id ?? '';
  await world.restartCloud(async () => {
    expect(await ann.api(unshareZone, { shareId, id, toEmail })).toMatchObject({ ok: true, revoked: false });
    expect(await ann.api(shareZone, { id, toEmail })).toMatchObject({ ok: false });
  });
  expect(await ann.api(zoneUsage, { id })).toMatchObject({ shares: [] });
  ann.now = () => Date.now() + 3_600_000;
  await ann.use(retries).tryDue();
  await expect(read()).rejects.toThrow();
});

test('a teammate sees who came by their link, and loses the zone when its owner deletes it', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ben.api(shareInbox, {});
  const { id, roomToken: room } = await publish(ann, { entityName: 'Marsvik' });
  await ann.api(shareZone, { id, toEmail: 'ben@quill.example' });
  const inbox = await ben.api(shareInbox, {});
  const taken = await askSelf(ben, acceptItem, { id: (inbox.ok && inbox.items[0]?.id) || '' });
  await world.post('/transport', { op: 'roomGet', room, ref: 'd' });
  await ben.api(pullZone, { id: taken.entityId });
  expect(await ben.api(zoneUsage, { id: taken.entityId })).toMatchObject({ readers: [{ name: 'Dana', visits: 1, link: '' }], others: [] });

  await ann.use(publishing).remove(id);
  await vi.waitFor(async () => {
    await ben.api(shareInbox, {});
    expect([ann.store.getAll('zone_share'), ben.store.getAll('prospect_room')]).toEqual([[], []]);
  });
});

test('the computer that replaces a lost one can stop what was shared there, once it has the zone', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'cy@quill.example']);
  const [ann, cy] = world.installs;
  const { id, roomToken } = await publish(ann, { entityName: 'Marsvik' });
  const { id: down } = await publish(ann, { entityName: 'Corvane' });
  for (const zone of [id, down]) await ann.api(shareZone, { id: zone, toEmail: 'ben@quill.example' });
  await ann.use(publishing).unpublish(down);
  const left = await handOver.keep(ann);
  const take = (): Promise<unknown> =>
    Promise.all(left.map((kept) => handOver.take(cy, kept, { from: 'inst_a', firstAt: 0, ownPages: 0 })));
  expect(await take()).toEqual(['wait']);
  await cy.store.put('prospect_room', { id: 'Room-new', roomToken });
  expect(await take()).toEqual(['took']);
  expect(await cy.api(zoneUsage, { id: 'Room-new' })).toMatchObject({ shares: [{ toEmail: 'ben@quill.example' }] });
});

test('a rule shares an account’s zone with its team, and never with its customer', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const payload = {
    team: [{ email: 'ann@quill.example' }, { email: 'ben@quill.example' }],
    viewers: { d: { email: 'dana@marsvik.example' } },
  };
  await app.use(publishing).publish({ payload, fields: { entityId: 'Comp-1' } });
  const rec = await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await app.store.put('automation', { id: 'r', enabled: true, trigger: { type: 'zone.quote' }, actions: ['share_zone'] });
  await app.use(rules)._autoEvalEvent('zone.quote', { type: 'company', rec });
  expect(app.store.getAll('zone_share')).toMatchObject([{ toEmail: 'ben@quill.example' }]);
});
