import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { relatedIds } from '#book/records/shared/related-ids.ts';
import { features } from '#features.server.ts';
import { enrollContacts } from '#outreach/sequences/shared/enrolment.ts';
import { startApollo } from '../../../../../services/stand-ins/apollo.ts';
import {
  addAttendingContacts,
  changeAttending,
  changeProspects,
  eventProspects,
  importProspects,
  type ProspectRow,
  prospectsNearby,
  reportFiles,
  resetProspects,
} from '../../shared/prospects.ts';
import { _evInviteMap } from './invite-map.ts';

const events = tableName('marketing_event');
const recordId = 'dinner';

async function start(event: object = {}): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put(events, { id: recordId, name: 'Harbor dinner', address: '1 Pier Road, Portland, OR 97201', ...event });
  return app;
}
async function prospectsOf(app: TestApp) {
  const answer = await app.api(eventProspects, { recordId });
  if (!answer.ok) throw new Error(JSON.stringify(answer));
  return answer;
}
const idsOf = async (app: TestApp): Promise<string> => (await prospectsOf(app)).prospects.map(({ id }) => id).join(' ');

test('each invitation is told as far as it has come', async () => {
  const app = await start({ inviteSeqId: 'inv' });
  const sent = { status: 'sent', sentAt: '2030-03-05T09:00:00.000Z' };
  const cancelled = (cancelReason: string): object => ({ status: 'cancelled', cancelReason });
  const cases: [id: string, told: string, rows: object[], contact?: object, more?: { mailAt?: string; mail?: object; lead?: object }][] = [
    ['a', 'prospect', []],
    ['b', 'prospect', [], { status: 'Inactive' }],
    ['c', 'queued', [{ status: 'pending' }]],
    ['d', 'sent', [sent], {}, { mailAt: '2030-03-04T22:00:00.000Z' }],
    ['e', 'replied', [sent, sent], {}, { mailAt: '2030-03-05T08:00:00.000Z' }],
    ['f', 'sent', [sent], {}, { mailAt: '2030-03-06T08:00:00.000Z', mail: { subject: 'Automatic reply: away' } }],
    ['g', 'cancelled', [cancelled('by hand'), cancelled('by hand')]],
    ['h', 'bounced', [sent, cancelled('bounced')]],
    ['i', 'left', [sent], { status: 'Inactive' }],
    ['j', 'registered', [sent, cancelled('bounced')], {}, { lead: { status: 'registered', email: ' J@Fir.example ' } }],
    ['m', 'registered', [sent], {}, { lead: { status: 'registered', email: 'em@home.example', contactId: 'm' } }],
    ['k', 'sent', [sent], {}, { lead: { status: 'Waitlist', email: 'k@fir.example' } }],
    ['l', 'prospect', [{ ...sent, invHidden: true }]],
  ];
  for (const [id, , rows, contact, { mailAt = '', mail, lead } = {}] of cases) {
    await app.store.put('contact', { id, email: `${id}@fir.example`, ...contact });
    for (const [at, row] of rows.entries())
      await app.store.put('scheduled_email', { id: `${id}${at}`, contactId: id, sequenceId: 'inv', ...row });
    if (mailAt) await app.store.put('email', { id: `mail-${id}`, addr: `${id}@fir.example`, dir: 'in', date: mailAt, ...mail });
    if (lead) await app.store.put('lead', { id: `lead-${id}`, eventId: recordId, ...lead });
  }
  const map = await _evInviteMap(app, { id: recordId, inviteSeqId: 'inv' }, recordId);
  expect(cases.map(([id]) => [id, map.statusOf(app.store.get('contact', id)!)])).toEqual(cases.map(([id, told]) => [id, told]));
});

