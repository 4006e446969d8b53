import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { aiAudit } from '#ai/models/server/door.ts';
import { restoreFile, snapshotNow } from '#book/backup/shared/routes.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { deals } from '#book/deals/server/door.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { ImportItem } from '#book/imports/shared/import-log.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { whyNoMail } from '#outreach/sequences/server/door.ts';
import {
  allowPerson,
  duePeople,
  eraseDue,
  erasePerson,
  exportPerson,
  findPerson,
  keepPeople,
  privacyStatus,
  reportPerson,
  saveRetention,
} from '../shared/privacy.ts';
import { exchange, notedDown, startTeam } from '../../../../services/cloud/testing-team.ts';
import { sampleOf } from './areas.ts';
import { settleLeft } from './colleagues.ts';
import { _privacy } from './person.ts';
import { makeRetention, retention } from './retention.ts';

const address = 'ann@acme.com';

async function book(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'me@seller.com' });
  return app;
}

test('a person is found and taken out as phones and links write them', async () => {
  const app = await book();
  await app.store.put('contact', { id: 'Cont-sean', firstName: 'Sean', lastName: "O'Brien", email: 'sean@acme.com' });
  await app.store.put('note', { id: 'n-typed', companyId: 'Comp-1', text: 'Sean O’Brien called' });
  const link = 'https://news.example/stop?to=sean%40acme.com';
  await app.store.put('note', { id: 'n-link', companyId: 'Comp-1', text: `${link} is for sean@acme.com` });
  expect(await app.api(erasePerson, { id: 'Cont-sean', confirm: 'ERASE' })).toMatchObject({ ok: true });
  expect(['n-typed', 'n-link'].map((id) => app.store.get('note', id)?.text)).toEqual([
    '[removed] called',
    'https://news.example/stop?to=[removed] is for [removed]',
  ]);
});

test('a mail of the evening is listed under the day that the user had', () => {
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  const row = { id: 'm-1', date: '2026-05-05T01:30:00.000Z', subject: 'The roof' };
  expect(sampleOf('email', row)).toEqual({ when: '2026-05-04', text: 'The roof' });
  const entry = { id: 'j-1', t: Date.parse(row.date), kind: 'note', entityRef: { company: 'Harbor' }, payload: { body: 'Wants tiles' } };
  expect(sampleOf('journal', entry)).toEqual({ when: '2026-05-04', text: 'Wants tiles' });
});

test('a person is taken out in each spelling of their name and number', async () => {
  const app = await book();
  const phones = { phone: '089/1234567', mobile: '+49 171/7654321' };
  await app.store.put('contact', { id: 'Cont-jm', name: 'Dr. Jürgen K. Müller (Bau AG)', email: 'jm@bau.example', ...phones });
  const names = [
    'Jürgen Müller',
    'Juergen Mueller',
    'Jurgen Muller',
    'Jürgen Müller'.normalize('NFD'),
    'Müller, Jürgen',
    'Jürgen&nbsp;Müller',
  ];
  const texts = names.map((name) => `${name} rief an`);
  const numbers = ['089 1234567', '+49 89 1234567', '0891234567', '0171/7654321', '+491717654321'];
  for (const [at, text] of [...texts, ...numbers].entries()) await app.store.put('note', { id: `n-${at}`, companyId: 'Comp-1', text });
  await app.store.put('opportunity', { id: 'deal', companyId: 'Comp-1', name: 'Küche Jürgen Müller' });
  await app.api(erasePerson, { id: 'Cont-jm', confirm: 'ERASE' });
  const left = [...texts, ...numbers].map((_, at) => app.store.get('note', `n-${at}`)?.text);
  expect(left).toEqual([...texts.map(() => '[removed] rief an'), ...numbers.map(() => '[removed]')]);
  expect(app.store.get('opportunity', 'deal')?.name).toBe('Küche [removed]');
});

