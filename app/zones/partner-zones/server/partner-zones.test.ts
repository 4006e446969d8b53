import { expect, test } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { merges } from '#book/records/server/door.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { publishZone, pullZone } from '#zones/hub/shared/zone.ts';
import { correctReader } from '#zones/mails/shared/invite-routes.ts';
import { inThree } from '#zones/hub/shared/work-forms.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { openPage, pull } from '../../../../services/cloud/work-page.ts';
import { accountZones } from '#zones/work-zones/shared/files/account-share.ts';
import { refreshWorkZones, shareWorkZone } from '#zones/work-zones/shared/routes.ts';
import { closeDue, closePagesOf } from './leavers.ts';
import { similarTo } from './partnership.ts';
import { bodyOf, shareable } from './shared-parts.ts';
import { addPeople, listPartners, partnerStatus, removePerson, setUpPartner, type PartnerSetup } from '../shared/partner-zone.ts';

const [pia, olu] = ['pia@corvane.example', 'olu@corvane.example'];
const choices: PartnerSetup = {
  partnerId: 'Part-1',
  people: [{ email: pia, name: 'Pia Lund' }],
  excluded: [],
  tell: 'Ours together',
  notify: 'updates',
  share: { 'Comp-1': ['plan', 'secret', 'gone'] },
  show: { activity: true },
  extra: [],
};

async function fill(app: App): Promise<void> {
  const { store } = app;
  await store.put('partner', { id: 'Part-1', name: 'Corvane', companyUrl: 'corvane.example', partnerType: 'Integrator' });
  await store.put('contact', { id: 'Cont-1', firstName: 'Pia', lastName: 'Lund', email: pia, partnerId: 'Part-1' });
  const companies = { 'Comp-1': 'Marsvik Seafood', 'Comp-2': 'Isfjord', 'Comp-3': 'Harlow', 'Comp-4': 'Brenna' };
  for (const [id, companyName] of Object.entries(companies)) await store.put('company', { id, companyName, companyIndustry: 'Seafood' });
  const deal = { companyId: 'Comp-1', partnerName: 'CORVANE', amount: 184_000 };
  await store.put('opportunity', { id: 'Opp-1', name: 'Cold room for $184,000', stage: 'Proposal', ...deal });
  await store.put('opportunity', {
    id: 'Opp-2',
    name: 'First site',
    stage: 'Closed Won',
    ...deal,
    companyId: 'Comp-2',
    closeDate: '2025-03-02',
  });
  await store.put('opportunity', { id: 'Opp-9', name: 'Hush', stage: 'Proposal', companyId: 'Comp-1', teamSyncOff: true });
  await store.put('opportunity', { id: 'Opp-8', name: 'Whisper', stage: 'Closed Won', ...deal, teamSyncOff: true });
  await store.put('email', {
    id: 'Mail-1',
    companyId: 'Comp-1',
    subject: 'Herring budget',
    body: 'Never tell Corvane',
    from: 'mia@marsvik.example',
    date: new Date().toISOString(),
  });
  await store.link('Part-1', 'Comp-4');
}

test('accounts are like a win by their industry, not by the "and" in it, a shared link may hold brackets, and a price is known however it is written', () => {
  const win = { id: 'w', customer: 'Isfjord', industry: 'Food and beverage' };
  const accounts = ['Oil and gas', 'Food production'].map((industry) => ({ cid: industry, name: industry, industry }));
  expect(similarTo(win, accounts)).toEqual([{ cid: 'Food production', name: 'Food production', why: 'same industry' }]);
  const rows = [{ label: 'Offer', url: 'https://files.example/Offer(1).pdf' }];
  expect(bodyOf({ kind: 'docs', rows })).toBe('- [Offer](https://files.example/Offer%281%29.pdf)');
  const parts = ['Die Halle kostet 25.000 €', 'Built for $5,000', '25.000 Paletten'].map((body, at) => ({
    id: `p${at}`,
    kind: 'section',
    body,
  }));
  expect(shareable(parts).map(({ money }) => money)).toEqual([true, true, false]);
});

