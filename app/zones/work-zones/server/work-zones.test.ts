import { setTimeout } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { startTeam } from '../../../../services/cloud/testing-team.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { setMemberStatus } from '#team/organization/shared/routes.ts';
import { teammates } from '#team/sync/server/door.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { merges } from '#book/records/server/door.ts';
import { features } from '#features.server.ts';
import { readPrefill } from '#zones/builder/shared/routes.ts';
import { saveDefaults } from '#zones/defaults/shared/zone-defaults.ts';
import { sendInvites } from '#zones/mails/shared/invite-routes.ts';
import { deleteZone, unpublishZone } from '#zones/hub/shared/zone.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { roomInbox, type RoomInbox } from '#zones/hub/shared/room-inbox.ts';
import { planParts } from '#zones/hub/shared/work-forms.ts';
import * as routes from '../shared/routes.ts';
import { demoPlan } from '../shared/written.ts';
import { dayText } from '../shared/updates.ts';
import { workZones } from './door.ts';
import { openPage, pull } from '../../../../services/cloud/work-page.ts';

const people = ['ann@quill.example'] as const;
const ben = 'ben@quill.example';

async function share(app: Parameters<typeof openPage>[0]): Promise<void> {
  await app.store.put('company', {
    id: 'Comp-1',
    companyName: 'Marsvik Seafood',
    accountTeam: [{ name: 'Ben Ash', email: ' BEN@quill.example' }],
  });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  await app.store.put('opportunity', { id: 'Opp-1', companyId: 'Comp-1', name: 'Cold room', stage: 'Proposal', amount: 184_000 });
  const answer = await app.api(routes.shareWorkZone, {
    person: { email: ' Ben Ash <Ben@Quill.example> ', name: 'Ben Ash' },
    accountId: 'Comp-2',
    tell: 'Go easy',
  });
  // Whoever sends the link by hand sends the reader's own.
  const link = expect.stringContaining(`p=${openPage(app, ben).ref}`);
  expect(answer).toMatchObject({ ok: true, unchanged: false, accounts: 2, link });
}

test('an account that is shared once is on a page that follows the records, and is sent only when it would differ', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const zones = app.use(workZones);
  const { ask, ref } = openPage(app, ben);
  expect(await ask('roomGet', { sid: 'one' })).toMatchObject({
    payload: {
      zoneKind: 'work',
      viewers: { [ref]: { name: 'Ben Ash' } },
      work: {
        accounts: [
          { name: 'Isfjord', tell: 'Go easy' },
          { stage: 'Proposal', amount: 184_000 },
        ],
      },
    },
  });
  const sweep = () => app.api(routes.refreshWorkZones, { why: 'sweep' });
  expect([await sweep(), await sweep()]).toMatchObject([
    { looked: 1, refreshed: 0 },
    { looked: 1, refreshed: 0 },
  ]);
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  // A write elsewhere concerns no page.
  await app.store.put('company', { id: 'Comp-3', companyName: 'Harlow' });
  expect(await app.api(routes.refreshWorkZones, { why: 'record changed' })).toMatchObject({
    looked: 1,
    refreshed: 1,
    zones: [{ accounts: 2 }],
  });
  expect(await sweep()).toMatchObject({ refreshed: 0 });
  expect(await ask('roomGet')).toMatchObject({
    payload: { work: { updates: [{ account: 'Marsvik Seafood', text: 'Cold room moved from Proposal to Negotiation' }] } },
  });

  // The invite speaks of the two of them, and its link is the reader's own.
  const { roomId: id = '' } = zones.find(ben)!;
  expect(await app.api(sendInvites, { id, refs: [ref], resend: true })).toMatchObject({ sent: 1 });
  const mail = world.smtp.deliveries[0]!.source.toString().replace(/=\r\n/g, '').replaceAll('=3D', '=');
  expect(mail).toMatch(/Ben, this is one page[^]*On it now: Isfjord, Marsvik Seafood/);
  expect(mail).toContain(`p=${ref}`);
});

