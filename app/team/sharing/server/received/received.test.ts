import { expect, onTestFinished, test } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { chatInbox, sendToRoom } from '#ai/chat/shared/conversations.ts';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { startTeam } from '../../../../../services/cloud/testing-team.ts';
import { enroll, verify } from '../../shared/transport-routes.ts';
import { createRoom as shareAccount } from '../../shared/share-routes.ts';
import { acceptConnection, declineConnection, requestConnection, syncConnections } from '../../shared/connections.ts';
import {
  acceptItem,
  createShare,
  dismissShare,
  markRead,
  newVersion,
  sharedFeed,
  shareInbox,
  shareStatus,
  takeBackShares,
} from '../../shared/received.ts';
import { transport } from '../door.ts';
import { _suExtractMessage } from './feed.ts';
import { receivedKinds } from './items.ts';

const [annAt, benAt, cyAt] = ['ann@quill.example', 'ben@birch.example', 'cy@other.example'];

async function takeIn(...apps: TestApp[]): Promise<void> {
  for (const app of apps) await app.use(transport).takeIn({ fresh: true });
}
async function send(from: TestApp, to: TestApp, entityType: string, payload: object): Promise<string> {
  await askSelf(from, createShare, {
    toEmail: to.loadConfig().userEmail ?? '',
    entityType,
    entityId: 'x',
    entityLabel: 'It',
    payload,
    password: 'hunter2',
  });
  return (await askSelf(to, shareInbox, {})).items[0]?.id ?? '';
}

test('a shared record lights the signal, is added once, and what was dismissed stays away', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  const ida = { id: 'theirs', companyId: 'their-company', firstName: 'Ida', email: 'ida@marsvik.no', directPhone: '+47 555 01' };
  const id = await send(ann, ben, 'contact', ida);
  expect(JSON.stringify(await ben.use(transport).shareHubPull(benAt, { all: true }))).not.toContain('hunter2');
  const { latestShareAt: seenAt, ...light } = await askSelf(ben, shareStatus, {});
  expect(light).toMatchObject({ green: true, count: 1 });
  await ben.api(markRead, { seenAt });
  expect(await ben.api(shareStatus, {})).toMatchObject({ green: false, count: 0, red: false });
  await ben.api(newVersion, { version: '2.0.0' });
  expect(await ben.api(shareStatus, {})).toMatchObject({ red: true, updateVersion: '2.0.0' });

  expect(await Promise.all([ben.api(acceptItem, { id }), ben.api(acceptItem, { id })])).toMatchObject([
    { createdNew: true },
    { ok: false },
  ]);
  expect(await ben.api(acceptItem, { id: await send(ann, ben, 'contact', { ...ida, email: 'IDA@marsvik.no' }) })).toMatchObject({
    createdNew: false,
  });
  expect(JSON.stringify(ben.store.getAll('contact'))).not.toContain('their');
  expect(ben.store.getAll('contact')).toMatchObject([{ directPhone: '+47 555 01' }]);
  expect(await ben.api(syncConnections, {})).toMatchObject({ accepted: [{ withEmail: annAt }] });

  const steps = [
    { stepNum: 1, followupId: 'f1' },
    { stepNum: 2, followupId: 'f1' },
  ];
  const payload = {
    sequence: { id: 's', name: 'Thaw', fromAccount: annAt, steps, archived: true },
    templates: [{ id: 'f1', name: 'First', archived: true }],
  };
  const { entityId } = await askSelf(ben, acceptItem, { id: await send(ann, ben, 'sequence', payload) });
  const sequence = ben.store.get('sequence', entityId);
  // Its lists would hide it.
  expect([sequence, ...ben.store.getAll('followup')].some((one) => one?.archived)).toBe(false);
  expect([sequence?.fromAccount, sequence?.steps?.map(({ followupId = '' }) => ben.store.get('followup', followupId)?.name)]).toEqual([
    undefined,
    ['First', 'First'],
  ]);

  await ann
    .use(transport)
    .shareHubPush({ kind: 'shared_item', id: 'bad', toEmail: benAt, entityType: 'connection', payload: { withEmail: cyAt } });
  await takeIn(ben);
  expect(await ben.api(acceptItem, { id: 'bad' })).toMatchObject({ ok: false });
  // It came in after the user had seen the others.
  expect(await ben.api(dismissShare, { all: true, ids: ['seen'] })).toEqual({ ok: true, removed: 0 });
  expect(await ben.api(dismissShare, { all: true })).toEqual({ ok: true, removed: 1 });
  ((await ben.use(transport)._transportSeen()) as Set<string>).clear();
  expect([await ben.api(shareInbox, {}), ben.store.count('shared_update')]).toMatchObject([{ items: [] }, 0]);
});