test('what was written of another customer of the same name stays', async () => {
  const app = await book();
  const name = { firstName: 'John', lastName: 'Smith' };
  await app.store.put('contact', { id: 'Cont-acme', ...name, email: 'john@acme.com', companyId: 'Comp-acme' });
  await app.store.put('contact', { id: 'Cont-other', ...name, email: 'john@other.example', companyId: 'Comp-other' });
  const text = 'John Smith wants a boat';
  await app.store.put('note', { id: 'n-acme', companyId: 'Comp-acme', text });
  await app.store.put('note', { id: 'n-contact', entityType: 'contact', entityId: 'Cont-other', text });
  await app.store.put('note', { id: 'n-company', companyId: 'Comp-other', text });
  await app.store.patch('note', 'n-company', { text: `${text} and a car` });
  await app.store.put('activity', { id: 'a-other', contactId: 'Cont-other', subject: text });
  await app.store.put('contact', { id: 'Cont-longer', firstName: 'John Smith', lastName: 'Baker', email: 'baker@third.example' });
  await app.store.put('note', { id: 'n-longer', entityType: 'contact', entityId: 'Cont-longer', text: 'John Smith Baker called' });
  await app.api(erasePerson, { id: 'Cont-acme', confirm: 'ERASE' });
  expect(app.store.get('note', 'n-acme')?.text).toBe('[removed] wants a boat');
  expect(app.store.get('note', 'n-contact')?.text).toBe(text);
  expect(app.store.get('note', 'n-company')?.text).toBe(`${text} and a car`);
  expect(app.store.get('activity', 'a-other')?.subject).toBe(text);
  expect(app.store.get('note', 'n-longer')?.text).toBe('John Smith Baker called');
  const history = app.store.rawAll<{ data: string }>('SELECT data FROM audit_log').filter(({ data }) => data.includes('"n-company"'));
  expect(history.some(({ data }) => data.includes(text))).toBe(true);
  expect(history.some(({ data }) => data.includes('[removed]'))).toBe(false);
});

test('who is only a club member or a vendor is found, reported and erased; a firm of the same address stays', async () => {
  const app = await book();
  const { store } = app;
  const [member, vendor] = [tableName('club_member'), tableName('vendor')];
  await store.put(member, { id: 'Mem-ida', name: 'Ida Lindqvist' });
  await store.put('note', { id: 'n-ida', entityType: member, entityId: 'Mem-ida', text: 'Swims on Mondays' });
  await store.put(vendor, { id: 'Ven-hof', name: 'Hof Supplies', email: 'anna@hof.example' });
  await store.put('contact', { id: 'anna', firstName: 'Anna', lastName: 'Berg', email: 'anna@hof.example' });
  expect(await app.api(findPerson, { q: 'lindqvist' })).toMatchObject({ hits: [{ type: member, id: 'Mem-ida' }], more: 0 });
  expect(await app.api(reportPerson, { id: 'Mem-ida' })).toMatchObject({
    areas: [{ label: 'Club members', delete: 1 }, { label: 'Notes' }, {}],
  });
  for (const id of ['Mem-ida', 'anna'])
    expect(await app.api(erasePerson, { id, confirm: 'ERASE' })).toMatchObject({ ok: true, receipt: { people: 1 } });
  expect([store.get(member, 'Mem-ida'), store.get('note', 'n-ida')]).toEqual([null, null]);
  expect(store.get(vendor, 'Ven-hof')).toMatchObject({ name: 'Hof Supplies', email: '[removed]' });
});

test('whoever shares an address with an erased person stays, with that address and its mail', async () => {
  const app = await book();
  const { store } = app;
  const office = 'info@hof.example';
  await store.put('contact', { id: 'anna', firstName: 'Anna', lastName: 'Berg', email: office, altEmail: 'anna@hof.example' });
  await store.put('lead', { id: 'anna-too', name: 'Anna Berg', email: office });
  const bea = await store.put('contact', { id: 'bea', firstName: 'Bea', lastName: 'Ott', email: office });
  const mail = { dir: 'in' as const, to: 'me@seller.com', subject: 'Tiles' };
  const ofOffice = await store.put('email', { id: 'm-office', ...mail, addr: office, from: office });
  await store.put('email', { id: 'm-anna', ...mail, addr: 'anna@hof.example', from: 'anna@hof.example' });
  const elsewhere = expect.arrayContaining([expect.stringContaining('info@hof.example is also the address of Bea Ott.')]);
  expect(await app.api(reportPerson, { id: 'anna' })).toMatchObject({ addresses: ['anna@hof.example'], elsewhere });
  expect(await app.api(erasePerson, { id: 'anna', confirm: 'ERASE' })).toMatchObject({ ok: true, receipt: { people: 2 }, elsewhere });
  expect([store.get('contact', 'anna'), store.get('lead', 'anna-too')]).toEqual([null, null]);
  expect([store.get('contact', 'bea'), store.get('email', 'm-office')]).toEqual([bea, ofOffice]);
  expect(store.get('email', 'm-anna')).toMatchObject({ erased: true });
  expect(await app.api(privacyStatus, {})).toMatchObject({ readded: [] });
});

