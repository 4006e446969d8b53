import { expect, test, vi } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { identity } from '#frame/settings/shared/identity.ts';
import { mintKey, orgAdmin } from '#team/organization/shared/routes.ts';
import { claimPairCode, mintPairCode } from '#team/phone/shared/devices.ts';
import { publishZone, pullZone, unpublishZone } from '#zones/hub/shared/zone.ts';
import { startWorld, type World } from '../../../../../services/cloud/testing.ts';
import { startOwnBackend } from '../../../../../services/stand-ins/share-backends.ts';
import { diagnose, enroll, releaseSealed, repin, sealedShares, testTransport, verify } from '../../shared/transport-routes.ts';
import { _transportDirect } from '../../shared/transport-settings.ts';
import type { TransportRecord } from '../../shared/transport.ts';
import { newKeyPair, shareKeys, transport } from '../door.ts';
import { floorMs, Pace } from './pace.ts';

const [annAt, benAt, cyAt] = ['ann@quill.example', 'ben@quill.example', 'cy@other.example'];

/** Stands in for the features that receive: it keeps what it is given, and fails as often as a record asks. */
function receiver(): { all: ServerFeature[]; taken: (app: TestApp) => TransportRecord[] } {
  const kept = new Map<string, TransportRecord[]>();
  const failed = new Set<string>();
  const take = (record: TransportRecord, { dataDir }: { dataDir: string }): void => {
    if (record['failsOnce'] && !failed.has(record.id) && failed.add(record.id)) throw new Error('the disk is full');
    kept.set(dataDir, [...(kept.get(dataDir) ?? []), record]);
  };
  const transportKinds = Object.fromEntries(['shared_item', 'room_item', 'team_stats'].map((kind) => [kind, { take }]));
  return { all: [...features, { transportKinds }], taken: (app) => kept.get(app.dataDir) ?? [] };
}

const takeIn = (app: TestApp): Promise<void> => app.use(transport).takeIn({ fresh: true });
const push = (app: TestApp, record: Partial<TransportRecord>): Promise<{ waiting: boolean }> =>
  app.use(transport).shareHubPush({ kind: 'shared_item', id: 's1', toEmail: benAt, ...record });
const onHub = ({ cloud }: Pick<World, 'cloud'>): string[] =>
  cloud.db.prepare('SELECT record FROM transport_records').pluck().all() as string[];

test('a share crosses the hub sealed, opens for its recipient alone, and is taken once', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  await takeIn(ben);
  expect(await push(ann, { toEmail: 'Ben@Quill.example', payload: { name: 'Harbor Freight' }, fromEmail: cyAt })).toEqual({
    waiting: false,
  });
  expect(onHub(world).join()).not.toMatch(/Harbor|Ann/);
  await Promise.all([takeIn(ben), takeIn(ben), takeIn(cy)]);
  expect(taken(ben)).toMatchObject([{ id: 's1', fromEmail: annAt, fromName: 'Ann', payload: { name: 'Harbor Freight' } }]);
  expect(taken(cy)).toEqual([]);
  await expect(cy.use(transport).shareHubPull(benAt, { all: true })).rejects.toThrow('not addressed to you');
  const [{ _k }] = taken(ben) as [TransportRecord];
  expect(await cy.use(transport).ask('', 'ack', { keys: [_k] })).toMatchObject({ deleted: 0 });
  expect(await world.post('/transport', { op: 'pull', email: benAt, token: cy.loadConfig().appToken })).toMatchObject({ ok: false });
});

test('an install that the services know no more says so in the settings, until its address is verified again', async () => {
  await using world = await startWorld(features, [annAt]);
  const [ann] = world.installs;
  const isVerified = async (): Promise<boolean> => {
    const told = await ann.api(identity, {});
    return 'verified' in told && told.verified;
  };
  world.cloud.callers.revoke(annAt);
  await takeIn(ann).catch(() => {});
  expect(await isVerified()).toBe(false);
  await ann.saveConfig({ appToken: world.cloud.callers.issue({ email: annAt, installId: ann.loadConfig().installId ?? '' }) });
  await takeIn(ann);
  expect(await isVerified()).toBe(true);
});

test('what goes to somebody without a key waits, and arrives in its order', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  const tokens = [ben, cy].map((app) => app.loadConfig().appToken);
  await Promise.all([ben, cy].map((app) => app.saveConfig({ appToken: undefined })));
  world.cloud.db.exec('DELETE FROM transport_keys');
  for (const record of [{ id: 'z' }, { id: 'a' }, { id: 'a', toEmail: cyAt }]) expect(await push(ann, record)).toEqual({ waiting: true });
  expect(onHub(world)).toEqual([]);
  await Promise.all([ben, cy].map((app, at) => app.saveConfig({ appToken: tokens[at] }).then(() => takeIn(app))));
  await takeIn(ann);
  await Promise.all([takeIn(ben), takeIn(cy)]);
  expect([ben, cy].map((app) => taken(app).map(({ id }) => id))).toEqual([['z', 'a'], ['a']]);
  expect(ann.store.count('e2e_outbox')).toBe(0);
});