test('whatever the fields of a shared record hold, those of the user’s own hold what every list can read', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const kept = {
    opportunity: { name: 7, company: 2026, stage: ['Proposal'], stageHistory: [null], amount: 1200 },
    activity: { subject: {}, activityType: true, date: 5 },
    followup: { name: { first: 'Hello' }, subject: 7, body: 'Hello' },
  };
  for (const [id, payload] of Object.entries(kept)) {
    await app.store.put('shared_with_me', { id, entityType: id, entityId: '', entityLabel: '', payload, fromEmail: annAt, fromName: '' });
    expect(await app.api(acceptItem, { id })).toMatchObject({ ok: true });
  }
  expect(app.store.getAll('opportunity')).toMatchObject([{ name: '7', company: '2026', amount: 1200 }]);
  for (const path of ['/api/activities', '/api/opps/open-table', '/api/pipeline/analytics', '/api/followup-templates'])
    expect([path, (await app.request(path)).status]).toEqual([path, 200]);
});

test('a record that is shared again before it was added waits once, as it is now', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  for (const phone of ['+47 555 01', '+47 555 02']) await send(ann, ben, 'contact', { firstName: 'Ida', phone });
  const { items } = await askSelf(ben, shareInbox, {});
  expect([items.length, await ben.api(shareStatus, {})]).toMatchObject([1, { count: 1 }]);
  await ben.api(acceptItem, { id: items[0]?.id ?? '' });
  expect(ben.store.getAll('contact')).toMatchObject([{ phone: '+47 555 02' }]);
});

test('a shared person joins the account of that name, be it a partner', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await ben.store.put('partner', { id: 'Part-1', name: 'Coldline' });
  for (const company of ['Marsvik', 'Coldline'])
    await ben.api(acceptItem, { id: await send(ann, ben, 'contact', { name: 'Ida', email: `ida@${company}.example`, company }) });
  const joined = ben.store.getAll('contact').map(({ companyId, partnerId }) => [companyId, partnerId]);
  expect(joined).toEqual([
    ['Comp-1', undefined],
    [undefined, 'Part-1'],
  ]);
});

test('two people of one name at two companies stay two, though neither company is on file', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  for (const type of ['lead', 'contact'] as const) {
    const isNew: unknown[] = [];
    for (const company of ['Marsvik', 'Coldline', 'coldline'])
      isNew.push((await askSelf(ben, acceptItem, { id: await send(ann, ben, type, { name: 'Jo Berg', company }) })).createdNew);
    expect(isNew).toEqual([true, true, false]);
  }
});

test('who adds a person or a deal that they have gets what they lacked of it; this year’s renewal is none of last year’s', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Käserei Müller' });
  await ben.store.put('contact', { id: 'eva', firstName: 'Eva', lastName: 'Weiß', companyId: 'Comp-1' });
  await ben.store.put('contact', { id: 'jo', firstName: 'Jo', lastName: 'Berg', email: 'jo@mueller.example', companyId: 'Comp-1' });
  await ben.store.put('opportunity', { id: 'last', name: 'Renewal', stage: 'Closed Won', companyId: 'Comp-1' });
  const company = 'Käserei Müller GmbH';
  const shares: [string, object][] = [
    ['contact', { firstName: 'Dr. Eva', lastName: 'Weiß', email: 'eva@mueller.example', mobile: '+49 170 1', company }],
    ['contact', { firstName: 'Jo', lastName: 'Berg', email: 'jo.berg@mueller.example', company }],
    ['opportunity', { name: 'Renewal', stage: 'Proposal', company }],
    ['opportunity', { name: 'Renewal', stage: 'Proposal', amount: 900, company }],
  ];
  const isNew: unknown[] = [];
  for (const [type, payload] of shares)
    isNew.push((await askSelf(ben, acceptItem, { id: await send(ann, ben, type, payload) })).createdNew);
  expect(isNew).toEqual([false, true, true, false]);
  expect(ben.store.get('contact', 'eva')).toMatchObject({ firstName: 'Eva', email: 'eva@mueller.example', mobile: '+49 170 1' });
  expect(ben.store.getAll('opportunity')).toMatchObject([{ id: 'last' }, { stage: 'Proposal', amount: 900 }]);
});