test('an erased person leaves no byte in the database, and a colleague with a longer address stays whole', async () => {
  const app = await book();
  const { store } = app;
  await store.put('contact', { id: 'Cont-ann', firstName: 'Ann', lastName: 'Marlowe', email: 'Ann@acme.com', phone: '1' });
  await store.put('contact', { id: 'Cont-ann', firstName: 'Ann', lastName: 'Marlowe', email: address, phone: '2' });
  // A third address of hers, and a guess that is a colleague's.
  const third = 'marlowe.home@mail.example';
  const emailCandidates = [{ address: third }, { address: 'joann@acme.com', convention: 'first' }];
  await store.patch('contact', 'Cont-ann', { emailCandidates });
  await store.put('lead', { id: 'Lead-ann', name: 'Ann M', email: address });
  const joann = await store.put('contact', { id: 'Cont-joann', firstName: 'Joann', lastName: 'Reed', email: 'joann@acme.com' });
  await store.link('Cont-ann', 'Cont-joann');
  const mail = { dir: 'in' as const, date: '2026-01-02T10:00:00Z', subject: 'The roof' };
  await store.put('email', {
    id: 'm-hers',
    ...mail,
    addr: address,
    from: `Ann <${address}>`,
    to: 'me@seller.com',
    body: `${address} `.repeat(40_000),
    messageId: '<1@x>',
  });
  await store.put('email', {
    id: 'm-both',
    ...mail,
    addr: 'joann@acme.com',
    from: 'joann@acme.com',
    to: `me@seller.com, ${address}`,
    body: `Hi Ann Marlowe (${address})`,
  });
  const other = await store.put('email', {
    id: 'm-other',
    ...mail,
    addr: 'joann@acme.com',
    from: 'joann@acme.com',
    to: 'me@seller.com',
    body: 'joann@acme.com',
  });
  await store.put('email', { id: 'm-third', ...mail, addr: third, from: third, to: 'me@seller.com', body: 'From home' });
  // She had another address when this went to her.
  const former = { contactId: 'Cont-ann', contactName: 'Ann Marlowe', to: 'am@former.example' };
  await store.put('email_send', { id: 's-former', ...former, from: 'me@seller.com', status: 'sent', subject: 'Dear Ann' });
  await store.put('email_send', { id: 's-queued', to: address, from: 'me@seller.com', status: 'pending', subject: 'Soon' });
  await store.put('note', {
    id: 'n-company',
    companyId: 'Comp-1',
    contactId: 'Cont-ann',
    contactName: 'Ann Marlowe',
    text: 'Ann Marlowe wants red tiles',
  });
  await store.put('note', { id: 'n-hers', entityType: 'contact', entityId: 'Cont-ann', text: 'Private' });
  // Named in words alone, also in what the history keeps of it.
  await store.put('note', { id: 'n-named', companyId: 'Comp-1', text: 'Ann Marlowe called' });
  const url = 'https://www.linkedin.com/in/ann-marlowe/';
  await store.put('clip', { id: 'profile', url, text: 'Buys red tiles', personEnrich: { contactId: 'Cont-ann' } });
  await store.put('email_rule', { id: 'rule', kind: 'folderRoute', match: 'address', key: address, folderId: 'f' });
  await app.saveConfig({ trustedSenders: [address, 'joann@acme.com'], mutedSenders: [{ email: third, mutedAt: '2026-01-02T10:00:00Z' }] });
  app.use(aiAudit).logAiAction({ userQuery: 'What does Ann Marlowe want?' });
  app.use(aiAudit).logAiAction({ userQuery: 'What does Joann Reed want?' });
  const file = await app
    .use(documentFiling)
    .file({ entityType: 'contact', entityId: 'Cont-ann', filename: 'Her plan.txt', mimeType: 'text/plain' }, Buffer.from('plan'));
  // Whatever a row says, the database is no filed document.
  await store.put('document', { id: 'Doc-bad', entityType: 'contact', entityId: 'Cont-ann', filename: 'x', absPath: store.path });

  expect(await app.api(findPerson, { q: 'marlowe' })).toMatchObject({ hits: [{ id: 'Cont-ann', email: address }], more: 0 });
  expect(await app.api(findPerson, { q: 'who@else.com' })).toMatchObject({ hits: [{ type: 'address', email: 'who@else.com' }] });
  const report = await app.api(reportPerson, { id: 'Cont-ann' });
  expect(report).toMatchObject({
    ok: true,
    own: false,
    errors: 0,
    people: [{ type: 'contact' }, { type: 'lead' }],
    addresses: [address, third],
  });
  const full = await app.api(exportPerson, { email: address });
  expect(JSON.stringify(full)).toContain('wants red tiles');
  expect(await app.api(erasePerson, { id: 'Cont-ann', confirm: 'erase' })).toMatchObject({ ok: false });

  await Promise.all([app.api(searchAll, { q: 'marlowe' }), app.api(recordSearch, { q: 'marlowe' })]);
  const erased = await app.api(erasePerson, { id: 'Cont-ann', confirm: 'ERASE', ref: `Mail of ${address}` });
  expect(store.get('clip', 'profile')).toBeNull();
  expect(erased).toMatchObject({
    ok: true,
    receipt: { kind: 'erase', people: 2, blanked: 3, files: 1, filesLeft: 1, errors: 0, ref: 'Mail of [removed]' },
  });
  expect(['Cont-ann', 'Lead-ann'].map((id) => store.get('contact', id) ?? store.get('lead', id))).toEqual([null, null]);
  expect(store.get('email_send', 's-former')).not.toHaveProperty('to');
  expect([store.get('email_send', 's-queued'), store.get('note', 'n-hers'), existsSync(file.absPath!)]).toEqual([null, null, false]);
  expect(store.get('note', 'n-company')).toMatchObject({ companyId: 'Comp-1', contactId: '', text: '[removed] wants red tiles' });
  expect(store.get('email', 'm-hers')).toMatchObject({ erased: true, inboxHidden: true, messageId: '<1@x>' });
  expect(store.get('email', 'm-both')).toMatchObject({ to: 'me@seller.com, [removed]', body: 'Hi [removed] ([removed])' });
  expect([store.get('contact', 'Cont-joann'), store.get('email', 'm-other')]).toEqual([joann, other]);
  expect(store.getLinked('Cont-joann')).toEqual([]);
  const bytes = ['', '-wal']
    .map((part) => (existsSync(store.path + part) ? readFileSync(store.path + part).toString('latin1') : ''))
    .join('');
  expect(bytes.match(/.{0,40}(?<!jo)ann@acme\.com.{0,40}/gis)).toBeNull();
  expect(bytes).not.toContain(third);
  // An index leaves out the letters that a word begins with like the one before it.
  expect(bytes.match(/.{0,40}arlowe.{0,40}/gis)).toBeNull();

  expect(store.get('email_rule', 'rule')).toBeNull();
  expect(app.loadConfig()).toMatchObject({ trustedSenders: ['joann@acme.com'], mutedSenders: [] });
  expect(readFileSync(join(app.dataDir, 'ai-audit.log'), 'utf8')).toMatch(/What does \[removed\] want.*\n.*What does Joann Reed want.*\n$/);

  // Imported again, she is marked before anybody can enroll her; allowed by the user, she is a contact like others.
  await store.put('contact', { id: 'Cont-new', firstName: 'Ann', email: address });
  expect(store.get('contact', 'Cont-new')).toMatchObject({ doNotContact: true, erasedBefore: /^20/ });
  expect(await app.api(privacyStatus, {})).toMatchObject({
    readded: [{ id: 'Cont-new' }],
    requests: [{ kind: 'erase' }, { kind: 'export' }],
  });
  await app.api(allowPerson, { id: 'Cont-new' });
  expect(store.get('contact', 'Cont-new')).not.toHaveProperty('doNotContact');
  expect(await app.api(privacyStatus, {})).toMatchObject({ readded: [] });

  await store.put('contact', { id: 'Cont-me', email: 'me@seller.com' });
  expect(await app.api(erasePerson, { id: 'Cont-me', confirm: 'ERASE' })).toMatchObject({ ok: false, error: /your own addresses/ });
  // A table that can't be read is told, never passed over.
  store.rawExec('CREATE TABLE broken (data TEXT)');
  expect(await app.api(reportPerson, { email: address })).toMatchObject({ ok: true, errors: 1 });
});

