import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { syncApply, syncPlan } from '#book/crm-sync/shared/sync.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { updateCallBooked } from '#book/contacts/shared/contact-routes.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { quotaRoute } from '#book/deals/shared/quota.ts';
import { dealRating } from '#book/deals/shared/rating-routes.ts';
import { leadNews } from '#book/leads/shared/news.ts';
import { eveningWrap } from '#day/briefs/shared/morning-brief.ts';
import { noteOnMeeting } from '#day/meetings/shared/log.ts';
import { activityList, settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { aiTools } from '#ai/tools/server/door.ts';
import type { PendingCreate } from '#ai/tools/shared/tool.ts';
import { confirmRecord } from '#book/records/shared/review-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { saveList } from '#book/lists/shared/list-routes.ts';
import { customColumns, fieldDefs, saveCustomColumns, saveFieldDefs } from '#book/records/shared/column-routes.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { saveType, saveTypeFields, typeList } from '#book/records/shared/type-routes.ts';
import { automations, runRule, saveRule } from '#outreach/automations/shared/routes.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { startWorld, type World } from '../../../../../services/cloud/testing.ts';
import { startHubspot } from '../../../../../services/stand-ins/hubspot.ts';
import { tableName } from '#core/shared/records.ts';
import { venmoScan } from '#packs/club/shared/club.ts';
import { publishEvent, unpublishEvent } from '#packs/events/shared/routes.ts';
import { createBuyerZone, publishBuyerZone, zonesForContact } from '#packs/homes/shared/buyer-zone.ts';
import { startZone } from '#packs/homes/shared/start-routes.ts';
import { publishSellerPage } from '#packs/homes/shared/seller-page.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { joinTeam, leaveOrg, mintKey, teamInvite } from '#team/organization/shared/routes.ts';
import { features } from '#features.server.ts';
import { unpublishZone } from '#zones/hub/shared/zone.ts';
import { flagRecords, recordReach, saveSyncSettings, subscribe, syncStatus, teamOnAccount } from '../../shared/routes.ts';
import { computeScorecard } from '#team/dashboard/server/door.ts';
import { managerNumbers } from '#team/dashboard/shared/routes.ts';
import { transport } from '#team/sharing/server/door.ts';
import { teamJournal, teammates } from '../door.ts';

const people = ['ann@quill.example', 'ben@quill.example'] as const;

test('colleagues see what an AI put up for review once the user said yes, and hear of it then', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  const fields = { firstName: 'Dee', lastName: 'Roe', company: 'Harbor' };
  const [staged] = (await a.use(aiTools).executeAiTool('create_record', { entityType: 'contact', fields })).actions as PendingCreate[];
  await exchange(a, b);
  expect([b.store.getAll('contact'), a.store.getAll('journal')]).toEqual([[], []]);
  await a.api(confirmRecord, { entityType: 'contact', entityId: staged!.entityId, record: staged!.record, edits: {} });
  await exchange(a, b);
  expect(b.store.getAll('contact')).toMatchObject([{ firstName: 'Dee', companyId: 'Comp-1' }]);
  expect(a.store.getAll('journal')).toMatchObject([{ kind: 'contact_new' }]);
});

test('what a manager notes of a talk with one of the team reaches nobody until it is about an account', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await a.store.put('activity', { id: 'Act-1', activityType: 'internal_meeting', subject: 'Coaching with Ben', status: 'open' });
  await a.api(settleActivity, { action: 'complete', activityId: 'Act-1' });
  await a.api(noteOnMeeting, { activityId: 'Act-1', text: 'He talks too much' });
  await a.store.put('note', { id: 'Note-1', text: 'Ben wants more pay' });
  await exchange(a, b);
  expect([b.store.get('company', 'Comp-1')?.companyName, b.store.getAll('activity'), b.store.getAll('note')]).toEqual(['Harbor', [], []]);
  await a.store.patch('note', 'Note-1', { text: 'They want a second hall', companyId: 'Comp-1' });
  await exchange(a, b);
  expect(b.store.getAll('note')).toMatchObject([{ text: 'They want a second hall', companyId: 'Comp-1' }]);
});

test('what is about no record is on all computers of its writer and on no manager’s, wherever it is edited, and goes whole once it is filed', async () => {
  await using team = await startTeam([people[0], people[0], 'boss@quill.example']);
  const [desk, laptop, boss] = team.installs;
  const own = [desk, laptop];
  const everyone = (): Promise<void> => exchange(laptop, desk, boss).then(() => exchange(laptop, desk, boss));
  const textsOf = ({ store }: TestApp): unknown[] =>
    store
      .getAll('note')
      .map(({ id, text }) => [id, text])
      .toSorted();
  for (const { saveConfig } of own) await saveConfig(({ recSync }) => ({ recSync: { ...recSync, hubInst: boss.loadConfig().installId! } }));
  await desk.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  for (const id of ['a', 'b']) await desk.store.put('note', { id, text: 'Ben wants more pay' });
  await everyone();
  for (const id of ['a', 'b']) await laptop.store.patch('note', id, { text: 'They want a hall' });
  await everyone();
  const both = ['a', 'b'].map((id) => [id, 'They want a hall']);
  expect([laptop, desk, boss].map(textsOf)).toEqual([both, both, []]);
  const file = async (companyId: string): Promise<void> => {
    await desk.store.patch('note', 'a', { companyId });
    await laptop.store.patch('note', 'b', { companyId });
    await everyone();
  };
  for (const _ of [1, 2]) {
    await file('Comp-1');
    expect([laptop, desk, boss].map(textsOf)).toEqual([both, both, both]);
    await file('');
    expect([laptop, desk, boss].map(textsOf)).toEqual([both, both, []]);
  }
});

test('on one’s other computer one’s accounts are one’s own, and oneself is no colleague', async () => {
  await using team = await startTeam([people[0], people[0], people[1], people[1]]);
  const [desk, laptop, ben] = team.installs;
  const place = { type: 'company', id: 'Comp-1' };
  await desk.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await exchange(desk, laptop, ben);
  expect(await laptop.api(recordReach, place)).toMatchObject({ audience: 'org', sharedBy: null });
  expect(await ben.api(recordReach, place)).toMatchObject({ sharedBy: { label: 'Ann' } });
  const account = await laptop.api(teamOnAccount, place);
  expect(new Set(account.ok ? account.teammates.map(({ label }) => label) : [])).toEqual(new Set(['Ben']));
  await laptop.api(subscribe, { installId: ben.loadConfig().installId!, email: people[1], on: true });
  expect(await laptop.api(teamOnAccount, place)).toMatchObject({ teammates: [{ isSubscribed: true }, { isSubscribed: true }] });
  const installs = [laptop, ben, team.installs[3]].map(({ loadConfig }) => loadConfig().installId!);
  await desk.store.patch('company', 'Comp-1', { shareWith: installs });
  expect(await desk.api(recordReach, place)).toMatchObject({ audience: installs, labels: ['Ben'] });
});

