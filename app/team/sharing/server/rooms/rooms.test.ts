import { expect, test, vi } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { retries } from '#core/server/retries.ts';
import type { TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { chatInbox, readChat, sendToRoom } from '#ai/chat/shared/conversations.ts';
import { companyCore } from '#book/companies/shared/company-core.ts';
import { _splitTech, oldTechText } from '#book/companies/shared/tech-stack.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { convertLead } from '#book/leads/shared/convert.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { features } from '#features.server.ts';
import { changeOrg } from '#team/organization/shared/routes.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { exchange, notedDown, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { removeRoomItem } from '../../shared/room-view.ts';
import { editableFields } from '../../shared/room-words.ts';
import * as routes from '../../shared/share-routes.ts';
import { transport } from '../door.ts';
import { _suExtractMessage } from '../received/feed.ts';

const [annAt, benAt, cyAt] = ['ann@quill.example', 'ben@birch.example', 'cy@other.example'];

async function takeIn(...apps: TestApp[]): Promise<void> {
  for (const app of apps) await app.use(transport).takeIn({ fresh: true });
}
const notesOf = (app: TestApp): unknown[] => app.store.getAll('note').map(({ text }) => text);
const labelsIn = (app: TestApp, roomId: string): unknown[] | undefined =>
  app.store.get('shared_room', roomId)?.nodes?.flatMap(({ share, label }) => (share === 'shared' ? [label] : []));
const pushNote = (app: TestApp, roomId: string, text: string, id = text): Promise<unknown> =>
  askSelf(app, routes.pushRoomItem, { roomId, entityType: 'note', record: { id, text } });

/** Ann shares Marsvik, with one of its people, with Ben. */
async function shared(installs: readonly [TestApp, TestApp, TestApp], draft = false, email = benAt): Promise<string> {
  const [ann, ben] = installs;
  await takeIn(...installs);
  await ann.store.put('company', {
    id: 'mars',
    companyName: 'Marsvik',
    companyUrl: 'https://www.marsvik.no/en',
    companyCity: 'Bodø',
    rating: 'secret',
  });
  await ann.api(companyCore, { id: 'mars', fields: { companyTechStack: { ERP: 'Tidebook, Nordlog' } } });
  await ann.store.put('contact', { id: 'ida', firstName: 'Ida', email: 'ida@marsvik.no', companyId: 'mars' });
  const recipientMeta = [{ id: `invite:${email}`, label: 'Ben', email, name: 'Ben', invite: true }];
  const request = {
    rootType: 'company',
    rootId: 'mars',
    includeContactIds: ['ida'],
    recipientContactIds: [],
    recipientMeta,
    message: 'Look',
    draft,
  };
  const { roomId, ...sent } = await askSelf(ann, routes.createRoom, request);
  expect(sent).toMatchObject({ sentTo: draft ? 0 : 1, mailErrors: [] });
  await takeIn(ben);
  return roomId;
}

test('what the owner changes on the record itself shows at the others, who keep what they corrected and see nothing that is not shared', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  const shownAt = (app: TestApp): unknown => app.store.get('shared_room', roomId)?.nodes?.[0]?.payload;
  await ben.api(routes.updateRoot, { roomId, fields: { companyCity: 'Oslo' } });
  await takeIn(ann);
  for (const change of [{ companyPhone: '555 0101', rating: 'still secret' }, { companyZip: '8001' }])
    void ann.store.patch('company', 'mars', change);
  await vi.waitFor(async () => {
    await takeIn(ben);
    expect(shownAt(ben)).toMatchObject({ companyPhone: '555 0101', companyZip: '8001', companyCity: 'Oslo' });
  });
  expect(JSON.stringify(shownAt(ben))).not.toContain('secret');
  await ann.store.patch('company', 'mars', { companyName: 'Marsvik Seafood', companyPhone: '' });
  await vi.waitFor(async () => {
    await takeIn(ben);
    expect(ben.store.get('shared_room', roomId)).toMatchObject({ title: 'Marsvik Seafood' });
  });
  expect(shownAt(ben)).toMatchObject({ companyPhone: '' });
});