test('a colleague who adds somebody again whom the user has erased hears of it, and so of their "Allow"', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ben.store.put('contact', { id: 'first', name: 'Dee Ash', email: 'dee@harbor.example' });
  expect(await ben.api(erasePerson, { id: 'first', confirm: 'ERASE' })).toMatchObject({ ok: true });
  await ann.store.put('contact', { id: 'again', name: 'Dee Ash', email: 'dee@harbor.example' });
  await exchange(ann, ben);
  await expect.poll(() => ben.store.get('contact', 'again')).toMatchObject({ doNotContact: true });
  await exchange(ben, ann);
  expect(ann.store.get('contact', 'again')).toMatchObject({ doNotContact: true, erasedBefore: /^20/ });
  expect(await ben.api(allowPerson, { id: 'again' })).toMatchObject({ ok: true });
  await exchange(ben, ann);
  for (const { store } of [ann, ben]) expect(hasOptedOut(store.get('contact', 'again')!)).toBe(false);
});

test('who removes the opt-out of somebody who came back has allowed them, wherever they are on file', async () => {
  const app = await book();
  await app.store.put('contact', { id: 'Cont-ann', firstName: 'Ann', email: address });
  await app.api(erasePerson, { id: 'Cont-ann', confirm: 'ERASE' });
  await app.store.put('lead', { id: 'Guest-ann', name: 'Ann', email: address, eventId: 'dinner', status: 'registered' });
  await app.store.put('contact', { id: 'Cont-back', firstName: 'Ann', email: address });
  expect(await app.api(privacyStatus, {})).toMatchObject({ readded: [{ id: 'Cont-back' }, { id: 'Guest-ann' }] });
  await app.api(updateStatus, { email: address, contactId: 'Cont-back', status: '', liftOptOut: true });
  await expect.poll(() => app.api(privacyStatus, {})).toMatchObject({ readded: [] });
  await expect.poll(() => whyNoMail(app, address)).toBe('');
});