test('a teammate’s page lists the customers’ zones that they read, until one closes', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  const ben = { name: 'Ben', email: 'ben@quill.example' };
  const zone = await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', blocks: [], team: [ben] });
  await app.api(shareWorkZone, { person: ben, accountId: 'Comp-1' });
  const listed = async (): Promise<unknown> =>
    (await openPage(app, ben.email).ask('roomGet')).payload?.work?.zones?.customers?.map(({ name }) => name);
  expect(await listed()).toEqual(['Marsvik Seafood']);
  await app.store.patch('prospect_room', zone.ok ? zone.id : '', { expiresAt: '2026-01-02' });
  await app.api(refreshWorkZones, { why: 'sweep' });
  expect(await listed()).toBeUndefined();
});

test('a partner’s people get a page that follows their accounts, without amounts, mail or what was left out', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  const blocks = [
    { id: 'plan', kind: 'tasks', title: 'Plan', rows: [{ id: 'walk', label: 'Walk the site', due: '2026-02-03' }] },
    { id: 'secret', kind: 'section', title: 'For Tom', body: 'Only for Tom', audIds: ['Cont-9'] },
  ];
  const zone = await app.api(publishZone, { entityId: 'Comp-1', title: 'The cold room', blocks });
  // The walk ticks whom it offers, and so not those who have left.
  await app.store.put('contact', { id: 'Cont-8', firstName: 'Ole', email: 'ole@corvane.example', partnerId: 'Part-1', status: 'inactive' });
  const before = await app.api(partnerStatus, { partnerId: 'Part-1' });
  expect(before).toMatchObject({
    live: 0,
    people: [{ name: 'Pia Lund', ofPartner: false }],
    accounts: [
      { name: 'Brenna', deals: [], open: false },
      { name: 'Isfjord', deals: ['First site'], open: false },
      { name: 'Marsvik Seafood', open: true },
    ],
    offer: { 'Comp-1': { blocks: [{ key: 'plan', what: 'Mutual action plan · 1 line' }] } },
  });
  expect(await app.api(partnerStatus, { partnerId: 'Comp-1', light: '1' })).toMatchObject({ ok: false });

  expect(await app.api(setUpPartner, { ...choices, excluded: ['Comp-4'] })).toMatchObject({
    ok: true,
    accounts: 2,
    pages: [{ email: pia }],
  });
  const page = openPage(app, pia);
  const { payload } = await page.ask('roomGet');
  expect(payload).toMatchObject({
    work: {
      lens: 'partner',
      accounts: [{ name: 'Isfjord', tell: 'Ours together' }, { name: 'Marsvik Seafood' }],
      partner: {
        wins: [{ customer: 'Isfjord', like: [{ name: 'Marsvik Seafood', why: 'same industry' }] }],
        about: { type: 'Integrator' },
      },
    },
  });
  const held = JSON.stringify(payload);
  expect(held).toContain('- Walk the site');
  expect(
    ['184,000', '184000', 'Herring', 'Never tell', 'Only for Tom', 'Brenna', 'Hush', 'Whisper'].filter((word) => held.includes(word)),
  ).toEqual([]);

  await app.store.put('opportunity', { id: 'Opp-3', name: 'Roof', companyId: 'Comp-3', stage: 'Proposal', partnerId: 'Part-1' });
  await app.store.put('company', { id: 'Comp-5', companyName: 'Kept to oneself', teamSyncOff: true });
  await app.store.link('Part-1', 'Comp-5');
  await app.store.put('opportunity', { id: 'Opp-5', name: 'Cellar', companyId: 'Comp-5', stage: 'Closed Won' });
  await app.store.remove('opportunity', 'Opp-2');
  // The customer ticks a step of their plan.
  await world.post('/transport', { op: 'roomDelta', room: zone.ok && zone.room, kind: 'task', taskId: 'walk', done: true });
  await app.api(pullZone, { id: (zone.ok && zone.id) || '' });
  expect(await app.api(refreshWorkZones, { why: 'record changed' })).toMatchObject({ refreshed: 1 });
  const names = async (): Promise<unknown> => (await page.ask('roomGet')).payload?.work?.accounts?.map(({ name }) => name);
  expect(await names()).toEqual(['Harlow', 'Marsvik Seafood']);
  const followed = JSON.stringify((await page.ask('roomGet')).payload);
  expect(followed).toContain('- (done) Walk the site');
  expect(followed).not.toContain('Kept to oneself');
  expect(await app.api(listPartners, {})).toMatchObject({ partners: [{ name: 'Corvane', accounts: 4, people: 1, live: 1 }] });
});

