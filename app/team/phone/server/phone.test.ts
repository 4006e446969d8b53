import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { inflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { withCallerWindow } from '#core/server/caller-mark.ts';
import { makeLanDoor } from '#core/server/lan/door.ts';
import type { Asked } from '#core/server/reply.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { merges } from '#book/records/server/door.ts';
import { features } from '#features.server.ts';
import { _e2eOpen, _e2eSeal, newKeyPair, shareKeys } from '#team/sharing/server/door.ts';
import type { Envelope } from '#team/sharing/shared/transport.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import {
  claimPairCode,
  deviceStatus,
  enableLan,
  mintLanToken,
  mintPairCode,
  pushBundle,
  revokeDevice,
  revokeLanToken,
} from '../shared/devices.ts';
import { mobileLog, reassignNote, rescanNote, settleAction, settleConflict, type OpenConflict } from '../shared/log.ts';
import { captureAtEvent, nearNote, nearOperation, nearRecord, snapshot } from '../shared/near.ts';
import { asFile } from './bundle/as-file.ts';
import { buildBundle, type Bundle } from './bundle/build.ts';
import { _deviceOpenOppAccountIds, _deviceTopAccountIds } from './bundle/choose.ts';
import { _mailRow } from './bundle/rows.ts';
import { captureNote } from './capture.ts';
import { phone } from './index.ts';
import { meetPhonesAtRelay } from './intents.ts';
import { _mobileResolveEntity } from './resolve.ts';

const { e2ePubKey: pub, e2ePrivKey: priv } = await newKeyPair();

async function fill({ store }: TestApp): Promise<void> {
  await store.put('company', { id: 'harbor', companyName: 'Harbor Foods', companyUrl: 'https://www.harborfoods.example' });
  await store.put('company', { id: 'tokyo', companyName: '東京商事' });
  await store.put('contact', {
    id: 'dana',
    firstName: 'Dana',
    lastName: 'Whit',
    email: 'dana@harborfoods.example',
    companyId: 'harbor',
    jobTitle: 'Buyer',
  });
  await store.put('opportunity', { id: 'deal', name: 'Cold rooms', companyId: 'harbor', stage: 'Proposal', amount: '1200' });
}
async function startBook(): Promise<TestApp & AsyncDisposable> {
  const app = await startTestApp(features);
  await fill(app);
  return Object.assign(app, { [Symbol.asyncDispose]: app.close });
}
const opened = (sealed: Envelope): Bundle =>
  JSON.parse(inflateRawSync(Buffer.from(String(_e2eOpen(sealed, priv)['z']), 'base64')).toString());
const codeOf = async (app: TestApp): Promise<string> => ((await app.api(mintPairCode, {})) as { code: string }).code;

test('a code pairs one phone, once; its token brings the sealed accounts until it is revoked', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  const code = await codeOf(app);
  const claims = await Promise.all([` ${code.toLowerCase()} `, code, 'WRONG'].map((typed) => app.api(claimPairCode, { code: typed, pub })));
  const [{ token, device }] = claims.filter((claim) => claim.ok) as [Extract<(typeof claims)[number], { ok: true }>];
  expect(claims.flatMap((claim) => (claim.ok ? [] : claim.error))).toEqual([
    'that pairing code has already been used',
    'that pairing code is not recognised',
  ]);
  expect(await world.post('/transport', { op: 'devicePairClaim', code, pub })).toMatchObject({ ok: false });
  expect(JSON.stringify(app.loadConfig())).not.toMatch(new RegExp(`${token}|${code}`));
  const published = async (): Promise<string[]> =>
    (await app.use(shareKeys)._e2eFetchPubKeys('ann@quill.example')).map((key) => key.installId);
  const isInCloud = (): boolean | undefined => app.loadConfig().devices?.devices?.[0]?.cloud;
  await expect.poll(async () => [isInCloud(), await published()]).toEqual([true, expect.arrayContaining([device.id])]);

  const pull = (): Promise<Response> => app.request('/api/device/bundle?myDeals=true', { headers: { authorization: `Bearer ${token}` } });
  const { bundle } = (await (await pull()).json()) as { bundle: Envelope };
  expect(opened(bundle).accounts).toMatchObject([
    { company: { name: 'Harbor Foods' }, contacts: [{ name: 'Dana Whit' }], deals: [{ id: 'deal' }] },
  ]);
  await world.restartCloud(async () => expect(await app.api(revokeDevice, { id: device.id })).toEqual({ ok: true, unpublished: false }));
  expect((await pull()).status).toBe(401);
  expect(await app.api(deviceStatus, {})).toMatchObject({ devices: [{ id: device.id, active: false }] });
  const atRelay = (): Promise<unknown> => world.post('/transport', { op: 'deviceBundleGet', deviceToken: token });
  expect(await atRelay()).toMatchObject({ ok: true });
  await meetPhonesAtRelay(app);
  expect([await published(), await atRelay()]).toEqual([expect.not.arrayContaining([device.id]), expect.objectContaining({ ok: false })]);
  expect(await app.api(deviceStatus, {})).toMatchObject({ devices: [] });
});

