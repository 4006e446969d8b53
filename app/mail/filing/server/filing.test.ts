import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { companyList } from '#book/companies/shared/company-list.ts';
import { overrideCustomer } from '#book/record-page/shared/customer.ts';
import { customTypes } from '#book/records/server/door.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { importRoute } from '#mail/mailbox/shared/import.ts';
import { applyPartnerPlan, partnerPlan } from '../shared/partner-plan.ts';
import { _spaceAcctSet, _spaceKeep, companySides } from '../shared/wall.ts';
import { customers, filingRules, wall } from './door.ts';
import { healStored } from './link-heal.ts';
import {
  _companyTownSweep,
  _companyAddrRepairSweep,
  _contactNameRepairSweep,
  _orphanAdoptSweep,
  _sentAccountRepairSweep,
} from './repairs.ts';

let app: TestApp;
let store: TestApp['store'];
beforeEach(async () => {
  app = await startTestApp(features);
  store = app.store;
  await app.saveConfig({ gmailEmail: 'me@quill.example' });
  await store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'https://www.harlow.example/' });
  await store.put('company', { id: 'orlick', companyName: 'Orlick', companyUrl: 'orlick.example' });
});
afterEach(() => app.close());

/** A row as an older version of the app left it. */
function leave(table: 'company' | 'contact' | 'email_send', id: string, data: string | object): void {
  store.ensureTable(table);
  store.rawRun(`INSERT INTO ${table} (id, data) VALUES (?, ?)`, [id, typeof data === 'string' ? data : JSON.stringify({ id, ...data })]);
}

test('a shop made from mail stays out of work until somebody works with it; tagged both, it shows in both', async () => {
  const modesOfShop = async (): Promise<string[]> => {
    const modes = [];
    for (const mode of ['work', 'life']) {
      const answer = await app.api(companyList, { mode });
      const isListed = 'companies' in answer && answer.companies.some(({ id }) => id === 'shop');
      expect(await app.use(wall)._wallFilter('lead', [{ id: 'l', companyId: 'shop' }], mode)).toHaveLength(Number(isListed));
      if (isListed) modes.push(mode);
    }
    return modes;
  };
  await store.put('company', { id: 'shop', companyName: 'Corner Shop', source: 'inbox_auto' });
  await store.put('company', { id: 'gym', companyName: 'Gym', placeKindSet: true });
  expect(await modesOfShop()).toEqual(['life']);
  expect(await app.api(companySides, {})).toEqual({ ok: true, life: ['shop', 'gym'], both: [] });
  for (const table of ['contact', 'lead', 'opportunity', 'email_rule'] as const) {
    await store.put(table, { id: 'one', companyId: 'shop', kind: 'partner' } as { id: string });
    expect([await modesOfShop(), app.use(wall)._sideOf('shop')]).toEqual([['work'], 'work']);
    await store.remove(table, 'one');
    expect(await modesOfShop()).toEqual(['life']);
  }
  await store.patch('company', 'shop', { space: 'both' });
  expect(await modesOfShop()).toEqual(['work', 'life']);
});

test('a new person or deal at an account of work leaves all that was made by the sides as it is', async () => {
  await store.put('company', { id: 'harlow', companyName: 'Harlow', source: 'Website' });
  await store.put('company', { id: 'dentist', space: 'life' });
  const { version, errands } = app.use(wall);
  const before = version();
  await store.put('contact', { id: 'ann', companyId: 'harlow' });
  await store.put('opportunity', { id: 'roof', companyId: 'harlow' });
  expect(version()).toBe(before);
  await store.patch('contact', 'ann', { companyId: 'dentist' });
  expect(version()).toBeGreaterThan(before);
  const isErrand = await errands();
  expect(['ann', 'roof', 'dentist'].filter((id) => isErrand({ id }))).toEqual(['ann', 'dentist']);
});

