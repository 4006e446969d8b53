import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { managedAi } from '#ai/models/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { verify } from '#team/sharing/shared/transport-routes.ts';
import { usageHeartbeat } from '#team/usage/shared/heartbeat.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { startWorld, type World } from '../../../../services/cloud/testing.ts';
import * as routes from '../shared/owner-routes.ts';
import { heedAnswer, heedErase } from './onboarding.ts';

const people = ['ann@quill.example', 'ben@quill.example', 'olga@maker.example'] as const;
const secret = 'open sesame';
const dayMs = 86_400_000;

/** Two installs, and the owner's with its console open. */
async function start(): Promise<World<typeof people>> {
  const world = await startWorld(features, people, { more: { OWNER_EMAIL: people[2], OWNER_SECRET: secret } });
  const owner = world.installs[2];
  await owner.use(transport).takeIn({ fresh: true });
  await owner.saveConfig({ ownerCapable: true });
  // A secret that the cloud doesn't know would open an empty console for good.
  expect(await owner.api(routes.setUpOwner, { newSecret: 'open sesam' })).toMatchObject({ ok: false });
  expect(await owner.api(routes.setUpOwner, { newSecret: secret })).toEqual({ ok: true });
  await owner.api(routes.keepOwnerSecret, { secret });
  expect(await owner.api(routes.ownerUsage, {})).toMatchObject({ usagePull: { hint: expect.stringContaining('My Info') } });
  const unchanged = { aiProxyUrl: '', systemEmailUrl: '', transportProxyUrl: '', transportProxyUrlAlt: '' };
  expect(await owner.api(routes.savePlatformConfig, { ...unchanged, ownerReportId: idOf(owner) })).toEqual({ ok: true });
  return world;
}
const beat = (app: TestApp): Promise<unknown> => app.api(usageHeartbeat, { bootErrors: [] });
const idOf = (app: TestApp): string => app.loadConfig().installId!;

test('the console shows every install that reports, and only the owner’s may open it', async () => {
  await using world = await start();
  const [ann, ben, owner] = world.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await beat(ann);
  await beat(ben);
  const usage = await owner.api(routes.ownerUsage, {});
  expect(usage).toMatchObject({
    ok: true,
    installs: expect.arrayContaining([
      expect.objectContaining({ email: people[0], daysSinceSeen: 0, now: expect.objectContaining({ ownedAccounts: 1 }) }),
    ]),
    usagePull: { ok: true },
    tombstoned: [],
  });
  const annsReport = owner.store.getAll('usage_report').find(({ installId }) => installId === idOf(ann))!;
  await owner.store.patch('usage_report', annsReport.id, { referredBy: idOf(ann) });
  expect(await owner.api(routes.ownerNetwork, {})).toMatchObject({ roots: [{ level: 1 }, { level: 1 }] });

  // Neither the settings page nor a guess lets anybody in.
  await ann.api(writeConfig, { ownerCapable: true, ownerSecret: secret } as object);
  expect(await ann.api(routes.ownerUsage, {})).toMatchObject({ ok: false, error: 'forbidden' });
  expect(await ann.api(routes.ownerStatus, {})).toMatchObject({ ownerCapable: false });
  expect(await owner.api(routes.setUpOwner, { newSecret: 'mine now' })).toMatchObject({ ok: false });
  await owner.api(routes.keepOwnerSecret, { secret: 'a guess' });
  expect(await owner.api(routes.ownerUsage, {})).toMatchObject({ ok: false, error: 'forbidden' });
});

test('a cloud that was started with another secret is read again once the owner changes it here', async () => {
  await using world = await start();
  const owner = world.installs[2];
  const { setting } = world.cloud;
  world.cloud.setting = (name) => (name === 'OWNER_SECRET' ? 'open barley' : setting(name));
  expect(await owner.api(routes.ownerUsage, {})).toMatchObject({
    usagePull: { ok: false, hint: expect.stringContaining('Change it under System') },
    signupRoster: { ok: false, error: 'That is not the owner secret.' },
  });
  const change = async (before: string, newSecret: string): Promise<unknown> => {
    const { method, path } = routes.setUpOwner;
    const headers = { 'x-owner-secret': before, 'content-type': 'application/json' };
    return (await owner.request(path, { method, headers, body: JSON.stringify({ newSecret }) })).json();
  };
  expect(await change('a guess', 'open barley')).toMatchObject({ ok: false });
  expect(await change(secret, 'open barely')).toMatchObject({ ok: false });
  expect(await change(secret, 'open barley')).toEqual({ ok: true });
  await owner.api(routes.keepOwnerSecret, { secret: 'open barley' });
  expect(await owner.api(routes.ownerUsage, {})).toMatchObject({ signupRoster: { ok: true } });
});