test('what is added before its account, or its person, joins them once they are added', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  const shares: [string, object][] = [
    ['opportunity', { name: 'Freezers', company: 'Marsvik', contactEmail: 'ida@marsvik.example' }],
    ['contact', { name: 'Ida', email: 'ida@marsvik.example', company: 'Marsvik' }],
    ['company', { name: 'Marsvik' }],
  ];
  for (const [type, payload] of shares) await askSelf(ben, acceptItem, { id: await send(ann, ben, type, payload) });
  const [[company], [person], [deal]] = [ben.store.getAll('company'), ben.store.getAll('contact'), ben.store.getAll('opportunity')];
  expect(person).toMatchObject({ companyId: company?.id });
  expect(deal).toMatchObject({ companyId: company?.id, contactId: person?.id });
});

test('a template or a sequence that says something new is added beside the user’s own of its name, and replaces the copy that the sender corrects', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ben.store.put('followup', { id: 'own', name: 'First', subject: 'Ours', body: 'Hello' });
  const first = { id: 'f1', name: 'First', subject: 'Theirs', body: 'Hello' };
  const thaw = { id: 's', name: 'Thaw', steps: [{ stepNum: 1, followupId: 'f1' }] };
  const shares: [string, object][] = [
    ['followup', first],
    ['followup', first],
    ['followup', { ...first, body: 'Hello again' }],
    ['sequence', { sequence: thaw, templates: [first] }],
    ['sequence', { sequence: thaw, templates: [first] }],
    ['sequence', { sequence: thaw, templates: [{ ...first, subject: 'Better' }] }],
  ];
  const isNew: unknown[] = [];
  for (const [type, payload] of shares) {
    const answer = await askSelf(ben, acceptItem, { id: await send(ann, ben, type, payload) });
    isNew.push(answer.createdNew);
  }
  expect(isNew).toEqual([true, false, false, true, false, false]);
  const words = (): unknown[] => ben.store.getAll('followup').map(({ subject, body }) => [subject, body]);
  // The sequence has a copy of its own.
  expect(words()).toEqual([
    ['Ours', 'Hello'],
    ['Better', 'Hello'],
    ['Better', 'Hello'],
  ]);
  // What the user has written in their copy stays.
  const [, copy] = ben.store.getAll('followup');
  await ben.store.patch('followup', copy!.id, { body: 'Hello, dear' });
  await askSelf(ben, acceptItem, { id: await send(ann, ben, 'followup', { ...first, body: 'Good day' }) });
  expect(words()).toEqual([
    ['Ours', 'Hello'],
    ['Better', 'Hello, dear'],
    ['Theirs', 'Good day'],
  ]);
});

test('a record that goes by its id is whole, but for what its owner’s side thinks of it', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ann.store.put('company', { id: 'mars', companyName: 'Marsvik', companyPhone: '555', rating: 'secret' });
  const item = { entityType: 'company', entityId: 'mars', entityLabel: 'Marsvik', payload: null };
  await askSelf(ann, createShare, { ...item, toEmail: `Ben Harbor <${benAt}>` });
  const [share] = (await askSelf(ben, shareInbox, {})).items;
  await ann.store.put('contact', { id: 'ida', name: 'Ida', companyId: 'mars' });
  await askSelf(ann, createShare, { ...item, entityType: 'contact', entityId: 'ida', toEmail: benAt });
  const [person] = (await askSelf(ben, shareInbox, {})).items;
  expect(ben.store.get('shared_with_me', person!.id)?.payload).toMatchObject({ name: 'Ida', company: 'Marsvik' });
  const astray = await askSelf(ann, createShare, { ...item, toEmail: 'bem@birch.example' });
  const back = { ids: [astray.id] };
  expect([astray.waiting, await ann.api(takeBackShares, back), await ann.api(takeBackShares, back)]).toMatchObject([
    true,
    { removed: 1 },
    { removed: 0 },
  ]);
  const { payload = {} } = ben.store.get('shared_with_me', share!.id)!;
  expect(payload).toMatchObject({ companyName: 'Marsvik', companyPhone: '555' });
  expect(payload).not.toHaveProperty('rating');
});