test('the wall places what came from mail by its mailbox, and recall by company, then mailbox', async () => {
  await store.put('company', { id: 'shop', space: 'life' });
  await store.put('email', { id: 'private', accountEmail: 'me@gmail.com' });
  await store.put('email_send', { id: 'old', source: 'import' });
  const accounts = await app.use(wall)._emailAcctMap();
  const records = [{ emailId: 'private' }, { accountEmail: 'Me@Former.example' }, { emailId: 'old' }, {}];
  const kept = (mode: string, modeAccounts = {}): boolean[] =>
    records.map((record) => _spaceKeep(record, _spaceAcctSet({ ...app.loadConfig(), modeAccounts }, mode), accounts));
  expect(kept('work')).toEqual([false, true, true, true]);
  expect(kept('life')).toEqual([true, false, true, true]);
  expect(kept('work', { __presync__: 'life', 'me@gmail.com': 'both' })).toEqual([true, true, false, false]);
  expect(kept('both', { __presync__: 'life' })).toEqual([true, true, true, true]);

  const hits = [
    { companyId: 'shop' },
    { companyId: '__org' },
    { kind: 'email', refId: 'private' },
    { companyId: 'gone', kind: 'email', refId: 'gone' },
  ];
  expect(await app.use(wall)._memWallHits(hits, 'work')).toEqual([hits[1], hits[3]]);
  expect(await app.use(wall)._memWallHits(hits, 'life')).toEqual([hits[0], hits[2], hits[3]]);
  await store.put('company', { id: 'gone' });
  expect(await app.use(wall)._memWallHits(hits, 'life')).toEqual([hits[0], hits[2]]);
  await store.remove('company', 'gone');
  expect(await app.use(wall)._memWallHits(hits, 'life')).toEqual([hits[0], hits[2], hits[3]]);

  // A customer's mail is work whichever mailbox it came to, and who has only the private one works from it.
  await store.put('company', { id: 'harlow', space: 'work' });
  const mails = [{ companyId: 'harlow' }, { companyId: 'shop' }, {}].map((about) => ({ ...about, accountEmail: 'me@gmail.com' }));
  const shown = async (mode: string): Promise<boolean[]> => {
    const shows = await app.use(wall).mailOf(mode);
    return mails.map((mail) => shows(mail, 'in'));
  };
  expect([await shown('work'), await shown('life')]).toEqual([
    [true, false, false],
    [false, true, true],
  ]);
  await app.saveConfig({ gmailEmail: 'me@gmail.com' });
  expect(await shown('work')).toEqual([true, false, true]);
});

test.each([true, false])('a taught domain files the waiting mail of all its senders, and no other (index: %s)', async (hasIndex) => {
  await store.put('contact', { id: 'cy', email: 'cy@sons.example', companyId: 'orlick' });
  await store.put('email', { id: 'ann', from: 'Ann <ann@Sons.example>', contactId: 'ann' });
  await store.put('email', { id: 'filed', from: 'bo@sons.example', companyId: 'orlick' });
  await store.put('email', { id: 'by contact', from: 'cy@sons.example' });
  await store.put('email', { id: 'alike', from: 'x@lessons.example' });
  await store.put('email_send', { id: 'sent', status: 'sent', contactEmail: 'bo@sons.example', companyId: '__unmatched__' });
  if (hasIndex) await app.use(mailIndex)._mxTick();
  expect(await app.use(filingRules).fileDomain('example', 'harlow')).toMatchObject({ filed: 0 });
  expect(await app.use(filingRules).fileDomain(' SONS.example', 'harlow')).toEqual({ filed: 2, contactIds: ['ann'] });
  expect([...store.getAll('email'), ...store.getAll('email_send')].map(({ companyId }) => companyId)).toEqual([
    'harlow',
    'orlick',
    undefined,
    undefined,
    'harlow',
  ]);
});