test('a record leaves the hub only after it was filed, and each scorecard of a member counts', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ben);
  await push(ann, { kind: 'room_item', id: 'i1', failsOnce: true });
  await push(ann, { kind: 'room_chat', id: 'never-filed' });
  for (const score of [1, 2]) await push(ann, { kind: 'team_stats', id: 'tstat', score });
  for (let pulls = 0; pulls < 3; pulls += 1) await takeIn(ben);
  expect(
    taken(ben)
      .map((record) => record['score'] ?? record.id)
      .sort(),
  ).toEqual([1, 2, 'i1']);
  await vi.waitFor(() => expect(onHub(world).map((record) => JSON.parse(record).id)).toEqual(['never-filed']));
});

test('files that waited while their reader was away come a part at a time, each once', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ben);
  const data = 'x'.repeat(7_000_000);
  for (const id of ['i1', 'i2', 'i3']) await push(ann, { kind: 'room_item', id, data });
  const parts: number[] = [];
  for (let pulls = 0; pulls < 3; pulls += 1) {
    await takeIn(ben);
    parts.push(taken(ben).length);
  }
  expect(parts).toEqual([2, 3, 3]);
  await vi.waitFor(() => expect(onHub(world)).toEqual([]));
});

test('what is sent to somebody with two computers reaches both, and leaves the hub after the second', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt, benAt]);
  const [ann, desk, laptop] = world.installs;
  await Promise.all([desk, laptop].map(takeIn));
  await push(ann, { kind: 'room_item', id: 'i1' });
  for (let pulls = 0; pulls < 3; pulls += 1) await takeIn(desk);
  await vi.waitFor(() => expect(desk.lines.join()).toContain('1 handled record(s) released'));
  for (let pulls = 0; pulls < 3; pulls += 1) await takeIn(laptop);
  expect([desk, laptop].map((app) => taken(app).map(({ id }) => id))).toEqual([['i1'], ['i1']]);
  await vi.waitFor(() => expect(onHub(world)).toEqual([]));

  // A computer that was put away keeps nothing waiting.
  await push(ann, { kind: 'room_item', id: 'i2' });
  world.cloud.db.prepare("UPDATE transport_keys SET at = '2020-01-01' WHERE installId = ?").run(laptop.loadConfig().installId);
  for (let pulls = 0; pulls < 3; pulls += 1) await takeIn(desk);
  await vi.waitFor(() => expect(onHub(world)).toEqual([]));
});

test('a changed key is not used until it is pinned anew, and what can’t be opened stays until it is released', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ben);
  await ann.use(shareKeys)._e2eFetchPubKeys(benAt);
  await ben.saveConfig(await newKeyPair());
  await takeIn(ben);
  await push(ann, { kind: 'room_item', id: 'lost' });
  expect(ann.loadConfig().e2eKeyChangeWarnings).toMatchObject([{ email: benAt }]);
  await takeIn(ben);
  await takeIn(ben);
  expect(ben.lines.filter((line) => line.includes('could not be opened'))).toHaveLength(1);
  expect(await ben.api(sealedShares, {})).toMatchObject({ count: 1, senders: [annAt], items: [{ id: 'lost' }] });
  expect(await ben.api(releaseSealed, {})).toEqual({ ok: true, removed: 1, found: 1, left: 0 });

  expect(await ann.api(repin, { email: benAt })).toEqual({ ok: true });
  await push(ann, { id: 'again' });
  await takeIn(ben);
  expect(taken(ben)).toMatchObject([{ id: 'again' }]);
  expect(ann.loadConfig().e2eKeyChangeWarnings).toEqual([]);
  expect(await ann.use(shareKeys)._e2eLastPullAt(benAt)).toMatchObject({ ago: 'under a minute ago' });
});

test('an install that knows only the database signs up with the mailed code, and guesses run out', async () => {
  await using world = await startWorld(features, []);
  const app = await startTestApp(features);
  try {
    expect(await app.api(diagnose, {})).toMatchObject({ ok: false });
  } finally {
    await app.close();
  }
  const dee = await startTestApp(features);
  await using _ = { [Symbol.asyncDispose]: dee.close };
  await dee.saveConfig({ firebaseDbUrl: `${world.cloud.address}/database` });
  expect(await dee.api(diagnose, {})).toMatchObject({ ok: true });
  const email = 'Dee@Quill.example';
  async function mailedCode(): Promise<string> {
    expect(await dee.api(enroll, { email })).toEqual({ ok: true, sent: true });
    return /code is (\d{6})/.exec(world.smtp.deliveries.at(-1)!.source.toString())![1]!;
  }
  let now = Date.now();
  world.cloud.now = () => now;
  const first = await mailedCode();
  expect(await dee.api(enroll, { email })).toMatchObject({ ok: false, error: expect.stringContaining('a moment ago') });
  for (let tries = 0; tries < 5; tries += 1)
    expect(await dee.api(verify, { email, code: 'x' })).toEqual({ ok: false, error: 'Invalid code' });
  expect(await dee.api(verify, { email, code: first })).toMatchObject({ ok: false });
  now += 60_000;
  const code = await mailedCode();
  const pasted = `Your zovira code is ${code}\n\nIt works for 10 minutes.`;
  expect(await dee.api(verify, { email, code: pasted, name: 'Dee' })).toEqual({ ok: true });
  expect(await dee.api(verify, { email, code })).toMatchObject({ ok: false });
  expect(dee.loadConfig()).toMatchObject({ userEmail: 'dee@quill.example', userName: 'Dee' });
  expect(await dee.api(testTransport, {})).toEqual({ ok: true, wrote: true, pulledBack: true, transport: 'firebase' });
  expect(dee.lines.join()).not.toContain(code);
});

