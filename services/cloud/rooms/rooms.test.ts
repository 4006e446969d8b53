import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import { erasePerson } from '#team/privacy/shared/privacy.ts';
import { publishing, rooms } from '#zones/hub/server/door.ts';
import { publishTestZone } from '#zones/hub/server/testing.ts';
import { pullZone, resetLinks } from '#zones/hub/shared/zone.ts';
import { claimName, releaseName } from '#zones/links/shared/named.ts';
import { startWorld, type World } from '../testing.ts';
import { tellWaitingNews } from './news.ts';

const ann = 'ann@quill.example';
const ben = 'ben@quill.example';
const team = [{ name: 'Ben', email: ben }];
const readerOps = [
  'roomGet',
  'roomDelta',
  'roomDrop',
  'roomDoc',
  'roomIdentStart',
  'roomIdentVerify',
  'roomSubscribe',
  'roomEmailMe',
  'roomPushSubscribe',
  'roomPushLeave',
];

function mailsOf({ installs, smtp }: World<readonly string[]>): { to: string[]; text: string }[] {
  return smtp.deliveries.map(({ to, source }) => ({ to, text: JSON.stringify(installs[0]!.use(messageFiles).read(source)) }));
}
const lastMail = (world: World<readonly string[]>): { to: string[]; text: string } => mailsOf(world).at(-1)!;

test('an erased reader has said nothing on the owner’s zones, and hears no more of them', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const [elin, jo] = ['elin@marsvik.example', 'jo@marsvik.example'];
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Elin', lastName: 'Berg', email: elin });
  const called = { name: 'Elin Berg' };
  const contacts = [
    { ...called, id: 'Cont-1', email: elin },
    { ...called, id: 'Cont-2', email: 'e.berg@salmore.example' },
  ];
  const { id, ask } = await publishTestZone(app, { contacts });
  const [ref, namesake] = Object.keys(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  await ask('roomDelta', { kind: 'question', text: 'When?', viewer: ref, dev: 'hers' });
  await ask('roomDelta', { kind: 'question', text: 'How much?', viewer: namesake, dev: 'the other’s' });
  await ask('roomDelta', { kind: 'comment', name: 'Elin Berg', text: 'From another computer' });
  await ask('roomDelta', { kind: 'comment', name: 'Jo', text: 'Good' });
  for (const email of [elin, jo]) await ask('roomSubscribe', { email });
  expect(await app.api(erasePerson, { id: 'Cont-1', confirm: 'ERASE' })).toMatchObject({ ok: true });

  const state = await ask('roomGet');
  expect(state).toMatchObject({ questions: [{ text: 'How much?' }], comments: [{ text: 'Good' }] });
  world.smtp.deliveries.length = 0;
  await publishTestZone(app, { contacts: [], title: 'The cold room, again' });
  expect(world.smtp.deliveries.flatMap(({ to }) => to)).toEqual([jo]);
  const kept = world.cloud.db
    .prepare("SELECT name FROM sqlite_master WHERE name GLOB 'room_*' AND type = 'table' AND name != 'room_counters'")
    .pluck()
    .all();
  for (const table of kept)
    expect(JSON.stringify(world.cloud.db.prepare(`SELECT * FROM ${table}`).all()), String(table)).not.toMatch(/elin@/i);
});