test('a page offers its reader the tasks that name them, and no other; somebody with a title is called by their name', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  const task = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1', activityType: 'task', status: 'open' };
  await app.store.put('activity', { id: 'own', subject: 'Work out the discount', ...task });
  await app.store.put('activity', { id: 'theirs', subject: 'Draw the cold room', assignee: 'Ben Ash', ...task });
  await app.store.put('activity', { id: 'named', subject: 'Drawings for Siobhan O’Hara', ...task });
  const offered = async (person: { email: string; name?: string }): Promise<unknown> => {
    const answer = await app.api(routes.shareWorkZone, { person, accountId: 'Comp-1' });
    const { payload } = await openPage(app, person.email).ask('roomGet');
    return ['title' in answer && answer.title, ...(payload?.work?.suggested ?? []).map(({ id }) => id)];
  };
  expect(await offered({ email: 'cleo@quill.example' })).toEqual(['Ann and cleo@quill.example: our accounts']);
  expect(await offered({ email: ben, name: 'Dr. Ben Ash' })).toEqual(['Ann and Ben: our accounts', 'theirs']);
  expect(await offered({ email: 'siobhan@quill.example', name: "Siobhán O'Hara" })).toEqual(['Ann and Siobhán: our accounts', 'named']);
});

test('a phone call that was logged is told as a call, and not as a meeting too', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const at = new Date(Date.now() - 3_600_000 * 3).toISOString();
  const logged = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1', status: 'done', date: at };
  await app.store.put('activity', { id: 'phoned', activityType: 'call', subject: 'Call with Elin', ...logged });
  await app.store.put('activity', { id: 'met', activityType: 'meeting', subject: 'Site visit', ...logged });
  const note = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1', date: at };
  await app.store.put('note', { id: 'heard', noteType: 'call', isTranscript: true, title: 'Line', text: 'Elin: hello', ...note });
  await app.store.put('note', { id: 'read', kind: 'ai_summary', text: 'They are ready', ...note });
  await app.store.put('note', { id: 'wrote', text: 'Two doors', ...note });
  await app.store.put('note', { id: 'rang', noteType: 'call', text: 'They sign in March', ...note });
  await app.api(routes.refreshWorkZones, {});
  const { payload } = await openPage(app, ben).ask('roomGet');
  const account = payload?.work?.accounts?.[1];
  expect(account).toMatchObject({ counts: { calls: 3, meetingsHeld: 1 }, held: [{ label: 'Site visit' }] });
  expect(account?.noteTop).toMatchObject([{ title: 'Two doors' }, { title: 'They sign in March' }]);
  // The line above the log counts what is in it.
  const activity = payload?.blocks?.find(({ title, cid }) => title === 'Activity' && cid === 'Comp-1');
  expect(activity?.body).toMatch(/^\*\*1\*\* meeting held · \*\*3\*\* calls · \*\*1\*\* note ·/);
  const items = activity?.log?.flatMap((on) => on.items ?? []);
  expect(items).toHaveLength(5);
  expect(items).toContainEqual({ k: 'call', t: 'Call', x: 'They sign in March' });
});

test('a next step that is older than the brief stands on no page, however often the app scores the deal', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  await app.store.patch('opportunity', 'Opp-1', { nextStep: 'Lunch with Elin' });
  await app.store.put('account_brief', {
    id: briefIdOf('Comp-1'),
    companyId: 'Comp-1',
    summary: 'They had lunch, and want a second door.',
  });
  const isTold = async (): Promise<boolean> => {
    await app.api(routes.refreshWorkZones, {});
    return JSON.stringify(await openPage(app, ben).ask('roomGet')).includes('Lunch with');
  };
  await setTimeout(5);
  await app.store.patch('opportunity', 'Opp-1', { dealScore: 12 }, { actor: 'system' });
  expect(await isTold()).toBe(false);
  await app.store.patch('opportunity', 'Opp-1', { nextStep: 'Lunch with Elin and the board' });
  expect(await isTold()).toBe(true);
});

test('the open deal of a customer who bought often leads the account’s deals', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  for (let at = 10; at < 23; at += 1)
    await app.store.put('opportunity', {
      id: `Old-${at}`,
      companyId: 'Comp-1',
      name: `Order ${at}`,
      stage: 'Closed Won',
      closeDate: `2024-05-${at}`,
    });
  await share(app);
  const { payload } = await openPage(app, ben).ask('roomGet');
  const told = payload?.blocks?.find(({ title, cid }) => title === 'Deals and next steps' && cid === 'Comp-1')?.body;
  expect(told).toMatch(/^- \*\*Cold room\*\*[^]*Order 22[^]*Order 21/);
});