test('an account is shared, copied once, and its notes and edits reach the other side', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  expect(JSON.stringify(ben.store.get('shared_room', roomId))).not.toContain('secret');
  await ben.store.put('company', { id: 'longer', companyName: 'Not it', companyUrl: 'https://notmarsvik.no' });
  await ben.store.put('company', { id: 'same', companyName: 'Fish people', companyUrl: 'marsvik.no' });
  await pushNote(ann, roomId, 'Before');
  const record = { id: 'logger', name: 'Loggers', contactName: 'Ida', contactEmail: 'ida@marsvik.no' };
  await askSelf(ann, routes.pushRoomItem, { roomId, entityType: 'opportunity', record: { ...record, value: '$1.2M' } });
  const unread = { id: 'unread', name: 'Gateways', value: 'a lot' };
  expect(await ann.api(routes.pushRoomItem, { roomId, entityType: 'opportunity', record: unread })).toMatchObject({ ok: false });
  await takeIn(ben);
  const accept = { roomId, copyToOwn: true, merge: true };
  expect(await ben.api(routes.acceptRoom, accept)).toMatchObject({ result: { accountsCreated: 0, accountsMerged: 1, contacts: 1 } });
  await ben.api(routes.acceptRoom, accept);
  expect(ben.store.get('company', 'same')).toMatchObject({ companyName: 'Fish people', companyCity: 'Bodø', sharedBy: annAt });
  expect(_splitTech(oldTechText({ ...ben.store.get('company', 'same') }))).toEqual(['Tidebook', 'Nordlog']);
  expect(ben.store.getAll('contact').map(({ email, companyId }) => [email, companyId === 'same'])).toEqual([
    ['ida@marsvik.no', true],
    [annAt, false],
  ]);
  const [ida] = ben.store.getAll('contact');
  expect(ben.store.getAll('opportunity')).toMatchObject([{ name: 'Loggers', amount: 1_200_000, companyId: 'same', contactId: ida?.id }]);
  expect(await ben.api(routes.ownedRecord, { roomId })).toMatchObject({ owned: { id: 'same' } });

  // Ann sends the whole room on hearing of the acceptance, before she has seen this note.
  await pushNote(ben, roomId, 'Called', 'n1');
  await pushNote(ben, roomId, 'Called twice', 'n1');
  await ben.api(routes.updateRoot, { roomId, fields: { companyCity: 'Oslo' } });
  await ann.api(routes.updateRoot, { roomId, fields: { companyPhone: '555' } });
  expect(await ben.api(routes.updateRoot, { roomId, fields: { companyEmployees: 'a few hundred' } })).toMatchObject({ ok: false });
  expect(await ben.api(routes.updateRoot, { roomId, fields: { companyName: ' ' } })).toMatchObject({ ok: false });
  await takeIn(ann, ben);
  for (const app of [ann, ben]) {
    expect(notesOf(app)).toEqual(['Before', 'Called twice']);
    expect(app.store.getAll('note')[1]).toMatchObject({ sharedRoomIds: [roomId], sharedToRoom: true });
    expect(app.store.get('shared_room', roomId)).toMatchObject({ collaborators: [{ status: 'accepted' }] });
    expect(app.store.get('shared_room', roomId)?.nodes?.[0]?.payload).toMatchObject({ companyCity: 'Oslo', companyPhone: '555' });
  }
  const idOf = (label: string): string => ben.store.get('shared_room', roomId)?.nodes?.find((node) => node.label === label)?.id ?? '';
  expect(await ben.api(removeRoomItem, { roomId, nodeId: idOf('Before') })).toMatchObject({ ok: false });
  await ben.api(removeRoomItem, { roomId, nodeId: idOf('Called twice') });
  await askSelf(ben, sendToRoom, { roomId, text: 'Hello' });
  await takeIn(ann);
  expect([notesOf(ann), notesOf(ben)]).toEqual([['Before'], ['Before']]);
  expect(await ann.api(routes.roomChat, { roomId })).toMatchObject({ messages: [{ text: 'Hello', authorEmail: benAt }] });
});

test('whoever is on file by the name of an account belongs to it once that is copied', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [, ben] = world.installs;
  const roomId = await shared(world.installs);
  await ben.store.put('contact', { id: 'card', firstName: 'Olav', company: 'Marsvik' });
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  expect(ben.store.get('contact', 'card')).toMatchObject({ companyId: ben.store.getAll('company')[0]?.id });
});

test('a message that comes late is unread, though the user has written and read since it was written', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await askSelf(ben, sendToRoom, { roomId, text: 'Don’t send it yet' });
  await askSelf(ann, sendToRoom, { roomId, text: 'It goes out now' });
  await ann.api(readChat, { roomId });
  await takeIn(ann);
  expect(await ann.api(chatInbox, {})).toMatchObject({ unread: 1, threads: [{ lastText: 'Don’t send it yet' }] });
  expect(await ann.api(routes.roomChat, { roomId })).toMatchObject({
    messages: [{ text: 'It goes out now' }, { text: 'Don’t send it yet' }],
  });
  await ann.api(readChat, { roomId });
  expect(await ann.api(chatInbox, {})).toMatchObject({ unread: 0 });
});