test('a phone that only this computer knew is gone with its revoke, and nothing is left to take down elsewhere', async () => {
  await using app = await startBook();
  const claimed = await app.api(claimPairCode, { code: await codeOf(app), pub });
  expect(await app.api(revokeDevice, { id: claimed.ok ? claimed.device.id : '' })).toEqual({ ok: true, unpublished: true });
  expect(await app.api(deviceStatus, {})).toMatchObject({ devices: [] });
});

test('on a wifi without internet a phone pairs all the same', async () => {
  await using app = await startBook();
  const silent = createServer(() => {}).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const transportProxyUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  await app.saveConfig({ userEmail: 'ann@quill.example', appToken: 'a', transportProxyUrl });
  const since = performance.now();
  const code = await codeOf(app);
  expect(await app.api(claimPairCode, { code, pub })).toMatchObject({ ok: true, device: { active: true, cloud: false } });
  expect(performance.now() - since).toBeLessThan(20_000);
  silent.closeAllConnections();
  silent.close();
});

test('what a phone sends again after a lost answer is one note and one edit, also on a record that was merged meanwhile', async () => {
  await using app = await startBook();
  await app.store.put('contact', { id: 'dana-2', firstName: 'Dana', lastName: 'Whit', companyId: 'harbor', directPhone: '555' });
  await app.use(merges).merge({ type: 'contact', keepId: 'dana', mergeIds: ['dana-2'] });
  const note = { type: 'contact', id: 'dana-2', text: 'Wants a quote.', key: 'k'.repeat(32) } as const;
  await app.store.put('note', {
    id: 'older',
    entityType: 'contact',
    entityId: 'dana',
    contactId: 'dana',
    text: 'Met.',
    date: '2026-11-05',
  });
  const answers = [await app.api(nearNote, note), await app.api(nearNote, note)];
  expect(answers[1]).toEqual(answers[0]);
  const [carried] = (await buildBundle(app, ['harbor'])).accounts;
  expect(carried?.contacts).toMatchObject([{ phone: '555' }]);
  const texts = carried?.notes.map(({ text }) => text);
  expect([texts?.at(0), texts?.at(-1)]).toEqual(['Wants a quote.', 'Met.']);
  expect(await app.api(nearRecord, { type: 'contact', id: 'dana-2' })).toMatchObject({
    rec: { id: 'dana', phone: '555' },
    notes: [{ text: note.text }, { system: true }, { at: new Date('2026-11-05T00:00').toISOString() }],
  });
  expect(await app.store.find('note', { source: 'mobile' })).toHaveLength(1);
  const late = { type: 'company', id: 'deleted', text: 'They move in May.' } as const;
  expect([await app.api(nearNote, late), await app.api(mobileLog, {})]).toMatchObject([{ isUnfiled: true }, { unfiled: 1 }]);

  const fields = { title: 'Chief buyer', phone: '+1 503 555 0148' };
  const payload = {
    entityType: 'contact',
    entityId: 'dana',
    fields,
    base: { title: 'Buyer', phone: '1' },
    capturedAt: '2026-09-02T12:00:00Z',
  };
  for (const _ of [1, 2]) expect(await app.api(nearOperation, { op: 'edit', payload })).toMatchObject({ applied: ['jobTitle'] });
  expect(app.store.getAll('mobile_conflict')).toMatchObject([{ conflicts: [{ field: 'phone' }] }]);
});