test('a page that was taken down or deleted among the zones stays down until it is published again', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const zone = () => app.use(workZones).find(ben)!;
  const { roomId: id = '', url } = zone();
  const { ask } = openPage(app, ben);
  await app.api(unpublishZone, { id });
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ refreshed: 0 });
  expect([await ask('roomGet'), zone()]).toMatchObject([{ gone: true }, { unpublishedAt: expect.any(String) }]);
  expect(await app.api(routes.publishWorkZone, { id: zone().id })).toMatchObject({ ok: true, url });
  expect(await ask('roomGet')).toMatchObject({ ok: true });

  await app.api(deleteZone, { id });
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ looked: 0 });
  expect(await app.api(routes.publishWorkZone, { id: zone().id })).toMatchObject({ ok: true });
  expect(zone().url).not.toBe(url);
});

test('an account that joins or leaves a live page while the service is away does so later, and that is said', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  await app.store.put('company', { id: 'Comp-3', companyName: 'Harlow' });
  const { id } = app.use(workZones).find(ben)!;
  const shownNow = async (): Promise<unknown> => (await openPage(app, ben).ask('roomGet')).payload?.work?.accounts?.map(({ name }) => name);
  await world.restartCloud(async () => {
    expect(await app.api(routes.shareWorkZone, { person: { email: ben }, accountId: 'Comp-3' })).toMatchObject({
      error: expect.stringMatching(/could not be reached: No connection\. The account goes on the page as soon as the service answers\.$/),
    });
    expect(await app.api(routes.removeFromWorkZone, { id, accountId: 'Comp-2' })).toMatchObject({
      error: expect.stringMatching(/could not be reached: No connection\. The account leaves the page as soon as the service answers\.$/),
    });
  });
  expect(await shownNow()).toEqual(['Isfjord', 'Marsvik Seafood']);
  await app.api(routes.refreshWorkZones, {});
  expect(await shownNow()).toEqual(['Harlow', 'Marsvik Seafood']);
});

test('a page for somebody who has a Sales Zone leaves that one alone', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('opportunity', { id: 'Opp-1', companyId: 'Comp-1', name: 'Cold room', stage: 'Proposal' });
  const person = { email: ben, name: 'Ben Ash' };
  await app.api(routes.shareWorkZone, { person, lens: 'manager' });
  const answer = await app.api(routes.setUpWorkZone, { person, accounts: [{ cid: 'Comp-1' }] });
  expect(answer).toMatchObject({ ok: false, error: 'Ben Ash has a Sales Zone: one address has one page.' });
  expect(app.use(workZones).find(ben)).toMatchObject({ lens: 'manager', accounts: [] });
  const partner = { email: 'nora@northwind.example', role: 'partner', outside: true };
  expect(await app.api(routes.shareWorkZone, { person: partner, accountId: 'Comp-1', lens: 'manager' })).toMatchObject({ ok: false });
  expect(app.use(workZones).find(partner.email)).toBeUndefined();
});

test('a place of the user’s own life is shared with nobody', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Dr. Lind', space: 'life' });
  const answer = await app.api(routes.shareWorkZone, { person: { email: ben }, accountId: 'Comp-1', accountName: 'Dr. Lind' });
  expect(answer).toMatchObject({ ok: false, error: 'Dr. Lind belongs to your own life, which is on nobody’s page.' });
  expect(app.use(workZones).all()).toEqual([]);
});

test('what the user keeps to themselves is on a teammate’s page only where they put it there', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const { ask } = openPage(app, ben);
  const shownAfter = async (): Promise<string> => {
    await app.api(routes.refreshWorkZones, {});
    return JSON.stringify((await ask('roomGet')).payload?.work?.accounts);
  };
  await app.store.put('note', { id: 'Note-1', companyId: 'Comp-1', entityType: 'opportunity', entityId: 'Opp-1', text: 'Short of cash' });
  expect(await shownAfter()).toMatch(/Cold room.*Short of cash/);
  await app.store.patch('opportunity', 'Opp-1', { teamSyncOff: true });
  expect(await shownAfter()).toMatch(/Isfjord(?!.*(?:Cold room|Short of cash)).*Marsvik/);
  for (const id of ['Comp-1', 'Comp-2']) await app.store.patch('company', id, { teamSyncOff: true });
  expect(await shownAfter()).toMatch(/Isfjord(?!.*Marsvik)/);
});

test('a page that is taken down while it is built stays down', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const { id } = app.use(workZones).find(ben)!;
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  await Promise.all([app.api(routes.refreshWorkZones, {}), app.api(routes.unpublishWorkZone, { id })]);
  expect(await openPage(app, ben).ask('roomGet')).toMatchObject({ gone: true });
  expect(app.use(workZones).get(id)).toMatchObject({ unpublishedAt: expect.any(String) });
});