test('a computer that somebody adds later has what they wrote about no record, and the accounts that go to them by name', async () => {
  await using world = await startWorld(features, [people[0], people[1], people[0], people[1]]);
  const [desk, ben, late, bensLate] = world.installs;
  await desk.api(mintKey, {});
  await desk.api(saveSyncSettings, { enabled: true });
  const join = async (app: TestApp): Promise<void> => {
    const invite = await desk.api(teamInvite, { email: app.loadConfig().userEmail! });
    expect(await app.api(joinTeam, { invite: invite.ok ? invite.invite : '' })).toMatchObject({ ok: true });
    await app.api(saveSyncSettings, { enabled: true });
    for (const { use } of world.installs) await use(transport).takeIn({ fresh: true });
    await desk.use(teammates).members(true);
  };
  await join(ben);
  await desk.store.put('note', { id: 'Note-1', text: 'Ben wants more pay' });
  await desk.store.put('company', { id: 'Comp-1', companyName: 'Harbor', shareWith: [ben.loadConfig().installId!] });
  await desk.store.put('company', { id: 'Comp-2', companyName: 'Bakery', teamSyncOff: true });
  await exchange(desk, ben);
  await join(late);
  await join(bensLate);
  const here = (): unknown[] =>
    [ben, late, bensLate].map(({ store }) => [store.getAll('company').map(({ id }) => id), store.getAll('note').length]);
  // Turning sharing on sets off exchanges of its own, which may still be under way.
  await vi.waitFor(async () => {
    await exchange(desk, late, bensLate);
    expect(here()).toEqual([
      [['Comp-1'], 0],
      [['Comp-1'], 1],
      [['Comp-1'], 0],
    ]);
  });
});

/** The first of two founds an organization; what this gives lets the second in, each time it is called. */
async function foundFor({ installs: [ann, ben] }: World<typeof people>): Promise<() => Promise<void>> {
  await ann.api(mintKey, {});
  await ann.api(saveSyncSettings, { enabled: true });
  return async () => {
    const invite = await ann.api(teamInvite, { email: people[1] });
    expect(await ben.api(joinTeam, { invite: invite.ok ? invite.invite : '' })).toMatchObject({ ok: true });
    await ben.api(saveSyncSettings, { enabled: true });
    for (const { use } of [ann, ben]) await use(transport).takeIn({ fresh: true });
    await ann.use(teammates).members(true);
  };
}

test('what somebody of the organization deletes while they are out of it goes from colleagues once they are back', async () => {
  await using world = await startWorld(features, people);
  const [ann, ben] = world.installs;
  const join = await foundFor(world);
  await join();
  await ann.store.put('company', { id: 'Comp-ann', companyName: 'Quarry' });
  for (const id of ['gone', 'kept']) await ben.store.put('company', { id, companyName: 'Harbor', companyCity: 'Bergen' });
  await ben.store.put('contact', { id: 'Dee', name: 'Dee' });
  const namesAt = ({ store }: TestApp): unknown[] => store.getAll('company').map(({ id, companyCity }) => [id, companyCity]);
  await vi.waitFor(async () => {
    await exchange(ben, ann);
    expect([ann, ben].map((app) => namesAt(app).length)).toEqual([3, 3]);
  });
  for (const act of ['link', 'unlink'] as const) {
    await ben.store[act]('kept', 'Dee');
    await exchange(ben, ann);
  }
  // It stands in the stream that is read from its start later on.
  await ann.store.patch('company', 'gone', { companyPhone: '555 1234' });
  await exchange(ann, ben);

  expect(await ben.api(leaveOrg, {})).toMatchObject({ ok: true });
  expect(ben.store.getAll('company').map(({ id }) => id)).toEqual(['gone', 'kept']);
  expect(await ben.api(syncStatus, {})).toMatchObject({ purged: { records: 1 } });
  await ben.store.remove('company', 'gone');
  await ben.store.patch('company', 'kept', { companyCity: 'Oslo' });
  await ben.store.link('kept', 'Dee');
  await join();
  await vi.waitFor(async () => {
    await exchange(ben, ann);
    for (const app of [ann, ben])
      expect(namesAt(app).toSorted()).toEqual([
        ['Comp-ann', undefined],
        ['kept', 'Oslo'],
      ]);
    expect(ann.store.getLinked('kept')).toEqual(['Dee']);
  });
  expect(await ben.api(syncStatus, {})).toMatchObject({ purged: null });
});

test.each(['out of the organization', 'sharing nothing'])(
  'what one did on a colleague’s account, and whom one took off a deal, while %s is so for that colleague afterwards',
  async (away) => {
    await using world = await startWorld(features, people);
    const [ann, ben] = world.installs;
    const join = await foundFor(world);
    await join();
    const everywhere = async (expected: object): Promise<void> =>
      vi.waitFor(async () => {
        await exchange(ben, ann);
        for (const { store } of [ann, ben])
          expect({
            notes: store.getAll('note').map(({ text }) => text),
            people: store.getAll('contact').map(({ id }) => id),
            onDeal: store.getLinked('Opp-ben'),
          }).toEqual(expected);
      });
    await ann.store.put('company', { id: 'Comp-ann', companyName: 'Quarry' });
    await exchange(ann, ben);
    for (const text of ['gone', 'old', 'same'])
      await ben.store.put('note', { id: text, text, companyId: 'Comp-ann', entityType: 'company', entityId: 'Comp-ann' });
    for (const id of ['Dee', 'Eve']) await ben.store.put('contact', { id, name: id, companyId: 'Comp-ann' });
    await ben.store.put('opportunity', { id: 'Opp-ben', name: 'Freezers' });
    await ben.store.link('Opp-ben', 'Eve');
    await everywhere({ notes: ['gone', 'old', 'same'], people: ['Dee', 'Eve'], onDeal: ['Eve'] });

    const isOut = away === 'out of the organization';
    expect(await (isOut ? ben.api(leaveOrg, {}) : ben.api(saveSyncSettings, { enabled: false }))).toMatchObject({ ok: true });
    await ben.store.remove('note', 'gone');
    await ben.store.patch('note', 'old', { text: 'new' });
    await ben.store.remove('contact', 'Dee');
    await ben.store.unlink('Opp-ben', 'Eve');
    await (isOut ? join() : ben.api(saveSyncSettings, { enabled: true }));
    await everywhere({ notes: ['new', 'same'], people: ['Eve'], onDeal: [] });
  },
);

