import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { transport } from '#team/sharing/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { answerQuestion, publishZone, pullZone } from '#zones/hub/shared/zone.ts';
import { addUsageUser, removeUsageUser, usageUsers } from '../shared/api-usage.ts';
import { bumpStats, pushUsageNow, usageHeartbeat } from '../shared/heartbeat.ts';
import { ownerReports, syncSignupLeads, trackUsage } from './door.ts';

const [annAt, benAt, ownerAt] = ['ann@quill.example', 'ben@quill.example', 'olga@maker.example'];
const dayMs = 86_400_000;
const beat = (app: TestApp, bootErrors: { step: string; error: string }[] = []): Promise<unknown> =>
  app.api(usageHeartbeat, { bootErrors });

test('installs report to the owner’s, which tells who uses the app from who only runs it', async () => {
  const more: Record<string, string> = { OWNER_EMAIL: ownerAt, OWNER_SECRET: 'open sesame' };
  await using world = await startWorld(features, [annAt, benAt, ownerAt], { more });
  const [ann, ben, owner] = world.installs;
  more['OWNER_REPORT_ID'] = owner.loadConfig().installId!;
  await owner.use(transport).takeIn({ fresh: true });
  await owner.saveConfig({ ownerSecret: 'open sesame' });
  const reports = owner.use(ownerReports);
  const rowOf = async (app: TestApp): Promise<object | undefined> => {
    expect(await reports.collect()).toMatchObject({ ok: true });
    return (await owner.store.find('usage_report', { installId: app.loadConfig().installId! }))[0];
  };

  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await ann.store.put(tableName('event'), { id: 'E1', name: 'Open day', status: 'Cancelled' });
  await ann.store.put('prospect_room', { id: 'Z1', roomToken: 't', variant: 'work', activity: [{ kind: 'view', at: '2026-01-02' }] });
  const { id = '', room = '' } = { ...(await ann.api(publishZone, { entityId: 'Comp-1' })) } as { id?: string; room?: string };
  for (const text of ['How cold?', 'How soon?']) await world.post('/transport', { op: 'roomDelta', room, kind: 'question', text });
  await ann.api(pullZone, { id });
  await ann.api(answerQuestion, { id, at: ann.store.get('prospect_room', id)?.activity?.at(-1)?.at ?? '', a: 'On Monday.' });
  await ann.api(bumpStats, { clicks: 3, minutes: 1, miles: 0 });
  const step = { step: 'the first screen', error: 'no such panel' };
  expect(await Promise.all([beat(ann, [step]), beat(ann)])).toEqual([{ ok: true }, { ok: true }]);
  const reported = {
    email: annAt,
    ownedAccounts: 1,
    events: 0,
    zonesWork: 1,
    zoneActivity: { views: 1, questions: 2, answers: 1, unanswered: 1 },
    clicks: 3,
    bootErrors: [step],
  };
  expect(await rowOf(ann)).toMatchObject({ ...reported, idleDays: 0 });
  expect(world.cloud.db.prepare('SELECT count(*) FROM transport_records').pluck().get()).toBe(0);

  // Untouched for three days, then clicked once.
  const started = Date.now();
  let now = started;
  for (const app of [ann, owner]) app.now = () => now;
  now = started + 3 * dayMs;
  await beat(ann);
  expect(await rowOf(ann)).toMatchObject({ idleDays: 3, lastActive: new Date(now).toISOString() });
  await ann.api(bumpStats, { clicks: 1, minutes: 0, miles: 0 });
  await beat(ann);
  expect(await rowOf(ann)).toMatchObject({ idleDays: 0, lastUsedAt: new Date(now).toISOString() });

  // One install can't speak for another, and one that can't count is alive with its last numbers.
  const { installId: annId = '' } = ann.loadConfig();
  const { installId: benId = '' } = ben.loadConfig();
  const payload = { installId: annId, email: annAt, clicks: '<b>9</b>', ownedAccounts: 7, lastActive: new Date(started).toISOString() };
  const record = { kind: 'usage_report', toEmail: more['OWNER_REPORT_ID'], installId: annId };
  await ben.use(transport).shareHubPush({ ...record, id: `usage_${annId}`, payload });
  expect(await rowOf(ben)).toMatchObject({ installId: benId, email: benAt, clicks: 0, ownedAccounts: 7 });
  // Not even one that names the other's id as its own, neither on its way nor here.
  const eve = 'eve@else.example';
  const posing = { op: 'push', email: eve, installId: annId, token: world.cloud.callers.issue({ email: eve, installId: annId }) };
  await ann.api(bumpStats, { clicks: 1, minutes: 0, miles: 0 });
  await beat(ann);
  const forged = { ...payload, clicks: 99, lastActive: new Date(now).toISOString() };
  await world.post('/transport', { ...posing, record: { ...record, id: `usage_${annId}`, payload: forged } });
  expect(await rowOf(ann)).toMatchObject({ email: annAt, ownedAccounts: 1, clicks: 5 });
  await reports.receive({ lastActive: new Date(now).toISOString(), partial: true, computeError: 'the disk is full' }, { installId: annId });
  expect(await rowOf(ann)).toMatchObject({ ownedAccounts: 1, clicks: 5, partial: true, computeError: 'the disk is full' });

  const [customer] = await reports._upsertCustomers();
  await owner.store.patch('customer', customer!.id, { note: 'Met in Bergen', unsubscribed: true });
  expect(await reports._upsertCustomers()).toMatchObject([{ note: 'Met in Bergen', unsubscribed: true }, {}]);
  expect(owner.store.count('usage_history')).toBe(3);

  // Ann's profile came with her heartbeat; whoever is on file is no new lead.
  const leads = (secret: string): Promise<object> => owner.use(syncSignupLeads)(owner.loadConfig(), secret);
  expect(await leads('a guess')).toMatchObject({ ok: false, created: 0, error: 'That is not the owner secret.' });
  await beat(ben);
  await owner.store.put('contact', { id: 'C1', email: 'ben@home.example', altEmail: 'Ben@Quill.example' });
  expect(await Promise.all([leads('open sesame'), leads('open sesame')])).toMatchObject([{ ok: true, created: 1 }, { created: 0 }]);
  expect(await owner.store.find('lead')).toMatchObject([{ name: 'Ann', email: annAt, source: 'zovira signup', status: 'New' }]);
  // Whom the owner deletes stays deleted.
  for (const { id } of await owner.store.find('lead')) await owner.store.remove('lead', id);
  await owner.store.remove('contact', 'C1');
  expect(await leads('open sesame')).toMatchObject({ ok: true, created: 0 });
});

