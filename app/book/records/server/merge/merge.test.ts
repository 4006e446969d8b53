import { afterEach, beforeEach, expect, test } from 'vitest';
import { companyLink } from '#book/companies/shared/link.ts';
import { contactMerge } from '#book/contacts/shared/merge.ts';
import { contactPhotos, savePhoto } from '#book/contacts/shared/photo-routes.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { personKeys } from '#packs/homes/server/door.ts';
import { companyOverview, saveOverview } from '#zones/work-zones/shared/written.ts';
import { dupesMerge } from '../../shared/duplicates.ts';
import { oneRecord } from '../../shared/record-routes.ts';
import { saveType } from '../../shared/type-routes.ts';
import { heirs } from '../door.ts';

const keep = 'Comp-aaaa1111';
const gone = 'Comp-bbbb2222';
let app: TestApp;
beforeEach(async () => {
  app = await startTestApp(features);
});
afterEach(() => app.close());

const put = (type: string, record: AnyRecord): Promise<unknown> => app.store.put(tableName(type), record);
const get = (type: string, id: string): AnyRecord | null => app.store.get(tableName(type), id);
const holders = (id: string): string[] =>
  ['company', 'contact', 'opportunity', 'note', 'email', 'my_list', 'scheduled_email'].filter((type) =>
    app.store.getAll(tableName(type)).some((record) => record.id !== id && JSON.stringify(record).includes(id)),
  );

async function fillBook(): Promise<void> {
  await put('company', { id: keep, companyName: 'Harlow', companyPhone: '555 1000', cardId: 'Card-aaaa' });
  await put('company', { id: gone, companyName: 'Harlow Inc', companyPhone: '555 2000', companyCity: 'Bath', companyId: 'Old-bbbb2222' });
  await put('company', { id: 'Comp-child', companyName: 'Harlow Labs', parentCompanyId: gone });
  await put('contact', { id: 'Cont-1', firstName: 'Ilsa', companyId: gone, company: 'Harlow Inc' });
  await put('contact', { id: 'Cont-2', firstName: 'Otto', companyId: 'Old-bbbb2222' });
  await put('opportunity', { id: 'Opp-1', name: 'Roof', companyId: gone, company: 'Harlow Inc' });
  await put('note', {
    id: 'Note-1',
    entityType: 'company',
    entityId: gone,
    companyId: gone,
    mentions: [{ type: 'company', id: gone }],
    text: `see ${gone}`,
  });
  for (let i = 0; i < 300; i += 1) await put('email', { id: `Mail-${i}`, companyId: i % 2 ? gone : 'Comp-other', body: 'x'.repeat(200) });
  await put('my_list', { id: 'List-1', members: [keep, gone], listItems: [{ companyId: gone, name: 'Harlow' }] });
  await put('scheduled_email', { id: 'Send-1', companyId: gone });
  await put('quote', { id: 'Quote-1', client: 'Harlow Inc', clientRef: `company:${gone}` });
  await app.store.link(gone, 'List-1');
}

test('who named one of two alike companies belongs to the one that stays', async () => {
  await put('company', { id: keep, companyName: 'Harlow' });
  await put('company', { id: gone, companyName: 'Harlow Inc' });
  await put('contact', { id: 'Cont-1', firstName: 'Ilsa', company: 'Harlow Inc' });
  await put('opportunity', { id: 'Opp-1', name: 'Roof', company: 'Harlow' });
  await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [gone] });
  expect([get('contact', 'Cont-1')?.['companyId'], get('opportunity', 'Opp-1')?.['companyId']]).toEqual([keep, keep]);
  expect(await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [keep] })).toMatchObject({ ok: true, merged: 0 });
});