test('a new build holds what its readers did just before; a partner gets nothing that other pages’ readers wrote', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const ola = 'ola@nord.example';
  const { send, ask } = openPage(app, ben);
  await send('wz_todo', { text: 'Call Elin', key: 'k1' });
  await send('wz_note', { text: 'Nord is too slow for them', accountId: 'Comp-1', key: 'n1' });
  await send('wz_log', { text: 'She would rather not work with Nord', who: 'Elin', channel: 'call', accountId: 'Comp-1', key: 'l1' });
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  await app.api(routes.refreshWorkZones, {});
  expect(await ask('roomGet')).toMatchObject({
    payload: { work: { todos: [{ text: 'Call Elin' }], accounts: [{}, { notes: [{ text: 'Nord is too slow for them' }] }] } },
  });
  // What they did themselves is no news to them, also once somebody else reads the page.
  const news = (): string[] | undefined =>
    app
      .use(workZones)
      .find(ben)
      ?.updates?.map(({ text }) => text);
  expect(news()).toEqual(['Cold room moved from Proposal to Negotiation']);
  const page = app.use(workZones).find(ben)!;
  await app.use(workZones).change(page, () => ({ readers: [{ name: 'Dee', email: 'dee@quill.example', title: '' }] }));
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Proposal' });
  await app.api(routes.refreshWorkZones, {});
  expect(news()?.slice(1)).toEqual(['Cold room moved from Negotiation to Proposal']);
  await send('wz_note', { text: 'They moved', accountId: 'Comp-1', key: 'n3' });
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  await app.api(routes.refreshWorkZones, {});
  expect(news()?.slice(3)).toEqual(['1 new note']);
  await app.use(workZones).change(page, () => ({ readers: [] }));

  // They work at one of the account's partners, though nobody has filed them there.
  await app.store.put('partner', { id: 'Part-1', name: 'Nord Haulage', companyUrl: 'https://www.nord.example' });
  await app.store.link('Part-1', 'Comp-1');
  await app.store.put('note', { id: 'own', companyId: 'Comp-1', entityId: 'Comp-1', text: 'Nord brings a truck' });
  await app.api(routes.shareWorkZone, { person: { email: ola, name: 'Ola Vik', outside: true }, accountId: 'Comp-1' });
  const partner = openPage(app, ola);
  await partner.send('wz_note', { text: 'We have a crew in May', accountId: 'Comp-1', key: 'n2' });
  await app.api(routes.publishWorkZone, { id: app.use(workZones).find(ola)!.id });
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Proposal' });
  await app.api(routes.refreshWorkZones, {});
  const sent = JSON.stringify(await partner.ask('roomGet'));
  for (const told of ['We have a crew in May', 'Nord brings a truck']) expect(sent).toContain(told);
  expect(sent).not.toMatch(/too slow|rather not/);
});

