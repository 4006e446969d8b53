import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { recordDeals } from '#book/records/shared/link-routes.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { makeClaim } from '../shared/claim.ts';
import { splitCompany, type SplitAnswer } from '../shared/split.ts';
import { companies } from './door.ts';
import { makeEvidence } from './evidence.ts';
import { makeAccountGone, releasePeople } from './join-named.ts';

let app: TestApp;
const put = (type: string, record: AnyRecord): Promise<unknown> => app.store.put(tableName(type), record);
beforeAll(async () => {
  app = await startTestApp(features);
  await put('company', { id: 'Comp-1', companyName: 'Harlow', cardId: 'Card-old' });
  await put('company', { id: 'Comp-2', companyName: 'Orlick', companyId: 'Comp-1' });
});
afterAll(() => app.close());

test.each([
  [{ url: 'https://shop.harlow-sons.co.uk/x' }, true],
  [{ companyUrl: 'www.harlow-sons.co.uk' }, true],
  [{ website: 'harlow.com', name: 'Harlow' }, true],
  [{ name: 'Har' }, false],
  [{ name: 'Harlow & Sons Roofing' }, false],
  [{ url: 'harlow.com' }, false],
  [null, false],
])('%o belongs to harlow-sons.co.uk: %s', (record, belongs) => expect(makeClaim('mail.harlow-sons.co.uk')(record)).toBe(belongs));

test('a contact finds its company by any id that it had, and by name', () => {
  const _ctCompanyId = app.use(companies).contactCompany();
  const found = [
    { companyId: 'Card-old' },
    { companyId: 'Comp-1' },
    { companyId: 'gone', company: ' ORLICK ' },
    { company: 'harlow' },
    { companyId: 'gone' },
    {},
  ];
  expect(found.map((contact) => _ctCompanyId({ id: 'Cont-1', ...contact }))).toEqual(['Comp-1', 'Comp-1', 'Comp-2', 'Comp-1', null, null]);
});

test('a company stands below another also when it names it by an older id', async () => {
  await put('company', { id: 'Comp-3', companyName: 'Harlow West', parentCompanyId: 'Card-old' });
  const { isDescendant } = app.use(companies);
  expect([isDescendant('Comp-3', 'Comp-1'), isDescendant('Comp-1', 'Comp-3'), isDescendant('Comp-1', 'Comp-1')]).toEqual([
    true,
    false,
    true,
  ]);
});

test('what names one account on file is joined to it; of two with one name nobody can tell', async () => {
  for (const id of ['Comp-3', 'Comp-4']) await put('company', { id, companyName: 'Orme' });
  const given = [
    { company: 'harlow, Inc.' },
    { company: 'Orme' },
    { company: 'Orlick', companyId: 'Comp-1' },
    { company: 'Marsvik', partnerId: 'Partner-1' },
    { company: 'Nowhere' },
    {},
  ];
  await put('partner', { id: 'Partner-1', name: 'Marsvik' });
  await put('company', { id: 'Comp-5', companyName: 'Marsvik' });
  const { joinNamed } = app.use(companies);
  for (const type of ['contact', 'opportunity'] as const) {
    for (const [at, fields] of given.entries()) await put(type, { id: `${type}-${at}`, name: 'Bo', ...fields });
    expect([await joinNamed(type, [`${type}-1`, `${type}-2`]), await joinNamed(type), await joinNamed(type)]).toEqual([0, 1, 0]);
    expect(given.map((_, at) => app.store.get(type, `${type}-${at}`)?.companyId)).toEqual([
      'Comp-1',
      undefined,
      'Comp-1',
      undefined,
      undefined,
      undefined,
    ]);
    for (const at of given.keys()) await app.store.remove(type, `${type}-${at}`);
  }
});

test('a partner’s deal is on the account of its customer too; a partner’s person who is typed to a company works there', async () => {
  await put('partner', { id: 'Partner-1', name: 'Marsvik' });
  const homes = async (company: string): Promise<unknown[]> => {
    for (const type of ['opportunity', 'contact'] as const) {
      await app.store.patch(type, `${type}-1`, { company });
      await app.use(companies).moveToNamed(type, [`${type}-1`]);
    }
    const records = [app.store.get('opportunity', 'opportunity-1'), app.store.get('contact', 'contact-1')];
    return records.flatMap((record) => [record?.companyId, record?.partnerId]);
  };
  for (const type of ['opportunity', 'contact']) await put(type, { id: `${type}-1`, name: 'Bo', partnerId: 'Partner-1' });
  expect(await homes('Marsvik')).toEqual([undefined, 'Partner-1', undefined, 'Partner-1']);
  expect(await homes('Orlick')).toEqual(['Comp-2', 'Partner-1', 'Comp-2', undefined]);
  for (const type of ['opportunity', 'contact'] as const) await app.store.remove(type, `${type}-1`);
});