/** Asks as a window does that is in this mode. */
async function inMode(app: TestApp, mode: string, path: string, sent: object): Promise<void> {
  const headers = { 'content-type': 'application/json', 'x-zv-window': 'one', 'x-zv-mode': mode };
  expect(await (await app.request(path, { method: 'POST', headers, body: JSON.stringify(sent) })).json()).toMatchObject({ ok: true });
}

test('what is made in life mode and is about no account stays with its maker', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.api(saveType, { type: 'boat', label: 'Boats', labelSingular: 'Boat', fields: ['Length'] });
  for (const mode of ['life', '']) {
    await inMode(a, mode, '/api/entity/boat', { record: { name: `Boat of ${mode || 'work'}` } });
    await inMode(a, mode, '/api/entity/contact', { record: { name: `Friend of ${mode || 'work'}` } });
  }
  await exchange(a, b);
  expect(b.store.getAll(tableName('boat'))).toMatchObject([{ name: 'Boat of work' }]);
  expect(b.store.getAll('contact')).toMatchObject([{ name: 'Friend of work' }]);

  await a.store.put('lead', { id: 'Lead-1', name: 'Gil Oak', email: 'gil@oak.example', source: 'event' });
  await a.store.put('lead', { id: 'Lead-2', name: 'Own Lead', teamSyncOff: true });
  for (const leadId of ['Lead-1', 'Lead-2']) await inMode(a, 'life', '/api/lead-convert', { leadId });
  await exchange(a, b);
  expect(b.store.getAll('contact').map(({ name }) => name)).toEqual(['Friend of work', 'Gil Oak']);

  const given = { entityType: 'contact', payload: { name: 'Una Reed', email: 'una@reed.example' }, fromEmail: people[1] };
  await a.store.put('shared_with_me', { id: 'Share-1', ...given } as never);
  await inMode(a, 'life', '/api/share/accept-item', { id: 'Share-1' });
  await exchange(a, b);
  expect(b.store.getAll('contact').map(({ name }) => name)).toContain('Una Reed');
});

test('what was said in a call with somebody who is kept to oneself stays with the user, though it is filed on a shared account', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await a.store.put('contact', { id: 'Contact-own', name: 'Dee', companyId: 'Comp-1', teamSyncOff: true });
  for (const contactId of ['', 'Contact-own'])
    await a.store.put('activity', { id: `Act-${contactId}`, activityType: 'call', status: 'done', companyId: 'Comp-1', contactId });
  for (const activityId of ['Act-', 'Act-Contact-own'])
    await a.store.put('note', { id: `On ${activityId}`, text: 'Word for word', entityType: 'company', entityId: 'Comp-1', activityId });
  await exchange(a, b);
  expect(b.store.getAll('note').map(({ id }) => id)).toEqual(['On Act-']);
});

test('what comes in for work reaches colleagues, also where it is asked for in life mode', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.api(installPack, { id: 'club' });
  const [payer, amount] = ['Dana Okafor', '$150.00'];
  const told = { subject: `${payer} paid you ${amount}`, bodyText: `${payer} paid you\n${amount}\nSpring dues` };
  await a.store.put('email', { id: 'm', messageId: 'm', from: 'Venmo <venmo@venmo.com>', date: '2026-03-02T09:00:00Z', ...told });
  await inMode(a, 'life', venmoScan.path, {});
  await exchange(a, b);
  expect(b.store.getAll('dues_payment')).toMatchObject([{ payer }]);
});

test('what is taken off a record, done again, or written while it was kept to oneself stands alike on both installs', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  const everyone = (): Promise<void> => exchange(a, b).then(() => exchange(b, a));
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', companyId: 'Comp-1', company: 'Harbor' });
  await a.store.put('activity', { id: 'Act-1', activityType: 'call', status: 'done', subject: 'Check-in', companyId: 'Comp-1' });
  const ready = _ET_PRESETS.find(({ type }) => type === 'list')!;
  await a.api(saveType, { ...ready, fields: [...ready.fields] });
  await a.api(saveList, { name: 'Fair' });
  await everyone();
  expect(b.store.getAll('list')).toMatchObject([{ name: 'Fair' }]);
  const fields = [...ready.fields, 'heldOn'];
  await a.api(saveTypeFields, { type: 'list', fields, fieldTypes: { heldOn: 'date' } });
  await a.store.patch(tableName('list'), a.store.getAll(tableName('list'))[0]!.id, { heldOn: '2027-03-04' } as object);
  await everyone();
  const types = await b.api(typeList, {});
  expect(types.ok && types.types['list']).toMatchObject({ fields, fieldTypes: { heldOn: 'date' } });
  // A field that was added to companies is one for days there, too.
  await a.api(saveFieldDefs, { set: { 'company:renewal': { label: 'Renewal', dataType: 'date', input: 'date' } } });
  await a.store.patch('company', 'Comp-1', { renewal: '2027-05-06', secretary: 'Ida Roe', apiSecret: 'k1' } as object);
  await everyone();
  expect(await b.api(fieldDefs, {})).toMatchObject({ fieldDefs: { 'company:renewal': { label: 'Renewal', dataType: 'date' } } });
  expect(await b.api(customColumns, {})).toMatchObject({ companyColumns: ['renewal'] });
  // One that was only named is offered on each of their companies, too, and its kind is still learnt later.
  await a.api(saveCustomColumns, { replace: true, companyColumns: ['renewal', 'Route'] });
  await a.store.patch('company', 'Comp-1', { Route: 'North' } as object);
  await everyone();
  expect(await b.api(customColumns, {})).toMatchObject({ companyColumns: ['renewal', 'Route'] });
  await a.api(saveFieldDefs, { set: { 'company:Route': { dataType: 'enum', options: ['North', 'South'] } } });
  await a.store.patch('company', 'Comp-1', { Route: 'South' } as object);
  await everyone();
  expect(await b.api(fieldDefs, {})).toMatchObject({ fieldDefs: { 'company:Route': { options: ['North', 'South'] } } });
  const { apiSecret, secretary } = b.store.get('company', 'Comp-1') as object as Record<string, unknown>;
  expect({ apiSecret, secretary }).toEqual({ secretary: 'Ida Roe' });
  await a.store.patch('contact', 'Contact-1', { companyId: undefined, company: undefined, phone: '555 1234' } as object);
  await everyone();
  expect(b.store.get('contact', 'Contact-1')).not.toHaveProperty('companyId');
  expect(b.store.get('contact', 'Contact-1')).toMatchObject({ phone: a.store.get('contact', 'Contact-1')!.phone, name: 'Dee' });

  await a.api(settleActivity, { action: 'reopen', activityId: 'Act-1' });
  await everyone();
  expect(b.store.get('activity', 'Act-1')).toBeNull();
  await a.api(settleActivity, { action: 'complete', activityId: 'Act-1' });
  await everyone();
  expect(b.store.get('activity', 'Act-1')).toMatchObject({ status: 'done', subject: 'Check-in' });
  expect([await a.api(eveningWrap, {}), await b.api(eveningWrap, {})]).toMatchObject([{ tasksDone: 1 }, { tasksDone: 0 }]);
  await b.api(settleActivity, { action: 'reopen', activityId: 'Act-1' });
  await everyone();
  await everyone();
  expect([a, b].map(({ store }) => store.get('activity', 'Act-1')?.status)).toEqual(['open', undefined]);

  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: true });
  await a.store.put('contact', { id: 'Contact-2', name: 'Cy', companyId: 'Comp-1' });
  await a.store.link('Contact-2', 'Contact-1');
  await everyone();
  expect(b.store.get('contact', 'Contact-2')).toBeNull();
  await a.api(flagRecords, { type: 'company', ids: ['Comp-1'], off: false });
  await vi.waitFor(() => expect(a.store.get('rec_outbox', 'contact:Contact-2')).not.toBeNull());
  await vi.waitFor(async () => {
    await everyone();
    expect(b.store.getLinked('Contact-2')).toContain('Contact-1');
  });
});

