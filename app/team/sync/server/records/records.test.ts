import { copyFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { behindTheScenes } from '#core/server/pause.ts';
import type { TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import type { ListRules } from '#book/lists/shared/list.ts';
import { customTypes } from '#book/records/server/door.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import { saveCustomColumns } from '#book/records/shared/column-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { recordFiles } from '#book/documents/shared/files.ts';
import { removeType, saveType } from '#book/records/shared/type-routes.ts';
import { erasePerson } from '#team/privacy/shared/privacy.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { teamMail } from '#outreach/tracking/server/door.ts';
import type { World } from '../../../../../services/cloud/testing.ts';
import {
  flagRecords,
  readOffers,
  recordReach,
  saveSyncSettings,
  sendEverything,
  setReach,
  settleOffer,
  syncNow,
  syncStatus,
} from '../../shared/routes.ts';
import { orgRecords, teamJournal, teammates } from '../door.ts';
import { teamRelay } from '../relay.ts';
import { withdrawNarrowed } from './narrowed.ts';
import { finishLeaving } from './whole.ts';
import { exchange, notedDown, startTeam } from '../../../../../services/cloud/testing-team.ts';

const [ann, ben, cy] = ['ann@quill.example', 'ben@quill.example', 'cy@quill.example'];
const sentItems = ({ cloud }: Pick<World, 'cloud'>): number =>
  cloud.db.prepare('SELECT count(*) FROM transport_team').pluck().get() as number;

test('accounts that the app files among the customers as they come in take back none of what was edited since', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const ids = Array.from({ length: 200 }, (_, at) => `Comp-${at}`);
  for (const id of ids) await a.store.put('company', { id, companyName: `Harbor ${id}`, companyCity: 'Bergen', customerOverride: 'on' });
  await exchange(a);
  for (const id of ids) await a.store.patch('company', id, { companyCity: 'Oslo' });
  await exchange(a);
  // As its timer does, which lets other work go on between two records.
  await behindTheScenes(() => exchange(b));
  await expect.poll(() => b.store.getAll('company').every(({ customerBucketAuto }) => customerBucketAuto)).toBe(true);
  await exchange(b, a);
  expect(a.store.getAll('company').filter(({ companyCity }) => companyCity !== 'Oslo')).toEqual([]);
});

test('two installs edit different fields of one record offline, and both edits survive on both', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', companyCity: 'Bergen' });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', companyId: 'Comp-1' });
  await a.store.link('Comp-1', 'Contact-1');
  await exchange(a, b);
  expect(b.store.count('rec_outbox')).toBe(0);
  expect(b.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Harbor Freight', syncedFromInstall: a.loadConfig().installId });
  expect(b.store.getLinked('Comp-1')).toEqual(['Contact-1']);

  await a.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await b.store.patch('company', 'Comp-1', { companyPhone: '555 1234' });
  await exchange(a, b);
  for (const app of [a, b])
    expect(app.store.get('company', 'Comp-1')).toMatchObject({
      companyCity: 'Oslo',
      companyPhone: '555 1234',
      companyName: 'Harbor Freight',
    });
  // What Ben wrote goes out once more, for those who join later.
  await exchange(a, b);
  const sent = sentItems(team);
  await exchange(a, b);
  expect(sentItems(team)).toBe(sent);
  expect(team.cloud.db.prepare('SELECT group_concat(ct) FROM transport_team').pluck().get()).not.toMatch(/Harbor|Oslo["\\]/);
});

test('what a colleague’s install sends in a form that no list could read stops none here', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const odd = { name: 7, stage: 'Proposal', amount: 1200, stageHistory: [null, { stage: 'Proposal', at: '2026-02-03' }], nextStep: 'Call' };
  await a.store.put('opportunity', { id: 'Opp-1', ...odd } as never);
  await a.store.put('activity', { id: 'Act-1', opportunityId: 'Opp-1', activityType: true, subject: 'Call' } as never);
  await exchange(a, b);
  expect(b.store.get('opportunity', 'Opp-1')).toMatchObject({
    name: '7',
    amount: 1200,
    stageHistory: [{ stage: 'Proposal' }],
    nextStep: 'Call',
  });
  for (const path of ['/api/pipeline/analytics', '/api/meetings/prep-candidates'])
    expect([path, (await b.request(path)).status]).toEqual([path, 200]);
});

test('where two move a deal without knowing of one another, the later stage holds and its history has both moves', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('opportunity', { id: 'Opp-1', name: 'Freezers', stage: 'Prospecting' });
  await a.store.patch('opportunity', 'Opp-1', { stage: 'Qualified' });
  await exchange(a, b);
  await a.store.patch('opportunity', 'Opp-1', { stage: 'Proposal' });
  await new Promise((passed) => setTimeout(passed, 5));
  await b.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' });
  for (let round = 0; round < 3; round += 1) await exchange(a, b);
  const stageHistory = [
    { stage: 'Qualified', from: 'Prospecting' },
    { stage: 'Proposal', from: 'Qualified' },
    { stage: 'Negotiation', from: 'Proposal' },
  ];
  expect(team.installs.map(({ store }) => store.get('opportunity', 'Opp-1'))).toMatchObject(
    Array(2).fill({ stage: 'Negotiation', stageHistory }),
  );
});

test('who is taken off a deal, or put on it again, is so for everybody, though another one put them there without knowing', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('opportunity', { id: 'Opp-1', name: 'Freezers' });
  for (const id of ['off', 'back']) await a.store.put('contact', { id, name: id });
  await exchange(a, b);
  const acts = [
    [a, 'link', 'off'],
    [b, 'link', 'off'],
    [a, 'unlink', 'off'],
    [a, 'link', 'back'],
    [a, 'unlink', 'back'],
    [b, 'link', 'back'],
  ] as const;
  for (const [app, act, id] of acts) {
    await app.store[act]('Opp-1', id);
    await new Promise((passed) => setTimeout(passed, 5));
  }
  await exchange(a, b);
  expect([a, b].map(({ store }) => store.getLinked('Opp-1'))).toEqual([['back'], ['back']]);
  // Whoever sends all of it again makes nothing of it newer.
  await b.store.unlink('Opp-1', 'back');
  await a.api(sendEverything, {});
  await exchange(a, b);
  expect([a, b].map(({ store }) => store.getLinked('Opp-1'))).toEqual([[], []]);
});

test('a deal that was won offline stays won, though a colleague moved it on later, and another system may still reopen it', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  const everyone = async (): Promise<void> => {
    for (let round = 0; round < 3; round += 1) await exchange(a, b, c);
  };
  await a.store.put('opportunity', { id: 'Opp-1', name: 'Freezers', stage: 'Proposal', amount: 5000 });
  await everyone();
  await b.store.patch('opportunity', 'Opp-1', { stage: 'Closed Won' });
  await new Promise((passed) => setTimeout(passed, 5));
  await a.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation', amount: 6000 });
  await exchange(a, c);
  await everyone();
  const deals = (): object[] => team.installs.map(({ store }) => store.get('opportunity', 'Opp-1')!);
  const won = {
    stage: 'Closed Won',
    amount: 6000,
    closedDay: localDay(new Date()),
    stageHistory: [{ stage: 'Closed Won', from: 'Proposal' }],
  };
  expect(deals()).toMatchObject([won, won, won]);
  await a.store.patch('opportunity', 'Opp-1', { stage: 'Negotiation' }, { actor: 'import' });
  await everyone();
  expect(deals()).toMatchObject(Array(3).fill({ stage: 'Negotiation' }));

  // Where the organization's hub alone sets the stage, a colleague's older app closes nothing.
  await a.saveConfig(({ recSync }) => ({ recSync: { ...recSync, hubFields: ['stage'] } }));
  await b.store.patch('opportunity', 'Opp-1', { stage: 'Closed Lost' });
  await exchange(b, a);
  expect(a.store.get('opportunity', 'Opp-1')).toMatchObject({ stage: 'Negotiation' });
});