test('a zone is taken back by who shared it, and by nobody else', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  await takeIn(ben);
  await ben.api(acceptItem, {
    id: await send(ann, ben, 'zone', { roomToken: 't', title: 'Plan', subjectId: 'mars', url: 'javascript:alert(1)' }),
  });
  await ben.store.put('prospect_room', { id: 'own', roomToken: 't' });
  for (const [from, left] of [
    [cy, [{ teamZone: true, subjectId: 'mars', url: '' }, { id: 'own' }]],
    [ann, [{ id: 'own' }]],
  ] as const) {
    await from.use(transport).shareHubPush({ kind: 'zone_unshare', id: `u${left.length}`, toEmail: benAt, roomToken: 't' });
    await takeIn(ben);
    expect(ben.store.getAll('prospect_room')).toMatchObject(left);
  }
  // Shared anew, it stays, though the hub sends again what ended the first time.
  await ben.store.remove('prospect_room', 'own');
  await ben.api(acceptItem, { id: await send(ann, ben, 'zone', { roomToken: 't', title: 'Plan' }) });
  await receivedKinds['zone_unshare']?.take({ kind: 'zone_unshare', id: 'u1', toEmail: benAt, fromEmail: annAt, roomToken: 't' }, ben);
  expect(ben.store.getAll('prospect_room')).toMatchObject([{ teamZone: true }]);
});

test('who gets another address goes on talking in the same chat, and misses nothing that was on its way', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  await takeIn(ann, ben);
  await ann.api(requestConnection, { toEmail: benAt });
  await takeIn(ben);
  const { roomId } = await askSelf(ben, acceptConnection, { fromEmail: annAt });
  await takeIn(ann);
  await askSelf(ben, sendToRoom, { roomId, text: 'On its way' });
  // Only the relay says who had which address.
  await cy.use(transport).shareHubPush({ kind: 'connect_decline', id: 'c', toEmail: benAt, fromWas: [annAt] });
  await takeIn(ben);
  expect(ben.store.getAll('connection')).toMatchObject([{ withEmail: annAt }]);
  const email = 'ann@new.example';
  await askSelf(ann, enroll, { email });
  const [, code = ''] = /code is (\d{6})/.exec(world.smtp.deliveries.at(-1)!.source.toString())!;
  await askSelf(ann, verify, { email, code });
  await takeIn(ann, ben, ann);
  expect(ben.store.getAll('connection')).toMatchObject([{ withEmail: email, status: 'accepted', roomId }]);
  await askSelf(ben, sendToRoom, { roomId, text: 'Still you?' });
  await takeIn(ann);
  await askSelf(ann, sendToRoom, { roomId, text: 'Still me' });
  await takeIn(ben);
  expect([ann, ben].map(({ store }) => [store.count('room_chat'), store.count('shared_room')])).toEqual([
    [3, 1],
    [3, 1],
  ]);
});

test('what somebody writes at a second computer, which still has their old address, counts as theirs', async () => {
  await using world = await startWorld(features, [annAt, annAt, benAt]);
  const [ann, second, ben] = world.installs;
  await takeIn(ann, second, ben);
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Isfjord' });
  const recipientMeta = [{ id: `invite:${annAt}`, email: annAt, name: 'Ann', label: '', invite: false }];
  const about = { rootType: 'company', rootId: 'Comp-1', includeContactIds: [], recipientContactIds: [], message: '', draft: false };
  await askSelf(ben, shareAccount, { ...about, recipientMeta });
  await takeIn(ann, second);
  const [{ id: roomId = '' } = {}] = second.store.getAll('shared_room');
  const email = 'ann@new.example';
  await askSelf(ann, enroll, { email });
  const [, code = ''] = /code is (\d{6})/.exec(world.smtp.deliveries.at(-1)!.source.toString())!;
  await askSelf(ann, verify, { email, code });
  await takeIn(ann, ben);
  await askSelf(second, sendToRoom, { roomId, text: 'From my other desk' });
  await takeIn(ben);
  expect(ben.store.getAll('room_chat')).toMatchObject([{ text: 'From my other desk', authorEmail: email }]);
});