test('what another CRM gave one install reaches the team, and none of it counts as a colleague’s own work', async () => {
  const deal = {
    id: '2',
    properties: { dealname: 'Loggers', amount: '5000', dealstage: 'closedwon', closedate: new Date().toISOString() },
  };
  const hubspot = await startHubspot('pat', { companies: [{ id: '1', properties: { name: 'Harlow' } }], deals: [deal] });
  onTestFinished(() => hubspot.close());
  hubspot.properties = {
    companies: [{ name: 'name' }],
    deals: ['dealname', 'amount', 'dealstage', 'closedate'].map((name) => ({ name, hubspotDefined: true })),
  };
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  for (const app of team.installs) await app.saveConfig({ quotaAmount: 100_000, quotaPeriod: 'year' });
  const trigger = { type: 'field.changed', entity: 'opportunity', field: 'amount' } as const;
  const rule = { name: 'A new price', enabled: true, trigger, actions: [{ type: 'add_tag', tag: 'priced' }] };
  for (const app of team.installs) expect(await app.api(saveRule, { op: 'save', rule })).toMatchObject({ ok: true });

  await a.saveConfig({ hubspotUrl: hubspot.url, hubspotToken: 'pat' });
  const planned = await a.api(syncPlan, { system: 'hubspot' });
  expect(planned.ok && (await a.api(syncApply, { planId: planned.plan.id, edits: {} }))).toMatchObject({ run: { created: 2 } });
  await a.store.put('lead', { id: 'Lead-1', name: 'Ida' });
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee', email: 'dee@harbor.example', companyId: 'Comp-1' });
  await exchange(a, b);
  const [brought] = b.store.getAll('opportunity');
  expect(brought).toMatchObject({ name: 'Loggers', stage: 'Closed Won' });
  expect(b.store.get('lead', 'Lead-1')).not.toBeNull();
  const won = async (app: typeof a): Promise<number> => {
    const answer = await app.api(quotaRoute, {});
    return answer.ok ? (answer.quota?.won ?? 0) : -1;
  };
  expect([await won(a), await won(b)]).toEqual([5000, 0]);
  expect(await b.api(leadNews, { since: '' })).toMatchObject({ items: [] });

  // A note that came as a record stands once among the account's notes.
  await a.store.put('note', { id: 'Note-1', text: 'They want it by May', entityType: 'company', entityId: 'Comp-1', companyId: 'Comp-1' });
  await vi.waitFor(() => expect(a.store.getAll('journal').at(-1)).toMatchObject({ kind: 'note' }));
  await exchange(a, b);
  await a.use(teamJournal).push();
  await b.use(teamJournal)._tsCorpCycle();
  expect(await b.api(teamOnAccount, { type: 'company', id: 'Comp-1' })).toMatchObject({ news: [{ kind: 'note', isOnFile: true }, {}] });

  // What is done with a colleague's record is told by whoever did it.
  await b.api(updateCallBooked, { contactId: 'Contact-1', email: 'dee@harbor.example', callBooked: 'yes' });
  await vi.waitFor(() => expect(b.store.getAll('journal')).toMatchObject([{ kind: 'call_booked', entityRef: { name: 'Dee' } }]));
  await exchange(b, a);
  expect(a.store.getAll('journal').map(({ kind }) => kind)).not.toContain('call_booked');

  await a.store.patch('opportunity', brought!.id, { amount: 6000 });
  await exchange(a, b);
  const runs = async (app: typeof a): Promise<number> => {
    const answer = await app.api(automations, {});
    return answer.ok ? answer.runs.filter(({ ruleName }) => ruleName === rule.name).length : -1;
  };
  await vi.waitFor(async () => expect(await runs(a)).toBe(1));
  expect(b.store.get('opportunity', brought!.id)).toMatchObject({ amount: 6000 });
  expect(await runs(b)).toBe(0);
});