test('the rating of a deal, and what it rests on, is read by one’s own side alone', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.store.patch('opportunity', 'Opp-1', { dealSummary: { riskLevel: 'High', risks: 'Mia can’t decide' } });
  await app.api(setUpPartner, choices);
  const [accountId, lens] = ['Comp-1', 'manager'] as const;
  const readers: { [email: string]: { accountId?: string; lens?: 'manager'; outside?: true } } = {
    'ben@quill.example': { accountId },
    'boss@quill.example': { lens },
    'tom@outside.example': { accountId, outside: true },
  };
  for (const [email, { outside, ...shared }] of Object.entries(readers))
    expect(await app.api(shareWorkZone, { person: { email, name: 'Reader', outside }, ...shared })).toMatchObject({ ok: true });
  const rated = async (email: string): Promise<string[]> => {
    const held = JSON.stringify((await openPage(app, email).ask('roomGet')).payload);
    expect(held).toContain('Marsvik Seafood');
    return ['"grade"', 'Held back by', 'Mia can’t decide', '"record"'].filter((word) => held.includes(word));
  };
  const card = ['"grade"', 'Held back by', 'Mia can’t decide'];
  expect(await Promise.all(Object.keys(readers).map(rated))).toEqual([card, [...card, '"record"'], []]);
  expect(await rated(pia)).toEqual([]);
});

test('what was changed on one colleague’s page stays there when the walk is gone through again, and a win tells of no account that was taken off', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Olu', email: `Olu Ade <${olu}>; old@corvane.example`, partnerId: 'Part-1' });
  const both = { ...choices, people: [...choices.people, { email: olu, name: 'Olu Ade' }] };
  await app.api(setUpPartner, both);
  const zones = app.use(workZones);
  const [ofPia, ofOlu] = [zones.find(pia)!, zones.find(olu)!];
  await zones.removeAccount(ofOlu, 'Comp-2');
  await zones.addAccount(ofPia, 'Comp-3', {});
  await zones.setNotify(ofOlu, 'off');
  const walk = await app.api(partnerStatus, { partnerId: 'Part-1' });
  expect(walk).toMatchObject({ people: [{ email: olu }, { email: pia }], excluded: [], added: [{ cid: 'Comp-3' }] });
  await app.api(setUpPartner, { ...both, extra: ['Comp-3'] });
  const accounts = (id: string): unknown =>
    zones
      .get(id)
      ?.accounts.map(({ cid }) => cid)
      .sort();
  expect([accounts(ofPia.id), accounts(ofOlu.id)]).toEqual([
    ['Comp-1', 'Comp-2', 'Comp-3', 'Comp-4'],
    ['Comp-1', 'Comp-4'],
  ]);
  expect([zones.get(ofPia.id)?.notify, zones.get(ofOlu.id)?.notify]).toEqual(['updates', 'off']);
  const winsOf = async (email: string): Promise<unknown> =>
    (await openPage(app, email).ask('roomGet')).payload?.work?.partner?.wins?.map(({ customer }) => customer);
  expect([await winsOf(pia), await winsOf(olu)]).toEqual([['Isfjord'], []]);
});

test('a partner learns of no account by what an AI only suggests, or by what the user keeps to themselves, until that is ticked', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { store } = app;
  await fill(app);
  await app.api(setUpPartner, choices);
  const deal = { name: 'Roof', stage: 'Proposal', partnerId: 'Part-1' };
  await store.put('opportunity', { id: 'Opp-3', ...deal, companyId: 'Comp-3', _pendingConfirm: true } as never);
  await store.put('contact', {
    id: 'Cont-4',
    firstName: 'Eve',
    email: 'eve@corvane.example',
    partnerId: 'Part-1',
    _pendingConfirm: true,
  } as never);
  for (const id of ['Comp-6', 'Comp-7']) await store.put('company', { id, companyName: id, teamSyncOff: id === 'Comp-7' });
  await store.put('opportunity', { id: 'Opp-6', ...deal, companyId: 'Comp-6', teamSyncOff: true });
  await store.put('opportunity', { id: 'Opp-7', ...deal, companyId: 'Comp-7' });
  const shown = (): string[] | undefined =>
    app
      .use(workZones)
      .find(pia)
      ?.accounts.map(({ cid }) => cid)
      .sort();
  const ours = ['Comp-1', 'Comp-2', 'Comp-4'];
  await app.api(refreshWorkZones, { why: 'sweep' });
  expect(shown()).toEqual(ours);

  const walk = await app.api(partnerStatus, { partnerId: 'Part-1' });
  expect(walk).toMatchObject({ people: [{ email: pia }], excluded: ['Comp-7'] });
  await app.api(setUpPartner, { ...choices, excluded: (walk.ok && walk.excluded) || [] });
  expect(shown()).toEqual(ours);
  await app.api(setUpPartner, choices);
  expect(shown()).toEqual([...ours, 'Comp-7']);
  await store.patch('opportunity', 'Opp-3', { _pendingConfirm: undefined } as never);
  await app.api(refreshWorkZones, { why: 'sweep' });
  expect(shown()).toEqual(['Comp-1', 'Comp-2', 'Comp-3', 'Comp-4', 'Comp-7']);
});