test('a note that is deleted or kept to the team later leaves the account that it was shared in', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  for (const text of ['Open', 'Kept', 'Gone', 'By hand']) {
    const note = await ann.store.put('note', { id: text, entityType: 'company', entityId: 'mars', text, internal: text === 'By hand' });
    await askSelf(ann, routes.pushRoomItem, { roomId, entityType: 'note', record: { ...note } });
  }
  await ann.store.patch('note', 'Kept', { internal: true });
  await ann.store.remove('note', 'Gone');
  await vi.waitFor(async () => {
    await takeIn(ben);
    expect(labelsIn(ben, roomId)).toEqual(['Marsvik', 'Ida', 'Open', 'By hand']);
  });
});

test('a note that was shared without a network and taken out again reaches nobody later', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await world.restartCloud(() => pushNote(ben, roomId, 'By mistake'));
  const { id = '' } = ben.store.get('shared_room', roomId)?.nodes?.find(({ label }) => label === 'By mistake') ?? {};
  expect(await ben.api(removeRoomItem, { roomId, nodeId: id })).toMatchObject({ ok: true });
  const later = ben.now() + 7_200_000;
  ben.now = () => later;
  await ben.use(retries).tryDue();
  await takeIn(ann);
  expect(labelsIn(ann, roomId)).toEqual(['Marsvik', 'Ida']);
});

test('a message that is written without a network says whom it has not reached, and reaches them later', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await world.restartCloud(async () =>
    expect(await ben.api(sendToRoom, { roomId, text: 'On the train' })).toMatchObject({ ok: true, failed: [annAt] }),
  );
  await ben.use(retries).tryDue();
  expect(await ben.api(sendToRoom, { roomId, text: 'Back again' })).not.toHaveProperty('failed');
  await takeIn(ann);
  expect(await ann.api(routes.roomChat, { roomId })).toMatchObject({ messages: [{ text: 'On the train' }, { text: 'Back again' }] });
});

test('the people of a shared partner work there in the copy, too', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ann.store.put('partner', { id: 'agency', name: 'Agency' });
  await ann.store.put('contact', { id: 'ida', firstName: 'Ida', partnerId: 'agency' });
  const recipientMeta = [{ id: '', label: '', email: benAt, name: 'Ben', invite: false }];
  const about = { rootType: 'partner', rootId: 'agency', includeContactIds: ['ida'], recipientContactIds: [], recipientMeta };
  const { roomId } = await askSelf(ann, routes.createRoom, { ...about, message: '', draft: false });
  await takeIn(ben);
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true });
  const [partner] = ben.store.getAll('partner');
  expect(ben.store.getAll('contact')[0]).toMatchObject({ firstName: 'Ida', partnerId: partner?.id, partnerName: 'Agency' });
});

test('a deal that is shared by itself joins the account of that name in the copy, and the same deal there', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ann.store.put('company', { id: 'mars', companyName: 'Marsvik' });
  await ann.store.put('contact', { id: 'ben', firstName: 'Ben', email: benAt, company: 'Birch' });
  await ben.store.put('company', { id: 'fish', companyName: 'Marsvik' });
  await ben.store.put('opportunity', { id: 'known', name: 'Cold room', companyId: 'fish' });
  const recipientMeta = [{ id: '', label: '', email: benAt, name: 'Ben', invite: false }];
  for (const name of ['Cold room', 'Trucks']) {
    const at = { stage: 'Proposal', stageEnteredAt: '2026-05-02T10:00:00.000Z' };
    const { id: rootId } = await ann.store.put('opportunity', { id: name, name, companyId: 'mars', ...at });
    const about = { rootType: 'opportunity', rootId, includeContactIds: [], recipientContactIds: [], recipientMeta };
    const { roomId } = await askSelf(ann, routes.createRoom, { ...about, message: '', draft: false });
    await takeIn(ben);
    // Invited by his address, he is still the Ben on file.
    expect(ann.store.get('shared_room', roomId)?.collaborators).toMatchObject([{ contactId: 'ben', company: 'Birch' }]);
    await ben.api(routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  }
  expect(ben.store.getAll('opportunity').map(({ name, companyId }) => [name, companyId])).toEqual([
    ['Cold room', 'fish'],
    ['Trucks', 'fish'],
  ]);
  // How long it has stood in its stage is known there, too, and follows the next move.
  expect((await ben.store.find('opportunity', { name: 'Trucks' }))[0]).toMatchObject({ stageEnteredAt: '2026-05-02T10:00:00.000Z' });
  const { stageEnteredAt } = (await ann.store.patch('opportunity', 'Trucks', { stage: 'Negotiation' }))!;
  await vi.waitFor(async () => {
    await takeIn(ben);
    const [room] = await ben.store.find('shared_room', { rootOriginId: 'Trucks' });
    expect(room?.nodes?.[0]?.payload).toMatchObject({ stage: 'Negotiation', stageEnteredAt });
  });
});