test('a merge of two companies moves every reference, also when a write fails half-way and the merge runs again', async () => {
  await fillBook();
  app.store.rawExec(
    `CREATE TRIGGER broken BEFORE UPDATE ON email WHEN old.id = 'Mail-151' BEGIN SELECT RAISE(ABORT, 'the disk is full'); END`,
  );
  const merge = { type: 'company', keepId: keep, mergeIds: [gone, keep], via: 'the automation “Tidy”', reason: 'url' } as const;
  const first = await app.api(dupesMerge, { ...merge, mergeIds: [...merge.mergeIds] });
  expect(first).toMatchObject({ ok: true, merged: 0, errors: ['email Mail-151 still points at a merged record: the disk is full'] });
  expect(get('company', gone)).not.toBeNull();
  expect(holders(gone)).toEqual(['note', 'email']);

  app.store.rawExec('DROP TRIGGER broken');
  expect(await app.api(dupesMerge, { ...merge, mergeIds: [gone] })).toEqual({ ok: true, merged: 1, repointed: 1, errors: [] });
  expect(get('company', gone)).toBeNull();
  expect(app.store.getAll(tableName('email')).filter((mail) => mail['companyId'] === keep)).toHaveLength(150);
  expect(get('company', keep)).toMatchObject({ companyName: 'Harlow', companyPhone: '555 1000', companyCity: 'Bath' });
  expect(get('company', 'Comp-child')).toMatchObject({ parentCompanyId: keep });
  expect(get('contact', 'Cont-1')).toMatchObject({ companyId: keep, company: 'Harlow' });
  expect(get('contact', 'Cont-2')).toMatchObject({ companyId: keep });
  expect(get('note', 'Note-1')).toMatchObject({ entityId: keep, companyId: keep, mentions: [{ id: keep }], text: `see ${gone}` });
  expect(get('my_list', 'List-1')).toMatchObject({ members: [keep], listItems: [{ companyId: keep }] });
  expect(get('quote', 'Quote-1')).toMatchObject({ client: 'Harlow', clientRef: `company:${keep}` });
  expect(get('opportunity', 'Opp-1')).toMatchObject({ companyId: keep, company: 'Harlow' });
  expect(app.store.getLinked(gone)).toEqual([]);
  expect(app.store.getLinked(keep)).toContain('List-1');
  const audit = app.store.getAll('note').filter((note) => note.kind === 'merge');
  expect(audit).toHaveLength(1);
  expect(audit[0]).toMatchObject({
    entityId: keep,
    text: expect.stringMatching(/“Harlow Inc”.*decided by the automation “Tidy”, on a match of the url[^]*Phone: 555 2000/),
  });
});

test('an imported id may hold any sign', async () => {
  const odd = 'Acme [7] *?"\\é';
  for (const id of [keep, odd]) await put('company', { id, companyName: 'Harlow' });
  await put('contact', { id: 'Cont-1', firstName: 'Ilsa', companyId: odd });
  await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [odd] });
  expect(get('contact', 'Cont-1')).toMatchObject({ companyId: keep });
});

test('the record that stays costs what the receipts of both add up to', async () => {
  for (const [id, amount] of [
    [keep, 30],
    [gone, 12.5],
  ] as const) {
    await put('company', { id, companyName: 'Harlow', costTotal: amount, receiptCount: 1 });
    await put('mail_receipt', { id: `Rcpt-${id}`, entityType: 'company', entityId: id, amount });
  }
  await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [gone] });
  expect(get('company', keep)).toMatchObject({ costTotal: 42.5, receiptCount: 2 });
  expect(app.store.getAll('note').map(({ text }) => text)).toEqual([expect.not.stringContaining('12.5')]);
});