test('what the reader does comes back once: to-dos, notes, a contact, a proposed stage; only on accounts of their page', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  await app.store.put('company', { id: 'Comp-9', companyName: 'Not shared' });
  const { send } = openPage(app, ben);
  const zone = () => app.use(workZones).find(ben)!;

  // On file without an address, which the reader knows.
  await app.store.put('contact', { id: 'Cont-1', firstName: 'Elin', lastName: 'Berg', companyId: 'Comp-1' });
  // Added and ticked before the app looked; and one form that was sent twice.
  await send('wz_todo', { text: 'Check the floor', accountId: 'Comp-1', key: 'k1' });
  await send('wz_todo_done', { id: 'k1' });
  for (const _ of [1, 2]) await send('wz_todo', { text: 'Call Elin', key: 'k2' });
  await send('wz_note', { text: 'They want a second door', accountId: 'Comp-1', key: 'n1' });
  await send('wz_note', { text: 'A guess', accountId: 'Comp-9', key: 'n2' });
  await send('wz_contact', { accountId: 'Comp-1', name: 'Elin Berg', email: 'elin@marsvik.example', title: 'Operations', key: 'c1' });
  await send('wz_propose', { accountId: 'Comp-1', oppId: 'Opp-1', deal: 'Cold room', stage: 'Closed Won', key: 'p1' });
  await send('wz_archive', { accountId: 'Comp-2' });
  await Promise.all([pull(app, ben), pull(app, ben)]);
  await pull(app, ben);

  expect(zone()).toMatchObject({
    todos: [
      { text: 'Check the floor', done: true, by: 'Ben Ash' },
      { text: 'Call Elin', done: false },
    ],
    proposals: [{ stage: 'Closed Won', status: 'open' }],
    archived: { 'Comp-2': { by: 'Ben Ash' } },
  });
  expect((await app.store.find('note', {})).filter(({ readerName }) => readerName)).toMatchObject([
    { companyId: 'Comp-1', text: 'They want a second door' },
  ]);
  expect(await app.store.find('contact', { companyId: 'Comp-1' })).toMatchObject([
    { id: 'Cont-1', email: 'elin@marsvik.example', jobTitle: 'Operations' },
  ]);
  const tasks = (await app.store.find('activity', { companyId: 'Comp-1' })).filter(({ status }) => status === 'open');
  expect(tasks).toMatchObject([
    { activityType: 'follow_up', source: 'work_zone', subject: 'Ben Ash proposes for Cold room: stage → Closed Won' },
  ]);

  // Its task was closed, and the deal stayed as it was.
  await app.store.patch('activity', tasks[0]!.id, { status: 'done' });
  await app.api(routes.refreshWorkZones, {});
  expect(zone().proposals).toMatchObject([{ status: 'passed' }]);
  // One that is applied on the deal leaves nothing to do.
  await send('wz_propose', { accountId: 'Comp-1', oppId: 'Opp-1', deal: 'Cold room', stage: 'Negotiation', key: 'p2' });
  await pull(app, ben);
  const { taskId = '' } = zone().proposals!.at(-1)!;
  expect(app.store.get('activity', taskId)).toMatchObject({ status: 'open' });
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  await app.api(routes.refreshWorkZones, {});
  expect(app.store.get('activity', taskId)).toMatchObject({ status: 'done' });
  const { items = [] } = (await app.api(roomInbox, {})) as RoomInbox;
  expect(items.flatMap(({ did, asks }) => (did?.startsWith('proposes') ? asks : []))).toEqual([false, false]);

  await app.store.put('contact', {
    id: 'A-gone',
    firstName: 'Ann',
    lastName: 'Lie',
    jobTitle: 'Owner',
    companyId: 'Comp-1',
    status: 'inactive',
  });
  // The next build shows it, and the deal that was closed as proposed settles the proposal.
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Closed Won' });
  await app.api(routes.refreshWorkZones, {});
  expect(app.store.get('prospect_room', zone().roomId!)?.content?.work).toMatchObject({
    todos: [{ text: 'Call Elin', own: true }],
    accounts: [
      { name: 'Isfjord', status: 'previous', why: 'archived by Ben Ash' },
      {
        headline: 'won',
        notes: [{ text: 'They want a second door', by: 'Ben Ash' }],
        proposals: [{ status: 'accepted' }, { status: 'accepted' }],
        contacts: [{ name: 'Elin Berg' }, { name: 'Ann Lie', title: 'No longer there' }],
      },
    ],
  });
});