test('a zone outlives a restart, and a wrong password, a wrong token and another user each get nothing', async () => {
  await using world = await startWorld(features, [ann, ben]);
  const [app, other] = world.installs;
  const { room, ask } = await publishTestZone(app, { password: ' herring ' });
  await world.restartCloud();
  expect(await ask('roomGet', { password: 'herring' })).toMatchObject({ payload: { title: 'The cold room' } });
  expect(JSON.stringify(world.cloud.db.prepare('SELECT * FROM rooms').all())).not.toContain('herring');

  const sub = { endpoint: 'https://push.example/1', keys: { p256dh: 'a', auth: 'b' } };
  const wellFormed = {
    password: 'cod',
    kind: 'comment',
    text: 'Hi',
    email: ben,
    code: '123456',
    b64: '',
    h: '0'.repeat(64),
    sub,
    endpoint: sub.endpoint,
  };
  for (const op of readerOps) expect(await ask(op, wellFormed), op).toEqual({ ok: false, needPassword: true, error: expect.any(String) });

  const asOwner = { room, payload: {}, at: 'x', ref: 'x', toEmail: ben, address: ben, h: '0'.repeat(64) };
  const ownerOps =
    'roomPublish roomDelete roomErase roomActivity roomTakeOver roomReply roomActivityDelete roomLinkReset roomViewerEmail roomGrant roomRevoke roomDropGet';
  for (const op of ownerOps.split(' ')) {
    expect(await ask(op, { ...asOwner, email: ann, token: other.loadConfig().appToken }), op).toMatchObject({
      error: expect.stringContaining('not verified'),
    });
    expect(await ask(op, { ...asOwner, email: ben, token: other.loadConfig().appToken }), op).toEqual({
      ok: false,
      error: 'room not found',
    });
  }

  const bensPull = (): Promise<unknown> => other.use(rooms)._roomFnCall(other.loadConfig(), { op: 'roomActivity', room });
  await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomGrant', room, toEmail: 'Ben@quill.example' });
  expect(await bensPull()).toMatchObject({ items: [{ kind: 'view' }] });
  await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomRevoke', room, toEmail: ben });
  await expect(bensPull()).rejects.toThrow('room not found');

  // Guessing ends, and from then on not even the right password tells the guesser anything.
  for (let guess = 0; guess < 10; guess += 1) await ask('roomGet', { password: `guess ${guess}` });
  expect(await ask('roomGet', { password: 'herring' })).toMatchObject({ ok: false, error: expect.stringContaining('too many') });
});

test('a personal link lets its first browser in and tells it of nobody else’s; password and expiry stay over a refresh', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const { id, ref, ask } = await publishTestZone(app, { password: 'herring', team, expiresAt: '2999-01-01' });
  await app.use(publishing).republish(id, (content) => content);
  const first = await ask('roomGet', { ref, dev: 'phone' });
  expect(first.payload?.viewers).toEqual({ [ref]: expect.objectContaining({ name: 'Elin Berg' }) });
  const bensRef = Object.keys(app.store.get('prospect_room', id)!.content!.viewers!)[1]!;
  await ask('roomDelta', { ref: bensRef, dev: 'desk', kind: 'question', text: 'Ready?' });
  expect(JSON.stringify(await ask('roomGet', { ref, dev: 'phone' }))).not.toContain(bensRef);
  for (const sent of [{ ref, dev: 'laptop' }, { ref }, { ref: 'constructor', dev: 'laptop' }])
    expect(await ask('roomGet', sent)).toMatchObject({ needPassword: true });

  expect(await app.api(resetLinks, { id, refs: [ref] })).toEqual({ ok: true, reset: 1 });
  expect(await ask('roomGet', { ref, dev: 'laptop' })).toMatchObject({ ok: true });
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString().slice(0, 10);
  expect((await publishTestZone(app, { keepPassword: true, expiresAt: tomorrow })).ref).toBe(ref);
  // The last day is its owner's, wherever the service runs.
  const endOfDay = new Date(`${tomorrow}T23:59:59.999`).toISOString();
  expect(world.cloud.db.prepare('SELECT expiresAt FROM rooms').pluck().all()).toEqual([endOfDay]);
  await app.use(publishing).republish(id, (content) => content);
  world.cloud.now = () => Date.now() + 3 * 86_400_000;
  expect(await ask('roomGet', {})).toMatchObject({ needPassword: true });
  expect(await ask('roomGet', { ref, dev: 'laptop' })).toMatchObject({ expired: true, title: 'The cold room', sharedBy: { email: ann } });
  await publishTestZone(app);
  expect(await ask('roomGet', {})).toMatchObject({ ok: true });
});