test('no merge and no link makes a company stand above itself', async () => {
  for (const [id, parentCompanyId] of [
    ['Comp-top', ''],
    ['Comp-mid', 'Comp-top'],
    ['Comp-low', 'Comp-mid'],
    ['Comp-root', ''],
  ] as const)
    await put('company', { id, companyName: id, parentCompanyId });
  expect(await app.api(companyLink, { action: 'setParent', companyId: 'Comp-top', otherId: 'Comp-low' })).toMatchObject({ ok: false });
  expect(await app.api(companyLink, { action: 'addChild', companyId: 'Comp-low', otherId: 'Comp-top' })).toMatchObject({ ok: false });
  expect(await app.api(companyLink, { action: 'addChild', companyId: 'Comp-root', otherId: 'Comp-top' })).toEqual({ ok: true });

  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-low', mergeIds: ['Comp-top'] });
  expect(get('company', 'Comp-low')).toMatchObject({ parentCompanyId: 'Comp-root' });
  expect(get('company', 'Comp-mid')).toMatchObject({ parentCompanyId: 'Comp-low' });
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-root', mergeIds: ['Comp-low'] });
  expect(get('company', 'Comp-root')?.['parentCompanyId']).toBeFalsy();
});

test('a contact keeps every address of the one merged into it; a dry run only counts', async () => {
  await put('contact', { id: '7', name: 'Ilsa Varn', email: 'i@varn.io', status: 'replied', tags: ['VIP'] });
  await put('contact', {
    id: '8',
    name: 'I. Varn',
    email: 'ilsa@home.io',
    altEmail: 'I@VARN.io',
    emailCandidates: [{ address: 'iv@old.io' }],
    status: 'opt-out',
    tags: ['Fair', 'vip'],
  });
  await put('note', { id: 'Note-1', contactId: '8', entityType: 'contact', entityId: '8', companyId: '8', text: '8' });
  // An import numbered a company alike.
  await put('company', { id: '8', companyName: 'Varn Works' });
  await put('activity', { id: 'Act-1', contactIds: ['7', '8'] });
  await put('opportunity', { id: 'Opp-1', contactId: 8, amount: 8 });

  await put('journal', { id: 'j', kind: 'contact_added', contactId: '8' });

  const counted = { ok: true, movedRefs: 3, byTable: { activity: 1, note: 1, opportunity: 1, journal: 1 }, intoName: 'Ilsa Varn' };
  expect(await app.api(contactMerge, { fromId: '8', intoId: '7', dry: true })).toEqual(counted);
  expect(get('contact', '8')).not.toBeNull();
  expect(await app.api(contactMerge, { fromId: '8', intoId: '7' })).toEqual(counted);
  expect(get('contact', '7')).toMatchObject({ email: 'i@varn.io', altEmail: 'ilsa@home.io', emailCandidates: [{ address: 'iv@old.io' }] });
  expect(get('contact', '7')).toMatchObject({ status: 'opt-out', tags: ['VIP', 'Fair'] });
  expect(get('note', 'Note-1')).toMatchObject({ contactId: '7', entityId: '7', companyId: '8', text: '8' });
  expect(get('activity', 'Act-1')).toMatchObject({ contactIds: ['7'] });
  expect(get('opportunity', 'Opp-1')).toMatchObject({ contactId: '7', amount: 8 });
  expect(await app.api(contactMerge, { fromId: '8', intoId: '7' })).toMatchObject({ ok: false });
  await put('note', { id: 'Note-2', contactId: '8', entityType: 'company', entityId: '8', companyId: '8', text: 'Call back' });
  expect(get('note', 'Note-2')).toMatchObject({ contactId: '7', entityId: '8', companyId: '8' });
  expect(await app.api(oneRecord, { type: 'contact', id: '8' })).toMatchObject({ ok: false, into: '7' });
});

test('people who could not be merged whole both stay, and the user hears why in words', async () => {
  for (const id of ['Cont-1', 'Cont-2']) await put('contact', { id, firstName: 'Ilsa' });
  await put('note', { id: 'Note-1', contactId: 'Cont-2', text: 'Call back' });
  app.store.rawExec(`CREATE TRIGGER broken BEFORE UPDATE ON note BEGIN SELECT RAISE(ABORT, 'The disk is full.'); END`);
  const error = '1 linked record could not be moved, so both contacts stay. Merge again to finish. The disk is full.';
  expect(await app.api(contactMerge, { fromId: 'Cont-2', intoId: 'Cont-1' })).toEqual({ ok: false, error });
  expect(get('contact', 'Cont-2')).not.toBeNull();
});