test('a removed install stays away after its next heartbeat, until it is restored', async () => {
  await using world = await start();
  const [ann, , owner] = world.installs;
  const installId = idOf(ann);
  const listed = async (): Promise<string[]> => {
    const usage = await owner.api(routes.ownerUsage, {});
    return usage.ok ? usage.installs.map((row) => row.installId) : [usage.error];
  };
  await beat(ann);
  expect(await listed()).toEqual([installId]);
  const [customer] = await owner.store.find('customer', { installId });
  await owner.store.patch('customer', customer!.id, { note: 'Met at the fair', unsubscribed: true });
  // The first of the two waits no more once the second is there.
  await beat(ann);
  await beat(ann);
  const removed = { usageReports: 1, customers: 1, transportRecords: 1, errors: [], cloud: { ok: true } };
  expect(await owner.api(routes.removeInstall, { installId })).toMatchObject({ ok: true, removed });
  expect(await owner.api(routes.removeInstall, { installId })).toMatchObject({ removed: { customers: 0 } });
  await beat(ann);
  expect(await owner.api(routes.ownerUsage, {})).toMatchObject({ installs: [], tombstoned: [{ installId, email: people[0] }] });
  expect(await owner.api(routes.restoreInstall, { installId })).toMatchObject({ untombstoned: true, synced: 0 });
  expect(await owner.store.find('customer', { installId })).toMatchObject([{ note: 'Met at the fair', unsubscribed: true }]);
  await beat(ann);
  expect(await listed()).toEqual([installId]);
  expect(await owner.api(routes.restoreInstall, { installId })).toMatchObject({ untombstoned: false });

  // While the cloud is away the list stands, and says that it is old.
  await world.restartCloud(async () => {
    const usagePull = { ok: false, hint: expect.stringContaining('address of the transport function') };
    expect(await owner.api(routes.ownerUsage, {})).toMatchObject({ installs: [{ installId }], usagePull, signupRoster: { ok: false } });
  });
});

test('a sign-up that was removed comes back with its install alone', async () => {
  await using world = await start();
  const [ann, , owner] = world.installs;
  const [installId, emailKey] = [idOf(ann), people[0]];
  const tells = async (): Promise<unknown> => {
    await ann
      .use(transport)
      .ask('Tell who uses this install', 'signupProfile', { profile: { name: 'Ann', company: '', phone: '', org: '' } });
    const listed = await owner.api(routes.ownerOnboard, {});
    return listed.ok && listed.signups.map(({ email }) => email);
  };
  expect(await tells()).toEqual([emailKey]);
  await owner.api(routes.removeInstall, { installId, emailKey });
  expect(await tells()).toEqual([]);
  await owner.api(routes.restoreInstall, { installId });
  expect(await tells()).toEqual([emailKey]);
});

test('what the owner tells everybody reaches other installs with their heartbeat', async () => {
  await using world = await start();
  const [ann, , owner] = world.installs;
  const message = {
    title: 'New on Monday',
    body: 'A faster inbox.',
    link: 'https://maker.example/new',
    level: 'info',
    active: true,
  } as const;
  expect(await owner.api(routes.setSystemMessage, { ...message, link: 'javascript:alert(1)' })).toMatchObject({ ok: false });
  expect(await owner.api(routes.setSystemMessage, message)).toEqual({ ok: true });
  const store = { invite: [{ label: 'Ours', subject: '', body: 'Look at {{account}}.' }] };
  expect(await owner.api(routes.saveTemplates, { store })).toEqual({ ok: true });
  await beat(ann);
  expect(await ann.api(routes.systemMessage, {})).toEqual({ ok: true, message, owner: false });
  expect(await ann.api(routes.messageTemplates, { category: 'invite' })).toEqual({ ok: true, templates: store.invite });
  const url = world.cloud.address + cloudPaths.transportProxyUrl;
  const write = ann.use(managedAi)._ownerSetViaProxy(url, { headers: { 'x-owner-secret': 'a guess' } }, {}, 'config/systemMessage', null);
  expect(await write).toMatchObject({ ok: false, status: 403 });
});

test('an address at which no transport function answers is told to no install', async () => {
  await using world = await start();
  const [ann, , owner] = world.installs;
  const right = world.cloud.address + cloudPaths.transportProxyUrl;
  const sent = { aiProxyUrl: '', systemEmailUrl: '', transportProxyUrlAlt: '', ownerReportId: '' };
  const wrong = `${world.cloud.address}/transprot`;
  expect(await owner.api(routes.savePlatformConfig, { ...sent, transportProxyUrl: wrong })).toMatchObject({
    ok: false,
    error: expect.stringContaining(wrong),
  });
  await beat(ann);
  expect([ann, owner].map((app) => app.loadConfig().transportProxyUrl)).not.toContain(wrong);
  // Once the old address is gone, the new one takes the change.
  await owner.saveConfig({ transportProxyUrl: 'http://127.0.0.1:1/transport' });
  expect(await owner.api(routes.savePlatformConfig, { ...sent, transportProxyUrl: right })).toEqual({ ok: true });
  expect(owner.loadConfig().transportProxyUrl).toBe(right);
});

