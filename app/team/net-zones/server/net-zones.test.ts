import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { retries } from '#core/server/retries.ts';
import type { TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { transport } from '#team/sharing/server/door.ts';
import { enroll, verify } from '#team/sharing/shared/transport-routes.ts';
import { zoneActivity, zoneDesk } from '#zones/hub/server/door.ts';
import { answerQuestion, publishZone, replyInZone } from '#zones/hub/shared/zone.ts';
import { postQuote, pricingRequests } from '#zones/quotes/shared/routes.ts';
import { startWorld, type World } from '../../../../services/cloud/testing.ts';
import {
  acceptZone,
  agreeOnZone,
  allowPartner,
  connectZone,
  disconnectZone,
  listNetZones,
  netZoneDetail,
  netZoneFn,
  updatePage,
  type NetZone,
  type Summary,
} from '../shared/net-zone.ts';
import { catchUp } from './restored.ts';
import { views } from './views.ts';

const people = ['ann@quill.example', 'ben@harbor.example', 'cy@other.example'] as const;
const [annAt, benAt, cyAt] = people;
const logo = `data:image/png;base64,${Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), randomBytes(2000)]).toString('base64')}`;

async function hear(...apps: TestApp[]): Promise<void> {
  for (const app of apps) await app.use(transport).takeIn({ fresh: true });
}
const listed = async (app: TestApp): Promise<Summary | undefined> => (await askSelf(app, listNetZones, {})).zones[0];
const copyOf = (app: TestApp, id: string): NetZone => app.store.get('net_zone', id)!;
const say = (app: TestApp, zoneId: string, text: string): Promise<unknown> =>
  askSelf(app, netZoneFn, { zoneId, op: 'roomDelta', kind: 'comment', text });
const said = async (app: TestApp, zoneId: string): Promise<string[]> =>
  ((await askSelf(app, netZoneFn, { zoneId, op: 'roomGet' }))['comments'] as { text: string }[]).map(({ text }) => text).sort();
const forge = (app: TestApp, toEmail: string, nzKind: string, fields: object): Promise<unknown> =>
  app.use(transport).shareHubPush({ kind: 'netzone', id: randomBytes(8).toString('hex'), toEmail, nzKind, ...fields });

/** Ann's zone, which Ben and Cy have accepted; only Ben is allowed yet. */
async function connected({ installs }: World<typeof people>): Promise<{ id: string; hosted: { id: string; ref: string } }> {
  const [ann, ben, cy] = installs;
  await hear(ann, ben, cy);
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const blocks = [{}, { audIds: ['Cont-1'] }, { audIds: ['Cont-2'] }].map((more, at) => ({ kind: 'text', body: `Words ${at}`, ...more }));
  const page = { title: 'The cold room', logoMine: logo, tasks: [{ id: 't1', label: 'Measure the room' }], blocks };
  const contacts = [
    { id: 'Cont-1', name: 'Elin Berg', email: 'elin@marsvik.example' },
    { id: 'Cont-2', name: 'Ben', email: benAt },
  ];
  const hosted = await askSelf(ann, publishZone, { entityId: 'Comp-1', contacts, ...page });
  const [ref = ''] = Object.keys(ann.store.get('prospect_room', hosted.id)?.content?.viewers ?? {});
  const { id } = (await askSelf(ann, connectZone, { srcRecId: hosted.id, partners: [{ email: benAt }, { email: cyAt }] })).zone;
  expect(await ann.api(allowPartner, { id, email: benAt })).toEqual({ ok: false, error: 'They have not accepted yet.' });
  await hear(ben, cy);
  for (const app of [ben, cy]) await askSelf(app, acceptZone, { id });
  await hear(ann);
  await askSelf(ann, allowPartner, { id, email: benAt });
  await hear(ben, cy);
  return { id, hosted: { id: hosted.id, ref } };
}

test('a partner and the owner who get other addresses stay on the zone, with what they signed', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben, cy] = world.installs;
  const { id } = await connected(world);
  await askSelf(ann, allowPartner, { id, email: cyAt });
  await hear(ben, cy);
  await say(ben, id, 'As Ben of old');
  await hear(ann, cy);
  for (const [app, email] of [
    [ben, 'ben@new.example'],
    [ann, 'ann@new.example'],
  ] as const) {
    await askSelf(app, enroll, { email });
    const [, code = ''] = /code is (\d{6})/.exec(world.smtp.deliveries.at(-1)!.source.toString())!;
    await askSelf(app, verify, { email, code });
    await hear(ann, ben, cy);
    await hear(ann, ben, cy);
  }
  await say(ben, id, 'As Ben of new');
  await say(ann, id, 'Welcome');
  await hear(ann, ben, cy);
  await hear(ann, ben, cy);
  const all = ['As Ben of new', 'As Ben of old', 'Welcome'];
  expect(await Promise.all([ann, ben, cy].map((app) => said(app, id)))).toEqual([all, all, all]);
  expect([ann, ben, cy].map((app) => [copyOf(app, id).status, copyOf(app, id).problems.length])).toEqual([
    ['live', 0],
    ['live', 0],
    ['live', 0],
  ]);
});