test('what a seller does at two computers is one person’s work, for them and for their manager', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'ben@quill.example']);
  const [ann, desk, laptop] = team.installs;
  const won = { stage: 'Closed Won', closeDate: localDay(new Date()), companyId: 'Comp-1' };
  await desk.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  for (const app of team.installs) await app.saveConfig({ quotaAmount: 100_000, quotaPeriod: 'year' });
  await exchange(desk, laptop, ann);
  await desk.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', amount: 5000, ...won });
  await laptop.store.put('opportunity', { id: 'Opp-2', name: 'Freezer', amount: 700, ...won });
  await laptop.store.put('activity', { id: 'Act-1', activityType: 'call', status: 'done', subject: 'Check-in', companyId: 'Comp-1' });
  await vi.waitFor(() => expect(laptop.store.getAll('journal').map(({ kind }) => kind)).toContain('activity'));
  await exchange(desk, laptop, ann);
  await exchange(desk, laptop, ann);
  for (const app of [desk, laptop]) await app.use(teamJournal).push();
  for (const app of team.installs) await app.use(teamJournal)._tsCorpCycle();

  const sold = async (app: TestApp): Promise<unknown> => app.api(quotaRoute, {}).then((answer) => answer.ok && answer.quota?.won);
  expect(await Promise.all([desk, laptop, ann].map(sold))).toEqual([5700, 5700, 0]);
  const cards = await Promise.all([desk, laptop].map((app) => app.use(computeScorecard)()));
  expect(cards[0]?.metrics).toMatchObject({ revenueYTD: 5700, dealsWon: 2, callsMade: 1 });
  expect(cards[1]?.metrics).toEqual(cards[0]?.metrics);
  const numbers = await ann.api(managerNumbers, { range: 'year' });
  expect(numbers.ok && numbers.reps.filter(({ email }) => email === 'ben@quill.example')).toMatchObject([
    { won: 2, wonAmount: 5700, calls: 1 },
  ]);
  const told = await desk.api(teamOnAccount, { type: 'company', id: 'Comp-1' });
  expect(told.ok && new Set(told.news.map(({ who }) => who))).toEqual(new Set(['you']));
});

test('an event’s page that a colleague published is not published a second time', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  const ready = _ET_PRESETS.find(({ type }) => type === 'marketing_event')!;
  await a.api(saveType, { ...ready, fields: [...ready.fields] });
  await a.store.put(tableName('marketing_event'), { id: 'Event-1', name: 'Harbor dinner', date: '2033-05-04' });
  expect(await a.api(publishEvent, { recordId: 'Event-1' })).toMatchObject({ ok: true });
  await exchange(a, b);
  const url = a.store.get(tableName('marketing_event'), 'Event-1')?.['eventUrl'];
  expect(b.store.get(tableName('marketing_event'), 'Event-1')).toMatchObject({ eventUrl: url });
  expect(await b.api(publishEvent, { recordId: 'Event-1' })).toMatchObject({ ok: false });

  // Nor one’s own event that a colleague published, until they take its page down.
  await a.store.put(tableName('marketing_event'), { id: 'Event-2', name: 'Harbor lunch', date: '2033-05-04' });
  await exchange(a, b);
  const theirs = await b.api(publishEvent, { recordId: 'Event-2' });
  await exchange(b, a);
  expect(await a.api(publishEvent, { recordId: 'Event-2' })).toMatchObject({ ok: false, error: expect.stringContaining('colleague') });
  await b.api(unpublishEvent, { id: theirs.ok ? theirs.room.id : '' });
  await exchange(b, a);
  expect(await a.api(publishEvent, { recordId: 'Event-2' })).toMatchObject({ ok: true });
});

test('a buyer’s page that a colleague published is not published a second time, and scheduled rules leave a colleague’s people to them', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  for (const app of [a, b]) await app.api(installPack, { id: 'real_estate', sample: false });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee Ash', firstName: 'Dee', email: 'dee@harbor.example' });
  const made = await a.api(createBuyerZone, { contactIds: ['Contact-1'] });
  const id = made.ok ? made.id : '';
  expect(await a.api(publishBuyerZone, { id })).toMatchObject({ ok: true });
  const zoneUrl = await vi.waitFor(() => {
    const url = a.store.get('buyer_zone', id)?.zoneUrl;
    expect(url).toBeTruthy();
    return url;
  });
  await exchange(a, b);
  expect(b.store.get('buyer_zone', id)).toMatchObject({ zoneUrl });
  expect(await b.api(publishBuyerZone, { id })).toMatchObject({ ok: false, error: expect.stringContaining('colleague') });
  expect(await b.api(startZone, { id })).toMatchObject({ live: true, url: zoneUrl, roomId: '' });
  expect(await b.api(zonesForContact, { id: 'Contact-1' })).toMatchObject({ zones: [{ live: true }] });

  await b.store.put('contact', { id: 'Contact-2', name: 'Cy Oak', email: 'cy@oak.example' });
  const saved = await b.api(saveRule, {
    op: 'save',
    rule: {
      name: 'Keep in touch',
      trigger: { type: 'schedule', every: 'daily' },
      entityTypes: ['contact'],
      actions: [{ type: 'task', subject: 'Call them' }],
      approve: false,
    },
  });
  await b.api(runRule, { op: 'run', id: saved.ok ? saved.rule.id : '' });
  // Each agent is a contact of their own, too, and nobody calls themselves.
  const called = b.store.getAll('activity').map(({ contactId = '' }) => b.store.get('contact', contactId)!);
  expect(called.map(({ name }) => name).toSorted()).toEqual(['Cy Oak']);
});

test('what is handed to a colleague is looked after by their app alone, and whoever looks at a colleague’s deal gets no task', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  const accountTeam = [{ id: 'ben', name: 'Ben', isOwner: true }];
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor', accountOwner: 'Ben', accountTeam });
  await a.store.put('contact', { id: 'Contact-1', name: 'Dee Ash', email: 'dee@harbor.example', companyId: 'Comp-1' });
  await a.store.put('contact', { id: 'Contact-2', name: 'Cy Oak', email: 'cy@oak.example' });
  const deal = { stage: 'Proposal', stageEnteredAt: '2020-01-01T00:00:00Z', companyId: 'Comp-1' };
  await a.store.put('opportunity', { id: 'Opp-ann', name: 'Cold room', ...deal });
  await a.store.put('opportunity', { id: 'Opp-ben', name: 'Freezer', owner: 'ben@quill.example', ...deal });
  await exchange(a, b);
  const rule = { name: 'Keep in touch', trigger: { type: 'schedule' as const, every: 'daily' }, entityTypes: ['contact'], approve: false };
  for (const app of [a, b]) {
    const saved = await app.api(saveRule, { op: 'save', rule: { ...rule, actions: [{ type: 'task', subject: 'Call them' }] } });
    await app.api(runRule, { op: 'run', id: saved.ok ? saved.rule.id : '' });
    for (const oppId of ['Opp-ann', 'Opp-ben']) await app.api(dealRating, { oppId });
  }
  const tasks = ({ store }: TestApp) => store.getAll('activity').map(({ _staleOpp, contactId }) => _staleOpp ?? contactId);
  expect([a, b].map(tasks)).toEqual([
    ['Contact-2', 'Opp-ann'],
    ['Contact-1', 'Opp-ben'],
  ]);
});

