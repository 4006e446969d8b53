import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { _ET_PRESETS } from '#book/records/shared/type-presets.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { tableName } from '#core/shared/records.ts';
import type { EventRecord } from '#packs/events/shared/event.ts';
import { publishEvent, pullRegistrations } from '#packs/events/shared/routes.ts';
import { makeKey } from '#packs/events/shared/web-routes.ts';
import { createRoom, saveGoals } from '#team/chat/shared/sales-room.ts';
import { refreshWorkZones, shareWorkZone } from '#zones/work-zones/shared/routes.ts';
import { transport } from '#team/sharing/server/door.ts';
import { createRoom as shareAccount } from '#team/sharing/shared/share-routes.ts';
import { findRows, publishFind } from '#packs/homes/shared/find/find.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { publishDay } from '#packs/showings/shared/showing-day.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { personKeys } from '#packs/homes/server/door.ts';
import { publishing, rooms } from '#zones/hub/server/door.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';
import { lostList, lostState, markLost } from '../../shared/lost.ts';
import { _lostDevice } from './index.ts';

const idOf = (app: TestApp): string => app.loadConfig().installId ?? '';

test('a computer marked lost while it is locked erases itself; its records, pages and links go on at the new one', async () => {
  await using world = await startTeam(['ann@homes.example', 'ben@homes.example', 'ben@homes.example']);
  const [ann, old, fresh] = world.installs;
  await old.api(installPack, { id: 'real_estate' });
  await old.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await old.store.put('contact', { id: 'Cont-1', firstName: 'Ana', companyId: 'Comp-1' });
  await old.store.link('Cont-1', 'Comp-1');
  await old.store.put('showing_day', { id: 'Day-1', date: '2999-05-04', stops: [{ id: 's', address: '1 Elm St' }] });
  await old.store.link('Cont-1', 'Day-1');
  const published = await old.api(publishDay, { recordId: 'Day-1' });
  const { zone } = await old.use(publishing).publish({
    payload: { title: 'For Marsvik', viewers: { r1: { id: 'Cont-1', name: 'Ana' } } },
    fields: { entityType: 'company', entityId: 'Comp-1', entityName: 'Marsvik Seafood' },
  });
  expect(await old.use(_lostDevice).handOverNow('test')).toMatchObject({ ok: true, took: 0 });
  await exchange(old, ann);
  expect(ann.store.get('company', 'Comp-1')).toMatchObject({ syncedFromInstall: idOf(old) });

  const lost = idOf(old);
  await world.ask(ann, 'setReportsTo', { memberInstallId: idOf(ann), managerInstallId: lost });
  await world.ask(ann, 'setDept', { memberInstallId: lost, dept: 'Homes' });
  await old.config.setPassphrase('a long enough passphrase');
  old.config.lock();
  expect(await old.use(_lostDevice).check('test')).toEqual({ ok: true, wipe: false });
  expect(await ann.api(markLost, { installId: 'inst_1234567' })).toMatchObject({ ok: false, error: 'installId required' });
  expect(await ann.api(markLost, { installId: lost, handTo: idOf(fresh) })).toMatchObject({ ok: true, handTo: idOf(fresh) });

  expect(await world.ask(fresh, 'get')).toMatchObject({
    org: { teams: { [idOf(fresh)]: [idOf(ann)] }, members: { [idOf(ann)]: { reportsTo: idOf(fresh) }, [idOf(fresh)]: { dept: 'Homes' } } },
  });

  // Its own timer may have been first.
  await old.use(_lostDevice).check('test');
  await expect.poll(() => old.api(lostState, {})).toMatchObject({ wiped: { by: 'Ann', org: 'Quill', oldId: lost, acked: true } });
  expect((await old.request('/api/entity/company')).status).toBe(410);
  expect(old.store.count('company')).toBe(0);

  await expect
    .poll(() => ann.api(lostList, {}))
    .toMatchObject({ lost: [{ name: 'Ben', records: 3, handTo: idOf(fresh), rows: expect.any(Number) }] });
  await fresh.use(recordSync).pullCycle();
  expect(fresh.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Marsvik Seafood' });
  expect(fresh.store.get('company', 'Comp-1')).not.toHaveProperty('syncedFromInstall');
  expect(fresh.store.getLinked('Cont-1').toSorted()).toEqual(['Comp-1', 'Day-1']);

  expect(await fresh.use(_lostDevice).handOverNow('test')).toEqual({ ok: true, took: 3, waiting: 0 });
  expect(await fresh.store.find('prospect_room', { roomToken: zone.roomToken! })).toMatchObject([
    { id: zone.id, entityId: 'Comp-1', handedFrom: lost, previewKey: zone.previewKey },
  ]);
  const links = published.ok ? published.links : {};
  expect(Object.keys(links)).toEqual(['Cont-1']);
  expect(fresh.store.get('showing_day', 'Day-1')).toMatchObject({ zevirLinks: links, zevirHandedFrom: lost, pageInstallId: idOf(fresh) });
  expect(await fresh.use(_lostDevice).handOverNow('test')).toEqual({ ok: true, took: 0, waiting: 0 });

  // The new computer publishes them again at the same address.
  await fresh.use(publishing).republish(zone.id, (content) => ({ ...content, title: 'Still here' }));
  const page = await world.post(cloudPaths.transportProxyUrl, { op: 'roomGet', room: zone.roomToken, ref: 'r1', dev: 'phone' });
  expect(page).toMatchObject({ ok: true, payload: { title: 'Still here' } });
  // What a colleague changes reaches the computer that has the records now.
  await ann.store.patch('company', 'Comp-1', { companyName: 'Marsvik' });
  await exchange(ann, fresh);
  expect(fresh.store.get('company', 'Comp-1')).toMatchObject({ companyName: 'Marsvik' });
});

test('where the new computer is lost as well, the next one has all that the first had', async () => {
  await using world = await startTeam(['ann@homes.example', 'ben@homes.example', 'ben@homes.example', 'ben@homes.example']);
  const [ann, first, second, third] = world.installs;
  await first.store.put('company', { id: 'Comp-1', companyName: 'Marsvik Seafood' });
  await exchange(first, ann);
  const replace = async (lost: TestApp, next: TestApp): Promise<void> => {
    await ann.api(markLost, { installId: idOf(lost), handTo: idOf(next) });
    await expect.poll(() => ann.use(_lostDevice).state().lastRestore?.done[0]?.handTo).toBe(idOf(next));
    await next.use(recordSync).pullCycle();
  };
  await replace(first, second);
  await second.store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  await exchange(second, ann);
  await replace(second, third);
  const names = third.store.getAll('company').map(({ companyName, syncedFromInstall = 'own' }) => [companyName, syncedFromInstall]);
  expect(names.toSorted()).toEqual([
    ['Isfjord', 'own'],
    ['Marsvik Seafood', 'own'],
  ]);
});

test('a colleague may carry on for a lost computer: both have their links, and only what was theirs to see arrives', async () => {
  await using world = await startTeam(['ann@homes.example', 'ben@homes.example', 'cy@homes.example']);
  const [ann, ben, cy] = world.installs;
  const keyOf = (app: TestApp, id: string): string => app.use(personKeys)._zevirPersonKey(id);
  await ben.store.put('contact', { id: 'Of-ben', firstName: 'Ana' });
  await cy.store.put('contact', { id: 'Of-cy', firstName: 'Marcus' });
  const publish = (app: TestApp, title: string): Promise<{ zone: Zone }> => {
    const { userName: name, userEmail: email } = app.loadConfig();
    const viewers = { r1: { name: 'Ana' }, r2: { name, email, kind: 'team' } };
    const payload = { title, sharedBy: { name, email, phone: '555 0100' }, team: [{ name, email }], viewers };
    return app.use(publishing).publish({ payload, fields: { entityType: 'team', title } });
  };
  const [bens, cys] = [await publish(ben, 'From Ben'), await publish(cy, 'From Cy')];
  await ben.store.put('activity', { id: 'Call-ana', subject: 'Call Ana', status: 'open', contactId: 'Of-ben' });
  await ben.store.put('activity', { id: 'Own-day', subject: 'See the doctor', status: 'open' });
  await ben.store.put('company', { id: 'Account', companyName: 'Isfjord', accountOwner: 'Ben' });
  await ben.store.put('opportunity', { id: 'Deal', name: 'Sensors', companyId: 'Account', owner: 'Ben', stage: 'Proposal' });
  await ben.store.put('contact', { id: 'Friend', firstName: 'Flo', teamSyncOff: true });
  const step = { status: 'pending', dueAt: new Date(2099, 0, 4, 10).toISOString(), sequenceName: 'Welcome' };
  for (const contactId of ['Of-ben', 'Friend']) await ben.store.put('scheduled_email', { id: `To-${contactId}`, contactId, ...step });
  const before = [keyOf(ben, 'Of-ben'), keyOf(cy, 'Of-cy')];
  await ben.use(_lostDevice).handOverNow('test');
  await exchange(ben, ann);
  await ann.store.put('company', { id: 'Shared', companyName: 'Shared', shareWith: [idOf(ben)] });
  await ann.store.put('contact', { id: 'Of-shared', firstName: 'Eli', companyId: 'Shared' });
  for (const status of ['sent', 'generated'] as const)
    await ann.store.put('email_send', { id: `Mail-${status}`, contactId: 'Of-shared', companyId: 'Shared', subject: 'The quote', status });
  await ann.store.put('company', { id: 'Private', companyName: 'Private', shareWith: 'none' });
  await ann.store.put('activity', { id: 'To-do', subject: 'Ann’s own', status: 'open' });
  await ann.store.put('note', { id: 'Unfiled', text: 'From the phone', mobileUnfiled: true });

  // Somebody else's page stays theirs until an administrator names who carries on.
  const taking = { op: 'roomTakeOver', room: bens.zone.roomToken! } as const;
  await expect(cy.use(rooms)._roomFnCall(cy.loadConfig(), taking)).rejects.toThrow('room not found');
  const lost = { installId: idOf(ben) };
  // A new computer on which the lost one's backup was restored has its id as well, and must not take the order for its own.
  await ben.saveConfig({ restoredAt: new Date(Date.now() + 60_000).toISOString() });
  await ann.api(markLost, lost);
  expect(await ann.api(markLost, { ...lost, handTo: idOf(ben) })).toMatchObject({
    ok: false,
    error: expect.stringContaining('active member'),
  });
  await ann.api(markLost, { ...lost, handTo: idOf(cy) });
  await expect.poll(() => ann.use(_lostDevice).state().lastRestore?.done.length).toBe(1);
  await cy.use(recordSync).pullCycle();
  expect(['Of-ben', 'Shared', 'Private', 'To-do', 'Unfiled'].filter((id) => cy.use(anyRecords).find([id]).has(id))).toEqual([
    'Of-ben',
    'Shared',
  ]);
  expect(cy.store.get('company', 'Shared')).toMatchObject({ syncedFromInstall: idOf(ann) });
  // Ann's draft is hers to send.
  expect(cy.store.getAll('email_send').map(({ id }) => id)).toEqual(['Mail-sent']);
  // Whom an account was given to goes on getting it there.
  await ann.store.patch('company', 'Shared', { companyCity: 'Oslo' });
  await exchange(ann, cy);
  expect(cy.store.get('company', 'Shared')).toMatchObject({ companyCity: 'Oslo' });

  expect(await cy.use(_lostDevice).handOverNow('test')).toEqual({ ok: true, took: 5, waiting: 0 });
  expect(cy.store.get('company', 'Account')).toMatchObject({
    accountOwner: 'Cy',
    accountTeam: [{ name: 'Cy', email: 'cy@homes.example', isOwner: true }],
  });
  expect(cy.store.get('opportunity', 'Deal')).toMatchObject({ owner: 'Cy' });
  const [call, mail, ...others] = cy.store.getAll('activity').toSorted((a, b) => b.id.localeCompare(a.id));
  expect([call?.id, others]).toEqual(['Call-ana', []]);
  // Ben's mail ends with his computer.
  expect(mail).toMatchObject({
    subject: expect.stringContaining('1 person'),
    internal: true,
    notes: expect.stringMatching(/:\nAna: Welcome, due Jan 4, 2099$/),
  });
  expect([keyOf(cy, 'Of-ben'), keyOf(cy, 'Of-cy')]).toEqual(before);
  const { sharedBy, team, viewers } = cy.store.get('prospect_room', bens.zone.id)?.content ?? {};
  expect({ sharedBy, team, viewers }).toEqual({
    sharedBy: { name: 'Cy', email: 'cy@homes.example' },
    team: [],
    viewers: { r1: { name: 'Ana' } },
  });
  await cy.use(publishing).republish(bens.zone.id, (content) => ({ ...content, title: 'Now from Cy' }));
  expect(cy.store.get('prospect_room', cys.zone.id)).toMatchObject({ title: 'From Cy' });

  expect(await ben.use(_lostDevice).check('test')).toEqual({ ok: true, wipe: false });
  await ann.api(markLost, { ...lost, cancel: true });
  await ben.saveConfig({ restoredAt: undefined });
  expect(await ben.use(_lostDevice).check('test')).toEqual({ ok: true, wipe: false });
  expect(ben.store.get('contact', 'Of-ben')).toMatchObject({ firstName: 'Ana' });
});

test('guests of an event, buyers by the link and visitors of the website reach the new computer', async () => {
  await using world = await startTeam(['ann@homes.example', 'ben@homes.example', 'ben@homes.example']);
  const [ann, old, fresh] = world.installs;
  for (const app of [old, fresh]) await app.api(installPack, { id: 'real_estate', sample: false });
  const ready = _ET_PRESETS.find(({ type }) => type === 'marketing_event')!;
  await old.api(saveType, { ...ready, fields: [...ready.fields] });
  const event = tableName('marketing_event');
  await old.store.put(event, { id: 'Event-1', name: 'Harbor dinner', date: '2999-05-04' });
  expect(await old.api(publishEvent, { recordId: 'Event-1' })).toMatchObject({ ok: true });
  const { eventToken } = old.store.get(event, 'Event-1') as EventRecord;
  const register = (email: string): Promise<unknown> =>
    world.post(`${cloudPaths.eventRoomsUrl}/register`, { eventToken, name: 'Dee Ash', email, company: '' });
  await register('dee@ash.example');
  await old.api(pullRegistrations, {});
  expect(await old.api(publishFind, {})).toMatchObject({ ok: true });
  const { token } = old.loadConfig().findLink!;
  const made = await old.api(makeKey.form, { rotate: false });
  expect(await ann.api(makeKey.form, { rotate: false })).toMatchObject({ ok: true });

  const sales = await old.api(createRoom, {
    title: 'North',
    members: [{ email: 'ann@homes.example', name: 'Ann' }],
    winnerLabel: '',
    loserLabel: '',
  });
  const roomId = sales.ok ? sales.room.id : '';
  await ann.store.put('company', { id: 'Comp-9', companyName: 'Marsvik Seafood' });
  const recipientMeta = [{ id: 'invite:ben@homes.example', email: 'ben@homes.example', name: 'Ben', label: '', invite: false }];
  const shared = await ann.api(shareAccount, {
    rootType: 'company',
    rootId: 'Comp-9',
    includeContactIds: [],
    recipientContactIds: [],
    recipientMeta,
    message: '',
    draft: false,
  });
  for (const app of [old, ann]) await app.use(transport).takeIn({ fresh: true });

  await old.store.put('company', { id: 'Comp-1', companyName: 'Isfjord' });
  await old.api(shareWorkZone, { person: { email: 'cy@homes.example', name: 'Cy' }, accountId: 'Comp-1' });
  const [workZone] = old.store.getAll('work_zone');

  const sharedZone = { title: 'Ann’s zone', roomToken: 'a'.repeat(32), sharedBy: 'ann@homes.example', teamZone: true };
  await old.store.put('prospect_room', { id: 'Room-ann', url: 'https://zones.example/a', ...sharedZone });
  await exchange(old, ann);
  await old.use(_lostDevice).handOverNow('test');
  await ann.api(markLost, { installId: idOf(old), handTo: idOf(fresh) });
  await expect.poll(() => ann.use(_lostDevice).state().lastRestore?.done.length).toBe(1);
  await register('cy@oak.example');
  const contact = { first: 'Tom', last: 'Reyes', email: 'tom@reyes.example', phone: '', textConsent: false, hasAgent: '' };
  await world.post(`${cloudPaths.findUrl}/send`, { token, words: 'a condo', profile: {}, answers: {}, contact });
  await fresh.use(recordSync).pullCycle();
  await fresh.use(_lostDevice).handOverNow('test');
  expect(await fresh.use(_lostDevice).handOverNow('test')).toMatchObject({ ok: true, waiting: 0 });
  expect(await fresh.store.find('prospect_room', { teamZone: true })).toMatchObject([sharedZone]);

  await register('fay@elm.example');
  expect(await fresh.api(pullRegistrations, {})).toMatchObject({ ok: true, imported: 1 });
  // Only who came after it was taken over hears from the event there.
  const [{ id: guest = '' } = {}] = await fresh.store.find('lead', { email: 'fay@elm.example' });
  expect(new Set(fresh.store.getAll('scheduled_email').map(({ contactId }) => contactId))).toEqual(new Set([guest]));
  expect(
    fresh.store
      .getAll('lead')
      .map(({ email }) => email)
      .toSorted(),
  ).toEqual(['cy@oak.example', 'dee@ash.example', 'fay@elm.example']);
  expect(await fresh.api(publishEvent, { recordId: 'Event-1' })).toMatchObject({ ok: true, room: { token: eventToken } });
  await fresh.api(findRows, { days: 7 });
  await expect.poll(() => fresh.store.getAll('contact').map(({ firstName }) => firstName)).toContain('Tom');
  expect(fresh.loadConfig().findLink).toMatchObject({ token });
  expect(fresh.loadConfig().leadFormKey).toBe(made.ok && made.key);

  await fresh.store.patch('company', 'Comp-1', { companyName: 'Isfjord AS' });
  expect(await fresh.api(refreshWorkZones, { why: 'sweep' })).toMatchObject({ looked: 1, refreshed: 1, zones: [{ accounts: 1 }] });
  expect(fresh.store.getAll('work_zone')).toMatchObject([{ url: workZone!.url, email: 'cy@homes.example' }]);

  // Its Sales Room is managed there, and what colleagues shared with its user is open again.
  expect(await fresh.api(saveGoals, { roomId, goals: { dealsWon: 4 } })).toMatchObject({ ok: true });
  for (const app of [ann, fresh, ann]) await app.use(transport).takeIn({ fresh: true });
  expect(ann.store.get('shared_room', roomId)).toMatchObject({ goals: { dealsWon: 4 }, managerInstallId: idOf(fresh) });
  const { nodes = [] } = fresh.store.get('shared_room', shared.ok ? shared.roomId : '') ?? {};
  expect(nodes.map(({ label }) => label)).toContain('Marsvik Seafood');
});