test('what a reader sends about an account that was merged since the last publish lands on the one that stayed', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  await openPage(app, ben).send('wz_note', { text: 'They want a second door', accountId: 'Comp-2', key: 'n1' });
  await app.use(merges).merge({ type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  await pull(app, ben);
  expect((await app.store.find('note', {})).filter(({ readerName }) => readerName)).toMatchObject([{ companyId: 'Comp-1' }]);
});

test('what an account took over in a merge is no news to the page’s reader', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  await app.store.put('opportunity', { id: 'Opp-2', companyId: 'Comp-2', name: 'Ice machine', stage: 'Proposal' });
  await share(app);
  const told = async (): Promise<unknown> => {
    await app.api(routes.refreshWorkZones, { why: 'record changed' });
    const { payload } = (await openPage(app, ben).ask('roomGet')) as { payload: ZonePayload };
    return payload.work?.updates?.map(({ text }) => text);
  };
  await app.use(merges).merge({ type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  expect(await told()).toEqual([]);
  await app.store.patch('opportunity', 'Opp-2', { stage: 'Negotiation' });
  expect(await told()).toEqual(['Ice machine moved from Proposal to Negotiation']);
});

test('an account stays on the page, as what it was there, when a doublet of it that was taken off is merged into it', async () => {
  const app = await startTestApp(features);
  for (const id of ['Comp-keep', 'Comp-twin', 'Comp-plain']) await app.store.put('company', { id, companyName: 'Marsvik Seafood' });
  const zones = app.use(workZones);
  const zone = await zones.upsert({ email: ben, name: 'Ben Ash' });
  await zones.addAccounts(zone, ['Comp-keep'], { tell: 'Go easy', target: true });
  await zones.addAccounts(zone, ['Comp-twin', 'Comp-plain']);
  await zones.removeAccounts(zone, ['Comp-twin']);
  await app.use(merges).merge({ type: 'company', keepId: 'Comp-keep', mergeIds: ['Comp-twin', 'Comp-plain'] });
  expect(await zones.accountsOf(zones.get(zone.id)!)).toMatchObject([{ cid: 'Comp-keep', tell: 'Go easy', target: true }]);
  await app.close();
});

test('an account stays on the page, and current, when a doublet that was taken off it or archived is merged into it', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  const accountTeam = [{ name: 'Ben Ash', email: ben }];
  for (const id of ['Comp-keep', 'Comp-twin', 'Comp-third']) await app.store.put('company', { id, companyName: id, accountTeam });
  await app.api(routes.shareWorkZone, { person: { email: ben, name: 'Ben Ash' }, accountId: 'Comp-third' });
  const zones = app.use(workZones);
  await zones.removeAccount(zones.find(ben)!, 'Comp-twin');
  await zones.archive(zones.find(ben)!, 'Comp-third', 'Ben Ash', true);
  const shown = async (): Promise<unknown> => (await zones.compose(zones.find(ben)!)).accounts.map(({ cid, status }) => [cid, status]);
  const merge = (id: string): Promise<unknown> => app.use(merges).merge({ type: 'company', keepId: 'Comp-keep', mergeIds: [id] });
  await merge('Comp-twin');
  expect(await shown()).toEqual([
    ['Comp-keep', 'current'],
    ['Comp-third', 'previous'],
  ]);
  await merge('Comp-third');
  expect(await shown()).toEqual([['Comp-keep', 'current']]);
});

test('an account that the walk takes off a page is off it, and stays off', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const zones = app.use(workZones);
  const shown = async (email = ben): Promise<unknown> => (await zones.accountsOf(zones.find(email)!)).map(({ cid }) => cid);
  const sent = { person: { email: ben, name: 'Ben Ash' }, accounts: [], notify: 'off' as const };
  expect(await app.api(routes.setUpWorkZone, { ...sent, excluded: ['Comp-2'] })).toMatchObject({ ok: true, accounts: 1 });
  expect(await shown()).toEqual(['Comp-1']);
  // Nor does what the reader did with one hold for good: put on the page again, it is a new one there.
  await zones.archive(zones.find(ben)!, 'Comp-1', 'Ben Ash', true);
  await zones.removeAccount(zones.find(ben)!, 'Comp-1');
  await app.api(routes.shareWorkZone, { person: { email: ben }, accountId: 'Comp-1' });
  const { content } = app.store.get('prospect_room', zones.find(ben)!.roomId!)!;
  expect(content?.work?.accounts).toMatchObject([{ name: 'Marsvik Seafood', status: 'current' }]);
  // An older page still names the account that was left out.
  const accounts = ['Comp-1', 'Comp-2'].map((cid) => ({ cid, addedAt: '' }));
  const older = { ...zones.find(ben)!, id: 'older', email: 'cleo@quill.example', accounts, excluded: ['Comp-2'] };
  await app.store.put('work_zone', older);
  for (const title of ['Director', 'Chair']) await app.store.patch('work_zone', 'older', { title });
  expect(await shown(older.email)).toEqual(['Comp-1']);
});

test('a colleague who joined the organization is found where a page is made or an account is shared', async () => {
  await using world = await startTeam(['ann@quill.example', ben]);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  expect(await app.api(routes.workZonePeople, {})).toMatchObject({ people: [{ email: ben, name: 'Ben', accounts: [] }] });
  const prefill = await app.api(readPrefill, { entityType: 'company', entityId: 'Comp-1', variant: 'team' });
  expect(prefill).toMatchObject({ orgRoster: expect.arrayContaining([expect.objectContaining({ email: ben })]) });
});

test('a colleague whose seat was deactivated is told nothing new', async () => {
  await using world = await startTeam(['ann@quill.example', ben]);
  const [app, left] = world.installs;
  await share(app);
  const looked = async (): Promise<unknown> => {
    await app.use(teammates).members(true);
    const swept = await app.api(routes.refreshWorkZones, { why: 'sweep' });
    return 'looked' in swept && swept.looked;
  };
  expect(await looked()).toBe(1);
  const seat = { installId: left.loadConfig().installId! };
  await app.api(setMemberStatus, { ...seat, status: 'inactive' });
  expect(await looked()).toBe(0);
  await app.api(setMemberStatus, { ...seat, status: 'active' });
  expect(await looked()).toBe(1);
});