test('colleagues who merge the same people keep one, and what only one install has moves along', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  const everyone = (): Promise<void> => exchange(a, b).then(() => exchange(b, a));
  const dee = { firstName: 'Dee', lastName: 'Fir', email: 'dee@fir.example' };
  await a.store.put('contact', { id: 'Contact-ann', ...dee });
  await b.store.put('contact', { id: 'Contact-ben', ...dee });
  await everyone();
  // Each merges their own into the other's, before they hear of each other.
  await a.api(dupesMerge, { type: 'contact', keepId: 'Contact-ben', mergeIds: ['Contact-ann'] });
  await b.api(dupesMerge, { type: 'contact', keepId: 'Contact-ann', mergeIds: ['Contact-ben'] });
  await everyone();
  await everyone();
  const owners = ({ store }: TestApp) => store.getAll('contact').map(({ id, syncedFromInstall = '' }) => [id, syncedFromInstall !== '']);
  expect([a, b].map(owners)).toEqual([[['Contact-ann', false]], [['Contact-ann', true]]]);

  await b.store.put('contact', { id: 'Contact-new', ...dee });
  await everyone();
  const waiting = { status: 'pending', dueAt: '2999-01-01T00:00:00Z' };
  for (const contactId of ['Contact-ann', 'Contact-new']) {
    for (const app of [a, b]) await app.store.put('scheduled_email', { id: `Sch-${contactId}`, contactId, ...waiting });
  }
  const rule = {
    name: 'One each',
    trigger: { type: 'schedule' as const, every: 'day' as const },
    entityTypes: ['contact'],
    approve: false,
  };
  for (const app of [a, b]) {
    const saved = await app.api(saveRule, { op: 'save', rule: { ...rule, actions: [{ type: 'find_duplicates' }] } });
    if (app === a) await app.api(runRule, { op: 'run', id: saved.ok ? saved.rule.id : '' });
  }
  await everyone();
  const [kept] = a.store.getAll('contact');
  for (const { store } of [a, b]) {
    expect(store.getAll('contact').map(({ id }) => id)).toEqual([kept!.id]);
    expect(store.getAll('scheduled_email').map(({ contactId }) => contactId)).toEqual([kept!.id, kept!.id]);
  }
});

test('a merge holds for a colleague who worked on the account meanwhile, and what they did moves along', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await b.store.put('company', { id: 'Comp-2', companyName: 'Harbour Ltd', space: 'work' });
  await exchange(a, b);
  await a.api(dupesMerge, { type: 'company', keepId: 'Comp-1', mergeIds: ['Comp-2'] });
  await b.store.patch('company', 'Comp-2', { companyCity: 'Ilwaco' });
  await b.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-2', company: 'Harbour Ltd', stage: 'Proposal' });
  for (const _ of [1, 2]) await exchange(a, b);
  for (const { store } of [a, b]) {
    expect(store.getAll('company')).toMatchObject([{ id: 'Comp-1', companyCity: 'Ilwaco' }]);
    expect(store.getAll('opportunity')).toMatchObject([{ companyId: 'Comp-1', company: 'Harbor' }]);
  }
});

test.each([
  ['Comp-1', 'Comp-2'],
  ['Comp-2', 'Comp-1'],
])('of a colleague’s accounts that one merged into %s and another into %s, all keep the same one', async (bens, cleos) => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cleo@quill.example']);
  const [ann, ben, cleo] = team.installs;
  for (const id of ['Comp-1', 'Comp-2', 'Comp-3']) {
    await ann.store.put('company', { id, companyName: `Harbor ${id}`, space: 'work' });
    await ann.store.put('contact', { id: `Contact-${id}`, firstName: id, companyId: id });
  }
  await exchange(ann, ben, cleo);
  await ben.api(dupesMerge, { type: 'company', keepId: bens, mergeIds: [cleos, 'Comp-3'] });
  await cleo.api(dupesMerge, { type: 'company', keepId: cleos, mergeIds: [bens] });
  await cleo.store.patch('company', cleos, { companyCity: 'Astoria' });
  for (const _ of [1, 2, 3, 4]) await exchange(ann, ben, cleo);
  for (const { store } of [ann, ben, cleo]) {
    expect(store.getAll('company')).toMatchObject([{ id: 'Comp-1', companyCity: 'Astoria' }]);
    expect(store.getAll('contact').map(({ companyId }) => companyId)).toEqual(['Comp-1', 'Comp-1', 'Comp-1']);
  }
});

test('what another computer of one’s own did counts as one’s own, and a colleague’s meeting stands in no other calendar', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'ann@quill.example']);
  const [desk, ben, laptop] = team.installs;
  const now = new Date(desk.now()).toISOString();
  const today = localDay(new Date(now));
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  for (const [app, subject] of [
    [laptop, 'Mine'],
    [ben, 'His'],
  ] as const) {
    const about = app === ben && { companyId: 'Comp-1' };
    const held = { ...about, activityType: 'meeting', subject, meetingStart: now, dueDate: today, status: 'done', completedAt: now };
    await app.store.put('activity', { id: `Meeting-${subject}`, ...held });
    await app.store.put('activity', {
      ...about,
      id: `Task-${subject}`,
      activityType: 'task',
      subject,
      dueDate: today,
      status: 'done',
      completedAt: now,
    });
  }
  await exchange(laptop, ben, desk);
  expect(desk.store.count('activity')).toBe(4);
  const shown = await desk.api(activityList, { from: today, to: today });
  expect(shown.ok && shown.activities.map(({ subject }) => subject)).toEqual(['Mine', 'Mine']);
  expect(await desk.api(eveningWrap, {})).toMatchObject({ tasksDone: 2 });
});