test('only the pages that show a person are named as to be published again, each with its account', async () => {
  const { store, ...app } = await book();
  await store.put('contact', { id: 'Cont-ann', firstName: 'Ann', email: address });
  const page = { title: 'Welcome', url: 'https://zone.example/r/1', publishedAt: '2026-01-02' };
  await store.put('prospect_room', { ...page, id: 'z1', entityName: 'Harbor', content: { viewers: { r0: { email: address } } } } as never);
  const booked = { kind: 'form', at: '2026-01-03', fields: { email: address } };
  await store.put('prospect_room', { ...page, id: 'z2', entityName: 'Booking', content: {}, activity: [booked] } as never);
  const report = await app.api(reportPerson, { id: 'Cont-ann' });
  expect(report).toMatchObject({ elsewhere: [expect.stringContaining('“Welcome · Harbor” showed this person'), expect.anything()] });
});

test('a backup from before an erase brings the person back marked, and the receipt stays', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'erased-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  let app = await startTestApp(features, { dataDir });
  await app.saveConfig({ userEmail: 'me@seller.com', backupDir: join(dataDir, 'backups') });
  await app.store.put('contact', { id: 'Cont-ann', firstName: 'Ann', email: address });
  const { path = '' } = (await app.api(snapshotNow, { dest: 'folder' })) as { path?: string };
  const erased = await app.api(erasePerson, { id: 'Cont-ann', confirm: 'ERASE', ref: 'Her letter' });
  await app.api(restoreFile, { name: basename(path) });
  for (const _ of ['the restore', 'a later start']) {
    await app.close();
    app = await startTestApp(features, { dataDir });
    await expect.poll(() => app.store.get('contact', 'Cont-ann')).toMatchObject({ doNotContact: true });
    expect(await app.api(privacyStatus, {})).toMatchObject({ readded: [{ id: 'Cont-ann' }], requests: [{ ref: 'Her letter' }] });
  }
  expect(erased).toMatchObject({ receipt: { id: app.store.getAll('privacy_request')[0]?.id } });
  expect(await app.api(reportPerson, { id: 'Cont-ann' })).toMatchObject({
    elsewhere: expect.arrayContaining([expect.stringContaining('pre-restore')]),
  });
  await app.close();
});

test('who is erased again after a restore leaves nothing to decide on but what the user wrote themselves', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const email = 'dee@harbor.example';
  await ann.store.put('contact', { id: 'dee', firstName: 'Dee', lastName: 'Ashby', email });
  await ann.store.put('scheduled_email', { id: 'step', contactId: 'dee', status: 'pending', inlineSubject: 'Hi', dueAt: '2099-01-01' });
  await exchange(ann, ben);
  const backup = (['contact', 'scheduled_email'] as const).flatMap((table) =>
    ann.store.rawAll<{ id: string; data: string }>(`SELECT id, data FROM ${table}`).map((row) => ({ ...row, table })),
  );
  expect(await ann.api(erasePerson, { id: 'dee', confirm: 'ERASE' })).toMatchObject({ ok: true });
  await exchange(ann, ben);
  for (const { table, id, data } of backup) ann.store.rawRun(`INSERT INTO ${table} (id, data) VALUES (?, ?)`, [id, data]);
  for (const table of ['rec_clock', 'rec_outbox', 'sync_state'] as const)
    for (const { id } of ann.store.getAll(table)) await ann.store.remove(table, id);
  ann.store.restoredAt = Date.now();
  // Marked as not to be contacted, which calls off the mail and notes it down.
  await ann.api(privacyStatus, {});
  await expect.poll(() => ann.store.getAll('note')).toMatchObject([{ text: expect.stringContaining('Status set to opt-out') }]);
  await exchange(ann, ben);
  await exchange(ann, ben);
  for (const app of [ann, ben]) {
    await settleLeft(app);
    expect(await app.api(privacyStatus, {})).toMatchObject({ left: [], readded: [] });
  }
  await exchange(ann, ben);
  expect([ann, ben].map(({ store }) => store.count('note'))).toEqual([0, 0]);
});