test('a phone begins with the accounts that were touched last, and carries the newest of a busy one', async () => {
  await using app = await startBook();
  const listed = async (): Promise<string[]> => {
    const taken = await app.api(snapshot, {});
    return taken.ok ? taken.companies.map(({ i }) => i) : [];
  };
  expect(await listed()).toEqual(['tokyo', 'harbor']);
  await app.store.patch('company', 'harbor', { companyPhone: '0301' });
  expect(await listed()).toEqual(['harbor', 'tokyo']);
  const day = (at: number): string => new Date(Date.UTC(2026, 0, at)).toISOString();
  for (let at = 1; at <= 60; at += 1) await app.store.put('note', { id: `n${at}`, companyId: 'harbor', text: `Call ${at}`, date: day(at) });
  const { accounts } = await buildBundle(app, ['harbor']);
  expect([accounts[0]?.notes.length, accounts[0]?.notes[0]]).toMatchObject([50, { text: 'Call 60' }]);
});

test('in the file for the road a number calls, an address writes, and days are told in words', async () => {
  await using app = await startBook();
  await app.store.patch('company', 'harbor', { companyPhone: '+49 30 1234567', companyUrl: 'javascript:alert(1)' });
  await app.store.put('opportunity', { id: 'o', companyId: 'harbor', name: 'Big "deal"', closeDate: '2026-10-05' });
  const file = asFile(await buildBundle(app, ['harbor']));
  expect(file).toContain('<a href="tel:+49301234567">+49 30 1234567</a>');
  expect(file).toContain('Big &quot;deal&quot;');
  expect(file).toContain('Oct 5, 2026');
  expect(file).not.toContain('href="javascript');
});

test('a mail that the app sent is carried once, though its mailbox holds a copy', async () => {
  await using app = await startBook();
  const mail = { companyId: 'harbor', contactId: 'dana', subject: 'Quote', body: 'Here it is.' };
  await app.store.put('email_send', { id: 's', ...mail, messageId: '<m1@quill.example>', status: 'sent', sentAt: '2026-09-02T12:00:00Z' });
  await app.store.put('email', { id: 'e', ...mail, messageId: 'm1@quill.example', dir: 'out', date: '2026-09-02T12:00:00Z' });
  const { accounts } = await buildBundle(app, ['harbor']);
  expect(accounts[0]?.mail).toMatchObject([{ id: 's', direction: 'out', text: 'Here it is.' }]);
});

test('from the network only the page and the claim come without a token, and a revoked one is refused at once', async () => {
  await using app = await startBook();
  await app.api(enableLan, { enabled: true });
  const { token } = (await app.api(mintLanToken, {})) as { token: string };
  const { guard } = makeLanDoor(app);
  const openTo = (headers: object): string[] =>
    (phone.routes ?? []).flatMap((entry) => {
      const req = { method: entry.method, headers, socket: { remoteAddress: '192.168.1.5' } };
      return guard({ req, url: new URL(entry.path, 'http://192.168.1.2'), fromLan: true } as Asked, entry) ? [] : entry.path;
    });
  const withoutToken = ['/api/device/pair/claim', '/m'];
  expect(openTo({})).toEqual(withoutToken);
  const others = openTo({ 'x-zv-lan': token }).filter((path) => !path.startsWith('/api/m/') && !withoutToken.includes(path));
  expect(others).toEqual(['/api/device/bundle', '/api/mobile/action']);
  await app.api(revokeLanToken, { id: app.loadConfig().lanSync!.tokens![0]!.id });
  expect(openTo({ 'x-zv-lan': token })).toEqual(withoutToken);
  const old = { id: 'old', hash: '', expiresAt: '2026-01-01T00:00:00Z' };
  await app.saveConfig({ lanSync: { enabled: true, tokens: [old] } });
  await app.api(mintLanToken, {});
  expect(app.loadConfig().lanSync?.tokens).toHaveLength(1);
});