test('whoever changed companies is reached where they are now, whichever of their records stays', async () => {
  const left = { name: 'Dana Castell', email: 'dana@marsvik.io', companyId: 'Comp-sea', company: 'Marsvik', jobTitle: 'Buyer' };
  const now = { name: 'Dana Castell', email: 'dana@quay.io', companyId: 'Comp-quay', company: 'North Quay' };
  for (const [old, fresh] of [
    ['Dana-1', 'Dana-2'],
    ['Dana-4', 'Dana-3'],
  ] as const) {
    await put('contact', { id: old, ...left, status: 'inactive', leftCompanyAt: '2026-03-10T09:00:00Z' });
    await put('contact', { id: fresh, ...now });
  }
  for (const [keepId, gone] of [
    ['Dana-1', 'Dana-2'],
    ['Dana-3', 'Dana-4'],
  ] as const) {
    await app.api(dupesMerge, { type: 'contact', keepId, mergeIds: [gone] });
    const person = get('contact', keepId);
    expect(person).toMatchObject({ ...now, altEmail: 'dana@marsvik.io', jobTitle: 'Buyer' });
    expect([person?.['status'], person?.['leftCompanyAt']].filter(Boolean)).toEqual([]);
  }
});

test('what is said of an address holds after a merge, unless the person has another', async () => {
  // Mail that comes back from another address is not sent to this one again.
  const cameBack = { emailCandidates: [{ address: 'a@x.io', deliverable: 'bounced' }] };
  const cases: [kept: object, merged: object, after: object][] = [
    [{ email: 'a@x.io', status: 'undeliverable' }, { email: 'A@x.io' }, { email: 'a@x.io', status: 'undeliverable' }],
    [{ email: 'a@x.io' }, { email: 'a@x.io', status: 'undeliverable' }, { email: 'a@x.io', status: 'undeliverable' }],
    [{ email: 'a@x.io', status: 'inactive' }, { email: 'a.b@x.io' }, { email: 'a@x.io', status: 'inactive' }],
    [{ phone: '1' }, { email: 'a@x.io', status: 'inactive' }, { email: 'a@x.io', status: 'inactive' }],
    [{ email: 'a@x.io', status: 'undeliverable' }, { email: 'a.b@x.io' }, { email: 'a.b@x.io', status: '', ...cameBack }],
    [{ email: 'a.b@x.io' }, { email: 'a@x.io', status: 'undeliverable' }, { email: 'a.b@x.io', ...cameBack }],
    [{ email: 'a.b@x.io' }, { email: 'c@x.io', ...cameBack }, { email: 'a.b@x.io', altEmail: 'c@x.io', ...cameBack }],
  ];
  for (const [at, [kept, merged, after]] of cases.entries()) {
    const [keepId, other] = [`Stay-${at}`, `Goes-${at}`];
    await put('contact', { id: keepId, name: `Abe ${at}`, ...kept });
    await put('contact', { id: other, name: `Abe ${at}`, ...merged });
    await app.api(dupesMerge, { type: 'contact', keepId, mergeIds: [other] });
    expect(get('contact', keepId), JSON.stringify([kept, merged])).toMatchObject(after);
  }
});

test('a merge notes the amount and the day that the other deal had as people read them', async () => {
  await put('opportunity', { id: 'Op-stays', name: 'Cold room', amount: 12_500, closeDate: '2031-03-05' });
  await put('opportunity', { id: 'Op-goes', name: 'Cold room', amount: 13_000, closeDate: '2031-04-02' });
  await app.api(dupesMerge, { type: 'opportunity', keepId: 'Op-stays', mergeIds: ['Op-goes'] });
  const [note] = await app.store.find('note', { entityId: 'Op-stays', kind: 'merge' });
  expect(note?.text).toMatch(/Amount: \$13,000\nClose date: 4\/2\/2031$/);
});