test('an allowed computer gets the page with its pictures and without the hosted readers, and all work on one history', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben, cy] = world.installs;
  const { id, hosted } = await connected(world);
  const codes = (await listed(ann))?.members.map(({ code }) => code);
  expect(codes).toEqual([(await listed(ben))?.code, (await listed(cy))?.code]);
  expect(codes?.[0]).toMatch(/^\d{4} \d{4} \d{4}$/);
  expect(codes?.[0]).not.toBe(codes?.[1]);
  expect(await cy.api(netZoneFn, { zoneId: id, op: 'roomGet' })).toEqual({ ok: false, gone: true, error: 'room not found' });
  const { payload, publishedAt } = await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomGet' });
  expect(payload).toMatchObject({ title: 'The cold room', logoMine: logo });
  expect(copyOf(ben, id).payload?.viewers).not.toHaveProperty(hosted.ref);
  expect(JSON.stringify(copyOf(ben, id).payload?.viewers)).not.toContain('elin');
  // Ben has the sections for all and for himself, and none that is for Elin.
  expect(JSON.stringify(copyOf(ben, id).payload?.blocks).match(/Words \d/g)).toEqual(['Words 0', 'Words 2']);
  expect(await ben.api(netZoneFn, { zoneId: id, op: 'roomGet', have: publishedAt })).toMatchObject({ payloadUnchanged: true });

  const tick = { zoneId: id, op: 'roomDelta', kind: 'task', done: true };
  expect(await ben.api(netZoneFn, { ...tick, taskId: 'none' })).toEqual({ ok: false, error: 'unknown task' });
  await Promise.all([ben.api(netZoneFn, { ...tick, taskId: 't1' }), say(ben, id, 'Before Cy')]);
  await hear(ann);
  await askSelf(ann, allowPartner, { id, email: cyAt });
  // Ben has not heard of Cy yet, so the owner passes this on.
  await say(ben, id, 'Past Cy');
  await hear(ann, ben, cy);
  for (const app of world.installs) {
    expect(await said(app, id)).toEqual(['Before Cy', 'Past Cy']);
    expect(copyOf(app, id).taskState).toMatchObject({ t1: { done: true, name: 'Ben' } });
    expect(await app.api(netZoneDetail, { id })).toMatchObject({ check: { ok: true, total: 3 }, problems: [] });
  }
  expect(ann.store.get('prospect_room', hosted.id)?.activity).toHaveLength(3);

  await askSelf(ann, disconnectZone, { id, email: cyAt });
  await hear(ben, cy);
  expect(await cy.api(netZoneFn, { zoneId: id, op: 'roomGet' })).toEqual({ ok: false, gone: true, error: 'this zone was disconnected' });
  expect(copyOf(ben, id).members.map(({ email }) => email)).toEqual([benAt]);
  await askSelf(ben, disconnectZone, { id });
  await hear(ann);
  expect([await listed(ben), (await listed(ann))?.members[0]?.status]).toEqual([undefined, 'left']);
});

test('an altered change is refused, a withheld one is fetched after the next page, and only the owner speaks for the zone', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben, cy] = world.installs;
  const { id: zoneId } = await connected(world);
  await askSelf(ann, allowPartner, { id: zoneId, email: cyAt });
  await hear(ben, cy);
  // What is lost on the way is lost at once: an install also looks for news by itself.
  world.cloud.db.exec('CREATE TRIGGER lost AFTER INSERT ON transport_records BEGIN DELETE FROM transport_records; END');
  await say(ann, zoneId, 'Ten');
  world.cloud.db.exec('DROP TRIGGER lost');
  const [op] = Object.values(copyOf(ann, zoneId).log);
  await forge(cy, benAt, 'netzone_op', { zoneId, op: { ...op, text: 'Twenty' } });
  for (const kind of ['invite', 'page', 'roster', 'removed'])
    await forge(cy, benAt, `netzone_${kind}`, { zoneId, title: 'Mine now', payload: {}, members: [] });
  await hear(ben);
  expect(await listed(ben)).toMatchObject({ status: 'live', title: 'The cold room', owner: { email: annAt }, problems: 1, count: 0 });
  expect(await ann.api(updatePage, { id: zoneId })).toMatchObject({ sentTo: 2 });
  await hear(ben, ann, ben);
  expect(await said(ben, zoneId)).toEqual(['Ten']);
});