test('a shared list brings its accounts and its people', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  const list = await ann.store.put(tableName('list'), { id: 'fair', name: 'Met at the fair' });
  await ann.store.put('company', { id: 'mars', companyName: 'Marsvik' });
  await ann.store.put('contact', { id: 'ida', firstName: 'Ida', companyId: 'mars' });
  for (const id of ['ida', 'mars']) await ann.store.link(list.id, id);
  const recipientMeta = [{ id: '', label: '', email: benAt, name: 'Ben', invite: false }];
  const about = { rootType: 'list', rootId: list.id, includeContactIds: [], recipientContactIds: [], recipientMeta };
  const { roomId } = await askSelf(ann, routes.createRoom, { ...about, message: '', draft: false });
  await takeIn(ben);
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  const [copy] = await ben.store.find(tableName('list'), {});
  const [company] = await ben.store.find('company', { companyName: 'Marsvik' });
  const [person] = await ben.store.find('contact', { firstName: 'Ida' });
  expect(person).toMatchObject({ companyId: company?.id });
  expect(ben.store.getLinked(copy!.id)).toEqual(expect.arrayContaining([company?.id, person?.id]));
});

test('a person who works elsewhere in the reader’s own book stays there', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [, ben] = world.installs;
  const roomId = await shared(world.installs);
  await ben.store.put('partner', { id: 'agency', name: 'Agency' });
  await ben.store.put('contact', { id: 'own', email: 'ida@marsvik.no', partnerId: 'agency' });
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  const { firstName, partnerId, companyId } = ben.store.get('contact', 'own') ?? {};
  expect([firstName, partnerId, companyId]).toEqual(['Ida', 'agency', undefined]);
});

test('a note that was typed in a shared account is corrected there, leaves it, and stays deleted where a reader deletes it', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true });
  await pushNote(ann, roomId, 'At 40% margin');
  await pushNote(ann, roomId, 'Call them');
  await takeIn(ben);
  const [margin, copy] = [ann.store.getAll('note')[0]!, ben.store.getAll('note')];
  expect(copy.map(({ createdBy }) => createdBy)).toEqual([annAt, annAt]);
  const toldOf = (): unknown[] => ben.store.getAll('shared_update').map((row) => _suExtractMessage(row));
  expect(toldOf()).toEqual(['At 40% margin', 'Call them']);
  await ann.store.patch('note', margin.id, { text: 'A good offer' });
  const again = (app: TestApp, record: object): Promise<unknown> =>
    app.api(routes.pushRoomItem, { roomId, entityType: 'note', record: { ...record } });
  expect(await again(ann, ann.store.get('note', margin.id)!)).toMatchObject({ ok: true });
  expect(await again(ben, copy[1]!)).toMatchObject({ ok: false });
  await takeIn(ben);
  expect([labelsIn(ben, roomId), notesOf(ben), toldOf()]).toEqual([
    ['Marsvik', 'Ida', 'A good offer', 'Call them'],
    ['A good offer', 'Call them'],
    ['A good offer', 'Call them'],
  ]);

  await ben.store.remove('note', copy[1]!.id);
  await ann.store.patch('note', margin.id, { internal: true });
  await vi.waitFor(async () => {
    await takeIn(ben);
    expect([labelsIn(ben, roomId), toldOf()]).toEqual([['Marsvik', 'Ida', 'Call them'], ['Call them']]);
  });
  await askSelf(ann, routes.saveShareSettings, { roomId, sharedFields: ['companyPhone'] });
  await takeIn(ben);
  expect([notesOf(ben), notesOf(ann)]).toEqual([[], ['A good offer', 'Call them']]);
});

test('a press on somebody who is tagged in a shared note opens the reader’s own record of them', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await ben.api(routes.acceptRoom, { roomId, copyToOwn: true });
  const copy = ben.store.getAll('contact').find(({ email }) => email === 'ida@marsvik.no')?.id ?? '';
  await ann.store.put('contact', { id: 'olav', firstName: 'Olav' });
  const tag = (id: string, label: string): object => ({ type: 'contact', id, label });
  const push = (app: TestApp, text: string, ...mentions: object[]): Promise<unknown> =>
    askSelf(app, routes.pushRoomItem, { roomId, entityType: 'note', record: { text, mentions } });
  await push(ann, 'Ask them', tag('ida', 'Ida'), tag('olav', 'Olav'));
  await push(ben, 'I did', tag(copy, 'Ida'));
  await takeIn(ann, ben);
  const tagsAt = async (app: TestApp): Promise<object> => {
    const { nodes } = await askSelf(app, routes.readRoom, { roomId });
    const shown = Object.fromEntries(
      nodes.flatMap(({ entityType, label, payload }) => (entityType === 'note' ? [[label, payload?.['mentions']]] : [])),
    );
    expect(Object.fromEntries(app.store.getAll('note').map(({ text, mentions }) => [text, mentions]))).toEqual(shown);
    return shown;
  };
  expect(await tagsAt(ann)).toEqual({ 'Ask them': [tag('ida', 'Ida'), tag('olav', 'Olav')], 'I did': [tag('ida', 'Ida')] });
  expect(await tagsAt(ben)).toEqual({ 'Ask them': [tag(copy, 'Ida'), 'Olav'], 'I did': [tag(copy, 'Ida')] });
});