test('a note written where a record stood open while it was merged is on the one that stays', async () => {
  await put('company', { id: 'Comp-stays', companyName: 'Tolland' });
  await put('company', { id: 'Comp-goes', companyName: 'Tolland' });
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-stays', mergeIds: ['Comp-goes'] });
  await put('note', { id: 'Note-late', entityType: 'company', entityId: 'Comp-goes', companyId: 'Comp-goes', text: 'Call back' });
  expect(get('note', 'Note-late')).toMatchObject({ entityId: 'Comp-stays', companyId: 'Comp-stays' });
  await put('contact', { id: 'Cont-stays', name: 'Ilsa Tolland', companyId: 'Comp-stays', jobTitle: 'Buyer' });
  await put('company', { id: 'Comp-other', companyName: 'Norrvik' });
  await put('contact', { id: 'Cont-goes', name: 'Ilsa Tolland', companyId: 'Comp-other', jobTitle: 'Head buyer' });
  await app.api(dupesMerge, { type: 'contact', keepId: 'Cont-stays', mergeIds: ['Cont-goes'] });
  const noted = await Promise.all(['Comp-stays', 'Cont-stays'].map((entityId) => app.store.find('note', { entityId, kind: 'merge' })));
  expect(noted.flat().map(({ text }) => text)).toEqual([
    'Merged 2 records of “Tolland” into one.',
    'Merged 2 records of “Ilsa Tolland” into one.\nWhat was different there:\nJob title: Head buyer',
  ]);
  await put('activity', { id: 'Act-late', activityType: 'meeting', subject: 'Visit', contactIds: ['Cont-goes', 'Cont-stays'] });
  expect(get('activity', 'Act-late')).toMatchObject({ contactIds: ['Cont-stays'] });
});

test('what is kept by a record’s id goes to the one that stays: texts, photos, roles, settings and its star', async () => {
  await put('company', { id: keep, companyName: 'Harlow' });
  await put('company', { id: gone, companyName: 'Harlow Inc' });
  await put('contact', { id: 'Cont-aaaa1111', name: 'Ilsa' });
  await put('contact', { id: 'Cont-bbbb2222', name: 'Ilsa V.' });
  await app.api(saveOverview, { companyId: gone, text: 'Cold rooms for ships.' });
  const photo = 'data:image/png;base64,AA';
  await app.api(savePhoto, { id: 'Cont-bbbb2222', photo });
  await put('marketing_event', { id: 'Ev-1', name: 'Fair', teamRoles: { 'Cont-bbbb2222': 'Host' } });
  const keyOf = app.use(personKeys)._zevirPersonKey;
  await put('buyer_zone', { id: 'Zone-1', starredHomes: { [keyOf('Cont-aaaa1111')]: ['Home-1'], [keyOf('Cont-bbbb2222')]: ['Home-2'] } });
  await app.saveConfig({ agentContactId: 'Cont-bbbb2222', starredCompanies: ['Harlow Inc'] });

  await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [gone] });
  await app.api(dupesMerge, { type: 'contact', keepId: 'Cont-aaaa1111', mergeIds: ['Cont-bbbb2222'] });
  expect(await app.api(companyOverview, { companyId: keep })).toMatchObject({ text: 'Cold rooms for ships.' });
  expect(await app.api(contactPhotos, {})).toEqual({ ok: true, photos: { 'Cont-aaaa1111': photo } });
  expect(get('marketing_event', 'Ev-1')).toMatchObject({ teamRoles: { 'Cont-aaaa1111': 'Host' } });
  expect(get('buyer_zone', 'Zone-1')?.['starredHomes']).toEqual({ [keyOf('Cont-aaaa1111')]: ['Home-1', 'Home-2'] });
  // A page that was published before still names the merged one.
  expect(['Cont-bbbb2222', keyOf('Cont-bbbb2222')].map(app.use(heirs))).toEqual(['Cont-aaaa1111', keyOf('Cont-aaaa1111')]);
  await expect.poll(() => app.loadConfig()).toMatchObject({ agentContactId: 'Cont-aaaa1111', starredCompanies: ['Harlow'] });
});