test('acts get times of their own and the names that the app reads; a visit counts once, the owner’s not at all', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const { id, ref, ask } = await publishTestZone(app, { team, tasks: [{ id: 't1', label: 'Sign' }] });
  let now = Date.now();
  world.cloud.now = () => now;
  await ask('roomGet', { pk: app.store.get('prospect_room', id)?.previewKey, sid: 'owner' });
  const { publishedAt } = await ask('roomGet', { ref, sid: 'one' });
  now += 3000;
  await ask('roomGet', { ref, sid: 'one', tab: 'Pricing' });
  await ask('roomDelta', { ref, kind: 'task', taskId: 't1', done: true });
  await ask('roomDelta', { viewer: ref, ref: 'form-7', kind: 'form', formTitle: 'Sites', fields: { Towns: 3 } });
  await ask('roomDelta', { kind: 'quote', name: 'Bo', fields: { Seats: '5', Sites: '1' } });
  await ask('roomDelta', { viewer: ref, kind: 'quote', fields: { Seats: '5', Term: '12' }, request: true });
  const saved = { to: [ann], text: expect.stringContaining('Bo saved pricing numbers in The cold room') };
  const requested = { to: [ann, ben], text: expect.stringContaining('Term: 12') };
  await expect.poll(() => mailsOf(world)).toEqual(expect.arrayContaining([saved, requested]));
  expect(await ask('roomDelta', { kind: 'reply', text: 'As the owner' })).toMatchObject({ ok: false });
  expect(await ask('roomDrop', { name: 'a.png', mime: 'image/png', b64: btoa('MZ') })).toMatchObject({ ok: false });
  const { h } = await ask('roomDrop', { name: 'a.pdf', mime: 'application/pdf', b64: btoa('%PDF-1') });

  expect(await ask('roomGet', { have: publishedAt, ref, sid: 'one' })).toMatchObject({
    payloadUnchanged: true,
    live: 1,
    taskState: { t1: { done: true, name: 'Elin Berg' } },
    quoteState: { fields: { Seats: '5', Sites: '1', Term: '12' }, requested: true },
  });
  await app.api(pullZone, { id });
  const zone = app.store.get('prospect_room', id)!;
  expect(zone).toMatchObject({ engage: { [ref]: 3000 }, engageTab: { [ref]: { Pricing: 3000 } }, viewLog: { [ref]: expect.any(String) } });
  expect(zone.activity).toMatchObject([
    { kind: 'view', ref },
    { kind: 'task', label: 'Sign' },
    { kind: 'form', ref, formRef: 'form-7', fields: { Towns: '3' } },
    { kind: 'quote', requested: false },
    { kind: 'quote', ref, requested: true, changedKeys: ['Term'] },
    { kind: 'drop', label: 'a.pdf', h },
  ]);
  expect(new Set(zone.activity?.map(({ at }) => at)).size).toBe(6);

  await ask('roomDelta', { viewer: ref, kind: 'quote', fields: { Seats: '6' }, cleared: ['Term'] });
  expect(await ask('roomGet', { ref, sid: 'one' })).toHaveProperty('quoteState.fields', { Seats: '6', Sites: '1' });
});

test('a mailed code signs a reader in once, allows few tries and expires', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const { ref, ask } = await publishTestZone(app);
  let now = Date.now();
  world.cloud.now = () => now;
  const codeFor = async (email: string, name: string = 'Bo'): Promise<string> => {
    expect(await ask('roomIdentStart', { email, name })).toEqual({ ok: true });
    return /code is (\d{6})/.exec(lastMail(world).text)![1]!;
  };
  const invited = { email: 'Elin@marsvik.example', code: await codeFor('elin@marsvik.example') };
  expect(await ask('roomIdentStart', invited)).toMatchObject({ cooldown: true });
  expect(await ask('roomIdentVerify', invited)).toMatchObject({ ref, name: 'Elin Berg' });
  expect(await ask('roomIdentVerify', invited)).toMatchObject({ ok: false });

  const email = 'bo@marsvik.example';
  const twice = await Promise.all(['', ''].map(() => ask('roomIdentStart', { email, name: 'Bo' })));
  expect(twice.filter(({ cooldown }) => cooldown)).toHaveLength(1);
  now += 61_000;
  const guessed = await codeFor(email);
  for (let tries = 0; tries < 5; tries += 1) await ask('roomIdentVerify', { email, code: 'wrong' });
  expect(await ask('roomIdentVerify', { email, code: guessed })).toMatchObject({ ok: false });
  now += 61_000;
  const old = await codeFor(email);
  now += 11 * 60_000;
  expect(await ask('roomIdentVerify', { email, code: old })).toMatchObject({ ok: false });
  const guest = await ask('roomIdentVerify', { email, code: await codeFor(email) });
  const seenAs = async (): Promise<object[]> => Object.values((await ask('roomGet', { ref: String(guest['ref']) })).payload!.viewers!);
  expect(await seenAs()).toEqual([{ name: 'Bo', email }]);
  // On another device they leave their name out.
  expect(await ask('roomIdentVerify', { email, code: await codeFor(email, '') })).toEqual(guest);
  const unnamed = 'tor.lund@marsvik.example';
  expect(await ask('roomIdentVerify', { email: unnamed, code: await codeFor(unnamed, '') })).toMatchObject({ name: 'Tor Lund' });
  // Invited afterwards, they are known as that reader.
  await publishTestZone(app, { contacts: [{ id: 'Cont-2', name: 'Bo Lie', email }] });
  expect(await seenAs()).toMatchObject([{ id: 'Cont-2', name: 'Bo Lie' }]);
});