test('what the others write of a lead goes to the contact that it became', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ann.store.put('lead', { id: 'lead', name: 'Ida Nor', email: 'ida@marsvik.no' });
  const recipientMeta = [{ id: `invite:${benAt}`, label: 'Ben', email: benAt, name: 'Ben', invite: true }];
  const request = {
    rootType: 'lead',
    rootId: 'lead',
    includeContactIds: [],
    recipientContactIds: [],
    recipientMeta,
    message: '',
    draft: false,
  };
  const { roomId } = await askSelf(ann, routes.createRoom, request);
  await takeIn(ben);
  const { contactId } = await askSelf(ann, convertLead, { leadId: 'lead' });
  await pushNote(ben, roomId, 'Call her');
  await takeIn(ann);
  expect(ann.store.getAll('note')).toMatchObject([{ text: 'Call her', entityType: 'contact', entityId: contactId }]);
});

test('what the others write follows an account that is merged, also one that an import gave a short id', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await ann.store.put('company', { id: 'keep', companyName: 'Marsvik Seafood' });
  expect(await ann.api(dupesMerge, { type: 'company', keepId: 'keep', mergeIds: ['mars'] })).toMatchObject({ merged: 1 });
  await pushNote(ben, roomId, 'Call us');
  await takeIn(ann);
  expect(ann.store.getAll('note').find(({ text }) => text === 'Call us')).toMatchObject({ entityId: 'keep' });
});

test('colleagues who share an account have each of its notes once, and somebody with two computers has all of it at both', async () => {
  await using team = await startTeam([annAt, 'dan@quill.example', 'dan@quill.example']);
  const [ann, dan, laptop] = team.installs;
  async function settle(): Promise<void> {
    await takeIn(ann, dan, laptop);
    await notedDown();
    await exchange(ann, dan, laptop);
  }
  const roomId = await shared(team.installs, false, 'dan@quill.example');
  await settle();
  await askSelf(dan, routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  await settle();
  await pushNote(ann, roomId, 'From Ann');
  await pushNote(dan, roomId, 'From Dan');
  await settle();
  await settle();
  for (const app of team.installs) {
    expect(notesOf(app).toSorted()).toEqual(['From Ann', 'From Dan']);
    expect(labelsIn(app, roomId)?.toSorted()).toEqual(['From Ann', 'From Dan', 'Ida', 'Marsvik']);
  }
  expect(laptop.store.getAll('shared_update').map((row) => _suExtractMessage(row))).not.toContain('From Dan');
  // Nobody becomes a contact of their own colleagues.
  expect(ann.store.getAll('contact').map(({ email }) => email)).toEqual(['ida@marsvik.no']);
});

test('who joins a shared account gets its words to them, and nobody else does', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  const roomId = await shared(world.installs);
  const recipientMeta = [{ id: `invite:${cyAt}`, label: 'Cy', email: cyAt, name: 'Cy', invite: false }];
  const again = { rootType: 'company', rootId: 'mars', includeContactIds: [], recipientContactIds: [], recipientMeta, draft: false };
  expect(await ann.api(routes.previewShare, { ...again, message: '' })).toMatchObject({
    sections: { shared: [{ label: 'Marsvik' }, { label: 'Ida' }] },
  });
  expect(await askSelf(ann, routes.createRoom, { ...again, message: 'Ben is slow' })).toMatchObject({ roomId });
  await takeIn(ben, cy);
  expect([ben, cy].map((app) => app.store.get('shared_room', roomId)?.message)).toEqual(['Look', 'Ben is slow']);
  expect(JSON.stringify(ben.store.get('shared_room', roomId))).not.toContain('slow');
});

test('whoever has no zovira yet is told of a share by mail, and again when they are invited again', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  const recipientMeta = [{ id: `invite:${benAt}`, label: 'Ben', email: benAt, name: 'Ben', invite: true }];
  const again = { rootType: 'company', rootId: 'mars', includeContactIds: [], recipientContactIds: [], recipientMeta, message: '' };
  const invitations = (): number => world.smtp.deliveries.filter(({ to }) => to.includes(benAt)).length;
  await askSelf(ann, routes.createRoom, { ...again, draft: false });
  expect(invitations()).toBe(2);
  await ben.api(routes.acceptRoom, { roomId });
  await takeIn(ann);
  await askSelf(ann, routes.createRoom, { ...again, draft: false });
  expect(invitations()).toBe(2);

  // Ida is on file, and has no zovira.
  await askSelf(ann, routes.createRoom, { ...again, recipientMeta: [], recipientContactIds: ['ida'], draft: false });
  // So is Leo, who is added later.
  await ann.store.put('contact', { id: 'leo', email: 'leo@marsvik.no' });
  await askSelf(ann, routes.changeCollaborator, { roomId, action: 'add', contactId: 'leo' });
  expect(world.smtp.deliveries.map(({ to }) => to.join())).toEqual([benAt, benAt, 'ida@marsvik.no', 'leo@marsvik.no']);
});