test('a field that gets another name has it for colleagues too, and what they write meanwhile doesn’t bring the old one back', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const type = tableName('machine');
  const fieldsOf = (app: TestApp): unknown => app.use(customTypes).all().get(type)?.fields;
  await a.api(saveType, { type, fields: ['name', 'serial', 'hall'] });
  await a.store.put(type, { id: 'm1', name: 'Pump', serial: 'A-1', hall: 'North' });
  const rules = (field: string, value: string): ListRules => ({ entityType: type, conditions: [{ field, op: 'eq', value }] });
  await a.api(saveType, { type: 'list', fields: ['name'] });
  await a.store.put('list', { id: 'l1', name: 'By number', rules: rules('serial', 'A-1') });
  await a.store.put(type, { id: 'm2', name: 'Winch', serial: 'B-1', hall: 'North' });
  await exchange(a, b);
  await b.store.put(type, { id: 'm3', name: 'Crane', serial: 'C-1' });
  await a.api(saveType, { type, fields: ['name', 'number', 'hall'], renamed: { serial: 'number' }, edit: true });
  await a.store.patch('list', 'l1', { rules: rules('number', 'B-2') });
  await exchange(b, a);
  await exchange(a, b);
  await b.store.patch(type, 'm2', { number: 'B-2' });
  await exchange(b, a);
  for (const app of [a, b]) {
    expect(fieldsOf(app)).toEqual(['name', 'number', 'hall']);
    expect(app.store.get('list', 'l1')?.rules).toEqual(rules('number', 'B-2'));
    const rows = app.store.getAll(type).map(({ id, ...own }) => [id, own['number'], own['serial']]);
    expect(rows.toSorted()).toEqual([
      ['m1', 'A-1', undefined],
      ['m2', 'B-2', undefined],
      ['m3', 'C-1', undefined],
    ]);
  }
});

test('what a colleague wrote while they were away is newer than what only got another name since, whoever hears of the other first', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const type = tableName('machines');
  await a.api(saveType, { type, fields: ['name', 'state', 'hall'] });
  for (const id of ['m1', 'm2']) await a.store.put(type, { id, name: 'Winch', state: 'Leaks', hall: 'North' });
  await exchange(a, b);
  const states = (): unknown[] =>
    [a, b].map(({ store }) => ['m1', 'm2'].map((id) => store.get(type, id)).map((one) => [one?.['condition'], one?.['state']]));
  await b.store.patch(type, 'm1', { state: 'Repaired' });
  await a.api(saveType, { type, fields: ['name', 'condition', 'hall'], renamed: { state: 'condition' }, edit: true });
  await a.use(recordSync).pushCycle();
  await b.use(recordSync).pullCycle();
  for (let turn = 0; turn < 2; turn++) await exchange(b, a);
  const now = [
    ['Repaired', undefined],
    ['Leaks', undefined],
  ];
  expect(states()).toEqual([now, now]);
  await b.store.patch(type, 'm2', { condition: 'Sold' });
  await a.api(saveType, { type, fields: ['name', 'state', 'hall'], renamed: { condition: 'state' }, edit: true });
  await b.use(recordSync).pushCycle();
  for (let turn = 0; turn < 2; turn++) await exchange(a, b);
  const again = now.map(([, none], at) => [none, ['Repaired', 'Sold'][at]]);
  expect(states()).toEqual([again, again]);
});

test('a field that was taken off a type stays off it when a colleague who has it goes on, and learns what a field holds', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const type = tableName('machines');
  await a.api(saveType, { type, fields: ['name', 'hall', 'service'] });
  await a.store.put(type, { id: 'm1', name: 'Winch', hall: 'North', service: '2027-01-05' });
  await exchange(a, b);
  await a.api(saveType, { type, fields: ['name', 'service'], fieldTypes: { service: 'date' }, edit: true });
  await b.store.patch(type, 'm1', { hall: 'South' });
  await exchange(b, a);
  await a.store.patch(type, 'm1', { name: 'Winch 2' });
  await exchange(a, b);
  const defOf = (app: typeof a): object | undefined => app.use(customTypes).all().get(type);
  expect(defOf(a)).toMatchObject({ fields: ['name', 'service'] });
  expect(defOf(b)).toMatchObject({ fields: ['name', 'hall', 'service'], fieldTypes: { service: 'date' } });
  // What the user makes a plain text stays one.
  await b.api(saveType, { type, fieldTypes: {}, edit: true });
  await a.store.patch(type, 'm1', { name: 'Winch 3' });
  await exchange(a, b);
  expect([b.store.get(type, 'm1'), defOf(b)]).toMatchObject([{ name: 'Winch 3' }, { fieldTypes: {} }]);
  expect(defOf(b)).not.toHaveProperty('fieldTypes.service');
  // Added again, it comes from colleagues as any other.
  await a.api(saveType, { type, fields: ['name', 'service', 'hall'], edit: true });
  expect(defOf(a)).toMatchObject({ fields: ['name', 'service', 'hall'], removedFields: [] });
});

test('a pack’s type that one does without comes back with a colleague’s new record, and not for a change in one that went with it', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const type = tableName('bid');
  await a.api(saveType, { type, fields: ['name', 'status'] });
  await a.store.put(type, { id: 'b1', name: 'Roof' });
  await exchange(a, b);
  const hasType = (): boolean => b.use(customTypes).all().has(type);
  expect([hasType(), await b.api(removeType, { type }), hasType()]).toMatchObject([true, { recordsDeleted: 1 }, false]);
  await exchange(b, a);
  await a.store.patch(type, 'b1', { status: 'Sent' });
  await exchange(a, b);
  expect(hasType()).toBe(false);
  await a.store.put(type, { id: 'b2', name: 'Kitchen' });
  await exchange(a, b);
  expect([hasType(), b.store.count(type)]).toEqual([true, 1]);
});

test('what only the organization’s hub sets is changed on many records there alone', async () => {
  await using team = await startTeam([ann, ben]);
  const [hub, member] = team.installs;
  await hub.saveConfig({ orgSyncHub: true });
  for (const app of [hub, member]) await app.api(saveCustomColumns, { replace: true, companyColumns: ['territory'] });
  await member.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await hub.store.put('company', { id: 'Comp-2', companyName: 'Marsvik' });
  const change = { type: 'company', field: 'territory', mode: 'set', value: 'South' } as const;
  expect(await member.api(bulkUpdate, { ...change, ids: ['Comp-1'] })).toMatchObject({
    ok: false,
    error: expect.stringContaining('organization'),
  });
  expect(await hub.api(bulkUpdate, { ...change, ids: ['Comp-2'] })).toMatchObject({ succeeded: 1 });
});