test('on the road a phone pairs at the relay, fetches its accounts and parks what it wrote, all unread by the relay', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.use(shareKeys)._e2eEnsureKeys();
  await app.use(shareKeys).publish();
  const code = await codeOf(app);
  const { token: deviceToken, desktopPub } = await world.post<Record<'token' | 'desktopPub', string>>('/transport', {
    op: 'devicePairClaim',
    code,
    pub,
  });
  const intents = {
    a: { do: 'note', about: 'dana@harborfoods.example', text: 'Wants a quote.' },
    b: { do: 'edit', about: 'Dana Whit', fields: { title: 'Chief buyer' }, base: { title: 'Buyer' } },
    c: { do: 'note', about: 'Nobody Inc', text: 'Do not lose this.' },
    d: { do: 'edit', about: 'Dana Whit', fields: { createdAt: 'x' } },
  };
  for (const [id, intent] of [...Object.entries(intents), ...Object.entries(intents)])
    await world.post('/transport', { op: 'intentPark', deviceToken, id, e2e: _e2eSeal(intent, desktopPub) });
  await meetPhonesAtRelay(app);
  await meetPhonesAtRelay(app);
  expect(await world.post('/transport', { op: 'intentStatus', deviceToken })).toMatchObject({
    intents: [
      { state: 'saved' },
      { state: 'saved' },
      { state: 'error', error: expect.stringContaining('Nobody Inc') },
      { state: 'error', error: 'Not for a phone to change: createdAt.' },
    ],
  });
  expect(await app.api(nearRecord, { type: 'contact', id: 'dana' })).toMatchObject({
    rec: { title: 'Chief buyer' },
    notes: [{ text: 'Wants a quote.' }],
  });
  expect(await app.api(mobileLog, {})).toMatchObject({ count: 2, unfiled: 1 });
  expect(await app.api(claimPairCode, { code, pub })).toEqual({ ok: false, error: 'that pairing code has already been used' });

  expect(await app.api(pushBundle, { ids: ['harbor'] })).toMatchObject({ ok: true, accounts: 1 });
  const { bundle } = await world.post<{ bundle: Envelope }>('/transport', { op: 'deviceBundleGet', deviceToken });
  expect(opened(bundle).accounts[0]?.notes).toMatchObject([{ text: 'Wants a quote.' }]);
  expect(await world.post('/transport', { op: 'deviceBundleGet', deviceToken: 'another' })).toMatchObject({ ok: false });
  expect(await app.api(deviceStatus, {})).toMatchObject({ devices: [{ cloud: true }], lastBundle: { accounts: 1 } });

  const unspent = { hash: 'old', expiresAt: '2026-01-01T00:00:00Z', label: 'Phone' };
  await app.saveConfig(({ devices }) => ({ devices: { ...devices, pending: [unspent] } }));
  await meetPhonesAtRelay(app);
  expect(app.loadConfig().devices?.pending).toEqual([]);
});

test('an edit lands only where nothing moved underneath, and a deal takes only what reads rightly', async () => {
  await using app = await startBook();
  const edit = {
    entityType: 'contact',
    entityId: 'dana',
    fields: { title: 'Boss', city: 'Tacoma', createdAt: 'x' },
    base: { title: 'Clerk' },
  };
  const conflicts = [{ field: 'jobTitle', mine: 'Buyer', theirs: 'Boss', base: 'Clerk' }];
  expect(await app.api(nearOperation, { op: 'edit', payload: edit })).toMatchObject({
    applied: ['location'],
    refused: ['createdAt'],
    conflicts,
  });
  expect([app.store.get('contact', 'dana')?.jobTitle, app.store.getAll('mobile_conflict')]).toMatchObject([
    'Buyer',
    [{ conflicts, resolved: false }],
  ]);
  const open = async (): Promise<OpenConflict[]> => {
    const log = await app.api(mobileLog, {});
    return log.ok ? log.conflicts : [];
  };
  const [conflict] = await open();
  expect(conflict).toMatchObject({ entityId: 'dana', conflicts });
  await app.store.patch('contact', 'dana', { jobTitle: 'Head of buying' });
  expect(await open()).toMatchObject([{ conflicts: [{ mine: 'Head of buying', theirs: 'Boss' }] }]);
  expect(await app.api(settleConflict, { id: conflict!.id, take: true })).toEqual({ ok: true });
  expect([app.store.get('contact', 'dana')?.jobTitle, await open()]).toEqual(['Boss', []]);
  const move = { ...edit, fields: { company: '東京商事' }, base: { company: 'Elsewhere' } };
  await app.api(nearOperation, { op: 'edit', payload: move });
  expect(await app.api(settleConflict, { id: (await open())[0]!.id, take: true })).toEqual({ ok: true });
  expect(app.store.get('contact', 'dana')).toMatchObject({ company: '東京商事', companyId: 'tokyo' });
  expect(await app.api(nearOperation, { op: 'edit', payload: { ...edit, entityType: 'email' } })).toMatchObject({ ok: false });

  const update = (payload: object): Promise<unknown> => app.api(nearOperation, { op: 'oppUpdate', payload: { id: 'deal', ...payload } });
  for (const idle of [{ amount: '$1,200.0' }, { amount: '-5' }, { amount: 'lots' }, { closeDate: 'next week' }, { stage: ' ' }])
    expect(await update(idle)).toMatchObject({ unchanged: true });
  expect(await update({ amount: '12.500,00 €' })).toMatchObject({ changed: ['amount'] });
  expect(app.store.get('opportunity', 'deal')?.amount).toBe(12_500);
  expect(await update({ stage: 'closed-won', amount: '$2,500' })).toMatchObject({ changed: ['stage', 'amount'] });
  expect(app.store.get('opportunity', 'deal')).toMatchObject({
    wonAt: expect.any(String),
    stageHistory: [{ from: 'Proposal', by: 'phone' }],
  });
  expect(app.store.getAll('note')).toMatchObject([{ text: 'Stage moved from Proposal to closed-won from your phone.' }]);
});