test('whom an account was shared with offline is invited later, once, and only who has no zovira', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann] = world.installs;
  const roomId = await shared(world.installs);
  await ann.store.put('contact', { id: 'cy', firstName: 'Cy', email: cyAt });
  const earlier = world.smtp.deliveries.length;
  await world.restartCloud(async () => {
    for (const contactId of ['ida', 'cy']) {
      const added = await askSelf(ann, routes.changeCollaborator, { roomId, action: 'add', contactId });
      expect(added).toMatchObject({ sentTo: 0, mailErrors: [] });
    }
  });
  for (const _ of [1, 2]) await ann.use(retries).tryDue();
  expect(world.smtp.deliveries.slice(earlier).map(({ to }) => to.join())).toEqual(['ida@marsvik.no']);
  expect(ann.store.getAll('retry')).toEqual([]);
});

test('what waits for somebody’s key goes to nobody once it is taken back, and an end reaches who had stopped it', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  const wrong = 'bem@birch.example';
  const letIn = { roomId, people: [{ name: 'Ben', email: wrong }] };
  expect(await ann.api(routes.addPeople, letIn)).toMatchObject({ added: [{ email: wrong }] });
  await pushNote(ann, roomId, 'Private');
  const waiting = (): unknown[] => ann.store.getAll('e2e_outbox').map(({ record }) => record['room'] ?? record['node'] ?? record['news']);
  expect(waiting().length).toBeGreaterThan(1);
  await askSelf(ann, routes.changeCollaborator, { roomId, action: 'remove', email: wrong });
  expect(waiting()).toEqual(['ended']);

  await askSelf(ben, routes.stopRoom, { roomId });
  await askSelf(ann, routes.stopRoom, { roomId });
  await takeIn(ben);
  expect(await ben.api(routes.stoppedRooms, {})).toMatchObject({ rooms: [] });
});

test('somebody whom a collaborator adds gets nothing until the owner approves, and then the files too', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  const roomId = await shared(world.installs);
  await askSelf(ben, routes.changeTeam, {
    roomId,
    side: 'receiver',
    op: 'add',
    member: { name: 'Cy', email: `Cy Roth <${cyAt}>`, pending: false },
  });
  const record = { id: 'd1', filename: 'plan.txt', mimeType: 'text/plain', data: btoa('the plan') };
  await askSelf(ben, routes.pushRoomItem, { roomId, entityType: 'document', record });
  await takeIn(ann, ben);
  expect(ann.store.getLinked('mars')).toContain(ann.store.getAll('document')[0]?.id);
  await pushNote(ann, roomId, 'Private');
  expect(await cy.use(transport).shareHubPull(cyAt, { all: true })).toEqual([]);

  const memberId = ann.store.get('shared_room', roomId)?.receiverTeam?.find(({ pending }) => pending)?.id ?? '';
  const approve = { roomId, side: 'receiver', op: 'approve', memberId } as const;
  expect(await ben.api(routes.changeTeam, approve)).toMatchObject({ ok: false });
  await askSelf(ann, routes.changeTeam, approve);
  await takeIn(cy);
  expect(labelsIn(cy, roomId)).toEqual(['Marsvik', 'Ida', 'plan.txt', 'Private']);
  expect(await cy.use(documentFiling).pathOf(cy.store.getAll('document')[0]?.id ?? '')).toMatch(/plan\.txt$/);

  await askSelf(ann, routes.changeCollaborator, { roomId, action: 'remove', email: cyAt });
  await takeIn(cy);
  expect(cy.store.get('shared_room', roomId)).toBeNull();
});