test('two partners on one account learn nothing of each other', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { store } = app;
  await fill(app);
  await store.put('partner', { id: 'Part-2', name: 'Tilbourne Warehousing' });
  await store.put('contact', { id: 'Cont-3', name: 'Clara Strand', email: 'clara@tilbourne.example', partnerId: 'Part-2' });
  // More than a card of the account's partners has room for.
  const more = { 'Part-3': 'Cold Chain Alliance', 'Part-4': 'Fen Freight', 'Part-5': 'Dune Doors', 'Part-6': 'Bridge' };
  for (const [id, name] of Object.entries(more)) await store.put('partner', { id, name });
  for (const id of ['Part-1', ...Object.keys(more)]) await store.link(id, 'Comp-1');
  await store.patch('company', 'Comp-1', { companyDescription: 'Keeps fish cold' });
  const deal = { companyId: 'Comp-1', partnerId: 'Part-2', partnerName: 'Tilbourne Warehousing' };
  await store.put('opportunity', { id: 'Opp-3', name: 'Ice store', stage: 'Closed Won', closeDate: '2026-01-02', ...deal });
  await store.patch('opportunity', 'Opp-1', { nextStep: 'Beat what Tilbourne asks' });
  await store.put('account_brief', {
    id: 'brief_Comp-1',
    summary: 'They grow. Tilbourne runs their trucks.',
    risks: ['Clara Strand knows them', 'Slow'],
  });
  const filed = { companyId: 'Comp-1', entityId: 'Comp-1', createdAt: new Date().toISOString() };
  await store.put('note', { id: 'n1', ...filed, text: 'For the install\nTilbourne asks 12% less' });
  await store.put('note', { id: 'n2', ...filed, text: 'Corvane has the better crew' });
  await store.put('note', { id: 'n3', ...filed, text: 'The bridge must hold 20 t' });
  await store.put('note', { id: 'n4', ...filed, text: 'We pay for Bridge’s crane' });
  const held = { activityType: 'meeting', status: 'done', date: filed.createdAt };
  await store.put('activity', { id: 'a1', ...filed, ...held, subject: 'Site walk with Clara Strand' });
  await store.put('activity', { id: 'a2', ...filed, ...held, subject: 'Walk through the hall' });
  await app.api(setUpPartner, choices);
  await app.api(setUpPartner, { ...choices, partnerId: 'Part-2', people: [{ email: 'clara@tilbourne.example', name: 'Clara Strand' }] });

  // Told before there was a second partner.
  const { id } = app.use(workZones).find(pia)!;
  const told = { at: filed.createdAt, cid: 'Comp-1', account: 'Marsvik Seafood', by: 'Ann', kind: 'meeting_held' };
  const updates = ['Meeting held: Tilbourne comes by', 'Meeting held: Plan'].map((text, at) => ({ id: `up-${at}`, text, ...told }));
  await app.use(workZones).change({ id }, () => ({ updates }));
  await app.use(workZones).publish({ id }, 'test', true);
  const { payload } = await openPage(app, pia).ask('roomGet');
  expect(payload?.work?.updates).toMatchObject([{ text: 'Meeting held: Plan' }]);
  const ofPia = JSON.stringify(payload);
  for (const told of [
    'Cold room for',
    'They grow.',
    'Slow',
    'Corvane has the better crew',
    'Walk through the hall',
    'The bridge must hold',
  ])
    expect(ofPia).toContain(told);
  expect(ofPia).not.toMatch(/Tilbourne|Clara|crane/);
  expect(payload?.work?.partner?.wins?.map(({ title }) => title)).not.toContain('Ice store');
  const ofClara = JSON.stringify((await openPage(app, 'clara@tilbourne.example').ask('roomGet')).payload);
  expect(ofClara).toContain('Tilbourne asks 12% less');
  expect(ofClara).not.toMatch(/Corvane|Pia Lund/i);
});