test('who asks is found however they spell themselves, and their copy names nobody who came with them', async () => {
  const { store, ...app } = await book();
  await store.put('contact', { id: 'Cont-j', name: 'Jürgen Großmann', email: 'jg@kaese.example' });
  await store.put('contact', { id: 'Cont-w', name: 'Änne Weiß', email: 'aw@kaese.example' });
  const items: ImportItem[] = [
    { id: 'Cont-j', name: 'Jürgen Großmann', outcome: 'created' },
    { id: 'Cont-w', name: 'Änne Weiß', outcome: 'created' },
  ];
  await store.put('import_log', { id: 'imp', at: '2026-01-02', label: 'people.csv', items });
  const viewers = { r1: { name: 'Jürgen', email: 'jg@kaese.example' }, r2: { name: 'Änne Weiß' } };
  const acts = [
    { kind: 'view', at: '2026-01-02', ref: 'r1', name: 'Jürgen' },
    { kind: 'view', at: '2026-01-03', ref: 'r2', name: 'Änne Weiß' },
  ];
  const did = { activity: acts, viewLog: { r1: '2026-01-02', r2: '2026-02-17' }, engage: { r2: 64_738 } };
  await store.put('prospect_room', { id: 'z', title: 'Cheese for all', content: { viewers } } as never);
  await store.patch('prospect_room', 'z', { ...did, previewKey: 'opens-as-owner' } as never);
  await store.put('email', { id: 'm', dir: 'in', from: 'aw@kaese.example', to: 'me@seller.com, jg@kaese.example', subject: 'To both' });
  const pasted = ['Großmann, Jürgen', 'Herr Jürgen Großmann', '"Großmann, Jürgen" <jg@kaese.example>'];
  for (const q of ['Jurgen Grossmann', 'juergen', 'GROẞMANN JÜ', ...pasted])
    expect(await app.api(findPerson, { q })).toMatchObject({ hits: [{ id: 'Cont-j' }], more: 0 });
  const copy = await app.api(exportPerson, { id: 'Cont-j' });
  const told = JSON.stringify(copy);
  expect(told).toContain('people.csv');
  expect(told).toContain('Cheese for all');
  expect(told).not.toContain('opens-as-owner');
  expect(told).toContain('2026-01-02');
  expect(told).not.toMatch(/Weiß|2026-02-17|64738/);
  // Whom a mail went to stands on it, as they got it.
  expect(told).toContain('aw@kaese.example');
});

test('records that name a person by reference lose them, and colleagues still hear of the erase', async () => {
  const { store, ...app } = await book();
  await store.put('contact', { id: 'Cont-ann', firstName: 'Ann', email: address });
  const buyer = { buyer: 'Ann', buyerRef: 'contact:Cont-ann' };
  await store.put('buyer_need', { id: 'need', ...buyer, motivation: 'A new job' });
  await store.put('showing', { id: 'showing', ...buyer, property: '12 Pier St' });
  const waits = { type: 'contact', rid: 'Cont-ann', t: 1, aud: 'org' as const };
  const erase = await store.put('rec_outbox', { id: 'contact:Cont-ann', change: { k: 'del', ...waits } });
  await store.put('rec_outbox', { id: 'rf:x', change: { k: 'rec', ...waits, f: { phone: '5035550148' }, ft: {} } });
  await store.put('transcript', {
    id: 'Call-1',
    title: 'Roof call',
    text: 'Ann: hello',
    participants: [address],
    audioPath: '/calls/1.webm',
  });
  const inCrm = { system: 'hubspot', object: 'contacts', extId: '3', ztype: 'contact', zid: 'Cont-ann' };
  await store.put('sync_link', { id: 'hubspot:contacts:3', ...inCrm, vals: {}, syncedAt: '2026-01-02' });
  // She hosts an event, whose page is up.
  await store.put(tableName('marketing_event'), { id: 'Ev-1', name: 'Open evening' });
  await store.link('Ev-1', 'Cont-ann');
  await app.saveConfig({ eventRooms: [{ id: 'Evr-1', eventId: 'Ev-1', token: 'ev' }] });
  expect(await app.api(erasePerson, { id: 'Cont-ann', confirm: 'ERASE' })).toMatchObject({
    ok: true,
    receipt: { errors: 0 },
    elsewhere: [
      expect.stringContaining('“Open evening” showed this person'),
      expect.stringContaining('The recording of “Roof call”'),
      expect.stringContaining('CRM that you keep in step'),
      expect.anything(),
    ],
  });
  expect(store.getAll('rec_outbox')).toEqual([erase]);
  expect(store.get('buyer_need', 'need')).toBeNull();
  expect(store.get('showing', 'showing')).toMatchObject({ buyerRef: '', property: '12 Pier St' });
  expect(store.get('showing', 'showing')).not.toHaveProperty('buyer');
});