test('what the relay missed follows by itself, but not to a partner who was removed meanwhile', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben, cy] = world.installs;
  const { id } = await connected(world);
  await askSelf(ann, allowPartner, { id, email: cyAt });
  await hear(ben, cy);
  async function whileOffline(app: TestApp, work: () => Promise<unknown>): Promise<void> {
    const { appToken } = app.loadConfig();
    await app.saveConfig({ appToken: 'refused' });
    await work();
    await app.saveConfig({ appToken });
    for (const row of app.store.getAll('retry')) await app.store.patch('retry', row.id, { dueAt: 0 });
    await app.use(retries).tryDue();
  }
  const { agreeId } = await askSelf(ann, agreeOnZone, { id, action: 'new', title: 'Terms', text: 'Ten a month', need: [annAt, benAt] });
  await hear(ben);
  const { hash = '' } = (await askSelf(ben, netZoneDetail, { id })).agreements[0] ?? {};
  await whileOffline(ben, () => askSelf(ben, agreeOnZone, { id, action: 'sign', agreeId, hash }));
  await hear(ann);
  expect((await askSelf(ann, netZoneDetail, { id })).agreements[0]?.signs).toHaveProperty([benAt]);

  await whileOffline(ann, async () => {
    await say(ann, id, 'Between us');
    await askSelf(ann, disconnectZone, { id, email: cyAt });
  });
  await hear(ben, cy);
  expect(copyOf(cy, id).status).toBe('removed');
  expect(Object.values(copyOf(cy, id).activity)).toEqual([]);
  expect(copyOf(ben, id).members.map(({ email }) => email)).toEqual([benAt]);
  expect(await said(ben, id)).toEqual(['Between us']);
});

test('the owner sees whose invite waits until they have set up zovira', async () => {
  await using world = await startWorld(features, people);
  const [ann] = world.installs;
  const { hosted } = await connected(world);
  await askSelf(ann, connectZone, { srcRecId: hosted.id, partners: [{ email: 'dora@far.example' }, { email: benAt }] });
  expect((await listed(ann))?.members.map(({ email, held }) => [email, held])).toEqual([
    ['dora@far.example', true],
    [benAt, false],
  ]);
});

test('an agreement locks when both have signed its wording', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id } = await connected(world);
  await askSelf(ann, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'quote', fields: { Seats: '40' } });
  const { agreeId } = await askSelf(ann, agreeOnZone, { id, action: 'new', fromPricing: true, need: [annAt, benAt] });
  await hear(ben);
  expect(await listed(ben)).toMatchObject({ waiting: 1 });
  const { hash = '', text } = (await askSelf(ben, netZoneDetail, { id })).agreements[0] ?? {};
  expect(text).toBe('Seats: 40');
  expect(await ben.api(agreeOnZone, { id, action: 'sign', agreeId, hash: 'older' })).toMatchObject({ ok: false });
  expect(await ben.api(agreeOnZone, { id, action: 'edit', agreeId, text: 'Free' })).toMatchObject({ ok: false });
  for (const app of [ann, ben]) await askSelf(app, agreeOnZone, { id, action: 'sign', agreeId, hash });
  await hear(ann, ben);
  for (const app of [ann, ben]) expect((await askSelf(app, netZoneDetail, { id })).agreements[0]?.lockedAt).toMatch(/^20/);
  expect(await ann.use(zoneDesk).events()).toMatchObject([{ name: 'Ben', did: 'agreed to “Pricing”' }]);

  const key = ben.use(views).newKey(id);
  const fromPage = (zoneId: string, k: string): Promise<number> =>
    fetch(`http://127.0.0.1:${ben.port}/api/netzone/fn/${zoneId}?k=${k}`, {
      method: 'POST',
      headers: { origin: 'null', 'content-type': 'application/json' },
      body: '{"op":"roomGet"}',
    }).then(({ status }) => status);
  expect(await Promise.all([fromPage(id, key), fromPage(id, '0'.repeat(48)), fromPage('a'.repeat(32), key)])).toEqual([200, 403, 403]);
});