test('whoever joins a page has a link of their own, which ends when they are taken off; what they add is the partner’s', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.api(setUpPartner, choices);
  const { id = '' } = app.use(workZones).find(pia) ?? {};
  const added = await app.api(addPeople, { id, people: [{ email: olu }, { email: pia }, { email: 'nobody' }] });
  expect(added).toMatchObject({ added: [olu], already: [pia], bad: ['nobody'], published: true });
  const page = openPage(app, olu, pia);
  expect(added.ok && added.refs[olu]).toBe(page.ref);
  await page.send('wz_win', { customer: 'Norr Fisk', title: 'Two sites', s1: 'Done in', s2: 'a week', key: 'w1' });
  await page.send('wz_event', { name: 'Old fair', date: '2020-02-03', key: 'e1' });
  await page.send('wz_event', { name: 'Fair', date: '2099-04-20', end: '2020-04-22', key: 'e2' });
  await page.send('wz_about', { a1: 'Short', key: 'a1' });
  await page.send('wz_share', { accountId: 'Comp-1', text: 'We know their plant lead', key: 's1' });
  await pull(app, pia);
  expect(app.store.get('partner', 'Part-1')).toMatchObject({
    wins: [{ customer: 'Norr Fisk', summary: 'Done in a week' }],
    events: [{ id: 'e1' }, { id: 'e2' }],
  });
  expect(app.store.get('partner', 'Part-1')?.zoneAbout).toBeUndefined();
  expect(await app.store.find('note', { companyId: 'Comp-1' })).toMatchObject([{ text: 'We know their plant lead' }]);
  await app.use(workZones).publish({ id }, 'test', true);
  const { payload } = await page.ask('roomGet');
  expect(payload?.work?.partner).toMatchObject({ wins: [{ customer: 'Isfjord' }, { customer: 'Norr Fisk' }], events: [{ name: 'Fair' }] });
  const about = `We build cold stores.\n\n${'Since 1998 we plan, build and look after them.\n'.repeat(16)}Ask for Pia.`;
  await page.send('wz_about', { ...inThree('a', about), key: 'a2' });
  await pull(app, pia);
  expect(app.store.get('partner', 'Part-1')?.zoneAbout?.text).toBe(about);

  expect(await app.api(shareWorkZone, { person: { email: pia, role: 'manager' }, lens: 'manager' })).toMatchObject({
    error: expect.stringContaining('one address has one page') as string,
  });
  expect(await app.api(removePerson, { id, email: pia })).toMatchObject({ ok: false });
  expect(await app.api(removePerson, { id, email: olu })).toMatchObject({ ok: true });
  expect(await page.ask('roomGet')).toMatchObject({ ok: false, gone: true });
  expect(await openPage(app, pia).ask('roomGet')).toMatchObject({ ok: true });

  // A teammate on one of the accounts is told of the partner, once for all its pages, but can't open them.
  await app.api(setUpPartner, { ...choices, people: [{ email: 'tom@corvane.example', name: 'Tom' }] });
  await app.api(shareWorkZone, { person: { email: 'ben@quill.example', name: 'Ben' }, accountId: 'Comp-1' });
  const own = await openPage(app, 'ben@quill.example').ask('roomGet');
  expect(own.payload?.work?.zones).toEqual({
    teams: [{ name: 'Corvane', url: '', people: 2, accounts: 3, shared: ['Marsvik Seafood'] }],
    customers: [],
  });
});