test('a subscriber hears of a new build until they leave, and a mailed zone holds only what its reader is shown', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const blocks = [
    { kind: 'section', body: 'For all' },
    { kind: 'section', body: 'For Elin', audIds: ['Cont-1'] },
    { kind: 'section', body: 'For later', showFrom: '2999-01-01' },
    { kind: 'about', name: 'Quill', blurb: 'We build cold rooms.' },
    { kind: 'schedule', calUrl: 'https://meet.example/ann' },
    { kind: 'updates', rows: [{ label: '2026-03-04 · ' }] },
    { kind: 'section', title: 'The film', body: 'Watch it:\n\nhttps://film.example/1\n\nThen ask.' },
    { kind: 'tasks', title: 'Plan', rows: [{ label: 'Sign', due: '2031-03-04' }] },
    { kind: 'qa', rows: [{ q: 'For later too?', a: 'Yes' }], showFrom: '2999-01-01' },
  ];
  const { id, ref, ask } = await publishTestZone(app, { blocks, qa: [{ q: 'For later too?', a: 'Yes' }] });
  // Nor does the page's data tell another reader.
  expect(JSON.stringify(await ask('roomGet'))).not.toContain('For Elin');
  expect(JSON.stringify(await ask('roomGet', { ref }))).toContain('For Elin');
  await ask('roomEmailMe', { email: 'bo@marsvik.example', scope: 'room' });
  expect(String(world.smtp.deliveries.at(-1)?.source)).toContain('From: Ann via zovira <');
  expect(lastMail(world).text).toContain('For all');
  expect(lastMail(world).text).toContain(String.raw`ABOUT US\nQuill\nWe build cold rooms.\n\nSCHEDULE\nhttps://meet.example/ann\n`);
  expect(lastMail(world).text).not.toMatch(/For (?:Elin|later)|UPDATES/);
  expect(lastMail(world).text).toContain('- Sign · Mar 4, 2031');
  expect(lastMail(world).text).toContain('>https://film.example/1</a>');
  expect(lastMail(world).text.match(/Open the page/g)).toHaveLength(1);
  // Who reads it where that day has come is shown it on the page, and is mailed it.
  await ask('roomEmailMe', { email: 'bo@marsvik.example', scope: 'room', day: '2999-01-01' });
  expect(lastMail(world).text).toContain('For later');
  expect(await ask('roomPushKey')).toMatchObject({ enabled: true, key: expect.stringMatching(/^[\w-]{87}$/) });
  expect(await ask('roomPushSubscribe', { sub: { endpoint: 'https://127.0.0.1/push', keys: { p256dh: 'a', auth: 'b' } } })).toMatchObject({
    ok: false,
  });

  // A browser has one address for all zones that its reader follows.
  await app.store.put('company', { id: 'Comp-2', companyName: 'Harlow' });
  const second = await publishTestZone(app, { entityId: 'Comp-2' });
  const sub = { endpoint: 'https://push.example/1', keys: { p256dh: 'a', auth: 'b' } };
  for (const zone of [ask, second.ask]) expect(await zone('roomPushSubscribe', { sub })).toMatchObject({ ok: true });
  expect(await ask('roomPushLeave', { endpoint: sub.endpoint })).toEqual({ ok: true });
  expect(world.cloud.db.prepare('SELECT room FROM room_devices').pluck().all()).toEqual([second.room]);

  await ask('roomSubscribe', { ref, email: 'bo@marsvik.example' });
  expect(lastMail(world).text).not.toContain(ref);
  // The builds that follow name no readers: who was taken off the page hears of it no more.
  await ask('roomSubscribe', { ref, email: 'elin@marsvik.example' });
  const notified = async (title: string, told?: string[]): Promise<number> =>
    (await app.use(publishing).publish({ payload: { title }, fields: { id }, told })).notified;
  expect(await notified('New', ['Bo@marsvik.example'])).toBe(0);
  expect(await notified('Newer')).toBe(1);
  // Published again as it is, it has no news. The timeline writes itself.
  expect(await notified('Newer')).toBe(0);
  const autoEvents = [{ id: 'c1', title: 'Call', at: '2026-03-04', kind: 'call' as const }];
  expect(await app.use(publishing).publish({ payload: { title: 'Newer', autoEvents }, fields: { id } })).toMatchObject({ notified: 0 });
  const left = await fetch(/http:\S+\/leave\/\w+/.exec(lastMail(world).text)![0], { method: 'POST' });
  expect(await left.text()).toContain(`removeItem("zv_room_sub_${app.store.get('prospect_room', id)?.roomToken}")`);
  expect(await notified('Newest')).toBe(0);
});