test('a colleague’s edit reaches everyone by way of the record’s owner', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a, b, c);
  await b.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await exchange(b, a);
  await exchange(a, c, b);
  expect(c.store.get('company', 'Comp-1')).toMatchObject({ companyCity: 'Oslo' });
  const sent = sentItems(team);
  await exchange(a, b, c);
  expect(sentItems(team)).toBe(sent);
});

test('what one makes on a colleague’s account reaches whoever has that, whole and as one’s own, also after the colleague has left', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  const installId = b.loadConfig().installId!;
  await b.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(b, a, c);
  await c.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1', stage: 'Qualified', amount: 5000 });
  await exchange(c, b);
  const deal = { type: 'opportunity', id: 'Opp-1' };
  expect([await c.api(recordReach, deal), await b.api(recordReach, deal)]).toMatchObject([
    { sharedBy: null },
    { sharedBy: { label: 'Cy' } },
  ]);
  await b.store.patch('opportunity', 'Opp-1', { stage: 'Proposal' });
  await exchange(b, a, c);
  const whole = { name: 'Cold room', amount: 5000, stage: 'Proposal', createdBy: 'Cy' };
  expect(a.store.get('opportunity', 'Opp-1')).toMatchObject({ ...whole, syncedFromInstall: c.loadConfig().installId });
  await a.store.patch('opportunity', 'Opp-1', { amount: 6000 });
  await exchange(a, b);
  await exchange(b, c);
  expect(c.store.get('opportunity', 'Opp-1')).toMatchObject({ ...whole, amount: 6000 });
  expect(c.store.get('opportunity', 'Opp-1')?.syncedFromInstall).toBeUndefined();

  // Who doesn't follow Cy doesn't get it by way of Ben either.
  await a.saveConfig(({ recSync }) => ({ recSync: { ...recSync, follows: [installId] } }));
  await c.store.put('note', { id: 'Note-1', text: 'They buy', entityType: 'company', entityId: 'Comp-1' });
  await exchange(c, b);
  await exchange(b, a);
  expect([a, b].map(({ store }) => store.get('note', 'Note-1')?.text)).toEqual([undefined, 'They buy']);
  await a.saveConfig(({ recSync }) => ({ recSync: { ...recSync, follows: undefined } }));

  await team.ask(a, 'setMemberStatus', { memberInstallId: installId, status: 'inactive' });
  for (const app of [a, c]) await app.use(teammates).members(true);
  await c.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await exchange(c, a);
  expect(a.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Harbor Freight', companyCity: 'Oslo' });
  expect(await a.api(recordReach, { type: 'company', id: 'Comp-1' })).toMatchObject({ audience: 'org', sharedBy: { label: 'Ben' } });
});

test('a record that a colleague deleted and brought back is still its maker’s, and who takes part again misses nothing', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a, b, c);
  await b.store.put('contact', { id: 'Contact-1', name: 'Dee', companyId: 'Comp-1' });
  await b.store.put('contact', { id: 'Contact-2', name: 'Olaf', companyId: 'Comp-1' });
  await b.store.link('Contact-1', 'Contact-2');
  await exchange(b, a);
  await exchange(a, c);
  expect(c.store.getLinked('Contact-1')).toContain('Contact-2');
  const theirs = c.store.get('contact', 'Contact-1')!;
  await c.store.remove('contact', 'Contact-1');
  await exchange(c, a);
  await exchange(a, b);
  expect(b.store.get('contact', 'Contact-1')).toBeNull();
  await c.store.put('contact', theirs);
  await exchange(c, a);
  await exchange(a, b);
  const makers = [a, b, c].map(({ store }) => store.get('contact', 'Contact-1')?.syncedFromInstall);
  expect(makers).toEqual([b.loadConfig().installId, undefined, b.loadConfig().installId]);

  await b.store.patch('company', 'Comp-1', { teamSyncOff: true });
  await a.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-1')?.companyCity).toBeUndefined();
  await b.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false });
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-1')?.companyCity).toBe('Oslo');

  // Its maker, who changed it between two deletions, hears of the second one too.
  const later = (): Promise<void> => new Promise((passed) => setTimeout(passed, 5));
  await a.store.remove('contact', 'Contact-2');
  await later();
  await b.store.patch('contact', 'Contact-2', { jobTitle: 'Chair' });
  await later();
  await c.store.remove('contact', 'Contact-2');
  for (let round = 0; round < 4; round += 1) await exchange(a, b, c);
  expect([a, b, c].map(({ store }) => store.get('contact', 'Contact-2'))).toEqual([null, null, null]);
});

test('nothing of a personal account or of one that is kept to oneself leaves; what is shared with one opens for them, the hub and the author’s manager alone', async () => {
  await using team = await startTeam([ann, ben, cy, 'hub@quill.example', 'boss@quill.example']);
  const [a, b, c, hub, boss] = team.installs;
  const idOf = (app: TestApp): string => app.loadConfig().installId!;
  await team.ask(a, 'setTeam', { managerInstallId: idOf(boss), of: [idOf(a)] });
  await a.use(teammates).members(true);
  await a.store.put('company', { id: 'Comp-life', companyName: 'Dr. Bones', space: 'life' });
  await a.store.put('contact', { id: 'Contact-life', name: 'The dentist', companyId: 'Comp-life' });
  await a.store.put('company', { id: 'Comp-own', companyName: 'My idea', teamSyncOff: true });
  await a.store.put('note', { id: 'Note-own', text: 'Mine alone', entityType: 'company', entityId: 'Comp-own', companyId: 'Comp-own' });
  await a.store.link('Comp-own', 'Contact-life');
  expect(a.store.count('rec_outbox')).toBe(0);
  await a.store.remove('company', 'Comp-life');
  expect(a.store.count('rec_outbox')).toBe(0);

  await a.saveConfig(({ recSync }) => ({ recSync: { ...recSync, hubInst: idOf(hub) } }));
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', shareWith: [idOf(b)] });
  await exchange(a, b, c, hub, boss);
  expect([b, c, hub, boss].map((app) => app.store.get('company', 'Comp-1')?.companyName)).toEqual([
    'Harbor Freight',
    undefined,
    'Harbor Freight',
    'Harbor Freight',
  ]);

  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: true });
  await a.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-1')?.companyCity).toBeUndefined();
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false });
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-1')?.companyCity).toBe('Oslo');
});