test('a linked list fills the event, but never brings back who was taken off until that is allowed', async () => {
  const app = await start();
  for (const id of ['ann', 'bo', 'cy']) await app.store.put('contact', { id, firstName: id, lastName: 'Fir', company: 'Fir' });
  const _wanted = [
    { key: 'cy fir at fir', name: 'Dr. cy Fir', company: 'Fir' },
    { key: 'nobody at elm', name: 'No Body', company: 'Elm' },
  ];
  await app.store.put('list', { id: 'vips', name: 'VIPs', _wanted } as { id: string });
  await app.store.link(recordId, 'vips');
  for (const id of ['ann', 'bo']) await app.store.link('vips', id);

  expect(await prospectsOf(app)).toMatchObject({
    prospects: [{ id: 'ann' }, { id: 'bo' }],
    lists: [{ id: 'vips', name: 'VIPs' }],
    wanted: [{ name: 'Dr. cy Fir', match: { id: 'cy' } }, { name: 'No Body' }],
    uninvitedIds: ['ann', 'bo'],
  });
  await app.api(changeProspects, { recordId, remove: ['bo'] });
  await app.api(changeProspects, { recordId, add: ['cy'], removeWanted: ['nobody at elm'] });
  expect(await prospectsOf(app)).toMatchObject({ prospects: [{ id: 'ann' }, { id: 'cy' }], removedCount: 1, wanted: [] });
  // So the list of contacts can show only them.
  expect(await app.api(relatedIds, { targetId: recordId, type: 'contact' })).toEqual({ ok: true, ids: ['ann', 'cy'] });
  await app.api(changeProspects, { recordId, clearAll: true });
  expect(await prospectsOf(app)).toMatchObject({ prospects: [], removedCount: 3 });
  await app.api(changeProspects, { recordId, resetRemoved: true });
  expect(await idsOf(app)).toBe('ann bo');
  await app.store.unlink(recordId, 'vips');
  expect(await idsOf(app)).toBe('ann bo');
});

test('taking somebody off cancels their invite; a reset lets all be invited anew', async () => {
  const app = await start({ inviteSeqId: 'inv', eventProspects: ['ann', 'bo'] });
  const steps = [{ stepNum: 1, followupId: 'mail' }];
  await app.store.put('sequence', { id: 'inv', name: 'Invites', steps });
  await app.store.put('followup', { id: 'mail', name: 'Invite', subject: 'Come', body: 'Come' });
  for (const id of ['ann', 'bo']) await app.store.put('contact', { id, firstName: id, email: `${id}@fir.example` });
  const enrol = () => app.api(enrollContacts, { contactIds: ['ann', 'bo'], sequenceId: 'inv', force: true });
  expect(await enrol()).toMatchObject({ enrolled: 2 });
  expect((await prospectsOf(app)).prospects.map(({ status }) => status)).toEqual(['queued', 'queued']);

  expect(await app.api(changeProspects, { recordId, remove: ['bo'] })).toEqual({ ok: true, cancelledSends: 1 });
  expect(await app.api(changeProspects, { recordId, remove: ['bo'] })).toEqual({ ok: true, cancelledSends: 0 });
  expect(await app.api(resetProspects, { recordId })).toEqual({ ok: true, contacts: 2, cancelled: 1 });
  expect(await prospectsOf(app)).toMatchObject({ uninvitedIds: ['ann'], prospects: [{ status: 'prospect' }] });
  expect(await enrol()).toMatchObject({ enrolled: 2 });
});