test('a partner’s mail lands on the one customer it is about, and the plan undoes what its domain misfiled', async () => {
  await store.put('partner', { id: 'agency', name: 'Agency', url: 'agency.example' });
  await store.put('contact', { id: 'bo', email: 'bo@agency.example', companyId: 'orlick', company: 'Orlick' });
  await store.put('contact', { id: 'ann', email: 'ann@harlow.example', altEmail: 'ann@own.example', companyId: 'harlow' });
  await store.link('orlick', 'bo');
  await store.put('email_rule', { id: 'taught', domain: 'agency.example', companyId: 'orlick' });
  await store.put('email_rule', { id: 'fine', domain: 'sons.example', companyId: 'harlow' });
  const from = 'bo@agency.example';
  await store.put('email', { id: 'one', from, cc: 'ann@own.example', to: 'me@quill.example', companyId: 'orlick' });
  await store.put('email', { id: 'two', from, to: 'a@harlow.example, b@orlick.example', companyId: 'orlick' });
  await store.put('email', { id: 'pinned', from, to: 'a@harlow.example', companyId: 'orlick', companyPinned: true });
  const imported = await app.api(importRoute, {
    from,
    cc: 'x@mail.harlow.example',
    subject: 'Roof',
    body: 'See <https://a.example/b> [cid:logo]',
  });
  expect(imported.ok && store.get('email', imported.id)).toMatchObject({ companyId: 'harlow', body: 'See https://a.example/b ' });

  const plan = { rules: [{ id: 'taught' }], people: [{ id: 'bo' }], mail: [{ id: 'one', toId: 'harlow' }] };
  expect(await app.api(partnerPlan, {})).toMatchObject(plan);
  expect(await app.api(applyPartnerPlan, {})).toMatchObject({ ...plan, applied: { rules: 1, people: 1, mail: 1 } });
  expect([store.get('contact', 'bo'), store.getLinked('bo')]).toMatchObject([{ companyId: '', company: '' }, []]);
  expect(await app.api(partnerPlan, {})).toEqual({ ok: true, rules: [], people: [], mail: [] });
});

test('mail from the domain of an account that was merged into another is that one’s', async () => {
  await store.put('email', { id: 'e1', dir: 'in', from: 'ann@orlick.example', addr: 'ann@orlick.example', subject: 'Hello' });
  const accountOf = async (): Promise<string | undefined> => (await app.use(mailIndex).mails()).find(({ id }) => id === 'e1')?.acct;
  expect(await accountOf()).toBe('orlick');
  await app.api(dupesMerge, { type: 'company', keepId: 'harlow', mergeIds: ['orlick'] });
  await expect.poll(accountOf).toBe('harlow');
  expect(store.getAll('email_rule')).toMatchObject([{ domain: 'orlick.example', companyId: 'harlow' }]);
});

test('an account keeps the mail of its former domain where its people have addresses, and none of a website that was wrong', async () => {
  await store.put('contact', { id: 'lia', email: 'lia@harlow.example', companyId: 'harlow' });
  for (const site of ['harlow', 'orlick'])
    await store.put('email', { id: site, dir: 'in', from: `x@${site}.example`, addr: `x@${site}.example` });
  for (const site of ['harlow', 'orlick']) await store.patch('company', site, { companyUrl: `new-${site}.example` });
  const accounts = async () => Object.fromEntries((await app.use(mailIndex).mails()).map(({ id, acct }) => [id, acct]));
  await expect.poll(accounts).toEqual({ harlow: 'harlow', orlick: '' });
});

test('the sweeps repair names and addresses, once', async () => {
  leave('contact', 'split', { firstName: 'Lee,', lastName: 'Ann B.' });
  leave('contact', 'whole', { name: 'Moss, Lia' });
  leave('contact', 'junior', { firstName: 'Hale, Jr.' });
  await store.patch('company', 'harlow', { companyName: 'Harlow, Inc.', companyAddress: 'HARLOW, Inc., 12 Dock Road,Astoria' });
  await store.patch('company', 'orlick', { companyAddress: 'Orlick, Astoria, OR 97103, USA' });
  for (let run = 0; run < 2; run += 1) await Promise.all([_contactNameRepairSweep(app), _companyAddrRepairSweep(app)]);
  expect(store.getAll('contact').map(({ name, firstName }) => name ?? firstName)).toEqual(['Ann B. Lee', 'Lia Moss', 'Hale, Jr.']);
  expect(store.getAll('company').map(({ companyAddress }) => companyAddress)).toEqual([
    '12 Dock Road, Astoria',
    'Orlick, Astoria, OR 97103, USA',
  ]);
  expect(app.lines.filter((line) => /^\[(names|addr)]/.test(line)).sort()).toEqual([
    '[addr] stripped the company name from 1 saved address(es)',
    '[names] repaired 2 comma/backslash-mangled contact name(s)',
  ]);
});