test('who joins later finds nothing that was given to fewer people before, and those who were chosen miss nothing', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, late] = team.installs;
  for (const id of ['Comp-all', 'Comp-ben', 'Comp-own']) {
    await a.store.put('company', { id, companyName: id });
    await a.store.put('contact', { id: `Contact-${id}`, name: 'Dee', companyId: id });
    await a.store.put('note', { id: `Note-${id}`, text: 'They buy', entityType: 'contact', entityId: `Contact-${id}` });
  }
  await notedDown();
  await exchange(a);
  await a.use(teamJournal).push();
  const reach = { type: 'company', keep: false };
  await a.api(setReach, { ...reach, id: 'Comp-ben', shareWith: [b.loadConfig().installId!] });
  await a.api(setReach, { ...reach, id: 'Comp-own', shareWith: '', keep: true });
  await vi.waitFor(() => expect(a.store.count('rec_outbox')).toBeGreaterThan(2));
  await exchange(a, b, late);
  const has = ({ store }: TestApp): string[] =>
    (['company', 'contact', 'note'] as const).flatMap((type) => store.getAll(type).map(({ id }) => id)).toSorted();
  const all = ['Comp-all', 'Contact-Comp-all', 'Note-Comp-all'];
  expect(has(late)).toEqual(all);
  expect(has(b)).toEqual([...all, 'Comp-ben', 'Contact-Comp-ben', 'Note-Comp-ben'].toSorted());
  await a.use(teamJournal).push();
  for (const app of [b, late]) await app.use(teamJournal)._tsCorpCycle();
  const heardOf = ({ store }: TestApp): unknown[] => [...new Set(store.getAll('corp_journal').map(({ account }) => account))].toSorted();
  expect([b, late].map(heardOf)).toEqual([['comp-all', 'comp-ben'], ['comp-all']]);

  await a.store.put('company', { id: 'Comp-new', companyName: 'Comp-new' });
  await exchange(a);
  // Written without a network, this has yet to leave.
  await a.store.put('company', { id: 'Comp-late', companyName: 'Comp-late' });
  await a.api(saveSyncSettings, { defaultAud: 'none' });
  // Without a network, each push would read the whole book for nothing.
  const [relay, read] = [vi.spyOn(a.use(teamRelay), 'ask').mockRejectedValue(new Error('offline')), vi.spyOn(a.store, 'findLiteSoon')];
  await withdrawNarrowed(a);
  expect(read).not.toHaveBeenCalled();
  for (const spy of [relay, read]) spy.mockRestore();
  await exchange(a, late);
  expect(has(late)).toEqual(all);

  await a.api(saveSyncSettings, { defaultAud: 'org' });
  await vi.waitFor(async () => {
    await exchange(a, late);
    expect(has(late)).toEqual([...all, 'Comp-late', 'Comp-new'].toSorted());
  });
});

test('who shares nothing by default gives the team the accounts that they tick, with their people, and no others', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.api(saveSyncSettings, { defaultAud: 'none' });
  for (const id of ['Comp-1', 'Comp-2']) await a.store.put('company', { id, companyName: `Harbor ${id}` });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', companyId: 'Comp-1' });
  expect(await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false })).toMatchObject({ changed: 1 });
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect(b.store.get('contact', 'Contact-1')).toMatchObject({ name: 'Dee' });
  });
  expect(b.store.getAll('company').map(({ id }) => id)).toEqual(['Comp-1']);
});

test('what colleagues wrote in an account while its owner kept that to themselves holds once it is shared again, beside what the owner wrote', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['Comp-1', 'Comp-2']) await a.store.put('company', { id, companyName: 'Harbor Freight', companyCity: 'Bergen' });
  await exchange(a, b);
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1', 'Comp-2'], off: true });
  await a.store.patch('company', 'Comp-1', { companyPhone: '555 1234' });
  await b.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await b.store.remove('company', 'Comp-2');
  await exchange(b, a);
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1', 'Comp-2'], off: false });
  for (let round = 0; round < 2; round += 1) await exchange(a, b);
  for (const { store } of [a, b])
    expect([store.get('company', 'Comp-1'), store.get('company', 'Comp-2')]).toMatchObject([
      { companyCity: 'Oslo', companyPhone: '555 1234' },
      { companyCity: 'Bergen' },
    ]);
});

test('a colleague who works on in their old copy changes nothing in an account that its owner keeps to themselves', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  for (const id of ['Contact-1', 'Contact-2', 'Contact-3']) await a.store.put('contact', { id, firstName: 'Dee', companyId: 'Comp-1' });
  await exchange(a, b);
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: true });
  await b.store.remove('contact', 'Contact-1');
  await b.store.patch('contact', 'Contact-2', { title: 'Buyer' });
  await b.store.patch('contact', 'Contact-3', { title: 'Buyer', textOptOut: true } as object);
  await exchange(b, a);
  expect(a.store.getAll('contact').map(({ id, title }) => [id, title])).toEqual([
    ['Contact-1', undefined],
    ['Contact-2', undefined],
    ['Contact-3', undefined],
  ]);
  // Whom nobody may write to any more is told all the same.
  expect(a.store.get('contact', 'Contact-3')).toMatchObject({ textOptOut: true });
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false });
  for (let round = 0; round < 2; round += 1) await exchange(a, b);
  expect([a, b].map(({ store }) => store.get('contact', 'Contact-1')?.firstName)).toEqual(['Dee', 'Dee']);
  expect(a.store.get('contact', 'Contact-2')).toMatchObject({ title: 'Buyer' });
});

test('a colleague’s own project that names a person whom the user keeps to themselves still comes and follows', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const project = tableName('bid');
  await b.api(saveType, {
    type: 'bid',
    label: 'Bids',
    labelSingular: 'Bid',
    fields: ['name', 'client'],
    fieldTypes: { client: 'contact' },
  } as never);
  await a.store.put('contact', { id: 'Contact-1', firstName: 'Dee' });
  await exchange(a, b);
  await b.store.put(project, { id: 'P-1', name: 'Roof' });
  await exchange(b, a);
  expect(a.store.get(project, 'P-1')).toMatchObject({ name: 'Roof' });
  await a.api(flagRecords, { type: 'contact', ids: ['Contact-1'], off: true });
  await b.store.patch(project, 'P-1', { name: 'New roof', client: 'Dee', clientRef: 'contact:Contact-1' } as object);
  await exchange(b, a);
  await b.store.patch(project, 'P-1', { name: 'Newer roof' });
  await b.store.put(project, { id: 'P-2', name: 'Attic', client: 'Dee', clientRef: 'contact:Contact-1' } as { id: string });
  await exchange(b, a);
  expect(a.store.getAll(project).map((one) => (one as { name?: string }).name)).toEqual(['Newer roof', 'Attic']);
});

test('what is deleted in an account while that is for fewer people, or for nobody, goes from the others once they share it again', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  for (const id of ['Contact-1', 'Contact-2', 'Contact-3']) await a.store.put('contact', { id, firstName: 'Dee', companyId: 'Comp-1' });
  await exchange(a, b, c);
  const share = async (shareWith: string | string[], keep = false): Promise<void> => {
    await a.api(setReach, { type: 'company', id: 'Comp-1', shareWith, keep });
    await vi.waitFor(() => expect(keep || a.store.count('rec_outbox')).toBeTruthy());
  };
  await share([b.loadConfig().installId!]);
  await exchange(a, b, c);
  await a.store.remove('contact', 'Contact-1');
  await b.store.remove('contact', 'Contact-2');
  await exchange(a, b, c);
  await share('', true);
  await a.store.remove('contact', 'Contact-3');
  await exchange(a, b, c);
  const people = (): number[] => [a, b, c].map(({ store }) => store.count('contact'));
  expect(people()).toEqual([0, 1, 3]);
  await share('org');
  for (let round = 0; round < 2; round += 1) await exchange(a, b, c);
  expect(people()).toEqual([0, 0, 0]);
});