test('an erase takes the person’s own number out of what others wrote, and tells of an address that they had before', async () => {
  const app = await book();
  const { store } = app;
  await store.put('company', { id: 'Comp-1', companyName: 'Harbor', companyPhone: '+47 22 33 44 55' });
  const dee = { id: 'dee', firstName: 'Dee', phone: '+47 22 33 44 55', companyId: 'Comp-1' };
  await store.put('contact', { ...dee, mobile: '+47 912 34 567', email: 'dee@old.example' });
  await store.patch('contact', 'dee', { email: 'dee@harbor.example' });
  const notes = ['Ring Dee at 0047 91 23 45 67, or the desk at 22 33 44 55', 'Invoice 1912345678 is open'];
  for (const [at, text] of notes.entries()) await store.put('note', { id: `n${at}`, companyId: 'Comp-1', text });
  await store.put('email', { id: 'm', dir: 'in', addr: 'dee@old.example', from: 'dee@old.example', to: 'me@seller.com', subject: 'Hello' });
  const former = expect.arrayContaining([expect.stringContaining('dee@old.example')]);
  expect(await app.api(reportPerson, { id: 'dee' })).toMatchObject({ elsewhere: former });
  expect(await app.api(erasePerson, { id: 'dee', confirm: 'ERASE' })).toMatchObject({ ok: true, elsewhere: former });
  expect(store.getAll('note').map(({ text }) => text)).toEqual(['Ring Dee at [removed], or the desk at 22 33 44 55', notes[1]]);
  expect(await app.api(erasePerson, { email: 'dee@old.example', confirm: 'ERASE' })).toMatchObject({ ok: true });
  expect(store.get('email', 'm')).toMatchObject({ erased: true });
});

test('who is past the retention period is due, unless something about any of their records keeps them', async () => {
  const app = await book();
  const { store } = app;
  const old = { createdAt: '2015-01-02T00:00:00.000Z' };
  const add = (id: string, more: object) => store.put('contact', { id, email: `${id}@old.com`, ...old, ...more });
  await add('due', {});
  await add('wrote', {});
  await store.put('email', { id: 'm', dir: 'in', addr: 'wrote@old.com', date: new Date().toISOString() });
  await add('dealt', { companyId: 'Comp-1' });
  await store.put('opportunity', { id: 'o', companyId: 'Comp-1' });
  await add('reseller', { partnerId: 'Part-1' });
  await store.put('opportunity', { id: 'o2', partnerId: 'Part-1' });
  await add('joined', {});
  await app.use(deals).setMember('o', 'joined', true);
  await add('tagged', {});
  await store.put('note', {
    id: 'n-tag',
    entityType: 'company',
    entityId: 'Comp-1',
    text: 'Met',
    mentions: [{ type: 'contact', id: 'tagged' }],
  });
  await add('colleague', { email: 'jo@seller.com' });
  await add('kept', {});
  await add('twin', {});
  await add('theirs', { syncedFromInstall: 'inst_b' });
  await store.put('company', { id: 'Comp-life', companyName: 'Dr. Bones', space: 'life' });
  await add('dentist', { companyId: 'Comp-life' });
  await add('friend', { teamSyncOff: true });
  await store.put('lead', { id: 'lead', email: 'twin@old.com', companyId: 'Comp-1', ...old });
  await add('copied', {});
  await store.put('email', { id: 'm-cc', dir: 'in', addr: 'wrote@old.com', cc: 'Cy <copied@old.com>', date: new Date().toISOString() });
  const dueDate = new Date(Date.now() + 40 * 86_400_000).toISOString().slice(0, 10);
  await add('planned', {});
  await store.put('activity', {
    id: 'a-call',
    contactId: 'planned',
    subject: 'Call when their contract ends',
    dueDate,
    ...old,
  });
  await add('tenant', {});
  await app.api(installPack, { id: 'property_management' });
  const lease = { id: 'lease', name: 'Unit 3', endDate: `${new Date().getFullYear() + 1}-06-30`, ...old };
  await store.put(tableName('lease'), lease);
  await app.api(setRef, { entityType: tableName('lease'), entityId: 'lease', key: 'tenant', refType: 'contact', refId: 'tenant' });
  expect(await app.api(duePeople, {})).toMatchObject({ total: 0 });
  expect(await app.api(saveRetention, { months: 24, mode: 'auto' })).toEqual({ ok: true, due: 2, months: 24 });
  expect(await app.api(keepPeople, { ids: ['kept'], reason: 'A friend' })).toEqual({ ok: true, kept: 1 });
  expect(await app.api(duePeople, {})).toMatchObject({ list: [{ id: 'due', last: '2015-01-02' }], total: 1 });
  expect(await app.api(eraseDue, { ids: ['wrote'], confirm: 'ERASE' })).toMatchObject({ ok: false });

  // By itself it erases only after the days of grace, which begin once it may.
  expect(await app.use(retention).sweep()).toMatchObject({ due: 1, auto: undefined });
  const state = app.store.get('privacy_state', 'retention')!;
  await app.api(saveRetention, { mode: 'review' });
  await app.store.put('privacy_state', { ...state, firstDue: { due: '2020-01-02T00:00:00.000Z' } });
  expect(await app.api(saveRetention, { mode: 'auto' })).toMatchObject({ due: 1 });
  expect(store.get('contact', 'due')).toBeTruthy();
  const later = makeRetention({ ...app, now: () => Date.now() + 31 * 86_400_000 });
  expect(await later.sweep()).toMatchObject({ due: 0, auto: { people: 1, ok: true } });
  expect(['due', 'wrote', 'dealt', 'colleague', 'kept', 'twin', 'copied', 'tenant'].filter((id) => !store.get('contact', id))).toEqual([
    'due',
  ]);
});