test('a colleague whom a partner asks for is approved from the mail, added once, and sent their link', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [[app], { smtp }] = [world.installs, world];
  await fill(app);
  await app.api(setUpPartner, choices);
  await openPage(app, pia).send('wz_teammate', { name: 'Olu Ade', title: 'Sales', email: olu, key: 't1' });
  const mail = smtp.deliveries.at(-1)?.source.toString().replace(/=\r\n/g, '') ?? '';
  expect(mail).toContain('asks to add Olu Ade');
  const [link = ''] = /http:\S+approve\/\w+/.exec(mail) ?? [];
  expect(await (await fetch(link)).text()).toContain('<button>Add them</button>');
  await pull(app, pia);
  expect(app.use(workZones).find(pia)?.readers).toBeUndefined();
  const asked = (): Promise<unknown> => app.store.find('activity', { entityId: 'Part-1' });
  expect(await asked()).toMatchObject([{ entityType: 'partner', status: 'open' }]);
  for (const _ of [1, 2]) await fetch(link, { method: 'POST' });
  const before = smtp.deliveries.length;
  await pull(app, pia);
  await expect.poll(() => app.use(workZones).find(pia)?.teammateOks).toEqual(['t1']);
  await pull(app, pia);
  expect(app.use(workZones).find(pia)).toMatchObject({
    readers: [{ email: olu, name: 'Olu Ade', title: 'Sales' }],
    requests: [{ status: 'done' }],
  });
  await expect.poll(asked).toMatchObject([{ status: 'done' }]);
  expect(smtp.deliveries.slice(before).map(({ to }) => to[0])).toEqual([olu]);
});

test('a partner’s person with another address on file has their page, its mails and their link under that one', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.api(setUpPartner, choices);
  const { id } = app.use(workZones).find(pia)!;
  await app.api(addPeople, { id, people: [{ email: olu }] });
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Olu', email: olu, partnerId: 'Part-1' });
  const refs = [pia, olu].map((email) => openPage(app, email, pia).ref);
  const now = ['pia.lund@corvane.example', 'olu.ade@corvane.example'];
  for (const [at, email] of now.entries()) await app.store.patch('contact', `Cont-${at + 1}`, { email });
  await expect.poll(() => app.use(workZones).get(id)).toMatchObject({ email: now[0], readers: [{ email: now[1] }] });
  await app.use(workZones).publish({ id }, 'test', true);
  expect(now.map((email) => openPage(app, email, now[0]).ref)).toEqual(refs);
  expect(await app.api(partnerStatus, { partnerId: 'Part-1' })).toMatchObject({
    people: now.toReversed().map((email) => ({ email, ofPartner: true })),
  });
  // Corrected on the page, it is corrected on file.
  const roomId = app.use(workZones).get(id)?.roomId ?? '';
  expect(await app.api(correctReader, { id: roomId, ref: refs[0]!, email: pia })).toMatchObject({ ok: true });
  expect([app.store.get('contact', 'Cont-1')?.email, app.use(workZones).get(id)?.email]).toEqual([pia, pia]);
  // An account is on the page of each of the partner's people, so a page is told by both names.
  expect(await app.api(accountZones, { cid: 'Comp-1' })).toMatchObject({ zones: [{ name: 'Corvane · Pia Lund' }] });
});

test('what moves on an account is news to its partner also after an empty doublet was merged into that', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.store.put('company', { id: 'Comp-9', companyName: 'Marsvik Seafood' });
  await app.api(setUpPartner, choices);
  const refresh = (): Promise<unknown> => app.api(refreshWorkZones, { why: 'record changed' });
  await app.use(merges).merge({ type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-9'] });
  await refresh();
  await app.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  await refresh();
  const { payload } = await openPage(app, pia).ask('roomGet');
  expect(payload?.work?.updates?.map(({ text }) => text)).toEqual([expect.stringContaining('moved from Proposal to Negotiation')]);
});

test('whose page could not be sent up has none, and gets one only when they are ticked again', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await world.restartCloud(async () => expect(await app.api(setUpPartner, choices)).toMatchObject({ ok: false }));
  expect(await app.api(partnerStatus, { partnerId: 'Part-1' })).toMatchObject({ live: 0, people: [{ email: pia, ofPartner: false }] });
  await app.api(setUpPartner, { ...choices, people: [{ email: olu, name: 'Olu Ade' }] });
  expect([pia, olu].map((email) => Boolean(app.use(workZones).find(email)?.roomId))).toEqual([false, true]);
});