test('two people connect, talk, part and connect again; an acceptance that nobody asked for connects nobody', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  await takeIn(ann, ben, cy);
  await cy.use(transport).shareHubPush({ kind: 'connect_accept', id: 'c', toEmail: benAt });
  expect(await ann.api(requestConnection, { toEmail: `Ben <${benAt.toUpperCase()}>` })).toEqual({ ok: true, sent: true });
  await takeIn(ben);
  expect(await ben.api(syncConnections, {})).toMatchObject({ accepted: [], pendingIn: [{ withEmail: annAt, withName: 'Ann' }] });
  const told = async (): Promise<unknown> => ben.api(sharedFeed, {});
  expect(await told()).toMatchObject({ updates: [{ category: 'Asks to chat with you', ownerName: 'Ann', read: false }] });
  const { roomId } = await askSelf(ben, acceptConnection, { fromEmail: annAt });
  expect(await told()).toMatchObject({ updates: [] });
  await askSelf(ben, sendToRoom, { roomId, text: 'Hi' });
  await takeIn(ann);
  expect([await ann.api(requestConnection, { toEmail: benAt }), ann.store.count('room_chat')]).toMatchObject([
    { already: true, roomId },
    1,
  ]);

  await ann.api(declineConnection, { fromEmail: benAt });
  await takeIn(ben);
  expect(await ben.api(sendToRoom, { roomId, text: 'Still there?' })).toMatchObject({ ok: false });
  await ben.api(requestConnection, { toEmail: annAt });
  await takeIn(ann);
  expect(await ann.api(requestConnection, { toEmail: benAt })).toEqual({ ok: true, accepted: true, roomId });
  expect([ann.store.count('connection'), ann.store.get('shared_room', roomId)?.deleted]).toEqual([1, undefined]);
});

test('whoever was given an account may write to its owner at once; a stranger asks first', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  await takeIn(ann, ben, cy);
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Isfjord' });
  const recipientMeta = [{ id: `invite:${benAt}`, email: benAt, name: 'Ben', label: '', invite: false }];
  const about = { rootType: 'company', rootId: 'Comp-1', includeContactIds: [], recipientContactIds: [], message: '', draft: false };
  await askSelf(ann, shareAccount, { ...about, recipientMeta });
  for (const guest of [ben, cy]) await guest.api(requestConnection, { toEmail: annAt });
  await takeIn(ann, ben);
  expect(await ann.api(syncConnections, {})).toMatchObject({ accepted: [{ withEmail: benAt }], pendingIn: [{ withEmail: cyAt }] });
  expect(await ben.api(requestConnection, { toEmail: annAt })).toMatchObject({ already: true });
});

test.each([
  [{ details: { field: 'Seats', newValue: 0 } }, 'Seats → 0'],
  [{ details: { sequenceName: 'Thaw' }, message: 'Own' }, 'Sequence: Thaw'],
  [{ details: {}, message: 'Own' }, 'Own'],
])('the message of the alert %j', (row, message) => {
  expect(_suExtractMessage({ id: '', ...row })).toBe(message);
});

test('who works at two computers has the whole conversation with a colleague at both', async () => {
  await using team = await startTeam([annAt, 'ben@quill.example', 'ben@quill.example']);
  const [ann, desk, laptop] = team.installs;
  const { roomId = '' } = (await desk.api(requestConnection, { toEmail: annAt })) as { roomId?: string };
  await takeIn(ann, desk, laptop);
  await ann.api(sendToRoom, { roomId, text: 'Lunch?' });
  await takeIn(desk, laptop);
  await desk.api(sendToRoom, { roomId, text: 'At one' });
  await takeIn(desk, laptop, ann);
  for (const app of team.installs)
    expect(
      app.store
        .getAll('room_chat')
        .map(({ text }) => text)
        .toSorted(),
    ).toEqual(['At one', 'Lunch?']);
  expect(await laptop.api(chatInbox, {})).toMatchObject({ threads: [{ roomId, unread: 0 }] });
});