test('who names a partner that no company shares its name with works there, whether new or typed anew', async () => {
  await put('partner', { id: 'Partner-3', name: 'Northgate' });
  await put('contact', { id: 'contact-1', name: 'Bo', company: 'northgate, Inc.' });
  await put('contact', { id: 'contact-2', name: 'Al', company: 'Northgate', companyId: 'Comp-1' });
  const { joinNamed, moveToNamed } = app.use(companies);
  expect([await joinNamed('contact'), await joinNamed('contact')]).toEqual([1, 0]);
  await moveToNamed('contact', ['contact-2']);
  for (const id of ['contact-1', 'contact-2']) {
    expect(app.store.get('contact', id)).toMatchObject({ partnerId: 'Partner-3', partnerName: 'Northgate' });
    expect(app.store.get('contact', id)?.companyId).toBeUndefined();
    await app.store.remove('contact', id);
  }
});

test('an account that was deleted and is typed in again has its people and deals back', async () => {
  await put('company', { id: 'Comp-8', companyName: 'Norwell' });
  for (const type of ['contact', 'opportunity'] as const)
    await put(type, { id: `${type}-1`, name: 'Bo', company: 'Norwell', companyId: 'Comp-8' });
  await app.store.remove('company', 'Comp-8');
  const made = await app.api(saveRecord, { type: 'company', record: { name: 'Norwell' } });
  const id = made.ok && made.id;
  expect([app.store.get('contact', 'contact-1')?.companyId, app.store.get('opportunity', 'opportunity-1')?.companyId]).toEqual([id, id]);
  for (const type of ['opportunity', 'contact'] as const) await app.store.remove(type, `${type}-1`);
});

test('a deal that names a partner as its company came by them, and has no customer yet', async () => {
  await put('partner', { id: 'Partner-3', name: 'Northgate' });
  await put('opportunity', { id: 'opportunity-1', name: 'Ramps', company: 'Northgate' });
  await app.use(companies).joinNamed('opportunity', ['opportunity-1']);
  const { company, partnerId } = app.store.get('opportunity', 'opportunity-1') ?? {};
  expect([company, partnerId]).toEqual([undefined, 'Partner-3']);
  await app.store.remove('opportunity', 'opportunity-1');
});

test('the people of a deleted account are contacts like others again, and join the company of its name', async () => {
  await put('partner', { id: 'Partner-4', name: 'Eastmere' });
  await put('contact', { id: 'Cont-e', name: 'Ida', company: 'Eastmere', partnerId: 'Partner-4', partnerName: 'Eastmere' });
  await releasePeople(app, ['Partner-4']);
  expect(app.store.get('contact', 'Cont-e')).toMatchObject({ partnerId: 'Partner-4' });
  await put('company', { id: 'Comp-e', companyName: 'Eastmere' });
  await app.store.remove('partner', 'Partner-4');
  await releasePeople(app, ['Partner-4']);
  const { partnerId, partnerName, companyId, company } = app.store.get('contact', 'Cont-e') ?? {};
  expect([partnerId, partnerName, companyId, company]).toEqual([undefined, undefined, 'Comp-e', 'Eastmere']);
  await app.store.remove('company', 'Comp-e');
  await releasePeople(app, ['Comp-e']);
  expect(app.store.get('contact', 'Cont-e')).toMatchObject({ company: 'Eastmere' });
  expect(app.store.get('contact', 'Cont-e')?.companyId).toBeUndefined();
});

test('the people of many accounts that go at once are released together', async () => {
  const ids = ['Comp-f', 'Comp-g', 'Comp-h'];
  for (const id of ids) await put('contact', { id: `Cont-${id}`, name: 'Ida', companyId: id });
  const jobs: (() => unknown)[] = [];
  const gone = makeAccountGone({ ...app, after: (_name, _ms, work) => void jobs.push(work) });
  ids.forEach(gone);
  for (const job of jobs.splice(0)) await job();
  expect(jobs).toHaveLength(1);
  await jobs[0]?.();
  expect(
    app.store
      .findLiteIds(
        'contact',
        ['companyId'],
        ids.map((id) => `Cont-${id}`),
      )
      .map(({ companyId }) => companyId ?? ''),
  ).toEqual(['', '', '']);
});

test('whoever takes a partner for a company writes to the partner', async () => {
  await put('partner', { id: 'Partner-1', name: 'Marsvik' });
  const written = { entityType: 'company', entityId: 'Partner-1', companyId: 'Partner-1' };
  for (const type of ['activity', 'contact', 'opportunity'] as const) await put(type, { id: `${type}-1`, ...written });
  await put('opportunity', { id: 'opportunity-2', companyId: 'Partner-1', partnerId: 'Partner-2' });
  const ofPartner = { partnerId: 'Partner-1', partnerName: 'Marsvik' };
  expect(app.store.get('activity', 'activity-1')).toMatchObject({ entityType: 'partner', companyId: 'Partner-1' });
  for (const type of ['contact', 'opportunity'] as const) {
    expect(app.store.get(type, `${type}-1`)).toMatchObject(ofPartner);
    expect(app.store.get(type, `${type}-1`)).not.toHaveProperty('companyId');
  }
  expect(app.store.get('opportunity', 'opportunity-2')).toMatchObject({ companyId: 'Partner-1', partnerId: 'Partner-2' });
  const found = [await app.api(companyContacts, { companyId: 'Partner-1' }), await app.api(recordDeals, { id: 'Partner-1' })];
  expect(found).toMatchObject([{ links: [{ id: 'contact-1' }] }, { links: [{ id: 'opportunity-1' }, { id: 'opportunity-2' }] }]);
  for (const type of ['activity', 'contact', 'opportunity'] as const) await app.store.remove(type, `${type}-1`);
  await app.store.remove('opportunity', 'opportunity-2');
});