test('nothing about use leaves a computer whose user switched that off', async () => {
  await using world = await startWorld(features, [annAt]);
  const [ann] = world.installs;
  const sent = (): unknown => world.cloud.db.prepare('SELECT count(*) FROM usage_events').pluck().get();
  await ann.use(trackUsage)('start');
  expect(sent()).toBe(1);
  expect(await ann.api(pushUsageNow, {})).toMatchObject({ sent: false, last: { skipped: expect.stringContaining('no owner install id') } });
  await ann.saveConfig({ telemetry: false, ownerReportId: 'inst_owner' });
  await ann.use(trackUsage)('start');
  await beat(ann);
  expect(sent()).toBe(1);
  expect(await ann.api(pushUsageNow, {})).toMatchObject({ sent: false, last: { skipped: 'telemetry is off on this install' } });
  expect(ann.store.count('e2e_outbox')).toBe(1);
});

test('removing a user of AI keys twice, or from an older list, leaves the others', async () => {
  const app = await startTestApp(features);
  for (const name of ['ann', 'ben', 'cleo'])
    await app.api(addUsageUser, { name, openaiKey: `sk-${name}`, anthropicKey: '', googleKey: '' });
  await Promise.all([app.api(removeUsageUser, { index: 0, name: 'ann' }), app.api(removeUsageUser, { index: 0, name: 'ann' })]);
  await app.api(removeUsageUser, { index: 2, name: 'cleo' });
  expect(await app.api(usageUsers, {})).toMatchObject({ users: [{ name: 'ben' }] });
  await app.close();
});
