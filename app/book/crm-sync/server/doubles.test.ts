import { expect, onTestFinished, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { quotaRoute } from '#book/deals/shared/quota.ts';
import { hubspotImport } from '#book/imports/shared/hubspot.ts';
import { salesforcePull } from '#book/imports/shared/salesforce-fields.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { orgRecords } from '#team/sync/server/door.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { startSalesforce } from '../../../../services/stand-ins/salesforce.ts';
import { syncStatus } from '../shared/sync.ts';
import { _syncCore } from './index.ts';
import { account, bringOver, connected, row, started } from './testing.ts';

const everything = { companies: true, contacts: true, deals: true };
const counts = ({ store }: TestApp): number[] => [store.count('company'), store.count('contact'), store.count('opportunity')];

test('two colleagues who keep the same CRM in step have each of its records once, and one of them owns it', async () => {
  const hubspot = await account();
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [a, b] = team.installs;
  for (const app of team.installs) {
    await app.saveConfig({ ...connected(hubspot), quotaAmount: 100_000, quotaPeriod: 'year' });
    await bringOver(app, 'hubspot');
  }
  await exchange(a, b);
  await exchange(a, b);
  expect([counts(a), counts(b)]).toEqual([
    [2, 2, 1],
    [2, 2, 1],
  ]);
  const won = async (app: TestApp): Promise<number> => {
    const answer = await app.api(quotaRoute, {});
    return answer.ok ? (answer.quota?.won ?? 0) : -1;
  };
  expect((await won(a)) + (await won(b))).toBe(5000);

  // What came to one of them is the same to the other, also once it was merged or deleted there.
  hubspot.objects['companies']?.push(row('6', { name: 'Tern' }), row('7', { name: 'Tern Bay' }), row('8', { name: 'Oslin' }));
  await bringOver(a, 'hubspot');
  const idOf = (name: string): string => a.store.getAll('company').find(({ companyName }) => companyName === name)!.id;
  await exchange(a, b);
  await a.api(dupesMerge, { type: 'company', keepId: idOf('Tern'), mergeIds: [idOf('Tern Bay')] });
  await a.store.remove('company', idOf('Oslin'));
  await exchange(a, b);
  await bringOver(b, 'hubspot');
  await exchange(b, a);
  expect([counts(a), counts(b)]).toEqual([
    [3, 2, 1],
    [3, 2, 1],
  ]);

  // Whose records they are not loses them with the membership, and reads them anew from the CRM: what they wrote is on them again.
  const [leaver, theirs = []] = [a, b]
    .map((app) => [app, app.store.getAll('company').flatMap((one) => (one.syncedFromInstall ? one.id : []))] as const)
    .find(([, ids]) => ids.length > 1)!;
  const kept = (): number => leaver.store.findLeanIds('company', theirs).length;
  await leaver.use(orgRecords)._rsPurgeOrgData();
  expect(kept()).toBe(0);
  await bringOver(leaver, 'hubspot');
  expect(kept()).toBe(theirs.length);
});

test('accounts that mail or a list brought in are those of the CRM, which calls them by their whole names', async () => {
  const hubspot = await account();
  hubspot.objects['companies'] = [
    row('1', { name: 'Harlow Foods, Inc.' }),
    row('2', { name: 'Baker Foods Ltd.' }),
    row('3', { name: 'Orme AG', domain: 'orme-ag.example' }),
    row('4', { name: 'Tolland AG' }),
    row('5', { name: 'Tolland GmbH' }),
  ];
  const app = await started(connected(hubspot));
  const known = {
    h: ['Harlow Foods', 'harlow.example'],
    b: ['Bakerfoods', 'bakerfoods.example'],
    o: ['Orme', 'orme.example'],
    t: ['Tolland'],
  };
  for (const [id, [companyName = '', companyUrl = '']] of Object.entries(known))
    await app.store.put('company', { id, companyName, companyUrl, ...(id === 'b' && { _namedBySite: true }) });
  expect(await bringOver(app, 'hubspot')).toMatchObject({ errors: [] });
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).toEqual([
    'Harlow Foods',
    'Baker Foods Ltd.',
    'Orme',
    'Tolland',
    'Orme AG',
    'Tolland GmbH',
  ]);
});

test('who has another address there than here is one person, and colleagues who share one are not', async () => {
  const hubspot = await account();
  hubspot.objects['contacts'] = [
    row('3', { firstname: 'Ann', lastname: 'Lee', email: 'ann@home.example' }),
    row('4', { firstname: 'Cy', lastname: 'Roe', email: 'info@harlow.example' }),
    row('5', { firstname: 'Ed', lastname: 'Orr', email: 'office@harlow.example' }),
  ];
  const app = await started(connected(hubspot));
  await app.store.put('contact', { id: 'di', firstName: 'Di', lastName: 'Moe', email: 'office@harlow.example' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', email: 'ann@harlow.example', altEmail: 'ann@home.example' });
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', email: 'bo@harlow.example', altEmail: 'info@harlow.example' });
  await bringOver(app, 'hubspot');
  expect(app.store.getAll('contact').map(({ firstName, email }) => [firstName, email])).toEqual([
    ['Di', 'office@harlow.example'],
    ['Ann', 'ann@harlow.example'],
    ['Bo', 'bo@harlow.example'],
    ['Cy', 'info@harlow.example'],
    ['Ed', 'office@harlow.example'],
  ]);
});

test('what was merged or made anew in the CRM stays the same record here', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  const proposed = { id: 'ai', companyName: 'Orme', companyUrl: 'orme.example', _pendingConfirm: true };
  await app.store.put('company', proposed);
  await bringOver(app, 'hubspot');
  expect(app.store.get('company', 'ai')).not.toHaveProperty('_pendingConfirm');
  const before = counts(app);
  const [harlow, orme] = hubspot.objects['companies']!;
  hubspot.objects['companies'] = [orme!, { ...harlow!, id: '100' }];
  const [ann, cy] = hubspot.objects['contacts']!;
  hubspot.objects['contacts'] = [row('101', ann!.properties, '100'), cy!];
  const [deal] = hubspot.objects['deals']!;
  hubspot.objects['deals'] = [row('102', deal!.properties, '100')];
  const { id } = app.store.getAll('company').find(({ companyName }) => companyName === 'Harlow')!;
  await app.store.patch('company', id, { companyName: 'Harlow & Sons' });
  expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 0, conflicts: 0, errors: [] });
  expect(counts(app)).toEqual(before);
  await app.use(_syncCore).drain();
  expect(hubspot.objects['companies'][1]?.properties['name']).toBe('Harlow & Sons');
  expect(await app.api(hubspotImport, { what: everything })).toMatchObject({ ok: true });
  expect(counts(app)).toEqual(before);

  // The next deal of that name is another one.
  hubspot.objects['deals'] = [row('103', { ...deal!.properties, amount: '900', dealstage: '11' }, '100')];
  expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 1, updated: 0 });
  expect(app.store.getAll('opportunity')).toMatchObject([{ amount: 5000, stage: 'Closed Won' }, { amount: 900 }]);
});

