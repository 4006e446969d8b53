import { expect, test, vi } from 'vitest';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import { hideDigest } from '#day/briefs/shared/doc-digest.ts';
import { publishWorkZone, refreshWorkZones, shareWorkZone } from '../../shared/routes.ts';
import { accountZones, applies, saveAccountShare } from '../../shared/files/account-share.ts';
import { chatDocs, chatStatus, setChat, setChatDocs } from '../../shared/files/chat.ts';
import { allowed, excerpt } from '../../shared/files/files.ts';
import { workZones } from '../door.ts';
import { openPage } from '../../../../../services/cloud/work-page.ts';
import { csv } from '../../shared/targets/targets.ts';
import { knowWork } from './know-work.ts';

test.for<[string, object, boolean]>([
  ['a resource of the organization', { entityType: 'org_resource' }, true],
  ['a mail among them', { entityType: 'org_resource', filename: 'Re price.EML' }, false],
  ['a file of an account of the page', { entityType: 'company', entityId: 'a' }, true],
  ['an older one', { companyId: 'a' }, true],
  ['another account’s file', { entityType: 'company', entityId: 'b' }, false],
  ['a file of somebody at the account', { entityType: 'contact', entityId: 'p', companyId: 'a' }, false],
])('a page may have %s: %s', ([, doc, expected]) => expect(allowed({ id: 'd', ...doc }, ['a'])).toBe(expected));

test('a long text opens with whole sentences', () => {
  expect(excerpt(`${'x'.repeat(1800)}`)).toHaveLength(1800);
  expect(excerpt(`${'x'.repeat(1200)}. ${'y'.repeat(900)}`)).toBe(`${'x'.repeat(1200)}. …`);
  expect(excerpt(`${'x'.repeat(900)}. ${'y'.repeat(1200)}`)).toHaveLength(1800);
});

test('an account’s file goes to the zones that it was ticked for', () => {
  const choice = { show: ['a', 'b'], ask: ['c'], partners: ['b', 'z'] };
  expect(applies(choice, 'show', {})).toEqual(['a', 'b']);
  expect(applies(choice, 'show', { shareOff: ['a'] })).toEqual(['b']);
  expect(applies(choice, 'show', { lens: 'partner' })).toEqual(['b']);
  expect(applies(choice, 'ask', { partnerId: 'P' })).toEqual([]);
});

test('an evening has its own day where its owner is, in what the chat answers and in the export of targets', async () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const evening = '2027-01-16T02:00:00.000Z';
  const upcoming = [
    { at: evening, label: 'Dinner' },
    { at: '2027-01-20', label: '' },
  ];
  const target = { state: 'contacted', by: '', at: '' } as const;
  const { pieces } = await knowWork({ work: { accounts: [{ cid: 'a', name: 'Marsvik', upcoming, target }] } });
  expect(pieces[0]?.x).toMatch(/Meetings ahead: 2027-01-15, Dinner; 2027-01-20\s+It is a target.*: Reached out/);
  const row = { cid: 'a', name: 'Marsvik', state: 'new', by: '', at: '', addedAt: evening, hasDeal: false, deals: 0 } as const;
  const moved = csv([row, { ...row, by: 'Mia', at: evening }]).split('\r\n');
  expect(moved.slice(1, 3)).toEqual([expect.stringMatching(/,,,2027-01-15,$/), expect.stringMatching(/,Mia,2027-01-15,2027-01-15,$/)]);
  vi.unstubAllEnvs();
});