test('what a colleague makes in an account reaches nobody with whom that is not shared any more', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a, b, c);
  await a.api(setReach, { type: 'company', id: 'Comp-1', shareWith: [b.loadConfig().installId!], keep: false });
  await vi.waitFor(() => expect(a.store.count('rec_outbox')).toBeGreaterThan(0));
  await exchange(a, b);
  await b.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1' });
  await exchange(b, a);
  await a.store.patch('opportunity', 'Opp-1', { nextStep: 'Call' });
  await exchange(a, b);
  await exchange(b, c);
  expect([b, c].map(({ store }) => store.get('opportunity', 'Opp-1')?.nextStep)).toEqual(['Call', undefined]);
});

test('who joined, or came back, since the members were last read gets what is shared with them', async () => {
  await using team = await startTeam([ann, cy]);
  const [a, c] = team.installs;
  await team.ask(c, 'leave');
  await a.use(teammates).members(true);
  const { codes } = (await team.ask(a, 'invite', { forEmail: cy })) as { codes: string[] };
  expect(await team.ask(c, 'join', { code: codes[0] })).toMatchObject({ ok: true });
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', shareWith: [c.loadConfig().installId!] });
  await exchange(a, c);
  expect(c.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Harbor Freight' });
});

test('what is at a partner, about a person, or left of a deleted account reaches no more people than that did', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const { store } = a;
  await store.put('partner', { id: 'Partner-life', name: 'My club', space: 'life' });
  await store.put('partner', { id: 'Partner-own', name: 'Quiet ally', teamSyncOff: true });
  for (const partnerId of ['Partner-life', 'Partner-own']) {
    await store.put('contact', { id: `Contact-${partnerId}`, name: 'Dee', partnerId });
    await store.put('opportunity', { id: `Opp-${partnerId}`, name: 'A deal', partnerId });
    await store.put('note', { id: `Note-${partnerId}`, text: 'x', entityType: 'partner', entityId: partnerId });
  }
  await store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await store.put('contact', { id: 'Contact-own', name: 'Quiet source', companyId: 'Comp-1', teamSyncOff: true });
  await store.put('note', { id: 'Note-own', text: 'What they said', entityType: 'contact', entityId: 'Contact-own' });
  await store.put('company', { id: 'Comp-own', companyName: 'My idea', teamSyncOff: true });
  await store.put('contact', { id: 'Contact-left', name: 'An investor', companyId: 'Comp-own' });
  await store.remove('contact', 'Contact-own');
  await store.remove('company', 'Comp-own');
  await vi.waitFor(() =>
    expect([store.get('contact', 'Contact-left')?.shareWith, store.get('note', 'Note-own')?.teamSyncOff]).toEqual(['none', true]),
  );
  await store.patch('contact', 'Contact-left', { jobTitle: 'Chair' });
  await a.api(sendEverything, {});
  await exchange(a, b);
  const arrived = (['company', 'partner', 'contact', 'opportunity', 'note'] as const).flatMap((type) => b.store.getAll(type));
  expect(arrived.map(({ id }) => id)).toEqual(['Comp-1']);
});

test('what was written on an account while a colleague deleted that stands alike with everybody, be the account gone or back', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const installs = team.installs;
  const [a, b] = installs;
  for (const id of ['gone', 'back']) await a.store.put('company', { id, companyName: `Harbor ${id}` });
  await b.store.put('company', { id: 'other', companyName: 'Quayside' });
  await b.store.put('contact', { id: 'Dee', name: 'Dee', companyId: 'other' });
  await exchange(...installs);
  for (const id of ['gone', 'back'])
    await b.store.put('note', { id: `Note ${id}`, text: 'They moved', entityType: 'company', entityId: id, companyId: id });
  await b.store.put('opportunity', { id: 'Deal', name: 'Cold room', companyId: 'gone', contactId: 'Dee' });
  for (const id of ['gone', 'back']) await a.store.remove('company', id);
  await new Promise((later) => setTimeout(later, 5));
  await b.store.patch('company', 'back', { companyCity: 'Oslo' });
  const found = ({ store }: TestApp): string[] =>
    (['company', 'note', 'opportunity'] as const).flatMap((table) => store.getAll(table).map(({ id }) => id)).toSorted();
  await vi.waitFor(async () => {
    await exchange(...installs);
    expect(installs.map(found)).toEqual(installs.map(() => ['Deal', 'Note back', 'Note gone', 'back', 'other']));
  });
});

test('what was written of a talk while a colleague filed it on another account is read by that one, too', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'first', companyName: 'Harbor' });
  await b.store.put('company', { id: 'right', companyName: 'Harbour' });
  await a.store.put('activity', { id: 'Talk', activityType: 'call', status: 'done', subject: 'Prices', companyId: 'first' });
  await exchange(a, b, c);
  await c.store.patch('activity', 'Talk', { companyId: 'right' });
  await new Promise((later) => setTimeout(later, 5));
  await b.store.patch('activity', 'Talk', { notes: 'They want a hall' });
  await exchange(c, b);
  await exchange(b, a);
  for (const _ of [1, 2]) await exchange(a, b, c);
  const talk = { companyId: 'right', notes: 'They want a hall' };
  expect([a, b, c].map(({ store }) => store.get('activity', 'Talk'))).toMatchObject([talk, talk, talk]);
});

test('everybody hears that an account is gone, also where somebody sends all of theirs again at that time', async () => {
  await using team = await startTeam([ann, ben, cy, 'dan@quill.example']);
  const [a, b, c, d] = team.installs;
  await b.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(b, a, c, d);
  await c.api(sendEverything, {});
  await a.store.remove('company', 'Comp-1');
  await exchange(a, c);
  for (let round = 0; round < 2; round += 1) await exchange(b, c, d);
  expect(team.installs.map(({ store }) => store.count('company'))).toEqual([0, 0, 0, 0]);
});

test('a colleague’s record is as old as it is with them, though an edit of it came first', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const { createdAt } = await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await new Promise((passed) => setTimeout(passed, 5));
  a.store.rawRun('DELETE FROM rec_outbox', []);
  await a.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await exchange(a, b);
  await a.api(sendEverything, {});
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Harbor Freight', companyCity: 'Oslo', createdAt });
});

test('of a deletion and an edit the later one holds, however often the stream is read', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['Comp-gone', 'Comp-kept']) await a.store.put('company', { id, companyName: id, companyCity: 'Bergen' });
  await exchange(a, b);
  await a.store.remove('company', 'Comp-gone');
  await a.store.remove('company', 'Comp-kept');
  await new Promise((later) => setTimeout(later, 5));
  await b.store.patch('company', 'Comp-kept', { companyCity: 'Oslo' });
  await exchange(a, b);
  await exchange(b, a);
  const cities = (): unknown[] =>
    [a, b].flatMap(({ store }) => ['Comp-gone', 'Comp-kept'].map((id) => store.get('company', id)?.companyCity));
  expect(cities()).toEqual([undefined, 'Oslo', undefined, 'Oslo']);
  expect(a.store.get('company', 'Comp-kept')).toMatchObject({ companyName: 'Comp-kept' });
  for (const { store } of [a, b]) await store.remove('sync_state', 'recsync_cursor');
  await exchange(a, b);
  expect(cities()).toEqual([undefined, 'Oslo', undefined, 'Oslo']);
});