test('who signs before they heard of a new wording has agreed to the earlier one alone, and its owner reads so', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id } = await connected(world);
  const { agreeId } = await askSelf(ann, agreeOnZone, { id, action: 'new', title: 'Terms', text: 'Net 30', need: [benAt] });
  await hear(ben);
  const { hash = '' } = (await askSelf(ben, netZoneDetail, { id })).agreements[0] ?? {};
  await askSelf(ann, agreeOnZone, { id, action: 'edit', agreeId, text: 'Net 10' });
  await askSelf(ben, agreeOnZone, { id, action: 'sign', agreeId, hash });
  await hear(ann);
  expect((await askSelf(ann, netZoneDetail, { id })).agreements).toMatchObject([{ signedCount: 0, lockedAt: '' }]);
  expect(await ann.use(zoneDesk).events()).toMatchObject([{ name: 'Ben', did: 'agreed to an earlier wording of “Terms”' }]);
});

test('two who save numbers at once come to the same ones, and a clock that is ahead does not win over what is saved later', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id } = await connected(world);
  const save = (app: TestApp, Seats: string): Promise<unknown> =>
    askSelf(app, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'quote', fields: { Seats } });
  const tick = (app: TestApp, done: boolean): Promise<unknown> =>
    askSelf(app, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'task', taskId: 't1', done });
  const shown = (): unknown[] =>
    [ann, ben].map((app) => [copyOf(app, id).quoteState?.fields['Seats'], copyOf(app, id).taskState['t1']?.done]);
  await save(ann, '40');
  await save(ben, '50');
  await hear(ann, ben);
  expect(shown()).toEqual([
    ['50', undefined],
    ['50', undefined],
  ]);
  ben.now = () => Date.now() + 3_600_000;
  await save(ben, '60');
  await tick(ben, true);
  await hear(ann);
  await save(ann, '70');
  await tick(ann, false);
  await hear(ben);
  expect(shown()).toEqual([
    ['70', false],
    ['70', false],
  ]);
});

test('a step that is ticked on an earlier build of the page leaves no gap in the history, and is done where it stands again', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id } = await connected(world);
  await ann.store.patch('net_zone', id, { payload: { ...copyOf(ann, id).payload, tasks: [] } });
  await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'task', taskId: 't1', done: true });
  await say(ben, id, 'Measured');
  await hear(ann);
  expect(await askSelf(ann, netZoneDetail, { id })).toMatchObject({ check: { ok: true, total: 2 } });
  await askSelf(ann, updatePage, { id });
  expect(await askSelf(ann, netZoneFn, { zoneId: id, op: 'roomGet' })).toMatchObject({ taskState: { t1: { done: true } } });
});

test('who is allowed after somebody was removed has what that one did', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben, cy] = world.installs;
  const { id } = await connected(world);
  await say(ben, id, 'Measured');
  await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'task', taskId: 't1', done: true });
  await hear(ann);
  await askSelf(ann, disconnectZone, { id, email: benAt });
  await askSelf(ann, allowPartner, { id, email: cyAt });
  await hear(cy);
  expect([await said(cy, id), copyOf(cy, id).taskState['t1']?.done]).toEqual([['Measured'], true]);
  expect(await askSelf(cy, netZoneDetail, { id })).toMatchObject({
    check: { ok: true, total: 2 },
    waitingChanges: 0,
    everyone: [annAt, cyAt],
  });
  // What they sign from now on counts for nobody.
  await forge(ben, cyAt, 'netzone_op', { zoneId: id, op: { ...Object.values(copyOf(cy, id).log)[0], opId: 'op_later' } });
  await hear(cy);
  expect(await said(cy, id)).toEqual(['Measured']);
});

test('an invite that is answered at one computer goes from the user’s others', async () => {
  await using world = await startWorld(features, [annAt, benAt, benAt]);
  const [ann, desk, laptop] = world.installs;
  await hear(ann, desk, laptop);
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const { id: srcRecId } = await askSelf(ann, publishZone, { entityId: 'Comp-1', contacts: [], title: 'The cold room' });
  const { id } = (await askSelf(ann, connectZone, { srcRecId, partners: [{ email: benAt }] })).zone;
  await hear(desk, laptop);
  expect(await listed(laptop)).toMatchObject({ status: 'invited' });
  await askSelf(desk, acceptZone, { id });
  await hear(desk, laptop);
  expect([(await listed(desk))?.status, await listed(laptop)]).toEqual(['accepted', undefined]);
});