test('a computer whose disk is as it was last month gets what it sent since, and so do two that run the same install', async () => {
  await using team = await startTeam(people);
  const [ann, ben] = team.installs;
  await ann.store.put('company', { id: 'Own', companyName: 'Harbor', companyCity: 'Bergen' });
  await ben.store.put('company', { id: 'Bens', companyName: 'Quarry', companyCity: 'Bergen' });
  await ann.store.put('contact', { id: 'Dee', name: 'Dee' });
  await exchange(ann, ben);
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  ann.store.rawAll('PRAGMA wal_checkpoint(TRUNCATE)');
  cpSync(ann.dataDir, dataDir, { recursive: true });

  await ann.store.put('company', { id: 'New', companyName: 'Marsvik' });
  for (const id of ['Own', 'Bens']) await ann.store.patch('company', id, { companyCity: 'Oslo' });
  await ann.store.link('Own', 'Dee');
  await exchange(ann, ben);
  await exchange(ann, ben);
  const copy = await startTestApp(features, { dataDir, cloud: team.cloud.address });
  onTestFinished(() => copy.close());
  await copy.store.patch('company', 'Own', { companyPhone: '(503) 555-0111' });
  for (let round = 0; round < 2; round += 1) await exchange(copy, ben, ann);
  for (const { store } of [ann, ben, copy]) {
    expect(
      store
        .getAll('company')
        .map(({ id, companyCity, companyPhone }) => [id, companyCity, companyPhone])
        .toSorted(),
    ).toEqual([
      ['Bens', 'Oslo', undefined],
      ['New', undefined, undefined],
      ['Own', 'Oslo', '(503) 555-0111'],
    ]);
    expect(store.getLinked('Dee')).toEqual(['Own']);
  }
  expect(copy.store.get('company', 'New')?.syncedFromInstall).toBeUndefined();
});

test('after a backup was put back, what was made since returns from the team, and what was written meanwhile reaches it', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Old', companyName: 'Harbor Freight' });
  await a.store.put('company', { id: 'Dropped', companyName: 'Marsvik Seafood' });
  await exchange(a, b);
  const [old, dropped] = [a.store.get('company', 'Old')!, a.store.get('company', 'Dropped')!];
  await a.store.put('company', { id: 'New', companyName: 'Nordlight' });
  await a.store.put('contact', { id: 'Dee', name: 'Dee', companyId: 'New' });
  await a.store.link('New', 'Dee');
  await a.store.remove('company', 'Dropped');
  await exchange(a, b);
  expect(b.store.get('company', 'Dropped')).toBeNull();

  // A member's backup holds none of what keeps the team in step.
  for (const id of ['New', 'Dropped']) a.store.rawRun('DELETE FROM company WHERE id = ?', [id]);
  a.store.rawRun("DELETE FROM contact WHERE id = 'Dee'", []);
  a.store.rawRun("DELETE FROM _links WHERE 'Dee' IN (from_id, to_id)", []);
  for (const table of ['rec_clock', 'rec_outbox', 'sync_state']) a.store.rawRun(`DELETE FROM ${table}`, []);
  for (const record of [old, dropped]) await a.store.put('company', record, { actor: 'sync' });
  a.store.restoredAt = Date.now();
  const { orgSyncKey = '' } = a.loadConfig();
  await a.saveConfig({ orgSyncKey: '' });
  await new Promise((passed) => setTimeout(passed, 5));
  await a.store.patch('company', 'Old', { companyCity: 'Oslo' });
  await b.store.patch('company', 'New', { companyPhone: '555 1234' });
  await exchange(b);
  await a.saveConfig({ orgSyncKey });
  for (let round = 0; round < 2; round += 1) await exchange(a, b);

  for (const { store } of [a, b]) {
    expect(store.get('company', 'New')).toMatchObject({ companyName: 'Nordlight', companyPhone: '555 1234' });
    expect(store.get('company', 'Old')).toMatchObject({ companyCity: 'Oslo' });
    expect(store.get('company', 'Dropped')).toMatchObject({ companyName: 'Marsvik Seafood' });
    expect(store.getLinked('Dee')).toEqual(['New']);
  }
  expect(a.store.get('company', 'New')?.syncedFromInstall).toBeUndefined();
});

test.each([false, true])(
  'after a backup was put back, each field and link is as the team last knew it, here and with colleagues (edited before the first exchange: %s)',
  async (isEditedFirst) => {
    await using team = await startTeam(people);
    const [a, b] = team.installs;
    const later = (): Promise<void> => new Promise((passed) => setTimeout(passed, 5));
    await a.store.put('company', {
      id: 'Mine',
      companyName: 'Harbor Freight',
      companyCity: 'Oslo',
      companyPhone: '1',
      companyIndustry: 'Retail',
    });
    const contacts = ['Dee', 'Eve', 'Fay'];
    for (const id of contacts) await a.store.put('contact', { id, name: id });
    for (const id of ['Eve', 'Fay']) await a.store.link('Mine', id);
    await b.store.put('company', { id: 'Theirs', companyName: 'Marsvik', companyCity: 'Oslo' });
    await exchange(a, b);
    const backup = { company: [a.store.get('company', 'Mine')!], contact: contacts.map((id) => a.store.get('contact', id)!) };
    await later();
    await a.store.patch('company', 'Mine', { companyCity: 'Bergen', companyIndustry: undefined });
    await b.store.patch('company', 'Mine', { companyPhone: '2' });
    await a.store.patch('company', 'Theirs', { companyCity: 'Bergen' });
    await a.store.link('Mine', 'Dee');
    for (const id of ['Eve', 'Fay']) await a.store.unlink('Mine', id);
    for (const _ of [1, 2]) await exchange(a, b);
    await b.store.link('Mine', 'Fay');
    await exchange(b, a);

    // A member's backup holds neither colleagues' records nor what keeps the team in step.
    for (const table of ['company', 'contact', 'rec_clock', 'rec_outbox', 'sync_state', '_links'])
      a.store.rawRun(`DELETE FROM ${table}`, []);
    for (const [table, records] of Object.entries(backup))
      for (const record of records) a.store.rawRun(`INSERT INTO ${table} (id, data) VALUES (?, ?)`, [record.id, JSON.stringify(record)]);
    for (const id of ['Eve', 'Fay']) a.store.rawRun('INSERT INTO _links VALUES (?, ?), (?, ?)', ['Mine', id, id, 'Mine']);
    a.store.restoredAt = Date.now();
    await later();
    if (isEditedFirst) await a.store.patch('company', 'Mine', { companyState: 'Oregon' });
    for (const _ of [1, 2]) await exchange(a, b);
    for (const { store } of [a, b]) {
      const mine = store.get('company', 'Mine');
      expect(mine).toMatchObject({ companyCity: 'Bergen', companyPhone: '2', ...(isEditedFirst && { companyState: 'Oregon' }) });
      expect(mine?.companyIndustry).toBeFalsy();
      expect(store.get('company', 'Theirs')).toMatchObject({ companyCity: 'Bergen' });
      expect(store.getLinked('Mine')).toEqual(['Dee', 'Fay']);
    }
  },
);