test('nothing that is sent for a partner holds a deal’s amount or the subject of a mail', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('opportunity', {
    id: 'Opp-1',
    companyId: 'Comp-1',
    name: 'Cold room',
    stage: 'Proposal',
    amount: 184_000,
    nextStep: 'Agree 184k',
  });
  await app.store.put('account_brief', {
    id: 'brief_Comp-1',
    companyId: 'Comp-1',
    summary: 'They have $184,000 for a room, and EUR 2 million for more.',
  });
  await app.store.put('note', {
    id: 'Note-1',
    companyId: 'Comp-1',
    entityId: 'Comp-1',
    text: 'The board frees 184 000 in May',
    createdAt: new Date().toISOString(),
  });
  const mail = { companyId: 'Comp-1', date: new Date().toISOString(), from: 'Elin Berg <elin@marsvik.example>' };
  await app.store.put('email', { id: 'in', dir: 'in', subject: 'Your rival’s offer', body: 'Theirs has two doors.', ...mail });
  await app.api(routes.shareWorkZone, { person: { email: 'ola@nord.example', name: 'Ola Vik', outside: true }, accountId: 'Comp-1' });
  const { ask } = openPage(app, 'ola@nord.example');
  const sent = JSON.stringify(await ask('roomGet'));
  expect(sent).toContain('They have for a room');
  expect(sent).toContain('The board frees');
  expect(sent).not.toMatch(/184(?:[ ,]?000|k)|2 million|rival|two doors/);
});

test('a prompt that is hidden on every zone is on no list of notes either, nor is what was said word for word', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await app.api(saveDefaults, { promptsOff: ['Risks'] });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  const written = { companyId: 'Comp-2', entityId: 'Comp-2', createdAt: new Date().toISOString() };
  await app.store.put('note', { id: 'n1', ...written, kind: 'ai_summary', promptName: 'Risks', text: 'They may leave' });
  await app.store.put('note', { id: 'n2', ...written, title: 'Risks', text: 'Ask about the lease' });
  await app.store.put('note', { id: 'n3', ...written, isTranscript: true, text: 'Elin: we pay too much' });
  await share(app);
  const sent = JSON.stringify(await openPage(app, ben).ask('roomGet'));
  expect(sent).toContain('Ask about the lease');
  expect(sent).not.toMatch(/may leave|pay too much/);
});

test('a new account is mailed to the reader once, and what a partner’s readers get holds no subject', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const zones = app.use(workZones);
  const ola = 'ola@nord.example';
  await app.api(routes.shareWorkZone, { person: { email: ola, name: 'Ola Vik', outside: true }, accountId: 'Comp-2' });
  await zones.change(zones.find(ola)!, () => ({ readers: [{ name: 'Una Dahl', email: 'una@nord.example' }] }));
  await app.store.put('company', { id: 'Comp-3', companyName: 'Harlow' });
  await app.store.put('email', {
    id: 'in',
    dir: 'in',
    subject: 'Your rival’s offer',
    companyId: 'Comp-2',
    date: new Date().toISOString(),
    from: 'x@isfjord.example',
  });
  for (const email of [ben, ola]) await app.api(routes.shareWorkZone, { person: { email }, accountId: 'Comp-3' });

  const sweeps = await Promise.all([app.api(routes.refreshWorkZones, {}), app.api(routes.refreshWorkZones, {})]);
  expect(sweeps).toMatchObject([{ mailed: 2 }, { busy: true, mailed: 0 }]);
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ mailed: 0 });
  // The partner's other reader was never sent the link.
  expect(world.smtp.deliveries.map(({ to }) => to).sort()).toEqual([[ben], [ola]]);
  const [toBen, toOla] = [ben, ola].map((email) => String(world.smtp.deliveries.find(({ to }) => to[0] === email)?.source));
  expect(toBen).toMatch(/Subject: New on your page: Harlow[^]*rival/);
  expect(toOla).toMatch(/Harlow/);
  expect(toOla).not.toMatch(/rival/);

  await app.api(routes.notifyReader, { id: zones.find(ben)!.id, notify: 'off' });
  await app.api(routes.shareWorkZone, { person: { email: ben }, accountId: 'Comp-1' });
  app.now = () => Date.now() + 86_400_000;
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ mailed: 0 });
});