test('whoever verifies another address keeps their pages, whose links customers have, and their organization', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const published = await ann.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', blocks: [] });
  const id = published.ok ? published.id : '';
  await ann.api(mintKey, {});
  const paired = await ann.api(mintPairCode, {});
  await ann.api(claimPairCode, { code: paired.ok ? paired.code : '', pub: (await newKeyPair()).e2ePubKey });
  const change = async (app: TestApp, email: string): Promise<unknown> => {
    await app.api(enroll, { email });
    const mailed = world.smtp.deliveries.findLast(({ to }) => to.includes(email));
    return app.api(verify, { email, code: /code is (\d{6})/.exec(String(mailed?.source))?.[1] ?? '' });
  };
  const { appToken: token, e2ePubKey: pub, installId } = ann.loadConfig();
  expect(await change(ann, 'ann@married.example')).toEqual({ ok: true });
  // A pull that began before tells its key late.
  expect(await world.post('/transport', { op: 'publishPubKey', email: annAt, token, installId, pub })).toEqual({ ok: true });
  expect(await change(ann, 'ann@new.example')).toEqual({ ok: true });
  const welcomes = (): number => world.smtp.deliveries.filter(({ source }) => String(source).includes('Subject: Welcome to zovira')).length;
  await expect.poll(welcomes).toBe(1);
  expect(world.cloud.db.prepare('SELECT email FROM transport_signups').pluck().all()).toEqual(['ann@new.example']);
  expect(await ann.api(pullZone, { id })).toMatchObject({ ok: true });
  expect(await ann.api(unpublishZone, { id })).toEqual({ ok: true });
  expect(await ann.api(orgAdmin, {})).toMatchObject({ ok: true, isAdmin: true });
  expect([await push(ben, { toEmail: annAt }), await push(ben, { toEmail: 'ann@new.example' })]).toEqual([
    { waiting: true },
    { waiting: false },
  ]);

  // The id of a computer is no secret, and proves nothing.
  await ben.saveConfig({ installId: ann.loadConfig().installId });
  expect(await change(ben, 'eve@new.example')).toEqual({ ok: true });
  expect(world.cloud.db.prepare('SELECT owner FROM rooms').pluck().all()).toEqual(['ann@new.example']);
});

test('a backend of the user’s own carries shares, and the database opens only to its secret', async () => {
  const { all, taken } = receiver();
  await using world = await startWorld(all, [annAt, benAt], { more: { DATABASE_SECRET: 'open sesame' } });
  const [ann, ben] = world.installs;
  const backend = await startOwnBackend('anon-key');
  await using _ = { [Symbol.asyncDispose]: backend.close };
  const settings = [
    { shareTransport: 'supabase', supabaseUrl: backend.url, supabaseAnonKey: 'anon-key' },
    { shareTransport: 'sheet', shareSheetUrl: `${backend.url}/exec` },
    { shareTransport: 'hub', shareHubUrl: `${backend.url}/` },
    { shareTransport: 'firebase', firebaseAuth: 'open sesame' },
  ] as const;
  for (const own of settings) {
    await Promise.all(world.installs.map((app) => app.saveConfig(own)));
    await takeIn(ben);
    await push(ann, { id: own.shareTransport, payload: 'Harbor' });
    await takeIn(ben);
    expect(taken(ben).at(-1)).toMatchObject({ id: own.shareTransport, payload: 'Harbor', fromEmail: annAt });
  }
  expect(backend.received.map(({ body }) => body).join()).not.toContain('Harbor');
  await ann.saveConfig({ firebaseAuth: 'a guess' });
  expect(await ann.api(testTransport, {})).toEqual({ ok: false, error: 'Permission denied' });
  await ann.saveConfig({ firebaseAuth: undefined });
  expect(_transportDirect(ann.loadConfig())).toBe(false);
});

test('pulls slow down while nothing comes, and more when nobody uses the app', () => {
  const pace = new Pace();
  const waits: number[] = [];
  for (let [now, last] = [0, 0]; now <= 30 * 60_000; now += 1000) {
    if (!pace.admits(now, {})) continue;
    pace.pulled(false, now, {});
    waits.push(now - last);
    last = now;
  }
  expect([...new Set(waits)]).toEqual([0, 2 * floorMs, 4 * floorMs, 20_000, 40_000, 80_000, 160_000, 300_000]);
  expect(pace.admits(31 * 60_000, { statClicks: 1 })).toBe(true);
  // The clock was ahead, and is right again.
  expect(pace.admits(0, { statClicks: 1 })).toBe(true);
});