test('the chat goes up with what it answers from, follows its documents, and leaves nothing behind', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const [ben, ola] = ['ben@quill.example', 'ola@nord.example'];
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  await app.store.put('opportunity', { id: 'Opp-1', companyId: 'Comp-1', name: 'Cold room', stage: 'Proposal', amount: 184_000 });
  const file = (id: string, filename: string, extractedText: string, on: object = { entityType: 'company', entityId: 'Comp-1' }) =>
    app.store.put('document', { id, filename, extractedText, ...on });
  const shelf = { entityType: 'org_resource', entityId: 'org' };
  await file('offer', 'Offer.pdf', 'The cold room costs $184,000, and its doors close by themselves.');
  await file('scan', 'Scan.pdf', '');
  await file('other', 'Other.pdf', 'What another account has on file.', { entityType: 'company', entityId: 'Comp-2' });
  await file('guide', 'The_guide.pdf', 'Every door has an alarm that wakes the night shift.', shelf);
  await file('mail', 'Re doors.eml', 'A mail that nobody else may read.', shelf);
  for (const email of [ben, ola])
    await app.api(shareWorkZone, { person: { email, name: email, outside: email === ola }, accountId: 'Comp-1' });
  const id = app.use(workZones).find(ben)!.id;
  const room = () => app.store.get('prospect_room', app.use(workZones).get(id)!.roomId!)!;
  const { ask } = openPage(app, ben);
  const publish = (zone = id) => app.api(publishWorkZone, { id: zone });

  expect(await app.api(chatStatus, { id })).toMatchObject({ on: false, live: false, needsPublish: false, published: true });
  expect(await app.api(chatDocs, { id, which: 'ask' })).toMatchObject({
    groups: ['Files on Marsvik Seafood', expect.any(String)],
    docs: [
      { id: 'offer', acct: true },
      { id: 'scan', pieces: 0 },
      { id: 'guide', name: 'The guide', acct: false },
    ],
  });
  // What the user keeps out of Work Zones can't be ticked, and an earlier tick shows and tells nothing of it.
  await app.api(hideDigest, { id: 'guide', on: true });
  expect(await app.api(chatDocs, { id, which: 'ask' })).toMatchObject({ docs: [{ id: 'offer' }, { id: 'scan' }] });
  expect(await app.api(setChatDocs, { id, docs: ['guide'] })).toMatchObject({ docsTicked: 0 });
  await app.api(hideDigest, { id: 'guide', on: false });
  const ticks = ['scan', 'guide', 'guide', 'other', 'mail'];
  expect(await app.api(setChatDocs, { id, docs: ticks })).toMatchObject({ docsTicked: 2, docsUnread: ['Scan'], needsPublish: false });
  expect(await app.api(setChat, { id, on: true })).toMatchObject({ on: true, live: false, needsPublish: true });
  expect(await publish()).toMatchObject({ unchanged: false });
  expect(await publish()).toMatchObject({ unchanged: true });
  expect(await app.api(chatStatus, { id })).toMatchObject({ live: true, needsPublish: false, accounts: 1 });
  expect(await ask('roomGet')).toMatchObject({ payload: { ask: { on: true, chat: true, owner: expect.any(String) } } });
  expect(JSON.stringify(await ask('roomGet'))).not.toContain('night shift');
  const kept = () => world.cloud.db.prepare('SELECT ask FROM room_pages WHERE room = ?').pluck().get(room().roomToken) as string;
  expect(kept()).toMatch(/Cold room.*night shift/s);

  // New text of a document that it answers from is on the page by itself.
  await app.store.patch('document', 'guide', { extractedText: 'The alarm calls the plant manager at home.', textExtractedAt: '2030' });
  expect(await app.api(refreshWorkZones, { why: 'sweep' })).toMatchObject({ refreshed: 1 });
  expect(kept()).toContain('calls the plant manager');
  await app.api(setChat, { id, on: false });
  await publish();
  expect([kept(), (await ask('roomGet')).payload?.ask]).toEqual([null, undefined]);

  // Shown documents: ticked on the page, and given by the account to all its zones; a partner learns no amount.
  expect(await app.api(setChatDocs, { id, docs: ['guide', 'other'], which: 'show' })).toMatchObject({ showTicked: 1, needsPublish: true });
  expect(await app.api(saveAccountShare, { cid: 'Comp-1', show: ['offer', 'other'], ask: ['offer'], partners: ['offer'] })).toMatchObject({
    zones: [{ live: true }, { live: true }],
    docs: expect.arrayContaining([expect.objectContaining({ id: 'offer', show: true, ask: true, partners: true })]),
  });
  // What is more than the pages take is refused, and not left out without a word.
  const many = Array.from({ length: 61 }, (_, at) => `many-${at}`);
  for (const id of many) await app.store.put('document', { id, filename: `${id}.pdf`, entityType: 'company', entityId: 'Comp-1' });
  expect(await app.api(saveAccountShare, { cid: 'Comp-1', show: many, ask: [], partners: [] })).toMatchObject({
    ok: false,
    error: expect.stringContaining('At most 60 files'),
  });
  for (const id of many) await app.store.remove('document', id);
  await publish();
  expect(room().content?.work?.sharedDocs).toMatchObject([
    { name: 'The_guide.pdf', about: '' },
    { name: 'Offer.pdf', about: 'Marsvik Seafood' },
  ]);
  // Ticked for the page too, it looks the same; and the same ticks again change nothing.
  const both = { id, docs: ['guide', 'offer'], which: 'show' };
  expect(await app.api(setChatDocs, both)).toMatchObject({ needsPublish: true });
  await publish();
  expect(await app.api(setChatDocs, both)).toMatchObject({ needsPublish: false, showTicked: 2, showLive: 2 });
  await app.store.remove('document', 'guide');
  expect(await app.api(chatStatus, { id })).toMatchObject({ showTicked: 1, docsTicked: 1 });
  const partners = app.use(workZones).find(ola)!.id;
  await app.api(setChat, { id: partners, on: true });
  await publish(partners);
  const theirs = JSON.stringify(world.cloud.db.prepare('SELECT * FROM room_pages').all().at(-1));
  expect(theirs).toContain('doors close by themselves');
  // The keys of the page are random, and may hold any three digits.
  expect(theirs).not.toMatch(/184(?:[,.]?000|k)/i);
  expect(await app.api(accountZones, { cid: 'Comp-9' })).toMatchObject({ ok: false });
});