test('an account whose address alone tells the town has it in fields of its own', async () => {
  leave('company', 'buda', { companyName: 'Buda Vets', companyAddress: '310 Main St, Buda, TX 78610' });
  leave('company', 'moved', { companyName: 'Moved', companyAddress: '1 Elm St, Manor, TX 78653', companyCity: 'Elgin' });
  await _companyTownSweep(app);
  expect(store.get('company', 'buda')).toMatchObject({ companyCity: 'Buda', companyState: 'Texas', companyZip: '78610' });
  expect(store.get('company', 'moved')).not.toHaveProperty('companyState');
});

test('a sent mail that names a person as its account goes to theirs', async () => {
  await store.put('contact', { id: 'lia', email: 'lia@harlow.example', companyId: 'harlow' });
  for (const companyId of ['lia', 'orlick']) leave('email_send', `to-${companyId}`, { companyId });
  await _sentAccountRepairSweep(app);
  expect(['to-lia', 'to-orlick'].map((id) => store.get('email_send', id)?.companyId)).toEqual(['harlow', 'orlick']);
});

test('a contact without an account goes to the first that claims its domain', async () => {
  await app.use(customTypes).change((types) => types.set('school', { label: 'School' } as never));
  await store.put(tableName('school'), { id: 'tallis', name: 'Tallis', website: 'tallis.example' });
  await store.put('partner', { id: 'twin', name: 'Harlow too', url: 'harlow.example' });
  await store.put('partner', { id: 'agency', name: 'The Agency' });
  for (const [id, companyUrl] of Object.entries({ free: 'gmail.com', page: 'booking.com/hotel/page', own: 'quill.example', Abc: '' })) {
    await store.put('company', { id, companyName: id, companyUrl });
  }
  const addresses = {
    below: 'a@mail.harlow.example',
    named: 'b@the-agency.example',
    pupil: 'c@tallis.example',
    linked: 'd@harlow.example',
    private: 'e@gmail.com',
    colleague: 'f@eu.quill.example',
    short: 'g@abc.example',
    directory: 'h@booking.com',
  };
  for (const [id, email] of Object.entries(addresses)) await store.put('contact', { id, email });
  await store.link('linked', 'orlick');
  for (let run = 0; run < 2; run += 1) await _orphanAdoptSweep(app);
  const homes = store
    .getAll('contact')
    .map(({ id, companyId, partnerId, company }) => [companyId ?? partnerId, company, ...store.getLinked(id)].join());
  expect(homes).toEqual(['harlow,Harlow,harlow', 'agency,The Agency,agency', ',Tallis,tallis', ',,orlick', ',', ',', ',', ',']);
  expect(app.lines.filter((line) => line.startsWith('[adopt]'))).toEqual([expect.stringContaining('homed 3 orphan')]);
  expect(await app.use(filingRules)._adoptOrphanContactsFor('company', store.get('company', 'harlow')!)).toBe(1);
  await app.api(linkRecords, { type: tableName('school'), action: 'unlink', fromId: 'tallis', toId: 'pupil' });
  await _orphanAdoptSweep(app);
  expect(store.getLinked('pupil')).toEqual([]);
});

test('who was taken off an account stays off it, and may go to another', async () => {
  await store.put('contact', { id: 'ann', email: 'ann@harlow.example' });
  async function homeAfterStart(): Promise<string | undefined> {
    await _orphanAdoptSweep(app);
    return store.get('contact', 'ann')?.companyId;
  }
  const takeOff = (fromId: string): Promise<unknown> => app.api(linkRecords, { type: 'company', action: 'unlink', fromId, toId: 'ann' });
  expect(await homeAfterStart()).toBe('harlow');
  await takeOff('harlow');
  expect(await homeAfterStart()).toBeUndefined();
  await store.put('company', { id: 'heir', companyName: 'Heir', companyUrl: 'harlow.example' });
  expect(await homeAfterStart()).toBe('heir');
  await takeOff('heir');
  expect(await homeAfterStart()).toBeUndefined();
  await store.patch('contact', 'ann', { companyId: 'harlow' });
  expect(store.get('contact', 'ann')?.takenOff).toEqual(['heir']);
});