test('a change to a company that was merged there reaches the record that stays, and makes no second one here', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const before = counts(app);
  // The record that stays also answers to the ids of those that were merged into it.
  const staying = row('100', { ...hubspot.objects['companies']![0]!.properties });
  hubspot.objects['companies'] = Object.assign([staying], { find: () => staying });
  await app.store.patch('company', app.store.getAll('company')[0]!.id, { companyName: 'Harlow & Sons' });
  await app.use(_syncCore).drain();
  await bringOver(app, 'hubspot');
  expect([staying.properties['name'], counts(app)]).toEqual(['Harlow & Sons', before]);
});

test('two accounts that are merged in the CRM after both came are merged here, with the people of both', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const [harlow] = hubspot.objects['companies']!;
  hubspot.objects['companies'] = [row('1', { ...harlow!.properties, hs_merged_object_ids: '2' })];
  hubspot.objects['contacts'] = hubspot.objects['contacts']!.map(({ id, properties }) => row(id, properties, '1'));
  const note = { entityType: 'company', entityId: app.store.getAll('company').find(({ companyName }) => companyName === 'Orme')!.id };
  await app.store.put('note', { id: 'Note-1', text: 'They want winches', ...note });
  expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 0, errors: [] });
  const [left, ...others] = app.store.getAll('company');
  expect([left?.companyName, others]).toEqual(['Harlow', []]);
  expect(app.store.getAll('contact').map(({ companyId }) => companyId)).toEqual([left!.id, left!.id]);
  expect(app.store.get('note', 'Note-1')).toMatchObject({ entityId: left!.id });
  expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 0, updated: 0, errors: [] });
});

test('the settings’ own import and the wizard know each other’s records, whatever they are called by now', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await app.api(hubspotImport, { what: everything });
  const before = counts(app);
  expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 0, matched: 5 });

  const other = await started(connected(hubspot));
  await bringOver(other, 'hubspot');
  await other.store.patch('company', other.store.getAll('company')[0]!.id, { companyName: 'The sons', companyUrl: 'sons.example' });
  await other.api(hubspotImport, { what: everything });
  expect([counts(app), counts(other)]).toEqual([before, before]);

  const text = (name: string): { name: string; type: string } => ({ name, type: 'string' });
  const org = await startSalesforce({
    Opportunity: { label: 'Deal', labelPlural: 'Deals', fields: [text('Id'), text('Name')], records: [{ Id: 'O1', Name: 'Loggers' }] },
  });
  onTestFinished(() => org.close());
  const third = await started({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'r', accessToken: 'access-1', instanceUrl: org.url } });
  await bringOver(third, 'salesforce');
  expect(await third.api(salesforcePull, { objects: ['opportunity'] })).toMatchObject({ objects: { opportunity: { created: 0 } } });
});

test('a change waits for as long as the sign-in has ended, and a stage that is new in the CRM comes by its name', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  await app.saveConfig({ hubspotToken: 'ended' });
  await app.store.patch('opportunity', app.store.getAll('opportunity')[0]!.id, { name: 'Ten loggers' });
  let hours = 0;
  const drained = (): Promise<unknown> => {
    app.now = () => Date.now() + hours++ * 3_600_000;
    return app.use(_syncCore).drain();
  };
  while (hours < 48) await drained();
  expect(await app.api(syncStatus, {})).toMatchObject({ troubles: ['HubSpot 401: Authentication credentials not found'] });
  await app.saveConfig({ hubspotToken: 'pat' });
  hours += 1;
  expect(await drained()).toMatchObject({ sent: 1 });
  expect(await app.api(syncStatus, {})).toMatchObject({ troubles: [] });
  expect(hubspot.objects['deals']![0]!.properties['dealname']).toBe('Ten loggers');

  hubspot.stages.push({ id: '98123', label: 'Pilot' });
  hubspot.objects['deals']!.push(row('9', { dealname: 'Winches', dealstage: '98123' }));
  app.now = Date.now;
  await app.use(_syncCore).savePrefs('hubspot', true, '15m');
  app.now = () => Date.now() + 3_600_000;
  await app.use(_syncCore).pullDue();
  expect(app.store.getAll('opportunity').map(({ stage }) => stage)).toEqual(['Closed Won', 'Pilot']);
});