test('each customer is written to in their own words, and whoever can’t be is named', async () => {
  await using world = await start();
  const [ann, ben, owner] = world.installs;
  await ann.saveConfig({ companyName: 'Quill & Co' });
  await beat(ann);
  await beat(ben);
  await owner.api(routes.ownerUsage, {});
  const mail = { subject: 'For {{ company }}', category: 'marketing', html: '<p>Hello {{firstName}} of {{company}}</p>' };
  expect(await owner.api(routes.mailCustomers, mail)).toMatchObject({ ok: false, error: expect.stringContaining('not connected') });
  await owner.saveConfig({ gmailSmtpUrl: `smtps://localhost:${world.smtp.settings.smtpPort}` });
  const channel = { address: 'hello@maker.example', fromName: 'Makers: Quorvel (EU)', appPassword: 'wrong' };
  expect(await owner.api(routes.connectCompanyEmail, channel)).toMatchObject({ ok: false });
  expect(await owner.api(routes.connectCompanyEmail, { ...channel, appPassword: 'right' })).toEqual({ ok: true, connected: true });
  // The mailbox's password stays while its address is only written otherwise.
  expect(await owner.api(routes.connectCompanyEmail, { ...channel, address: 'Hello@maker.example', appPassword: '' })).toMatchObject({
    connected: true,
  });
  expect(await owner.api(routes.connectCompanyEmail, { ...channel, appPassword: '' })).toMatchObject({ connected: true });
  expect(await owner.api(routes.mailCustomers, mail)).toEqual({
    ok: true,
    sent: 1,
    failed: [],
    skipped: [{ email: people[1], why: 'nothing for {{ company }}, {{company}}' }],
  });
  const source = world.smtp.deliveries.at(-1)?.source.toString() ?? '';
  expect(source).toContain('Hello Ann of Quill &amp; Co');
  expect(source).toContain('From: "Makers: Quorvel (EU)" <hello@maker.example>');

  // Somebody with two computers is one person: written to once, and free of all mail with one word.
  const [customer] = await owner.store.find('customer', { email: people[0] });
  await owner.store.put('customer', { ...customer!, id: 'cust_second', installId: 'second', email: 'Ann@Quill.example' });
  expect(await owner.api(routes.mailCustomers, mail)).toMatchObject({ sent: 0, skipped: [{ why: 'has this email already' }, {}] });
  const next = { subject: 'Again', category: 'marketing', text: 'Hello {{firstName}}' };
  const ours = [customer!.installId, 'second'];
  const both = Promise.all([1, 2].map(() => owner.api(routes.mailCustomers, { ...next, installIds: ours })));
  expect((await both).toSorted((a, b) => Number(b.ok) - Number(a.ok))).toMatchObject([{ sent: 1 }, { ok: false }]);
  expect(await owner.api(routes.mailCustomers, { ...next, text: 'Hello {{first name}}', installIds: ours })).toMatchObject({
    sent: 0,
    skipped: [{ why: 'nothing for {{first name}}' }],
  });
  expect(await owner.api(routes.unsubscribeCustomer, { id: 'cust_second', unsubscribed: true })).toEqual({ ok: true });
  expect(await owner.api(routes.mailCustomers, { ...next, subject: 'More' })).toMatchObject({
    sent: 1,
    skipped: [{ why: 'unsubscribed' }],
  });
});

test('a request for a key waits until the owner has seen to it', async () => {
  await using world = await start();
  const [ann, ben, owner] = world.installs;
  // Whoever knows an install id can't ask in its place.
  const stranger = { email: 'mallory@oak.example', installId: idOf(ann) };
  const proof = { ...stranger, token: world.cloud.callers.issue(stranger) };
  await world.post(cloudPaths.transportProxyUrl, { op: 'keyRequest', ...proof, kind: 'openai', name: '' });
  for (const app of [ann, ben]) expect(await app.api(routes.requestKey, { kind: 'openai' })).toEqual({ ok: true });
  expect(await owner.api(routes.keyRequests, {})).toMatchObject({ requests: [{ email: ann.loadConfig().userEmail }, {}] });
  expect(await owner.api(routes.resolveKeyRequest, { installId: idOf(ann) })).toEqual({ ok: true });
  expect(await owner.api(routes.keyRequests, {})).toMatchObject({ requests: [{ installId: idOf(ben) }] });
});