test('those around the event are found by their own place or their company’s, without whom it knows', async () => {
  const app = await start({ eventProspects: ['listed'], _prospectsRemoved: ['off'] });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Fir', companyCity: 'Portland', companyState: 'Oregon' });
  const people: [string, object][] = [
    ['own', { personCity: 'portland', personState: 'OR' }],
    ['both', { personCity: 'Portland', personState: 'OR', companyId: 'Comp-1' }],
    ['works', { company: 'fir' }],
    ['far', { personCity: 'Austin', personState: 'TX' }],
    ['listed', { personCity: 'Portland' }],
    ['off', { personCity: 'Portland' }],
    ['guest', { personCity: 'Portland' }],
    ['stopped', { personCity: 'Portland', status: 'opt-out' }],
  ];
  for (const [id, more] of people) await app.store.put('contact', { id, firstName: id, email: `${id}@fir.example`, ...more });
  await app.store.put('lead', { id: 'lead', eventId: recordId, email: 'Guest@fir.example', status: 'registered' });
  const near = await app.api(prospectsNearby, { recordId });
  expect(near).toMatchObject({ ok: true, city: 'Portland', state: 'OR' });
  expect(near.ok && near.contacts.map(({ id, src }) => `${id} ${src}`).toSorted()).toEqual([
    'both contact',
    'own contact',
    'works company',
  ]);
  expect(await app.api(prospectsNearby, { recordId, q: 'Austin' })).toMatchObject({ contacts: [{ id: 'far' }] });
  await app.store.patch(events, recordId, { address: '' } as object);
  expect(await app.api(prospectsNearby, { recordId })).toMatchObject({ noGeo: true });
});

test('a sheet of people becomes contacts at their companies, each once, and goes on the list', async () => {
  const app = await start();
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Fir', email: 'ann@fir.example' });
  const rows: ProspectRow[] = [
    { name: 'Ann Fir', email: 'Ann@fir.example', company: 'Fir', city: 'Salem', state: 'OR' },
    { name: 'Bo Elm', email: 'bo@elm.example', company: 'Elm Works', city: 'Boise', personCity: 'Reno', personState: 'NV' },
    { name: 'No Address', company: 'Elm Works' },
    { name: 'Cy Ash', email: 'cy.ash@gmail.com', city: 'Salem', state: 'OR' },
  ];
  expect(await app.api(importProspects, { recordId, rows })).toEqual({ ok: true, added: 3, newContacts: 2, newCompanies: 2, skipped: 1 });
  expect(await app.api(importProspects, { recordId, rows })).toMatchObject({ added: 0, newContacts: 0, newCompanies: 0 });
  const bo = (await app.store.find('contact', { email: 'bo@elm.example' }))[0]!;
  expect(bo).toMatchObject({ firstName: 'Bo', personCity: 'Reno', personState: 'NV' });
  expect(app.store.get('company', bo.companyId!)).toMatchObject({ companyName: 'Elm Works', companyCity: 'Boise' });
  expect(await app.store.find('contact', { email: 'cy.ash@gmail.com' })).toMatchObject([{ personCity: 'Salem', personState: 'OR' }]);
});

test('of a partner no company is made: its people come with its place, and a list of companies leaves it out', async () => {
  const app = await start();
  await app.store.put('partner', { id: 'Part-1', name: 'Corvane' });
  const rows: ProspectRow[] = [{ name: 'Pia Lund', email: 'pia@corvane.example', company: 'Corvane', city: 'Boise', state: 'ID' }];
  expect(await app.api(importProspects, { recordId, rows })).toMatchObject({ added: 1, newCompanies: 0 });
  expect(app.store.get('partner', 'Part-1')).toMatchObject({ companyCity: 'Boise', companyState: 'ID' });
  expect(await app.store.find('contact', { partnerId: 'Part-1' })).toMatchObject([{ firstName: 'Pia' }]);
  const answer = await app.api(changeAttending, { recordId, text: 'Corvane\nOrlick', create: true });
  expect(answer).toMatchObject({ created: 1, partners: ['Corvane'], companies: [{ name: 'Orlick' }] });
  // They can be invited all the same, also where the partner stands on a list.
  const [pia] = await app.store.find('contact', { partnerId: 'Part-1' });
  expect(await app.api(changeAttending, { recordId, ids: ['Part-1'] })).toMatchObject({ linked: 0, partnerPeople: [pia?.id] });
});