test('a backup that was put back brings back for everybody what was deleted since', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['Comp-1', 'Comp-2']) await a.store.put('company', { id, companyName: `Harbor ${id}`, companyCity: 'Oslo' });
  await exchange(a, b);
  const backup = a.store.getAll('company');
  await b.store.remove('company', 'Comp-1');
  await a.store.remove('company', 'Comp-2');
  await exchange(a, b);
  await exchange(b, a);
  for (const app of [a, b]) expect(app.store.getAll('company')).toEqual([]);
  // As the book and its place in the stream were when the backup was made.
  for (const record of backup) await a.store.put('company', record, { actor: 'sync' });
  for (const table of ['rec_clock', 'rec_outbox', 'sync_state'] as const)
    for (const { id } of a.store.getAll(table)) await a.store.remove(table, id);
  a.store.restoredAt = Date.now();
  await exchange(b, a);
  await exchange(a, b);
  for (const app of [a, b])
    expect(
      app.store
        .getAll('company')
        .map(({ id }) => id)
        .toSorted(),
    ).toEqual(['Comp-1', 'Comp-2']);
  expect(b.store.get('company', 'Comp-2')).toMatchObject({ companyCity: 'Oslo' });
});

test('who was erased since a backup was made is not brought back by it', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['by-ann', 'by-ben']) await a.store.put('contact', { id, name: 'Dee', email: `${id}@harbor.example` });
  await exchange(a, b);
  const backup = a.store.rawAll<{ id: string; data: string }>('SELECT id, data FROM contact');
  expect(await a.api(erasePerson, { id: 'by-ann', confirm: 'ERASE' })).toMatchObject({ ok: true });
  expect(await b.api(erasePerson, { id: 'by-ben', confirm: 'ERASE' })).toMatchObject({ ok: true });
  await exchange(a, b);
  for (const { id, data } of backup) a.store.rawRun('INSERT INTO contact (id, data) VALUES (?, ?)', [id, data]);
  for (const table of ['rec_clock', 'rec_outbox', 'sync_state'] as const)
    for (const { id } of a.store.getAll(table)) await a.store.remove(table, id);
  a.store.restoredAt = Date.now();
  for (const _ of [1, 2]) await exchange(a, b);
  for (const { store } of [a, b]) expect(store.getAll('contact')).toEqual([]);
});

test('who was erased stays away, whatever colleagues’ apps still write to them; mail that went to them goes from colleagues', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const dee = { email: 'dee@harbor.example', companyId: 'Comp-1' };
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee Olsen', ...dee });
  await a.store.put('lead', { id: 'Guest-1', name: 'Dee Olsen', contactId: 'Contact-1', eventId: 'dinner', eventRegId: 'page:1', ...dee });
  const sent = { status: 'sent', messageId: '<1>', companyId: 'Comp-1', sentAt: new Date().toISOString() };
  await a.store.put('email_send', { id: 'Mail-1', contactId: 'Contact-1', to: dee.email, subject: 'For Dee', ...sent });
  await a.store.put('email_send', { id: 'Mail-2', to: `ola@harbor.example, ${dee.email}`, subject: 'For both', ...sent });
  await a.use(teamMail)._rsQueueMailAfterSend({ contactId: 'Contact-1', to: dee.email, subject: '', via: '' });
  await exchange(a, b);
  expect([b.store.count('lead'), b.store.count('email_send')]).toEqual([1, 2]);
  await a.api(erasePerson, { id: 'Contact-1', confirm: 'ERASE' });
  // Ben has not heard of it yet, and the lead's contact goes from him before the lead does.
  await b.store.patch('lead', 'Guest-1', { status: 'registered' });
  for (const _ of [1, 2]) {
    await exchange(a, b);
    await notedDown();
  }
  for (const { store } of [a, b]) expect([...store.getAll('contact'), ...store.getAll('lead')]).toEqual([]);
  const mails = b.store.getAll('email_send');
  expect(mails).toMatchObject([{ id: 'Mail-2', subject: 'For both' }]);
  expect(b.store.get('lead_tombstone', 'page:1')).not.toBeNull();
  expect(JSON.stringify([mails, b.store.getAll('lead_tombstone')])).not.toContain('dee@');
});

test('two colleagues who answer different questions of a deal at the same time keep all the answers', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await a.store.put('opportunity', { id: 'Opp-1', name: 'Cranes', companyId: 'Comp-1', dealSummary: { need: 'Clear' } });
  await exchange(a, b);
  await a.store.patch('opportunity', 'Opp-1', { dealSummary: { need: 'Clear', budget: 'Likely' }, pricingValues: { seats: '40' } });
  await b.store.patch('opportunity', 'Opp-1', { dealSummary: { need: 'Urgent', champion: 'Strong' }, pricingValues: { sites: '2' } });
  for (const _ of [1, 2, 3]) await exchange(a, b);
  const dealSummary = { need: 'Urgent', budget: 'Likely', champion: 'Strong' };
  for (const { store } of [a, b])
    expect(store.get('opportunity', 'Opp-1')).toMatchObject({ dealSummary, pricingValues: { seats: '40', sites: '2' } });
});

test('who is added to an account while a colleague turns that into a partner is the partner’s everywhere', async () => {
  await using team = await startTeam([ann, ben, cy]);
  const [a, b] = team.installs;
  const everyone = async (): Promise<void> => {
    for (const _ of [1, 2, 3]) {
      await exchange(...team.installs);
      await notedDown();
    }
  };
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await a.store.put('contact', { id: 'before', name: 'Dee', companyId: 'Comp-1' });
  await everyone();
  await a.api(convertRecord, { fromType: 'company', id: 'Comp-1', toType: 'partner' });
  await b.store.put('contact', { id: 'meanwhile', name: 'Ola', companyId: 'Comp-1' });
  await everyone();
  for (const { store } of team.installs) {
    const people = store.getAll('contact').map(({ id, companyId, partnerId }) => [id, companyId ?? '', partnerId]);
    expect(people.toSorted()).toEqual([
      ['before', '', 'Comp-1'],
      ['meanwhile', '', 'Comp-1'],
    ]);
  }
  // Whoever turned a colleague's account into a partner has the whole of what a third one adds there.
  await a.store.put('company', { id: 'Comp-2', companyName: 'Quay' });
  await everyone();
  await team.installs[2].api(convertRecord, { fromType: 'company', id: 'Comp-2', toType: 'partner' });
  await exchange(team.installs[2]);
  await b.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', stage: 'Proposal', amount: 5000, companyId: 'Comp-2' });
  await everyone();
  const deal = { name: 'Cold room', stage: 'Proposal', amount: 5000, partnerId: 'Comp-2' };
  expect(team.installs.map(({ store }) => store.get('opportunity', 'Opp-1'))).toMatchObject([deal, deal, deal]);
});