test('a partner’s page bears the name that the partner has now', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.api(setUpPartner, choices);
  for (const name of ['Corvane Group', 'Coldline']) {
    await app.store.patch('partner', 'Part-1', { name });
    await expect.poll(() => app.use(workZones).find(pia)?.partnerName).toBe(name);
    await app.api(refreshWorkZones, { why: 'sweep' });
    expect(app.store.getAll('prospect_room')).toMatchObject([{ title: `Ann and ${name}: our accounts` }]);
  }
});

test('a partner without a website on file is known by the mail address of who reads their page, which wears that site’s look', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.store.patch('partner', 'Part-1', { companyUrl: '' });
  const look = { colors: { bg: '#ffffff', text: '#111111', accent: '#cc3300' } };
  await app.saveConfig({ siteLooks: [{ id: 'own', host: 'corvane.example', name: 'Corvane', look }] } as object);
  await app.api(setUpPartner, choices);
  expect((await openPage(app, pia).ask('roomGet')).payload).toMatchObject({ look: 'site', siteLookId: 'own' });

  // A look that changes reaches the page though nothing else on it does.
  const refresh = async (): Promise<unknown> => app.api(refreshWorkZones, { why: 'sweep' });
  await refresh();
  expect(await refresh()).toMatchObject({ refreshed: 0 });
  await app.saveConfig({ siteLooks: [] });
  expect(await refresh()).toMatchObject({ refreshed: 1 });
  expect((await openPage(app, pia).ask('roomGet')).payload).not.toHaveProperty('look');
});

test('the page of who left a partner just before the app was stopped comes down at the next start', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.api(setUpPartner, choices);
  await app.store.patch('contact', 'Cont-1', { partnerId: undefined, partnerName: undefined, companyId: 'Comp-2' });
  const page = (): unknown => app.use(workZones).find(pia);
  await expect.poll(page).toMatchObject({ leavers: [{ id: 'Cont-1', email: pia }] });
  await closeDue(app);
  await expect.poll(page).toMatchObject({ leavers: [], unpublishedAt: expect.any(String) as string });
});

test('who leaves a partner for another account reads the joint accounts no more, on their own page or a colleague’s', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await fill(app);
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Olu', email: olu, partnerId: 'Part-1' });
  await app.api(setUpPartner, choices);
  const page = app.use(workZones).find(pia)!;
  await app.api(addPeople, { id: page.id, people: [{ email: olu }] });
  const leave = async (id: string, change: object): Promise<void> => {
    await app.store.patch('contact', id, { partnerId: undefined, ...change });
    await expect.poll(() => app.use(workZones).get(page.id)?.leavers).toMatchObject([{ id }]);
    for (const leaver of app.use(workZones).get(page.id)?.leavers ?? []) await closePagesOf(app, leaver, 'Part-1');
  };
  await leave('Cont-2', { companyId: 'Comp-2', email: 'olu@isfjord.example' });
  expect(app.use(workZones).get(page.id)).toMatchObject({ readers: [] });
  // Taken off the partner alone, they may still work there.
  await leave('Cont-1', {});
  expect(app.use(workZones).get(page.id)?.unpublishedAt).toBeUndefined();
  await app.store.patch('contact', 'Cont-1', { partnerId: 'Part-1' });
  await leave('Cont-1', { companyId: 'Comp-2' });
  await expect.poll(() => app.use(workZones).get(page.id)?.unpublishedAt).toBeTruthy();
  // The walk brings back only who is ticked in it.
  expect(await app.api(partnerStatus, { partnerId: 'Part-1' })).toMatchObject({ live: 0, people: [] });
  await app.api(setUpPartner, { ...choices, people: [{ email: 'tom@corvane.example', name: 'Tom' }] });
  expect(app.use(workZones).get(page.id)?.unpublishedAt).toBeTruthy();
  const told = await app.store.find('note', { entityId: 'Part-1' });
  // Nor does anybody once it is an ordinary company.
  await app.api(convertRecord, { fromType: tableName('partner'), id: 'Part-1', toType: 'company' });
  await expect.poll(() => app.use(workZones).find('tom@corvane.example')?.unpublishedAt).toBeTruthy();
  expect(told.map(({ text }) => text).toSorted()).toEqual([
    expect.stringContaining('Olu works at Isfjord now'),
    expect.stringContaining('Pia Lund'),
  ]);
});