test('of a programme only its companies count, and not its headings and booths', async () => {
  const app = await start();
  const unmatched = ['Alder Foods, Inc.', 'Birch & Co', 'Cedar Works', 'Dogwood'];
  const programmes = [
    'Gold Sponsors\n1. Alder Foods, Inc. - Booth 7A\n2. Birch & Co (Gold sponsor)\n\n**Exhibitors (2)**\nC\nCedar Works\nBooth 12\nD\nDogwood - dogwood.example',
    '| Name | Booth |\n|---|---|\n| Alder Foods, Inc. | 7A |\n| Birch & Co | 8 |\n| Cedar Works | 12 |\n| Dogwood | 14 |',
    'Alder Foods, Inc., Birch & Co, Cedar Works, and Dogwood',
  ];
  for (const text of programmes) expect(await app.api(changeAttending, { recordId, text }), text).toMatchObject({ unmatched });

  const places = [
    'Exhibitors 2027\nAdler AG - Hall 5, Booth 12\nBuche GmbH - Hall 6, Stand C1',
    'Aussteller\tHalle\tStand\nAdler AG\t5\tB12\nBuche GmbH\t6\tC1',
    'Ausstellerverzeichnis\nAdler AG, 50667 Köln, Deutschland\nBuche GmbH (Halle 6 / C1)',
    'Adler AG\nHalle 5, Stand B12\nwww.adler.example\n\nBuche GmbH\nHalle 6, Stand C1\nwww.buche.example',
  ];
  for (const text of places)
    expect(await app.api(changeAttending, { recordId, text }), text).toMatchObject({ unmatched: ['Adler AG', 'Buche GmbH'] });
  const made = await app.api(changeAttending, { recordId, text: places.at(-1)!, create: true });
  expect(made).toMatchObject({ created: 2, companies: [{ name: 'Adler AG', url: expect.stringContaining('adler.example') }, {}] });
});

test('a line of an exhibitor list counts for the account on file that it names beside its booth, town or people', async () => {
  const app = await start();
  const accounts = ['Alder & Sons', 'Birch, Hill & Co.', 'Cedar Works GmbH'];
  for (const [at, companyName] of accounts.entries())
    await app.store.put('company', { id: `Comp-${at}`, companyName, companyUrl: `https://site${at}.example` });
  const lists = [
    'Booth 12: Alder & Sons\n104 Birch, Hill & Co.\nGold sponsor – Cedar Works',
    'Alder & Sons, Boston, MA\nBirch, Hill & Co. (Salem, OR)\nCedar Works, Köln',
    'Name;Ort\nAlder & Sons;Bonn\nBirch, Hill & Co.;Köln\nCedar Works;Ulm',
    'Ann Lee, Alder and Sons\nBo Fir - Birch, Hill & Co\nCy Oak | Cedar Works',
    'site0.example\nwww.site1.example\nhttps://site2.example/en',
    '✓ Alder & Sons*\n· Birch, Hill & Co. (new!)\n– Cedar Works [hall 4]',
    'Exhibitors\n12\tAlder & Sons\n14\tBirch, Hill & Co.\n15\tCedar Works',
  ];
  const sheet = Buffer.from('Booth,Name\n12,Alder & Sons\n14,"Birch, Hill & Co."\n15,Cedar Works').toString('base64');
  for (const source of [...lists.map((text) => ({ text })), { base64: sheet, filename: 'booths.csv' }]) {
    const answer = await app.api(changeAttending, { recordId, ...source });
    expect(answer, JSON.stringify(source)).toMatchObject({ matched: 3, unmatched: [] });
    await app.api(changeAttending, { recordId, remove: ['Comp-0', 'Comp-1', 'Comp-2'] });
  }
  const made = await app.api(changeAttending, { recordId, text: 'Dogwood, Inc., Reno, NV\nElm Foods - Boise, ID', create: true });
  expect(made).toMatchObject({ created: 2, companies: [{ name: 'Dogwood, Inc.' }, { name: 'Elm Foods' }] });
});