test('what a phone shows can be changed there, and reads as it does when it is typed here', async () => {
  await using app = await startBook();
  await app.store.patch('contact', 'dana', { directPhone: '0301', mobile: '0171' });
  await app.store.put('contact', { id: 'kim', firstName: 'Kim', companyId: 'harbor', directPhone: '0302', mobile: '' });
  await app.store.put('note', { id: 'met', entityType: 'company', entityId: 'harbor', companyId: 'harbor', title: 'Met', text: 'Them.' });
  const change = (entityType: string, entityId: string, field: string, seen: string, value: string): Promise<unknown> =>
    app.api(nearOperation, { op: 'edit', payload: { entityType, entityId, fields: { [field]: value }, base: { [field]: seen } } });
  for (const [type, id, field, seen, value, stored, read = value] of [
    ['contact', 'kim', 'phone', '0302', '0303', 'directPhone'],
    // Sent again, for its answer got lost.
    ['contact', 'kim', 'phone', '0302', '0303', 'directPhone'],
    ['contact', 'dana', 'mobile', '0171', '0172', 'mobile'],
    ['note', 'met', 'title', 'Met', 'Met them', 'title'],
    ['opportunity', 'deal', 'closeDate', '', '31.01.2027', 'closeDate', '2027-01-31'],
  ] as const) {
    expect(await change(type, id, field, seen, value)).toMatchObject({ applied: [stored], conflicts: [] });
    expect(app.store.get(type, id)).toMatchObject({ [stored]: read });
  }
  expect(await change('opportunity', 'deal', 'closeDate', '2027-01-31', 'soon')).toMatchObject({
    error: expect.stringContaining('“soon”'),
  });
  expect(await change('contact', 'dana', 'email', 'dana@harborfoods.example', 'dana')).toMatchObject({ ok: false });
  expect(app.store.get('contact', 'dana')).toMatchObject({ email: 'dana@harborfoods.example', directPhone: '0301' });
});

test('free text finds its record in any script, and nothing where it names none', async () => {
  await using app = await startBook();
  await app.store.put('partner', { id: 'cold', name: 'Coldline' });
  const found = { coldline: 'cold', 'dana whit': 'dana', 'x@harborfoods.example': 'harbor', 'HARBOR foods': 'harbor', 東京商事: 'tokyo' };
  for (const [text, id] of Object.entries(found)) expect(await _mobileResolveEntity(app, text)).toMatchObject({ id });
  for (const text of ['大阪商事', '—', 'x@foods.example']) expect(await _mobileResolveEntity(app, text)).toBeUndefined();
  // Of two people of one name, at two companies, neither is guessed at.
  const namesake = { firstName: 'Dana', lastName: 'Whit' };
  await app.store.put('contact', { id: 'twice', ...namesake });
  expect(await _mobileResolveEntity(app, 'Dr. Dana Whit')).toMatchObject({ id: 'dana' });
  await app.store.put('contact', { id: 'other', ...namesake, companyId: 'tokyo' });
  expect(await _mobileResolveEntity(app, 'Dana Whit')).toBeUndefined();
});