test('an update mail says on which day a meeting is, and each new task once', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const on = { entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1', status: 'open' };
  const meetingStart = new Date(Date.now() + 3 * 86_400_000).toISOString();
  await app.store.put('activity', { id: 'met', activityType: 'meeting', subject: 'Site visit', meetingStart, ...on });
  const subject = `Draw the cold room ${'with its doors, '.repeat(10)}and send it`;
  await app.store.put('activity', { id: 'theirs', activityType: 'task', subject, assignee: 'Ben Ash', ...on });
  await app.api(routes.refreshWorkZones, {});
  app.now = () => Date.now() + 5 * 3_600_000;
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ mailed: 1 });
  const [text = ''] = String(world.smtp.deliveries[0]?.source).split('text/html');
  expect(text).toContain(`Meeting booked: Site visit, ${dayText(meetingStart)}`);
  expect(text.split('Draw the cold room')).toHaveLength(2);
});

test('after a backup was put back, readers are mailed what changes from then on', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const meet = (id: string): Promise<unknown> =>
    app.store.put('activity', {
      id,
      activityType: 'meeting',
      subject: id,
      meetingStart: new Date(Date.now() + 3 * 86_400_000).toISOString(),
      entityType: 'company',
      entityId: 'Comp-1',
      companyId: 'Comp-1',
      status: 'open',
    });
  await meet('Site visit');
  await app.api(routes.refreshWorkZones, {});
  app.store.restoredAt = Date.now();
  app.now = () => Date.now() + 5 * 3_600_000;
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ mailed: 0 });
  await meet('Cold room');
  await app.api(routes.refreshWorkZones, {});
  app.now = () => Date.now() + 10 * 3_600_000;
  expect(await app.api(routes.refreshWorkZones, {})).toMatchObject({ mailed: 1 });
  expect(String(world.smtp.deliveries[0]?.source)).not.toContain('Site visit');
});

test('a file that a reader left is filed once on its account, and their demo plan lands whole', async () => {
  await using world = await startWorld(features, people);
  const [app] = world.installs;
  await share(app);
  const { ask, send } = openPage(app, ben);
  const { id } = await app.use(workZones).upsert({ email: ben, title: 'Sales engineer' });
  const brief = { whatTheyDo: [{ text: 'Freezes cod' }], priorities: [{ text: 'Less waste' }] };
  await app.store.put('account_brief', { id: briefIdOf('Comp-1'), ...brief } as never);
  await app.api(routes.publishWorkZone, { id });
  // The owner edits the plan that the reader sees, also before one is written.
  const drafted = '### Their business\n- Freezes cod\n\n### Show how it helps with\n- Less waste';
  expect(await app.api(demoPlan, { companyId: 'Comp-1' })).toMatchObject({ text: drafted, source: '' });
  const b64 = Buffer.from('Doors;2').toString('base64');
  const file = { name: '../../Doors.csv', mime: 'text/csv', b64, name_by: 'Ben Ash' };
  const { h = '' } = await ask('roomDrop', { ...file, about: 'account:Comp-1' });
  await ask('roomDrop', { ...file, about: 'account:Comp-2' });
  const plan = `### Show\n- ${'The alarm, and who it wakes. '.repeat(400)}`;
  for (const part of planParts(plan)) await send('wz_plan', { ...part, accountId: 'Comp-1', key: 'f1' });
  await pull(app, ben);

  expect(await (await app.request(`/api/work-zone/drop?id=${id}&h=${h}`)).text()).toBe('Doors;2');
  expect(await app.api(routes.saveDrop, { id, h, accountId: 'Comp-8' })).toMatchObject({ ok: false });
  const answers = await Promise.all([1, 2].map(() => app.api(routes.saveDrop, { id, h, accountId: 'Comp-1' })));
  expect(answers.filter(({ ok }) => ok)).toHaveLength(1);
  expect(await app.store.find('document', { entityId: 'Comp-1' })).toMatchObject([{ filename: expect.stringMatching(/^[^/]*Doors.csv$/) }]);
  // The same file was left on another account too.
  expect(app.use(workZones).find(ben)?.drops).toMatchObject([{ saved: true, cid: 'Comp-1' }, { cid: 'Comp-2' }]);
  expect(await app.api(routes.saveDrop, { id, h, accountId: 'Comp-2' })).toMatchObject({ ok: true });
  // What the page tells beside the plan, and no reader sends back, stays with it.
  const text = `### Their business\n- Freezes cod\n\n${plan.trim()}`;
  expect(await app.api(demoPlan, { companyId: 'Comp-1' })).toMatchObject({ text, source: 'edited', by: 'Ben Ash' });
});