test('companies come from a text, a sheet or a filed report, and bring the people on file', async () => {
  const app = await start();
  const names = { 'Comp-1': 'alder', 'Comp-2': 'Birch, Inc.', 'Comp-3': 'Cedar Works' };
  for (const [id, companyName] of Object.entries(names)) await app.store.put('company', { id, companyName });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', companyId: 'Comp-1' });
  // Somebody whom an AI found and nobody confirmed is no contact yet.
  await app.store.put('contact', { id: 'found', firstName: 'Fay', companyId: 'Comp-1', _pendingConfirm: true } as never);
  const attend = (more: object) => app.api(changeAttending, { recordId, ...more });

  expect(await attend({ text: '1. Birch, Inc.\n- Alder\nUnheard Of' })).toMatchObject({
    matched: 2,
    created: 0,
    linked: 2,
    unmatched: ['Unheard Of'],
    companies: [{ name: 'alder', contacts: 1, contactIds: ['ann'] }, { name: 'Birch, Inc.' }],
  });
  expect(await attend({ text: 'Birch, Inc.', create: true })).toMatchObject({ matched: 1, linked: 0 });
  expect(await attend({ text: 'Birch, Inc., Elm' })).toMatchObject({ matched: 1, unmatched: ['Elm'] });
  expect(await attend({ text: 'Elm, Fir' })).toMatchObject({ matched: 0, unmatched: ['Elm, Fir'] });
  expect(await attend({ remove: ['Comp-2'] })).toMatchObject({ removed: 1, matched: 0, companies: [{ id: 'Comp-1' }] });
  const sheet = Buffer.from('Booth,Company\n12,Cedar Works\n14,Dogwood\n').toString('base64');
  expect(await attend({ base64: sheet, filename: 'exhibitors.csv', create: true })).toMatchObject({ matched: 1, created: 1, linked: 2 });
  expect(await attend({ base64: '', filename: 'empty.csv' })).toMatchObject({ linked: 0, note: 'No company was found in it.' });

  const page = '<h1>Your accounts</h1><p>Two of them</p><table><tr><td>Birch, Inc.</td><td>Ann at Alder</td></tr></table>';
  await app.use(documentFiling).fileInFolder('Reports', 'Mine.html', 'text/html', Buffer.from(page));
  const files = await app.api(reportFiles, {});
  const docId = files.ok ? files.files[0]!.id : '';
  expect(await attend({ docId })).toMatchObject({ matched: 1, linked: 1, unmatched: [] });

  expect(await app.api(addAttendingContacts, { recordId, mode: 'file' })).toEqual({ ok: true, prospectsAdded: 1, prospects: 1 });
});

test('companies without people are looked up, a few people each', async () => {
  const at = (id: string, last_name: string): object => ({
    id,
    first_name: 'Pat',
    last_name,
    title: 'Buyer',
    email: `${id}@fir.example`,
    domain: 'fir.example',
  });
  const apollo = await startApollo({ people: [at('p1', 'Ash'), at('p2', 'Bay'), at('p3', 'Cox')] as never });
  onTestFinished(() => apollo.close());
  const app = await start();
  await app.store.put('company', { id: 'Comp-1', companyName: 'Fir', companyUrl: 'https://fir.example' });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Siteless' });
  for (const id of ['Comp-1', 'Comp-2']) await app.store.link(recordId, id);
  const search = () => app.api(addAttendingContacts, { recordId, mode: 'apollo', titles: 'buyer', perCompany: 2, maxCompanies: 25 });
  expect(await search()).toMatchObject({ ok: false, error: expect.stringContaining('No data provider') });
  await app.saveConfig({ apolloApiKey: apollo.key, apolloUrl: apollo.url });
  expect(await search()).toMatchObject({
    searched: 2,
    found: 2,
    imported: 2,
    prospectsAdded: 2,
    skipped: [expect.stringContaining('Siteless: ')],
  });
});