test('a reader who gives another address in the same browser gets mail at that one alone', async () => {
  await using world = await startWorld(features, [ann]);
  const { ask } = await publishTestZone(world.installs[0]);
  const subscribed = (): unknown[] => world.cloud.db.prepare('SELECT email FROM room_subscribers ORDER BY email').pluck().all();
  await ask('roomSubscribe', { email: 'elin@marsvik.example', dev: 'hers' });
  for (const email of ['bo@marsvik.exampel', 'elin@marsvik.example', 'b@marsvik.example', 'b@marsvik.example', 'bo@marsvik.example'])
    await ask('roomSubscribe', { email, dev: 'his' });
  expect(subscribed()).toEqual(['bo@marsvik.example', 'elin@marsvik.example']);
});

test('whoever publishes again and again within an hour mails subscribers twice: of the first change, and of all others', async () => {
  await using world = await startWorld(features, [ann]);
  let now = Date.now();
  world.cloud.now = () => now;
  const { id, ask } = await publishTestZone(world.installs[0]);
  for (const email of ['bo@marsvik.example', 'elin@marsvik.example']) await ask('roomSubscribe', { email });
  const publish = async (title: string, told?: string[]): Promise<number> =>
    (await world.installs[0].use(publishing).publish({ payload: { title }, fields: { id }, told })).notified;
  const mailed = (): string[] => world.smtp.deliveries.splice(0).flatMap(({ to }) => to);
  mailed();
  expect([await publish('The cold rom'), await publish('The cold room'), await publish('Two cold rooms', ['bo@marsvik.example'])]).toEqual([
    2, 0, 0,
  ]);
  expect(mailed()).toHaveLength(2);
  await tellWaitingNews(world.cloud);
  expect(mailed()).toEqual([]);
  now += 3_600_000;
  for (const _ of [1, 2]) await tellWaitingNews(world.cloud);
  expect(mailed().toSorted()).toEqual(['bo@marsvik.example', 'elin@marsvik.example']);
  await publish('Three cold rooms', ['bo@marsvik.example']);
  now += 3_600_000;
  await tellWaitingNews(world.cloud);
  expect(mailed()).toEqual(['elin@marsvik.example']);
});