test('the deals and events that two partners told of on their pages all stay, also two events of one name', async () => {
  const fair = (id: string, date: string): object => ({ id, name: 'Fish fair', date });
  await put('partner', {
    id: 'Part-aaaa1111',
    name: 'Corvane',
    wins: [{ id: 'w1', customer: 'Norr' }],
    events: [fair('e1', '2027-03-01')],
  });
  await put('partner', {
    id: 'Part-bbbb2222',
    name: 'Corvane AS',
    wins: [{ id: 'w2', customer: 'Isfjord' }],
    events: [fair('e2', '2028-03-01')],
  });
  await app.api(dupesMerge, { type: 'partner', keepId: 'Part-aaaa1111', mergeIds: ['Part-bbbb2222'] });
  expect(get('partner', 'Part-aaaa1111')).toMatchObject({ wins: [{ id: 'w1' }, { id: 'w2' }], events: [{ id: 'e1' }, { id: 'e2' }] });
  // The documents that the sellers of two listings see are ids alone.
  await put('on_market', { id: 'List-aaaa1111', address: '4 Elm St', sellerDocs: ['deed', 'plan'] });
  await put('on_market', { id: 'List-bbbb2222', address: '4 Elm Street', sellerDocs: ['plan', 'survey'] });
  await app.api(dupesMerge, { type: tableName('on_market'), keepId: 'List-aaaa1111', mergeIds: ['List-bbbb2222'] });
  expect(get('on_market', 'List-aaaa1111')).toMatchObject({ sellerDocs: ['deed', 'plan', 'survey'] });
});

test('what was written on the cards of two records all stays: notes, ticks, links and rows', async () => {
  const [roof, gate] = [
    { t: 'Roof', done: true },
    { t: 'Gate', done: false },
  ];
  const [map, plan] = [
    { url: 'https://map.example', label: '' },
    { url: 'https://plan.example', label: 'Plan' },
  ];
  const square = [[1, 2]];
  const own = { steps: [roof], pages: [map], rooms: [['Hall', '2']], outline: square, _cc: { cc_a: 'Paid in May', cc_b: '' } };
  const more = { steps: [{ t: 'roof', done: false }, gate], pages: [plan], rooms: [['Attic', null]], outline: [[3, 4]] };
  await put('company', { id: keep, companyName: 'Harlow', ...own });
  await put('company', {
    id: gone,
    companyName: 'Harlow Inc',
    ...more,
    _cc: { cc_a: 'Pays late', cc_b: 'Two docks', cc_c: 'Gate code 7' },
  });
  await app.api(dupesMerge, { type: 'company', keepId: keep, mergeIds: [gone] });
  expect(get('company', keep)).toMatchObject({
    steps: [roof, gate],
    pages: [map, plan],
    rooms: [
      ['Hall', '2'],
      ['Attic', null],
    ],
    outline: square,
    _cc: { cc_a: 'Paid in May', cc_b: 'Two docks', cc_c: 'Gate code 7' },
  });
  expect(app.store.getAll('note').map(({ text }) => text)).toEqual([expect.stringContaining('Pays late')]);
});