test('a colleague whom one does not follow offers an account, which comes whole once it is accepted', async () => {
  await using team = await startTeam([ann, ben], { enabled: true, follows: [] });
  const [a, b] = team.installs;
  const me = b.loadConfig().installId!;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', shareWith: me });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', companyId: 'Comp-1' });
  await a.store.put('note', { id: 'Note-1', text: 'Called', entityType: 'contact', entityId: 'Contact-1' });
  await a.store.link('Comp-1', 'Contact-1');
  await a.store.put('company', { id: 'Comp-2', companyName: 'For everyone' });
  await exchange(a, b);
  expect(await b.api(syncStatus, {})).toMatchObject({ offers: 1 });
  expect(b.store.count('company')).toBe(0);
  expect(b.store.get('rec_offer', 'company:Comp-1')).toMatchObject({ label: 'Harbor Freight' });
  const root = 'company:Comp-1';
  // What changes there meanwhile is part of it, and nothing else to accept.
  await a.store.patch('contact', 'Contact-1', { phone: '555 1234' });
  await exchange(a, b);
  await b.api(settleOffer, { root, action: 'ignore' });
  await a.store.put('contact', { id: 'Contact-2', name: 'Ola', companyId: 'Comp-1' });
  await a.store.put('note', { id: 'Note-2', text: 'A slip', companyId: 'Comp-1' });
  await exchange(a, b);
  await a.store.patch('contact', 'Contact-2', { phone: '555 1235' });
  await a.store.remove('note', 'Note-2');
  await exchange(a, b);
  expect(await b.api(readOffers, {})).toMatchObject({ offers: [], ignored: [{ label: 'Harbor Freight' }] });
  await b.api(settleOffer, { root, action: 'restore' });
  await exchange(b);
  expect(await b.api(settleOffer, { root, action: 'accept', follow: true })).toMatchObject({
    ok: true,
    followed: [a.loadConfig().installId],
  });
  const phones = ['Contact-1', 'Contact-2'].map((id) => b.store.get('contact', id)?.phone);
  expect([phones, b.store.getAll('note').map(({ id }) => id)]).toEqual([['555 1234', '555 1235'], ['Note-1']]);
  expect(b.store.getLinked('Contact-1')).toEqual(['Comp-1']);
  expect(b.store.count('rec_hold')).toBe(0);
});

test('a partner is offered with what was written about its people, and once accepted, news of them comes by itself', async () => {
  await using team = await startTeam([ann, ben], { enabled: true, follows: [] });
  const [a, b] = team.installs;
  await a.store.put('partner', { id: 'Partner-1', name: 'Nordic Cooling', shareWith: b.loadConfig().installId! });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', partnerId: 'Partner-1' });
  await a.store.put('note', { id: 'Note-1', text: 'Called', entityType: 'contact', entityId: 'Contact-1' });
  await exchange(a, b);
  expect(b.store.getAll('rec_offer')).toMatchObject([{ id: 'partner:Partner-1', label: 'Nordic Cooling' }]);
  await b.api(settleOffer, { root: 'partner:Partner-1', action: 'accept' });
  await a.store.put('note', { id: 'Note-2', text: 'Called again', entityType: 'contact', entityId: 'Contact-1' });
  await exchange(a, b);
  expect(b.store.getAll('note').map(({ id }) => id)).toEqual(['Note-1', 'Note-2']);
  expect(b.store.count('rec_hold')).toBe(0);
});

test('a removed member loses what was shared and keeps their own; a service that can’t be reached erases nothing', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await b.store.put('company', { id: 'Comp-own', companyName: 'Quill' });
  await exchange(a, b);
  await team.restartCloud(() => exchange(b));
  expect(b.store.count('company')).toBe(2);
  await team.ask(a, 'setMemberStatus', { memberInstallId: b.loadConfig().installId, status: 'inactive' });
  await exchange(b);
  expect(b.store.getAll('company').map(({ id }) => id)).toEqual(['Comp-own']);
  expect(await b.api(syncStatus, {})).toMatchObject({ paired: false, purged: { from: 'Quill', reason: 'Removed from Quill', records: 1 } });
  expect(a.store.count('company')).toBe(2);
  expect(await b.use(orgRecords)._rsPurgeOrgData()).toMatchObject({ ok: true, records: 0 });
});

test('what an organization shared also goes where its erase was cut short', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a, b);
  const removing = vi.spyOn(b.store, 'findLiteSoon').mockRejectedValueOnce(new Error('the disk is full'));
  b.store.rawRun("CREATE TRIGGER held BEFORE DELETE ON company BEGIN SELECT RAISE(ABORT, 'the disk is full'); END");
  expect(await b.use(orgRecords)._rsPurgeOrgData('Removed from Quill')).toMatchObject({ ok: false });
  b.store.rawRun('DROP TRIGGER held');
  removing.mockRestore();
  expect(b.store.count('company')).toBe(1);
  await finishLeaving(b);
  expect(b.store.count('company')).toBe(0);
  expect(await b.api(syncStatus, {})).toMatchObject({ paired: false, purged: { from: 'Quill', reason: 'Removed from Quill', records: 1 } });
});

test('a sent mail follows its contact to those who have the account, and stays out of their mailbox', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', space: 'work' });
  await a.store.put('contact', { id: 'Contact-1', email: 'dee@harbor.example', companyId: 'Comp-1' });
  const mail = { status: 'sent', to: 'dee@harbor.example', subject: 'The cold room', body: 'Hello', companyId: 'Comp-1' };
  const [now, before] = [0, 600_000].map((ms) => new Date(Date.now() - ms).toISOString());
  const attachments = [{ name: 'Offer.pdf', mime: 'application/pdf', size: 8, hasFile: true }];
  await a.store.put('email_send', {
    ...mail,
    id: 'Mail-1',
    from: 'Ann <ann@quill.example>',
    contactId: 'Contact-1',
    sentAt: now,
    attachments,
  });
  await a.saveConfig({ gmailEmail: 'ann@quill.example', extraInboxes: [{ email: 'ann@gmail.com' }] });
  await a.store.put('email_send', { ...mail, id: 'Private-1', contactId: 'Contact-1', sentAt: now, accountEmail: 'ann@gmail.com' });
  await a.store.put('email_send', { ...mail, id: 'Draft-1', contactId: 'Contact-1', status: 'pending' });
  await a.store.put('email_send', { ...mail, id: 'Mail-old', contactId: 'Contact-1', sentAt: before });
  await a.use(teamMail)._rsQueueMailAfterSend({ to: ['Dee@harbor.example'], subject: '', via: '' });
  await exchange(a, b);
  expect(b.store.getAll('email_send')).toMatchObject([{ id: 'Mail-1', subject: 'The cold room', body: 'Hello' }]);
  expect((await b.use(mailIndex).mails()).map(({ id, bok, acct }) => [id, bok, acct])).toEqual([['Mail-1', 0, 'Comp-1']]);
  // Its files are not there to be opened or filed.
  const file = { name: 'Offer.pdf', from: 'Ann <ann@quill.example>', hasFile: false, gone: true };
  expect(await b.api(recordFiles, { type: 'company', id: 'Comp-1' })).toMatchObject({ files: [file] });
});