test('of a buyer or seller who is kept to oneself colleagues read nothing, though the home for sale is theirs to show', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  for (const { api } of [a, b]) await api(installPack, { id: 'real_estate' });
  const { store } = a;
  await store.put('contact', { id: 'buyer', firstName: 'Clara', lastName: 'Voss', teamSyncOff: true });
  await store.put('contact', { id: 'seller', firstName: 'Walter', lastName: 'Odell', teamSyncOff: true });
  await store.put('contact', { id: 'open', firstName: 'Priya', lastName: 'Raman' });
  const ofSeller = { seller: 'Walter Odell', sellerRef: 'contact:seller', sellerThread: [{ from: 'seller', text: 'We divorce', at: '' }] };
  await store.put('on_market', { id: 'home', name: '12 Ferry Lane', listPrice: 465_000, ...ofSeller } as object as { id: string });
  const clients = [
    ['buyer', 'Clara Voss'],
    ['open', 'Priya Raman'],
  ] as const;
  for (const [id, buyer] of clients) {
    await store.put('buyer_need', { id: `need-${id}`, buyer, buyerRef: `contact:${id}`, motivation: 'Divorce' });
    await store.put('offer', { id: `offer-${id}`, buyer, buyerRef: `contact:${id}`, listingRef: 'on_market:home' });
    await store.put('note', { id: `note-${id}`, text: `${buyer} can go higher`, entityType: 'offer', entityId: `offer-${id}` });
    await store.put(tableName('showing_day'), { id: `day-${id}`, name: `${buyer} — Cedar Bend` });
    for (const about of ['need', 'offer', 'day']) await store.link(`${about}-${id}`, id);
  }
  await exchange(a, b);
  const known = (): string[] =>
    ['buyer_need', 'offer', 'note', 'showing_day'].flatMap((type) => b.store.getAll(tableName(type)).map(({ id }) => id));
  const ofOpen = ['need-open', 'offer-open', 'note-open', 'day-open'];
  expect(known()).toEqual(ofOpen);
  expect(b.store.get('on_market', 'home')).toMatchObject({ name: '12 Ferry Lane', listPrice: 465_000 });
  expect(JSON.stringify(b.store.get('on_market', 'home'))).not.toMatch(/Odell|seller/);

  // Once the buyer is shared, what was written of them goes along.
  await a.api(flagRecords, { type: 'contact', ids: ['buyer'], off: false });
  await vi.waitFor(async () => {
    await exchange(a, b);
    expect(known()).toHaveLength(8);
  });
});

test('the page of a seller that a colleague published is not published a second time, until it is down or that colleague has left', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  for (const { api } of [a, b]) await api(installPack, { id: 'real_estate' });
  await a.store.put('on_market', { id: 'Listing-1', name: '12 Ferry Lane', property: '12 Ferry Lane' });
  await exchange(a, b);
  const publish = (app: TestApp): Promise<object> => app.api(publishSellerPage, { listingId: 'Listing-1' });
  const refused = { ok: false, error: expect.stringContaining('colleague') };
  for (const [first, second] of [
    [a, b],
    [b, a],
  ] as const) {
    expect(await publish(first)).toMatchObject({ ok: true });
    await exchange(first, second);
    expect(await publish(second)).toMatchObject(refused);
    if (first === b) break;
    // From the list of all zones.
    const [zone] = await first.store.find('prospect_room', { entityId: 'Listing-1' });
    await first.api(unpublishZone, { id: zone!.id });
    await expect.poll(() => first.store.get('on_market', 'Listing-1')?.sellerPageUrl).toBeFalsy();
    await exchange(first, second);
  }
  await team.ask(a, 'setMemberStatus', { memberInstallId: b.loadConfig().installId, status: 'inactive' });
  await a.use(teammates).members(true);
  expect(await publish(a)).toMatchObject({ ok: true });
});

test('of what is kept to oneself and then deleted nothing leaves, and colleagues who have it from before bring no part of it back', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  await a.store.put('company', { id: 'Comp-1', companyName: 'Harbor' });
  await exchange(a, b);
  await a.store.put('contact', { id: 'Cont-1', firstName: 'Dee', companyId: 'Comp-1' });
  await a.store.patch('company', 'Comp-1', { teamSyncOff: true });
  await a.store.remove('contact', 'Cont-1');
  await a.store.remove('company', 'Comp-1');
  await b.store.patch('company', 'Comp-1', { industry: 'Ships' });
  await exchange(a, b);
  await exchange(a, b);
  expect([b.store.getAll('contact'), a.store.getAll('company')]).toEqual([[], []]);
});

test('what was merged before a backup was put back is one record again, also where the backup was', async () => {
  await using team = await startTeam(people);
  const [a, b] = team.installs;
  for (const id of ['Harbor', 'Harbour']) await a.store.put('company', { id, companyName: id });
  await a.store.put('contact', { id: 'Dee', name: 'Dee', companyId: 'Harbour' });
  await exchange(a, b);
  const backup = (['company', 'contact'] as const).flatMap((table) => a.store.getAll(table).map((record) => ({ table, record })));
  await a.api(dupesMerge, { type: 'company', keepId: 'Harbor', mergeIds: ['Harbour'] });
  await exchange(a, b);
  for (const table of ['company', 'contact', 'rec_clock', 'rec_outbox', 'sync_state']) a.store.rawRun(`DELETE FROM ${table}`, []);
  for (const { table, record } of backup)
    a.store.rawRun(`INSERT INTO ${table} (id, data) VALUES (?, ?)`, [record.id, JSON.stringify(record)]);
  a.store.restoredAt = Date.now();
  for (const _ of [1, 2]) await exchange(a, b);
  for (const { store } of [a, b]) {
    expect(store.getAll('company').map(({ id }) => id)).toEqual(['Harbor']);
    expect(store.get('contact', 'Dee')).toMatchObject({ companyId: 'Harbor' });
  }
});

test('whoever deletes a colleague’s contact right after filing it elsewhere deletes it for everybody', async () => {
  await using team = await startTeam([...people, 'cal@quill.example']);
  const [a, b, c] = team.installs;
  await a.store.put('company', { id: 'Harbor', companyName: 'Harbor' });
  await c.store.put('company', { id: 'Marsvik', companyName: 'Marsvik' });
  await a.store.put('contact', { id: 'Dee', name: 'Dee', companyId: 'Harbor' });
  await exchange(a, b, c);
  await b.store.patch('contact', 'Dee', { companyId: 'Marsvik' });
  await b.store.remove('contact', 'Dee');
  for (const _ of [1, 2, 3]) await exchange(a, b, c);
  expect(team.installs.map(({ store }) => store.count('contact'))).toEqual([0, 0, 0]);
});