test('a chat shows the title of a zone whose link it is sent, unless that takes a password', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  world.cloud.page = () => '<html><head><title>Zone</title></head></html>';
  const { url } = await publishTestZone(app, { title: 'Two "cold" rooms' });
  const read = async (address: string): Promise<string> => (await fetch(address)).text();
  expect(await read(url)).toContain('<meta property="og:title" content="Two &quot;cold&quot; rooms">');
  await publishTestZone(app, { title: 'Two "cold" rooms', password: 'herring' });
  expect(await read(url)).not.toContain('cold');
  expect(await read(`${world.cloud.address}/r`)).toContain('zv-fn');
});

test('a name leads to its zone, is nobody else’s, holds over a publish and is given back', async () => {
  await using world = await startWorld(features, [ann, ben]);
  const [app, other] = world.installs;
  world.cloud.page = () => '<html><head><title>Zone</title></head></html>';
  const [{ id, room, url }, bens] = [await publishTestZone(app), await publishTestZone(other)];
  const named = `${world.cloud.address}/go/spring-open-house`;
  expect(await app.api(claimName, { kind: 'zone', id, name: 'Q4' })).toMatchObject({
    error: 'A link name is 3 to 40 letters, numbers and dashes.',
  });
  await app.api(claimName, { kind: 'zone', id, name: 'first' });
  expect(await app.api(claimName, { kind: 'zone', id, name: ' Spring Open-House! ' })).toMatchObject({ url: named, tokenUrl: url });
  expect(await (await fetch(named)).text()).toContain(`<meta name="zv-link" content="zone:${room}">`);
  expect(await (await fetch(url)).text()).toContain('<meta name="zv-fn"');
  expect(await other.api(claimName, { kind: 'zone', id: bens.id, name: 'spring open house' })).toMatchObject({
    taken: true,
    error: '"spring-open-house" is taken. Try another name.',
  });
  // Links under the earlier name went out, and must not lead to a stranger.
  expect(await other.api(claimName, { kind: 'zone', id: bens.id, name: 'first' })).toMatchObject({ taken: true });
  expect(await (await fetch(`${world.cloud.address}/go/first`)).text()).toContain(`content="zone:${room}"`);

  expect((await publishTestZone(app)).url).toBe(named);
  expect(await app.api(releaseName, { kind: 'zone', id })).toEqual({ ok: true, url });
  expect((await fetch(named)).status).toBe(404);
  expect(app.store.get('prospect_room', id)).not.toHaveProperty('linkName');
});

test('the owner who looks at the page with a reader’s eyes speaks there for themself', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const { id, ref, ask } = await publishTestZone(app);
  const { at = '' } = await ask('roomDelta', { ref, kind: 'question', text: 'How cold?' });
  const asOwner = { pk: app.store.get('prospect_room', id)?.previewKey, viewer: ref, name: 'Elin Berg' };
  await ask('roomDelta', { ...asOwner, kind: 'comment', text: 'Welcome' });
  await ask('roomDelta', { ...asOwner, kind: 'answer', qid: at, text: 'Minus 30.' });
  await app.api(pullZone, { id });
  expect(await ask('roomGet')).toMatchObject({
    comments: [{ name: 'Ann' }],
    answers: [],
    payload: { qa: [{ at, a: 'Minus 30.', name: 'Ann' }] },
  });
});

test('an answer typed in the agent console becomes the published one; a rotated address stops working', async () => {
  await using world = await startWorld(features, [ann]);
  const [app] = world.installs;
  const { id, room, ask } = await publishTestZone(app);
  const { at } = await ask('roomDelta', { kind: 'question', text: '<b>How cold?</b>' });
  const url = await app.use(rooms)._agentConsoleEnsure();
  expect(await (await fetch(url)).text()).toContain('&lt;b&gt;How cold?');
  expect(await (await fetch(url, { method: 'POST', body: new URLSearchParams({ q: `${room}|${at}`, a: 'Minus 30.' }) })).text()).toContain(
    'None just now',
  );
  await app.api(pullZone, { id });
  expect(await ask('roomGet')).toMatchObject({ answers: [], payload: { qa: [{ at, a: 'Minus 30.' }] } });
  await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'agentLink', rotate: true });
  // A phone may still have it open.
  const old = await fetch(url);
  expect([old.status, await old.text()]).toEqual([404, expect.stringContaining('<h1>This address no longer works')]);
});