test('sharing begins with all that is on file; where everyone shares, new records go out unless their owner said no', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.saveConfig({ recSync: { enabled: false } });
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  expect(a.store.count('rec_outbox')).toBe(0);
  expect(await a.api(saveSyncSettings, { enabled: true })).toEqual({ ok: true, seeded: { ok: true, records: 1, links: 0 } });
  // The first exchange is under way by itself. Whoever asks for one meanwhile has theirs after it.
  expect(await a.api(syncNow, {})).toMatchObject({ push: { ok: true }, pull: { ok: true } });
  await exchange(b);
  expect(b.store.get('company', 'Comp-1')?.companyName).toBe('Harbor Freight');

  // Whoever takes nothing in has missed nothing once they do.
  await b.saveConfig({ recSync: { enabled: false } });
  await a.store.put('company', { id: 'Comp-0', companyName: 'Early Bird' });
  await notedDown();
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-0')).toBeNull();
  await b.saveConfig({ recSync: { enabled: true } });
  // The settings set off exchanges of their own, which may have begun: one at either side passes over what was asked of it meanwhile.
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect(b.store.get('company', 'Comp-0')?.companyName).toBe('Early Bird');
  });

  await a.saveConfig({ recSync: { orgShare: 'org' } });
  await a.store.put('company', { id: 'Comp-2', companyName: 'Quill' });
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect(b.store.get('company', 'Comp-2')?.companyName).toBe('Quill');
  });
  await a.saveConfig({ recSync: { orgShare: 'org', enabled: false } });
  await a.store.put('company', { id: 'Comp-3', companyName: 'Kept here' });
  await exchange(a, b);
  expect(b.store.get('company', 'Comp-3')).toBeNull();
});

test('what the user deletes while they share nothing goes from colleagues once they share again', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['kept', 'gone', 'twice']) await a.store.put('company', { id, companyName: id });
  await a.store.put('contact', { id: 'Dee', name: 'Dee', companyId: 'kept' });
  await exchange(a, b);
  await a.api(saveSyncSettings, { enabled: false });
  await a.store.remove('company', 'gone');
  await a.api(dupesMerge, { type: 'company', keepId: 'kept', mergeIds: ['twice'] });
  await a.store.remove('contact', 'Dee');
  await exchange(a, b);
  expect([b.store.count('company'), b.store.count('contact')]).toEqual([3, 1]);
  await a.api(saveSyncSettings, { enabled: true });
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect([b.store.getAll('company').map(({ id }) => id), b.store.count('contact')]).toEqual([['kept'], 0]);
  });
});

test('what is deleted while its type stays here goes from colleagues once the type is sent again', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['Dee', 'Eve']) await a.store.put('contact', { id, name: id });
  await exchange(a, b);
  await a.api(saveSyncSettings, { send: { contact: false } });
  await a.store.remove('contact', 'Dee');
  await exchange(a, b);
  await a.api(saveSyncSettings, { send: { note: false } });
  await a.api(saveSyncSettings, { send: { note: true } });
  await notedDown();
  await exchange(a, b);
  expect([a, b].map(({ store }) => store.count('contact'))).toEqual([1, 2]);
  await a.api(saveSyncSettings, { send: { contact: true } });
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect([a, b].map(({ store }) => store.getAll('contact').map(({ id }) => id))).toEqual([['Eve'], ['Eve']]);
  });
});

test('what comes while the user stops taking records in is there once they take them in again', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await exchange(a, b);
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a);
  const relay = b.use(teamRelay);
  const { pull } = relay;
  vi.spyOn(relay, 'pull').mockImplementationOnce(async function* (...from) {
    await b.saveConfig({ recSync: { enabled: false } });
    yield* pull(...from);
  });
  await exchange(b);
  expect(b.store.get('company', 'Comp-1')).toBeNull();
  await b.saveConfig({ recSync: { enabled: true } });
  await vi.waitFor(async () => {
    await exchange(b);
    expect(b.store.get('company', 'Comp-1')?.companyName).toBe('Harbor Freight');
  });
});

test('what somebody wrote while they managed the organization reaches the team once they take part in it again', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  for (const id of ['Comp-1', 'Comp-2']) await a.store.put('company', { id, companyName: 'Harbor', companyPhone: '(503) 555-0199' });
  await exchange(a, b);
  const manages = async (it: boolean): Promise<void> => {
    await team.ask(a, 'setMemberIt', { memberInstallId: b.loadConfig().installId, it });
    await b.use(teammates).members(true);
  };
  await manages(true);
  await b.store.patch('company', 'Comp-1', { companyPhone: '(503) 555-0111' });
  await b.store.put('company', { id: 'Comp-b', companyName: 'Quarry Labs' });
  await exchange(b, a);
  expect(a.store.get('company', 'Comp-b')).toBeNull();
  await manages(false);
  await vi.waitFor(async () => {
    await exchange(b, a);
    expect(a.store.getAll('company').map(({ companyName, companyPhone }) => [companyName, companyPhone])).toEqual([
      ['Harbor', '(503) 555-0111'],
      ['Harbor', '(503) 555-0199'],
      ['Quarry Labs', undefined],
    ]);
  });
});

test('a new machine of a customer that is kept to oneself reaches nobody, though it names the customer only at last', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  const machine = tableName('machines');
  await a.api(saveType, { type: machine, fields: ['customer'], fieldTypes: { customer: 'ref:company' } });
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight', shareWith: 'none' });
  await a.store.put('company', { id: 'Comp-2', companyName: 'Marsvik' });
  for (const id of ['m1', 'm2']) await a.store.put(machine, { id, name: 'Chiller', customer: 'Harbor Freight' });
  const point = (refId: string): Promise<object> =>
    a.api(setRef, { entityType: machine, entityId: 'm1', key: 'customer', refType: 'company', refId });
  await point('Comp-1');
  await exchange(a, b);
  expect([b.store.get(machine, 'm1'), b.store.get(machine, 'm2')]).toMatchObject([null, { name: 'Chiller' }]);
  // Sold to another one, it comes whole.
  await point('Comp-2');
  await exchange(a, b);
  expect(b.store.get(machine, 'm1')).toMatchObject({ name: 'Chiller', customer: 'Marsvik', companyId: 'Comp-2' });
});

test('what was sent after the backup that the cloud was put back from reaches colleagues all the same', async () => {
  await using team = await startTeam([ann, ben]);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(a, b);
  const file = team.cloud.db.name;
  await team.cloud.db.backup(`${file}.copy`);
  await a.store.put('company', { id: 'Comp-2', companyName: 'Marsvik' });
  await a.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await notedDown();
  await exchange(a);
  await team.restartCloud(() => copyFileSync(`${file}.copy`, file));
  await b.store.patch('company', 'Comp-1', { companyPhone: '555 1234' });
  const later = Date.now() + 3_600_000;
  for (const app of [a, b]) app.now = () => later;
  for (let round = 0; round < 2; round += 1) await exchange(a, b);
  expect(b.store.get('company', 'Comp-2')).toMatchObject({ companyName: 'Marsvik' });
  for (const app of [a, b]) expect(app.store.get('company', 'Comp-1')).toMatchObject({ companyCity: 'Oslo', companyPhone: '555 1234' });
  const sent = sentItems(team);
  await exchange(a, b);
  expect(sentItems(team)).toBe(sent);
});