test('cut links are put back once, without a trace on the record', async () => {
  const cut = { html: '<a href="https://docs.example/plan?a=1&amp;b=2">Plan</a>', updatedAt: '2020-01-01' };
  leave('email_send', 'cut', { ...cut, body: 'Planhttps://docs.example/…', segments: [{ text: 'https://docs.example/…' }] });
  leave('email_send', 'lost', { body: 'https://docs.example/…' });
  leave('email_send', 'broken', '{"body":"https://docs.example/…');
  const counts = { ok: true, seen: 3, healed: 1, left: 1, bad: 1 };
  expect([await healStored(app, { dry: true }), await healStored(app), await healStored(app)]).toEqual([
    counts,
    counts,
    { ok: true, skipped: true },
  ]);
  const link = 'https://docs.example/plan?a=1&b=2';
  expect(store.get('email_send', 'cut')).toEqual({ ...cut, id: 'cut', body: `Plan ${link}`, segments: [{ text: link }] });
});

test('the first customer makes the Customers group; what the user grouped stays', async () => {
  const groupOf = (id: string): string | undefined => store.get('company', id)?.inboxGroup;
  await store.patch('company', 'orlick', { inboxGroup: 'mine' });
  await Promise.all(['harlow', 'orlick'].map((companyId) => app.api(overrideCustomer, { companyId, override: 'on' })));
  const [group, ...more] = app.loadConfig().inboxGroups ?? [];
  expect([group, more]).toMatchObject([{ name: 'Customers', kind: 'entity', auto: 'customer' }, []]);
  expect([groupOf('harlow'), groupOf('orlick')]).toEqual([group!.id, 'mine']);

  await store.patch('company', 'orlick', { inboxGroup: group!.id });
  await app.saveConfig({ inboxGroups: [{ ...group!, name: 'Kunden' }] });
  for (const companyId of ['harlow', 'orlick']) await app.api(overrideCustomer, { companyId, override: 'off' });
  expect([groupOf('harlow'), groupOf('orlick')]).toEqual(['', group!.id]);
  await app.api(overrideCustomer, { companyId: 'harlow', override: 'on' });
  expect([groupOf('harlow'), app.loadConfig().inboxGroups?.length]).toEqual([group!.id, 1]);
});

test('contracts and products move the group by themselves', async () => {
  await app.saveConfig({ inboxGroups: [{ id: 'own', name: ' customers' }] });
  const groupOf = (id: string) => () => store.get('company', id)?.inboxGroup;
  await store.put(tableName('contract'), { id: 'k', account: ' HARLOW ' });
  await store.patch('company', 'orlick', { ownedProducts: [{ id: 'o', productId: 'p', name: 'Roof' }] } as object);
  await expect.poll(groupOf('orlick')).toBe('own');
  await expect.poll(groupOf('harlow')).toBe('own');
  await store.patch(tableName('contract'), 'k', { status: 'Renewed' });
  await expect.poll(groupOf('harlow')).toBe('');

  await store.patch(tableName('contract'), 'k', { status: '', endDate: localDay(new Date()) });
  await expect.poll(groupOf('harlow')).toBe('own');
  const aDay = 86_400_000;
  vi.spyOn(app, 'now').mockReturnValue(Date.now() + aDay);
  await store.put('partner', { id: 'part', name: 'Corvane', inboxGroup: 'own', customerBucketAuto: true } as object as { id: string });
  await app.use(customers).leaveWithContracts();
  expect([groupOf('harlow')(), groupOf('orlick')()]).toEqual(['', 'own']);
  expect(store.get('partner', 'part')).toMatchObject({ inboxGroup: '' });
});

test('the assistant sets the one customer flag', async () => {
  const set = (value: string): Promise<object> => app.use(customers)._aiSetAccountType({ id: 'harlow' }, value);
  await store.patch('company', 'harlow', { accountType: 'Prospect' } as object);
  expect(await set('maybe')).toEqual({ ok: false, msg: expect.stringContaining('— "maybe" is neither, so nothing was changed.') });
  expect(await set('Yes')).toEqual({ ok: true, on: true, msg: expect.stringMatching(/^✓ Harlow is now a CUSTOMER\. This is the one/) });
  expect(await set('customer')).toMatchObject({ msg: expect.stringContaining('(It was already set that way — no change.)') });
  expect(store.get('company', 'harlow')).toMatchObject({ customerOverride: 'on', customerBucketAuto: true });
  expect(store.get('company', 'harlow')).not.toHaveProperty('accountType');
});