test('a note that names strangers proposes them once, and one run files it under their new account', async () => {
  await using app = await startBook();
  const { id: noteId } = await captureNote(app, { text: 'Met Imke Sorel, plant manager at Tidewater Oysters. Follow up in 3 days.' });
  expect(await app.api(rescanNote, { noteId })).toMatchObject({ proposed: 0 });
  const [action] = app.store.getAll('mobile_action');
  expect(action?.preview).toBe('Add Imke Sorel (plant manager) — new account Tidewater Oysters');
  const runs = await Promise.all([1, 2].map(() => app.api(settleAction, { id: action!.id, do: 'run' })));
  expect([runs.filter(({ ok }) => ok).length, app.store.count('contact')]).toEqual([1, 2]);
  expect(await app.api(mobileLog, {})).toMatchObject({
    unfiled: 0,
    rows: [{ companyName: 'Tidewater Oysters', activity: { datePhrase: 'in 3 days' } }],
  });
  expect(await app.api(reassignNote, { noteId, entityType: 'company', entityId: 'harbor' })).toEqual({ ok: true, movedActivity: true });
  expect(app.store.getAll('activity')).toMatchObject([{ companyId: 'harbor' }]);
  await app.store.put('partner', { id: 'orr', name: 'Orr Trading' });
  expect(await app.api(reassignNote, { noteId, entityType: 'company', entityId: 'orr' })).toEqual({ ok: true, movedActivity: true });
  expect(await app.api(mobileLog, {})).toMatchObject({ rows: [{ companyName: 'Orr Trading', filedTo: { type: 'partner', id: 'orr' } }] });
  expect(await captureNote(app, { text: 'Called Dana Whit about Harbor Foods' })).toMatchObject({ entityId: 'dana', companyId: 'harbor' });
  expect(app.store.count('mobile_action')).toBe(1);

  // Whoever the note names without a firm goes with it, wherever it is filed by then.
  const { id: met } = await captureNote(app, { text: 'Met Kari Solberg. She wants a quote.' });
  for (const entityId of ['tokyo', 'harbor']) await app.api(reassignNote, { noteId: met, entityType: 'company', entityId });
  const [hers] = await app.store.find('mobile_action', { noteId: met });
  expect(await app.api(settleAction, { id: hers!.id, do: 'run' })).toMatchObject({ result: 'Added Kari Solberg to Harbor Foods.' });
  const [kari] = await app.store.find('contact', { lastName: 'Solberg' });
  expect(kari).toMatchObject({ companyId: 'harbor', company: 'Harbor Foods' });
  // It tells how they were met, so her own page shows it as well, also on the phone.
  expect(await app.api(nearRecord, { type: 'contact', id: kari!.id })).toMatchObject({
    notes: [{ text: 'Met Kari Solberg. She wants a quote.' }],
  });

  // Both notes were taken down before anybody was added.
  for (const day of ['Monday', 'Friday']) await captureNote(app, { text: `Met Ola Berg, buyer at Fjord Fisk on ${day}.` });
  for (const { id } of await app.store.find('mobile_action', { status: 'proposed' })) await app.api(settleAction, { id, do: 'run' });
  expect((await app.store.find('contact')).filter(({ lastName }) => lastName === 'Berg')).toHaveLength(1);

  // What is taken over in life mode is the user's own.
  await captureNote(app, { text: 'Met Tove Lind, coach at Vika Rowing Club.' });
  const [own] = await app.store.find('mobile_action', { status: 'proposed' });
  await new Promise((done) => withCallerWindow('one', 'life', () => void app.api(settleAction, { id: own!.id, do: 'run' }).then(done)));
  expect(await app.store.find('company', { name: 'Vika Rowing Club' })).toMatchObject([{ space: 'life' }]);
});

test('a note at one account stands with whom it names elsewhere too, but not by a first name alone', async () => {
  await using app = await startBook();
  await app.store.put('contact', { id: 'clara', firstName: 'Clara', lastName: 'Strand', companyId: 'tokyo' });
  const texts = ['Visited the hall with Clara Strand', 'Clara wants a quote', 'Dana wants a quote'];
  for (const text of texts) await app.api(nearNote, { type: 'company', id: 'harbor', text });
  const textsOn = async (id: string): Promise<string[]> => {
    const read = await app.api(nearRecord, { type: 'contact', id });
    return read.ok ? read.notes.flatMap(({ text }) => (texts.includes(text) ? text : [])) : [];
  };
  expect([await textsOn('clara'), await textsOn('dana')]).toEqual([[texts[0]], [texts[2]]]);
});