test('what a partner asks is answered on the connected page, and stands on no hosted one', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id, hosted } = await connected(world);
  await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'question', text: 'What is our margin?' });
  await hear(ann);
  const waiting = async (): Promise<unknown[]> =>
    (await ann.use(zoneDesk).events()).flatMap(({ kind, text, answered }) => (kind === 'question' ? [[text, Boolean(answered)]] : []));
  expect(await waiting()).toEqual([['What is our margin?', false]]);
  const { at } = ann.store.get('prospect_room', hosted.id)!.activity!.find((act) => act.kind === 'question')!;
  await askSelf(ann, answerQuestion, { id: hosted.id, at, a: 'Twelve percent.' });
  expect([await waiting(), ann.store.get('prospect_room', hosted.id)?.content?.qa ?? []]).toEqual([[['What is our margin?', true]], []]);
  await hear(ben);
  const page = await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomGet' });
  expect(page['answers']).toMatchObject([{ qid: at, text: 'Twelve percent.' }]);

  // The customer reads the hosted page: what is said to a partner is none of their business.
  await say(ben, id, 'We can install it on Monday');
  await hear(ann);
  const comment = ann.store.get('prospect_room', hosted.id)!.activity!.find((act) => act.kind === 'comment')!;
  await askSelf(ann, replyInZone, { id: hosted.id, at: comment.at, text: 'Monday it is' });
  await hear(ben);
  expect(await said(ben, id)).toEqual(['Monday it is', 'We can install it on Monday']);
  expect(await listed(ben)).toMatchObject({ news: { kind: 'comment', name: 'Ann', text: 'Monday it is' } });
  const room = ann.store.get('prospect_room', hosted.id)?.roomToken;
  expect(await world.post('/transport', { op: 'roomGet', room })).toMatchObject({ ok: true, comments: [] });

  await askSelf(ben, netZoneFn, { zoneId: id, op: 'roomDelta', kind: 'quote', fields: { Seats: '40' }, request: true });
  await hear(ann);
  const [asked] = (await askSelf(ann, pricingRequests, {})).list;
  const priced = await ann.api(postQuote, { roomId: hosted.id, at: asked?.at ?? '', oppId: 'Deal-1', email: false });
  expect(priced).toMatchObject({ error: expect.stringContaining('A partner asked this') });
});

test('what the customer did on the hosted page before its first pull is read also where a partner spoke first', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id, hosted } = await connected(world);
  const room = ann.store.get('prospect_room', hosted.id)?.roomToken;
  const tick = { op: 'roomDelta', room, ref: hosted.ref, kind: 'task', taskId: 't1', done: true, name: 'Elin' };
  expect(await world.post('/transport', tick)).toMatchObject({ ok: true });
  await say(ben, id, 'As a partner');
  await hear(ann);
  await ann.use(zoneActivity)._roomPullMerge(ann.loadConfig(), { id: hosted.id });
  expect(
    ann.store
      .get('prospect_room', hosted.id)
      ?.activity?.map(({ kind }) => kind)
      .sort(),
  ).toEqual(['comment', 'task']);
});

test('after a backup is restored, a partner and the owner get back what they lack, and what they write since is taken', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const { id } = await connected(world);
  await say(ben, id, 'First');
  await hear(ann, ben);
  const all = ['First'];
  for (const [one, other] of [
    [ben, ann],
    [ann, ben],
  ] as const) {
    const backup = structuredClone(copyOf(one, id));
    const name = one === ben ? 'Ben' : 'Ann';
    await say(one, id, `${name}, forgotten`);
    await say(other, id, `To ${name}`);
    await hear(other, one);
    await one.store.put('net_zone', backup);
    one.store.restoredAt = Date.now();
    await say(one, id, `${name}, since`);
    await hear(other);
    await catchUp(one);
    for (let rounds = 0; rounds < 2; rounds += 1) await hear(other, one);
    all.push(`${name}, forgotten`, `To ${name}`, `${name}, since`);
    await hear(other);
    for (const app of [ann, ben]) {
      expect(await said(app, id)).toEqual(all.toSorted());
      expect(await askSelf(app, netZoneDetail, { id })).toMatchObject({ check: { ok: true }, problems: [] });
    }
  }
});