test('the quotes of two deals all stay, each under a number of its own, and so do the links and people of two lists', async () => {
  const quote = (v: number, at: string, used: boolean): object => ({ v, at, used, lines: [], opts: {}, termMonths: 0 });
  await put('opportunity', { id: 'Opp-aaaa1111', name: 'Roof', proposals: [quote(1, '2026-03-01T10:00Z', false)] });
  const sent = [quote(1, '2026-02-01T10:00Z', true), quote(2, '2026-02-02T10:00Z', false)];
  await put('opportunity', { id: 'Opp-bbbb2222', name: 'Roof', proposals: sent });
  await app.api(dupesMerge, { type: 'opportunity', keepId: 'Opp-aaaa1111', mergeIds: ['Opp-bbbb2222'] });
  const kept = get('opportunity', 'Opp-aaaa1111')?.['proposals'] as { v: number; at: string }[];
  expect(kept.map(({ v, at }) => `${v} ${at.slice(0, 10)}`)).toEqual(['1 2026-02-01', '2 2026-02-02', '3 2026-03-01']);

  const list = (id: string, name: string): AnyRecord => ({
    id,
    name: 'Fair',
    listItems: [{ name, url: '' }],
    _wanted: [{ key: name, name }],
  });
  await put('list', list('List-aaaa1111', 'Norr'));
  await put('list', list('List-bbbb2222', 'Isfjord'));
  await app.api(dupesMerge, { type: 'list', keepId: 'List-aaaa1111', mergeIds: ['List-bbbb2222'] });
  const both = [{ name: 'Norr' }, { name: 'Isfjord' }];
  expect(get('list', 'List-aaaa1111')).toMatchObject({ listItems: both, _wanted: both });
});

test('the record that stays keeps its name, site and phone, whatever older copies of theirs the other has', async () => {
  const [own, theirs] = ['https://a.example', 'https://b.example'];
  const given = { companyUrl: theirs, website: theirs, url: theirs, phone: '2', companyPhone: '2' };
  await put('company', { id: 'Comp-1', companyName: 'Nord', companyUrl: own, companyPhone: '1' });
  await put('company', { id: 'Comp-2', companyName: 'Nord AS', ...given });
  await put('partner', { id: 'Part-1', name: 'Corvane Inc.', url: own, phone: '1' });
  await put('partner', { id: 'Part-2', name: 'Corvane', companyName: 'Corvane', ...given, companyCity: 'Hartford' });
  await app.api(dupesMerge, { type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  await app.api(dupesMerge, { type: 'partner', keepId: 'Part-1', mergeIds: ['Part-2'] });
  expect(get('company', 'Comp-1')).toMatchObject({ companyName: 'Nord', companyUrl: own, companyPhone: '1' });
  expect(get('partner', 'Part-1')).toMatchObject({ name: 'Corvane Inc.', url: own, phone: '1', companyCity: 'Hartford' });
});

test('a record that only names its customer is not given to another one with a merge', async () => {
  const fieldTypes = { customer: 'ref:company' };
  await app.api(saveType, { type: tableName('machine'), fields: ['customer', 'serial'], fieldTypes });
  await put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await put('machine', { id: 'm1', name: 'Pump', customer: 'Unknown Bakery' });
  await put('machine', { id: 'm2', name: 'Pump', customer: 'Marsvik Seafood', customerRef: 'company:c1', serial: 'S-2' });
  await put('machine', { id: 'm3', name: 'Pump' });
  expect(get('machine', 'm2')).toMatchObject({ companyId: 'c1' });
  await app.api(dupesMerge, { type: tableName('machine'), keepId: 'm1', mergeIds: ['m2'] });
  expect(get('machine', 'm1')).toMatchObject({ customer: 'Unknown Bakery', serial: 'S-2' });
  for (const field of ['customerRef', 'companyId']) expect(get('machine', 'm1')).not.toHaveProperty(field);
  await put('machine', { id: 'm2', name: 'Pump', customer: 'Marsvik Seafood', customerRef: 'company:c1' });
  await app.api(dupesMerge, { type: tableName('machine'), keepId: 'm3', mergeIds: ['m2'] });
  expect(get('machine', 'm3')).toMatchObject({ customer: 'Marsvik Seafood', customerRef: 'company:c1', companyId: 'c1' });
});