test('a partner that a note names is on file', async () => {
  await using app = await startBook();
  await app.store.put('partner', { id: 'cold', name: 'Coldline GmbH' });
  await app.store.put('contact', { id: 'pia', firstName: 'Pia', lastName: 'Holm', partnerId: 'cold' });
  expect(await captureNote(app, { text: 'Met Pia Holm at Coldline.' })).toMatchObject({ entityType: 'contact', entityId: 'pia' });
  expect(await captureNote(app, { text: 'Visited Coldline.' })).toMatchObject({ entityType: 'partner', entityId: 'cold' });
  await captureNote(app, { text: 'Met Jo Berg, buyer at Coldline.' });
  expect(app.store.getAll('mobile_action').map(({ preview }) => preview)).toEqual(['Add Jo Berg (buyer) to Coldline GmbH']);
});

test('a note waits unfiled only until whom it names is on file, with a title or as a partner', async () => {
  await using app = await startBook();
  await app.store.put('partner', { id: 'cold', name: 'Coldline GmbH' });
  await app.store.put('contact', { id: 'uwe', firstName: 'Dr. Uwe', lastName: 'Krüger, MBA' });
  expect(await captureNote(app, { text: 'Coldline wants to renew.' })).toMatchObject({ entityId: 'cold' });
  expect(await captureNote(app, { text: 'Call back Uwe Krüger.' })).toMatchObject({ entityId: 'uwe' });

  await app.store.put('contact', { id: 'rob', firstName: 'Robert', lastName: 'Jones', companyId: 'tokyo' });
  expect(await captureNote(app, { text: 'Called Bob Jones, left a voicemail' })).toMatchObject({ entityId: 'rob' });
  await app.store.put('lead', { id: 'wu', name: 'Karen Wu', company: 'Blue Wave' });
  expect(await captureNote(app, { text: 'Called Karen Wu. Follow up on Monday' })).toMatchObject({ entityType: 'lead', entityId: 'wu' });
  expect(app.store.count('mobile_action')).toBe(0);

  const { id: met } = await captureNote(app, { text: 'Ran into Bo Lind. Follow up with him in 3 days #fair' });
  const [action] = app.store.getAll('mobile_action');
  expect(await app.api(settleAction, { id: action!.id, do: 'run' })).toMatchObject({ result: 'Added Bo Lind.' });
  const [bo] = await app.store.find('contact', { lastName: 'Lind' });
  expect(app.store.get('note', met)).toMatchObject({ entityType: 'contact', entityId: bo!.id });
  const log = await app.api(mobileLog, {});
  expect(log.ok && log.rows.find(({ id }) => id === met)).toMatchObject({ activity: { datePhrase: 'in 3 days' } });

  const { id: noteId } = await captureNote(app, { text: 'Nordwind needs two more rooms.' });
  expect(await app.api(mobileLog, {})).toMatchObject({ unfiled: 1 });
  await app.store.put('company', { id: 'north', companyName: 'Nordwind Inc.' });
  await app.api(rescanNote, { noteId });
  expect(await app.api(mobileLog, {})).toMatchObject({ unfiled: 0 });
  await captureNote(app, { text: 'Met Ida Moe at Nordwind.' });
  const [ida] = await app.store.find('mobile_action', { status: 'proposed' });
  expect(await app.api(settleAction, { id: ida!.id, do: 'run' })).toMatchObject({ result: 'Added Ida Moe to Nordwind Inc.' });
  // Another of that name works elsewhere.
  await captureNote(app, { text: 'Met Bob Jones at St. Mary’s Hospital.' });
  const [other] = await app.store.find('mobile_action', { status: 'proposed' });
  expect(other?.preview).toBe('Add Bob Jones — new account St. Mary’s Hospital');
});

test('a note that asks for a deal proposes it, on the account where the note is filed', async () => {
  await using app = await startBook();
  const text = 'Harbor Foods: create a deal called Office Refresh for 100k closing next Friday';
  await captureNote(app, { text, capturedAt: '2026-09-02T12:00:00Z' });
  const [action] = app.store.getAll('mobile_action');
  expect(action?.preview).toBe('Add the deal Office Refresh ($100,000, closing Sep 11)');
  expect(await app.api(settleAction, { id: action!.id, do: 'run' })).toMatchObject({
    result: 'Added the deal Office Refresh to Harbor Foods.',
  });
  const made = await app.store.find('opportunity', { source: 'mobile_note' });
  expect(made).toMatchObject([{ companyId: 'harbor', closeDate: '2026-09-11', stage: 'Prospecting' }]);
  // Written on the account's own page, the note need not name it.
  const { id: noteId } = await captureNote(app, { text: 'New deal, $18k', target: { type: 'company', id: 'harbor' } });
  const [unnamed] = await app.store.find('mobile_action', { noteId });
  expect(unnamed?.args.deal?.name).toBe('Harbor Foods — new opportunity');
});