test('what hangs off a company is counted once for many questions, machines aside', async () => {
  await put('contact', { id: 'Cont-1', email: 'i@harlow.com', companyId: 'Comp-1' });
  await put('contact', { id: 'Cont-2', email: 'no-reply@harlow.com', companyId: 'Comp-1' });
  await put('note', { id: 'Note-1', companyId: 'Comp-1', entityId: 'Comp-1' });
  let time = 0;
  const _sigMaps = makeEvidence({ ...app, now: () => time });
  const first = await _sigMaps();
  expect([first['contact']?.get('Comp-1'), first['note']?.get('Comp-1'), first['email']?.size]).toEqual([1, 2, 0]);
  await put('note', { id: 'Note-2', companyId: 'Comp-1' });
  expect((await _sigMaps())['note']?.get('Comp-1')).toBe(2);
  time = 15_000;
  expect((await _sigMaps())['note']?.get('Comp-1')).toBe(3);
});

test('a company of work and home becomes two, each with the mail of its side’s mailboxes', async () => {
  await app.saveConfig({ modeAccounts: { 'me@home.io': 'life', 'me@work.io': 'work' } });
  await put('company', { id: 'Comp-5', companyName: 'Tolland', companyUrl: 'tolland.example' });
  expect(await app.api(splitCompany, { companyId: 'Comp-5' })).toMatchObject({ ok: false });
  const mails = { 'Mail-1': 'me@HOME.io ', 'Mail-2': 'me@work.io', 'Mail-3': '' };
  for (const [id, accountEmail] of Object.entries(mails)) await put('email', { id, accountEmail, companyId: 'Comp-5' });
  await put('mail_order', { id: 'Order-1', emailId: 'Mail-1', companyId: 'Comp-5' });
  await put('mail_order', { id: 'Order-2', companyId: 'Comp-5' });
  const answer = (await app.api(splitCompany, { companyId: 'Comp-5' })) as SplitAnswer;
  expect(answer).toMatchObject({ ok: true, side: 'life', moved: 2 });
  const twin = answer.twinId;
  expect(app.store.get('company', twin)).toMatchObject({ companyName: 'Tolland', companyUrl: 'tolland.example', space: 'life' });
  expect(app.store.get('company', 'Comp-5')?.space).toBe('work');
  const moved = ['email', 'mail_order'].flatMap((type) =>
    app.store.getAll(tableName(type)).flatMap((row) => (row['companyId'] === twin ? row.id : [])),
  );
  expect(moved).toEqual(['Mail-1', 'Order-1']);
  await put('email', { id: 'Mail-4', accountEmail: 'me@home.io', companyId: 'Comp-5' });
  expect(await app.api(splitCompany, { companyId: 'Comp-5' })).toMatchObject({ twinId: twin, moved: 1 });
  // Whoever names it works at the one of work.
  const added = await app.api(saveRecord, { type: 'contact', record: { firstName: 'Ida', company: 'Tolland' } });
  expect(added).toMatchObject({ record: { companyId: 'Comp-5' } });
});

test('a deal or a person on which another partner is typed is that one’s alone', async () => {
  for (const [id, name] of [
    ['Part-1', 'Quill Freight'],
    ['Part-2', 'Harbor Cooling'],
  ] as const)
    await put('partner', { id, name });
  const first = { partnerId: 'Part-1', partnerName: 'Quill Freight' };
  await put('opportunity', { id: 'Opp-p', companyId: 'Comp-1', ...first });
  await put('contact', { id: 'Cont-p', company: 'Quill Freight', ...first });
  const typed = async (type: 'contact' | 'opportunity', id: string, partnerName: string): Promise<unknown[]> => {
    const record = await app.store.patch(type, id, { partnerName });
    return [record?.partnerId, record?.company];
  };
  expect(await typed('opportunity', 'Opp-p', 'harbor cooling')).toEqual(['Part-2', undefined]);
  expect(app.store.getLinked('Part-1')).not.toContain('Opp-p');
  expect(await typed('contact', 'Cont-p', 'Harbor Cooling')).toEqual(['Part-2', 'Harbor Cooling']);
  expect(await typed('opportunity', 'Opp-p', 'Somebody new')).toEqual([undefined, undefined]);

  await app.store.patch('partner', 'Part-2', { name: 'Harbor Freeze' });
  await expect.poll(() => app.store.get('contact', 'Cont-p')).toMatchObject({ partnerId: 'Part-2', partnerName: 'Harbor Freeze' });
});