test('a new sign-up is welcomed once, and later mails come on their days unless they are paused', async () => {
  await using world = await start();
  const [ann, , owner] = world.installs;
  const at = cloudPaths.transportProxyUrl;
  const email = 'cora@harlow.example';
  const subjects = (): string[] =>
    world.smtp.deliveries
      .filter(({ to }) => to.includes(email))
      .map(({ source }) => /^Subject: (.*)$/m.exec(source.toString())?.[1]?.trim() ?? '');
  for (const installId of [idOf(ann), 'inst_0000000000000002']) {
    await world.post(at, { op: 'enroll', email });
    // The welcome may come after the second code.
    const code = world.smtp.deliveries.flatMap(({ to, source }) =>
      to.includes(email) ? (/code is (\d{6})/.exec(source.toString())?.[1] ?? []) : [],
    );
    const sent = { email, code: code.at(-1) ?? '' };
    const verified =
      installId === idOf(ann)
        ? ann.api(verify, { ...sent, name: 'Cora Harlow', company: 'Harlow & Co.' })
        : world.post(at, { op: 'verify', ...sent, installId });
    expect(await verified).toMatchObject({ ok: true });
  }
  await expect.poll(() => subjects().filter((subject) => subject.startsWith('Welcome'))).toHaveLength(1);
  const welcomed = world.smtp.deliveries.find(({ source }) => source.includes('Subject: Welcome'))!;
  expect(welcomed.source.toString()).toContain('Good to have you, Cora');
  // An answer goes to somebody who reads it.
  expect(welcomed.source.toString()).toContain(`Reply-To: ${people[2]}`);
  // The console reads its installs first; the leads are for the card that tells of them.
  await owner.api(routes.ownerUsage, {});
  const listed = await owner.api(routes.ownerOnboard, {});
  expect(listed).toMatchObject({ leadsCreated: 1, signups: [{ email, installIds: expect.any(Array), mailed: ['welcome1'] }] });
  expect(await owner.store.find('lead', { email })).toMatchObject([{ name: 'Cora Harlow', company: 'Harlow & Co.' }]);
  expect((listed as { signups: { installIds: string[] }[] }).signups[0]?.installIds).toHaveLength(2);
  expect(await owner.api(routes.setNotifyEmail, { email: 'desk' })).toEqual({ ok: false, error: 'Enter a whole email address.' });
  await owner.api(routes.setNotifyEmail, { email: 'desk@harlow.example' });
  expect(await owner.api(routes.ownerOnboard, {})).toMatchObject({ notifyEmail: 'desk@harlow.example' });

  // The button leads somewhere, in a plain text too.
  const cta = { label: 'Start', url: 'www.maker.example/start' };
  const tpl = { subject: 'A test', heroTitle: '', intro: '', cta, blocks: [] };
  expect(await owner.api(routes.tryOnboarding, { which: 'welcome1', tpl, sampleName: 'Alex', to: email, test: true })).toEqual({
    ok: true,
  });
  const source = world.smtp.deliveries.at(-1)?.source.toString().replaceAll('=\r\n', '').replaceAll('=3D', '=');
  expect(source).toContain('Start: https://www.maker.example/start');
  expect(source).toContain('href="https://www.maker.example/start"');

  const { sendDue } = await import('../../../../services/cloud/transport/onboarding.ts');
  const now = Date.now();
  world.cloud.now = () => now + 4 * dayMs;
  await Promise.all([sendDue(world.cloud), sendDue(world.cloud)]);
  expect(subjects().filter((subject) => subject.startsWith('Two things'))).toHaveLength(1);
  // The second came a day late, and so does the third.
  world.cloud.now = () => now + 7.5 * dayMs;
  await sendDue(world.cloud);
  world.cloud.now = () => now + 8.1 * dayMs;
  const reply = { id: 'Mail-1', addr: email, inReplyTo: '<welcome@maker.example>', subject: 'Re: Welcome', date: new Date().toISOString() };
  const stops = [
    () => owner.api(routes.setDrip, { key: email, action: 'pause' }),
    () => heedAnswer(reply, owner),
    () => heedErase(owner, [], { emails: new Set([email]) }),
  ];
  for (const stop of stops) {
    await owner.api(routes.setDrip, { key: email, action: 'resume' });
    await stop();
    await sendDue(world.cloud);
    expect(subjects().some((subject) => subject.startsWith('Let zovira'))).toBe(false);
  }
  await heedAnswer({ ...reply, subject: 'Automatic reply: Welcome' }, owner);
  await owner.api(routes.setDrip, { key: email, action: 'resume' });
  await sendDue(world.cloud);
  expect(subjects().some((subject) => subject.startsWith('Let zovira'))).toBe(true);
});