test('nobody changes a room beyond their part in it, or plants one in the user’s name', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben, cy] = world.installs;
  const roomId = await shared(world.installs);
  const stored = (): unknown[] => [ann, ben].map((app) => app.store.getAll('shared_room').map((room) => ({ ...room, updatedAt: '' })));
  const [before, room] = [stored(), ann.store.get('shared_room', roomId)!];
  const [root] = room.nodes!;
  const forged: [from: TestApp, toEmail: string, record: object][] = [
    [cy, benAt, { kind: 'room_sync', room: { ...room, title: 'Mine' } }],
    [cy, benAt, { kind: 'room_sync', room: { ...room, ownerEmail: cyAt } }],
    [cy, benAt, { kind: 'room_sync', news: 'ended' }],
    [cy, benAt, { kind: 'room_sync', roomId: 'new', room: { id: 'new', ownerEmail: benAt } }],
    [cy, benAt, { kind: 'room_sync', roomId: 'new', room: { id: 'new', ownerEmail: cyAt, ownerInstallId: ben.loadConfig().installId } }],
    [cy, annAt, { kind: 'room_sync', room: { ...room, receiverTeam: [{ email: cyAt }] } }],
    [cy, annAt, { kind: 'room_item', node: { id: 'x', share: 'shared', entityType: 'note' } }],
    [cy, annAt, { kind: 'room_chat', msg: { text: 'Hi', createdAt: '2026-01-01T00:00:00.000Z' } }],
    [ben, annAt, { kind: 'room_item', node: { ...root, label: 'Other', sharedAt: '2999' } }],
    [ben, annAt, { kind: 'room_item_remove', nodeId: root?.id }],
    [ben, annAt, { kind: 'room_sync', room: { id: roomId, ownerEmail: benAt, collaborators: [{ email: cyAt }] } }],
  ];
  for (const [at, [from, toEmail, record]] of forged.entries())
    await from.use(transport).shareHubPush({ kind: '', id: `f${at}`, roomId, toEmail, ...record });
  await takeIn(ann, ben);
  expect([stored(), ann.store.count('room_chat')]).toEqual([before, 0]);

  // A stranger's room that names Ann's record brings no standing rule, and files no note.
  const nodes = [{ id: 'n', share: 'shared', entityType: 'note', label: 'Planted' }];
  const bait = {
    id: 'bait',
    ownerEmail: cyAt,
    rootType: 'company',
    rootOriginId: 'mars',
    accepted: true,
    shareSettings: { accountWide: true },
    nodes,
  };
  await cy.use(transport).shareHubPush({ kind: 'room_sync', id: 'bait', roomId: 'bait', toEmail: annAt, room: bait });
  await takeIn(ann);
  expect([labelsIn(ann, 'bait'), ann.store.get('shared_room', 'bait')?.shareSettings, notesOf(ann)]).toEqual([['Planted'], undefined, []]);
});

test('a prospect gets the portal once it is sent, and it follows what the organization says of itself', async () => {
  await using world = await startWorld(features, [annAt, benAt]);
  const [ann, ben] = world.installs;
  await takeIn(ann, ben);
  await ann.api(changeOrg, { name: 'Quill', productInfo: 'Pens' });
  await ann.store.put('contact', { id: 'ben', firstName: 'Ben', email: benAt });
  const request = { rootType: 'org', rootId: 'org_main', includeContactIds: [], recipientContactIds: ['ben'], recipientMeta: [] };
  const portal = { ...request, message: '', partnerCompanyId: 'birch', partnerRef: 'Birch', draft: true };
  const { roomId } = await askSelf(ann, routes.createRoom, portal);
  await takeIn(ben);
  expect(ben.store.get('shared_room', roomId)).toBeNull();
  await ann.api(routes.sendRoom, { roomId });
  const said = async (): Promise<unknown> => {
    await takeIn(ben);
    const room = ben.store.get('shared_room', roomId);
    return [room?.portal, room?.nodes?.[0]?.payload?.['productInfo']];
  };
  expect(await said()).toEqual([true, 'Pens']);
  await ann.api(changeOrg, { productInfo: 'Pens and ink' });
  await expect.poll(said).toEqual([true, 'Pens and ink']);
  const copied = await ben.api(routes.acceptRoom, { roomId, copyToOwn: true, merge: true });
  expect(copied).toMatchObject({ ok: true, result: { contacts: 1 } });
});