test('who is erased after the retention period stays with a colleague who changed them meanwhile, and may be written to', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  for (const id of ['forgotten', 'known'])
    await a.store.put('contact', { id, name: id, email: `${id}@harbor.example`, companyId: 'Comp-1' });
  await exchange(a, b);
  await a.use(_privacy).erase({ ids: ['forgotten', 'known'] }, { by: 'retention' });
  await b.store.patch('contact', 'known', { jobTitle: 'Buyer' });
  for (const _ of [1, 2, 3]) {
    await exchange(a, b);
    await notedDown();
  }
  for (const { store } of [a, b]) {
    expect(store.getAll('contact')).toMatchObject([{ id: 'known', jobTitle: 'Buyer' }]);
    expect(store.get('contact', 'known')).not.toHaveProperty('doNotContact');
  }
  expect(a.store.count('privacy_erased')).toBe(1);
});

test('whom a colleague erased on request can still be found by name, and erased, where the user has mail of their own', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cleo@quill.example']);
  const [ann, ben, cleo] = team.installs;
  await ann.store.put('contact', { id: 'dee', firstName: 'Dee', lastName: 'Ashby', email: 'dee@harbor.example' });
  await exchange(ann, ben, cleo);
  const mail = { dir: 'in' as const, from: 'x@other.example', addr: 'x@other.example', to: 'ben@quill.example' };
  await ben.store.put('email', { id: 'm-ben', ...mail, subject: 'Lunch', body: 'I met dee@harbor.example' });
  await ben.store.put('journal', { id: 'j-ben', t: 1, kind: 'note', payload: { body: 'Dee Ashby studies law' } } as never);
  expect(await ann.api(erasePerson, { id: 'dee', confirm: 'ERASE' })).toMatchObject({ ok: true });
  await exchange(ann, ben, cleo);
  for (const app of [ben, cleo]) {
    await expect.poll(() => app.store.getAll('privacy_left')).toHaveLength(1);
    await settleLeft(app);
  }
  // Of what was only shared with her, Cleo has nothing to decide.
  expect(await cleo.api(privacyStatus, {})).toMatchObject({ left: [], requests: [{ ref: 'Erased by a colleague' }] });
  expect(JSON.stringify(cleo.store.rawAll('SELECT data FROM audit_log'))).not.toContain('Ashby');
  expect(await ben.api(privacyStatus, {})).toMatchObject({ left: [{ id: 'dee', name: 'Dee Ashby' }] });
  expect(await ben.api(findPerson, { q: 'ashby' })).toMatchObject({ hits: [{ type: 'contact', id: 'dee' }] });
  expect(await ben.api(erasePerson, { id: 'dee', confirm: 'ERASE' })).toMatchObject({ ok: true });
  expect(ben.store.get('email', 'm-ben')?.body).toBe('I met [removed]');
  expect(ben.store.get('journal', 'j-ben')).toMatchObject({ payload: { body: '[removed] studies law' } });
  expect(await ben.api(privacyStatus, {})).toMatchObject({ left: [] });
});