test('somebody met twice is one contact, of the first event', async () => {
  await using app = await startBook();
  for (const eventId of ['fair', 'dinner']) await app.api(captureAtEvent, { eventId, name: 'Ola Berg', company: 'harbor  FOODS' });
  expect([app.store.count('company'), await app.store.find('contact', { firstName: 'Ola' })]).toMatchObject([
    2,
    [{ companyId: 'harbor', source: 'event', sourceEventId: 'fair' }],
  ]);
  expect(await _deviceTopAccountIds(app, -3)).toHaveLength(1);
  // A business card tells more of who is on file, however it writes them.
  const card = { name: 'Dr. Ola Berg', email: ' Ola@HarborFoods.example ', jobTitle: 'Buyer', company: 'Harbor Foods' };
  for (const met of [card, { ...card, jobTitle: 'Clerk' }, { name: 'Berg, Ola', company: 'Harbor Foods' }])
    await app.api(captureAtEvent, met);
  expect(await app.store.find('contact', { lastName: 'Berg' })).toMatchObject([{ email: 'Ola@HarborFoods.example', jobTitle: 'Buyer' }]);
  expect(await app.api(captureAtEvent, { ...card, email: 'ola at harbor' })).toMatchObject({ ok: false });
  // Who works for a partner makes no company.
  await app.store.put('partner', { id: 'kaya', companyName: 'Kaya Freight' });
  await app.api(captureAtEvent, { eventId: 'fair', name: 'Kaya, Idris', company: 'Kaya Freight' });
  expect(await app.store.find('contact', { firstName: 'Idris' })).toMatchObject([{ lastName: 'Kaya' }]);
  expect([app.store.count('company'), await app.store.find('contact', { partnerId: 'kaya' })]).toMatchObject([2, { length: 1 }]);
});

test('a phone lists whoever has a whole name alone, and nobody whom an AI only proposes', async () => {
  await using app = await startBook();
  await app.store.put('contact', { id: 'anna', name: 'Anna Schmidt', companyId: 'harbor' });
  const proposed = { id: 'staged', firstName: 'Ola', companyId: 'harbor', _pendingConfirm: true };
  await app.store.put('contact', proposed);
  const names = ['Dana Whit', 'Anna Schmidt'];
  const listed = await app.api(snapshot, {});
  expect(listed.ok && listed.contacts.map(({ n }) => n)).toEqual(names);
  expect((await buildBundle(app, ['harbor'])).accounts[0]?.contacts.map(({ name }) => name)).toEqual(names);
});

test('only the accounts of the user’s own deals are carried, and none of a colleague’s', async () => {
  await using app = await startBook();
  const theirs = { owner: 'Ben Ode', syncedFromInstall: 'inst_ben' };
  await app.store.put('opportunity', { id: 'bens', name: 'Ovens', companyId: 'tokyo', stage: 'Proposal', ...theirs });
  expect(await _deviceOpenOppAccountIds(app)).toEqual(['harbor']);
});

test('a mail is carried as its own words', () => {
  const me = { name: 'Ann Lee', email: 'ann@quill.example' };
  expect(_mailRow({ id: 'a', bodyText: 'See you then.\nAnn Lee\nQuill' }, 'email_send', me)).toMatchObject({
    text: 'See you then.',
    fromName: 'Ann Lee',
  });
  const body = 'Yes.\n\nOn Mon, Dec 7, 2026 at 9:00 AM Ann Lee <ann@quill.example> wrote:\n> Shall we?';
  expect(_mailRow({ id: 'b', from: 'Dana@x.example', body }, 'email', me)).toMatchObject({
    text: 'Yes.',
    fromName: '',
    fromEmail: 'dana@x.example',
  });
});

test('a note from the phone reaches colleagues once it is filed', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await fill(ann);
  const { id } = await captureNote(ann, { text: 'The results are in, he says it is nothing' });
  await exchange(ann, ben);
  expect(ben.store.get('note', id)).toBeNull();
  await ann.api(reassignNote, { noteId: id, entityType: 'company', entityId: 'harbor' });
  await exchange(ann, ben);
  expect(ben.store.get('note', id)).toMatchObject({ companyId: 'harbor', text: expect.stringContaining('results') });
});