test('who declines a share is no longer waited for, and may still take it up; a renamed account bears its new name on both sides', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  const answered = (): unknown[] => [
    ann.store.get('shared_room', roomId)?.collaborators?.map(({ status }) => status),
    ann.store.getAll('shared_update').map(({ actionType }) => actionType),
  ];
  await ben.api(routes.stopRoom, { roomId });
  await takeIn(ann);
  expect(answered()).toEqual([['declined'], ['share_declined']]);
  expect(await ann.api(routes.lastSeen, { roomId })).toEqual({ ok: true, seen: [] });
  const again = { rootType: 'company', rootId: 'mars', recipientMeta: [{ id: '', label: 'Ben', email: benAt, name: 'Ben', invite: true }] };
  expect(
    await askSelf(ann, routes.createRoom, { ...again, includeContactIds: [], recipientContactIds: [], message: '', draft: false }),
  ).toMatchObject({
    unreachable: [expect.stringMatching(/^Ben declined it/)],
  });
  await ben.api(routes.restoreRoom, { roomId });
  await takeIn(ann, ben);
  expect(answered()).toEqual([['pending'], ['share_declined']]);
  expect(await ann.api(routes.lastSeen, { roomId })).toEqual({ ok: true, seen: [{ email: benAt, ago: 'under a minute ago' }] });
  await ann.api(routes.updateRoot, { roomId, fields: { companyName: 'Marsvik Seafood' } });
  await takeIn(ben);
  const titles = [ann, ben].map((app) => app.store.get('shared_room', roomId)?.title);
  expect(titles).toEqual(['Marsvik Seafood', 'Marsvik Seafood']);
  const { payload = {} } = ben.store.get('shared_room', roomId)?.nodes?.[0] ?? {};
  expect([payload['name'], payload['companyName']]).toEqual(['Marsvik Seafood', 'Marsvik Seafood']);
  expect(editableFields(payload).map(([key]) => key)).not.toContain('name');
});

test('a draft goes once it is sent; a stopped share takes nothing until it is allowed again; what the hub missed follows', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs, true);
  await pushNote(ann, roomId, 'Prepared');
  expect(await ben.use(transport).shareHubPull(benAt, { all: true })).toEqual([]);
  expect(await ann.api(routes.sendRoom, { roomId })).toMatchObject({ sentTo: 1 });
  await takeIn(ben);
  await ben.api(routes.stopRoom, { roomId });
  await pushNote(ann, roomId, 'Meanwhile');
  await takeIn(ben);
  expect([await ben.api(routes.sharedRooms, {}), await ben.api(routes.stoppedRooms, {})]).toMatchObject([
    { rooms: [] },
    { rooms: [{ id: roomId }] },
  ]);
  await ben.api(routes.restoreRoom, { roomId });
  expect(labelsIn(ben, roomId)).toEqual([]);
  await takeIn(ann, ben);

  const { appToken } = ann.loadConfig();
  await ann.saveConfig({ appToken: 'refused' });
  expect(await pushNote(ann, roomId, 'Late')).toMatchObject({ sentTo: 0, failed: [benAt] });
  await ann.saveConfig({ appToken });
  for (const { id } of ann.store.getAll('retry')) await ann.store.patch('retry', id, { dueAt: 0 });
  await ann.use(retries).tryDue();
  await takeIn(ben);
  expect(labelsIn(ben, roomId)).toEqual(['Marsvik', 'Ida', 'Prepared', 'Meanwhile', 'Late']);
});

test('a note that was on its way while its owner stopped the share stands with all once it is allowed again', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs);
  await pushNote(ben, roomId, 'On the road');
  await ann.api(routes.stopRoom, { roomId });
  await takeIn(ben);
  await ann.store.patch('company', 'mars', { companyName: 'Marsvik Group' });
  await ann.api(routes.restoreRoom, { roomId });
  await takeIn(ann, ben);
  for (const app of [ann, ben]) {
    expect(labelsIn(app, roomId)).toEqual(['Marsvik Group', 'On the road']);
    expect(app.store.get('shared_room', roomId)).toMatchObject({ title: 'Marsvik Group' });
  }
});

test('the files of a portal travel one by one, however many they are, and a later change leaves them there', async () => {
  await using world = await startWorld(features, [annAt, benAt, cyAt]);
  const [ann, ben] = world.installs;
  const roomId = await shared(world.installs, true);
  const files = ['T25l', 'VHdv'];
  const file = (b64: string) => ({ entityType: 'material', record: { id: `mat_${b64.slice(0, 4)}`, name: 'File', kind: 'file', b64 } });
  for (const b64 of files) await askSelf(ann, routes.pushRoomItem, { roomId, ...file(b64) });
  await ann.api(routes.sendRoom, { roomId });
  const waiting = await ben.use(transport).shareHubPull(benAt, { all: true });
  expect(waiting.map((record) => JSON.stringify(record).split('"b64"').length - 1)).toEqual([0, 1, 1]);
  const held = (): unknown[] | undefined => ben.store.get('shared_room', roomId)?.nodes?.flatMap(({ payload }) => payload?.['b64'] ?? []);
  await takeIn(ben);
  expect(held()).toEqual(files);
  await ben.api(routes.acceptRoom, { roomId });
  await takeIn(ann, ben);
  expect(held()).toEqual(files);

  // The largest file that the page lets through is read, too: only the room is missing.
  const body = JSON.stringify({ roomId: 'none', ...file(Buffer.alloc(8 * 1024 * 1024).toString('base64')) });
  const answer = await ann.request(routes.pushRoomItem.path, { method: 'POST', body });
  expect(await answer.json()).toMatchObject({ error: 'That shared account is not here any more.' });
});
