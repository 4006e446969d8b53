/** Two weeks in which some work here and others in the old CRM. */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { startSalesforce } from '../../../../services/stand-ins/salesforce.ts';
import { syncStatus } from '../shared/sync.ts';
import { _syncCore } from './index.ts';
import { account, bringOver, connected, started } from './testing.ts';

const hour = 3_600_000;

async function troubles(app: TestApp): Promise<string[]> {
  const status = await app.api(syncStatus, {});
  return status.ok ? status.troubles : [status.error];
}

/** Reads the system anew by itself, as it does some time later. */
async function pullLater(app: TestApp, system: string): Promise<void> {
  await app.use(_syncCore).savePrefs(system, true, '15m');
  const later = app.now() + hour;
  app.now = () => later;
  await app.use(_syncCore).pullDue();
}

test('what the CRM could not take is told with its record, until both say the same', async () => {
  const hubspot = await account();
  hubspot.objects['deals']![0]!.properties['dealstage'] = '11';
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const [ann] = app.store.getAll('contact');
  const [, orme] = app.store.getAll('company');
  const [deal] = app.store.getAll('opportunity');
  await app.store.patch('contact', ann!.id, { companyId: orme!.id });
  await app.use(_syncCore).drain();
  app.now = () => Date.now() + 1000;
  await app.store.patch('opportunity', deal!.id, { stage: 'Negotiation' });
  await app.use(_syncCore).drain();
  // A later change that does go out leaves the other one open.
  await app.store.patch('opportunity', deal!.id, { name: 'Ten loggers' });
  await app.use(_syncCore).drain();
  const ofAnn = 'Not in HubSpot · Ann Lee: the company association is changed in HubSpot';
  expect(await troubles(app)).toEqual(['Not in HubSpot · Ten loggers: stage "Negotiation" is not in a HubSpot pipeline', ofAnn]);

  await app.store.patch('opportunity', deal!.id, { stage: 'Qualified' });
  await app.use(_syncCore).drain();
  expect(await troubles(app)).toEqual([ofAnn]);
  hubspot.objects['contacts']![0]!.associations = { companies: { results: [{ id: '2' }] } };
  await bringOver(app, 'hubspot');
  expect([await troubles(app), app.store.get('contact', ann!.id)?.companyId]).toEqual([[], orme!.id]);
});

test('a change outlives days without a network, and who works on is told after an hour', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const told = vi.spyOn(app, 'broadcast');
  const reach = (): unknown[] => told.mock.calls.flatMap(([event]) => (event.type === 'crm_reach' ? event : []));
  await app.saveConfig({ hubspotUrl: 'http://127.0.0.1:9' });
  await app.store.patch('opportunity', app.store.getAll('opportunity')[0]!.id, { name: 'Ten loggers' });
  const begun = Date.now();
  for (let hours = 0; hours < 48; hours += 1) {
    app.now = () => begun + hours * hour;
    await app.use(_syncCore).drain();
    if (!hours) expect(reach()).toEqual([]);
  }
  const trouble = 'HubSpot can’t be reached. Check the connection and try again.';
  expect(reach()[0]).toEqual({ type: 'crm_reach', system: 'HubSpot', trouble });
  await app.saveConfig({ hubspotUrl: hubspot.url });
  app.now = () => begun + 50 * hour;
  expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 1 });
  expect(reach().at(-1)).toEqual({ type: 'crm_reach', system: 'HubSpot', trouble: '' });
});

test('what was changed while the token had ended goes out once a new one is saved, and what changed there comes in', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  await app.use(_syncCore).savePrefs('hubspot', true, '15m');
  await app.saveConfig({ hubspotToken: 'ended' });
  const [deal] = app.store.getAll('opportunity');
  await app.store.patch('opportunity', deal!.id, { name: 'Ten loggers' });
  for (const hours of [1, 2, 3, 4, 5, 6]) {
    const then = Date.now() + hours * hour;
    app.now = () => then;
    expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 0 });
  }
  await app.use(_syncCore).pullDue();
  hubspot.objects['companies']![0]!.properties['name'] = 'Harlow & Sons';

  await app.saveConfig({ hubspotToken: 'pat' });
  await vi.waitFor(async () => expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 1 }));
  expect(hubspot.objects['deals']![0]!.properties['dealname']).toBe('Ten loggers');
  await app.use(_syncCore).pullDue();
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).toContain('Harlow & Sons');
});

test('a stage that was renamed there is renamed here, a new field is told of, and one that is gone is no longer asked for', async () => {
  const hubspot = await account();
  hubspot.stages.splice(0, 1, { id: '11', label: 'Site visit' });
  hubspot.objects['deals']![0]!.properties['dealstage'] = '11';
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  hubspot.stages.splice(0, 1, { id: '11', label: 'Demo' });
  hubspot.properties['companies']!.push({ name: 'tier', label: 'Tier' });
  await pullLater(app, 'hubspot');
  expect(app.store.getAll('opportunity')[0]?.stage).toBe('Demo');
  expect(await troubles(app)).toEqual(['New in HubSpot: Tier (Companies). Run the import again to bring it over.']);
  await bringOver(app, 'hubspot');
  expect(await troubles(app)).toEqual([]);

  const fields = ['Id', 'Name', 'Tier__c'].map((name) => ({ name, type: 'string' }));
  const org = await startSalesforce({
    Account: { label: 'Account', labelPlural: 'Accounts', fields, records: [{ Id: 'A1', Name: 'Harlow' }] },
  });
  onTestFinished(() => org.close());
  const other = await started({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'r', accessToken: 'access-1', instanceUrl: org.url } });
  await bringOver(other, 'salesforce');
  fields.pop();
  await pullLater(other, 'salesforce');
  expect(org.received.findLast(({ path }) => path.endsWith('/query'))?.query.get('q')).toBe('SELECT Id, Name FROM Account');
});

test('of two accounts that were merged here, the next change to either there comes in and is not taken back', async () => {
  const hubspot = await account();
  hubspot.properties['companies']!.push({ name: 'phone' });
  const [harlow, orme] = hubspot.objects['companies']!;
  Object.assign(harlow!.properties, { phone: '1' });
  Object.assign(orme!.properties, { phone: '2' });
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const [kept, gone] = app.store.getAll('company');
  await app.api(dupesMerge, { type: 'company', keepId: kept!.id, mergeIds: [gone!.id] });
  Object.assign(orme!.properties, { phone: '99' });
  for (const _ of [1, 2]) {
    expect(await bringOver(app, 'hubspot')).toMatchObject({ created: 0, conflicts: 0 });
    await app.use(_syncCore).drain();
  }
  expect([app.store.get('company', kept!.id)?.companyPhone, orme!.properties['phone']]).toEqual(['99', '99']);
});

test('a second CRM that has the same records takes nothing back from the first, and what it only writes otherwise is no conflict', async () => {
  const hubspot = await account();
  const text = (name: string): { name: string; type: string } => ({ name, type: 'string' });
  const reference = { name: 'AccountId', type: 'reference', referenceTo: ['Account'] };
  const org = await startSalesforce({
    Account: {
      label: 'Account',
      labelPlural: 'Accounts',
      fields: ['Id', 'Name', 'Website'].map(text),
      records: [{ Id: 'A1', Name: 'Harlow', Website: 'https://www.Harlow.example/' }],
    },
    Opportunity: {
      label: 'Deal',
      labelPlural: 'Deals',
      fields: [...['Id', 'Name', 'StageName'].map(text), reference],
      records: [{ Id: 'O1', Name: 'Loggers', StageName: 'Qualification', AccountId: 'A1' }],
    },
  });
  onTestFinished(() => org.close());
  const signIn = { sfLoginHost: org.url, sfOAuth: { refreshToken: 'r', accessToken: 'access-1', instanceUrl: org.url } };
  const app = await started({ ...connected(hubspot), ...signIn });
  await bringOver(app, 'hubspot');
  expect(await bringOver(app, 'salesforce')).toMatchObject({ created: 0, matched: 2, conflicts: 1 });
  await app.use(_syncCore).drain();
  expect([app.store.getAll('opportunity')[0]?.stage, hubspot.objects['deals']![0]!.properties['dealstage']]).toEqual(['Closed Won', '12']);

  const other = await started({ ...connected(hubspot), ...signIn });
  await bringOver(other, 'hubspot');
  await other.use(_syncCore).savePrefs('hubspot', false, 'manual');
  await bringOver(other, 'salesforce');
  await other.use(_syncCore).savePrefs('hubspot', true, 'manual');
  await other.use(_syncCore).drain();
  expect(hubspot.objects['deals']![0]!.properties['dealstage']).toBe('12');
});

test('a record that was called otherwise here when it met that of the CRM takes the name that it is given there next', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await app.store.put('company', { id: 'own', companyName: 'Harlow Foods', companyUrl: 'harlow.example' });
  await bringOver(app, 'hubspot');
  const [harlow] = hubspot.objects['companies']!;
  await app.use(_syncCore).drain();
  expect([app.store.get('company', 'own')?.companyName, harlow!.properties['name']]).toEqual(['Harlow Foods', 'Harlow']);
  harlow!.properties['name'] = 'Harlow Holding';
  await bringOver(app, 'hubspot');
  await app.use(_syncCore).drain();
  expect([app.store.get('company', 'own')?.companyName, harlow!.properties['name']]).toEqual(['Harlow Holding', 'Harlow Holding']);
});

test('who asks for no more mail here gets none from those either who write from the CRM', async () => {
  const text = (name: string): { name: string; type: string } => ({ name, type: 'string' });
  const optOut = { name: 'HasOptedOutOfEmail', label: 'Email Opt Out', type: 'boolean' };
  const records: Record<string, unknown>[] = [{ Id: 'C1', LastName: 'Lee', Email: 'ann@harlow.example', HasOptedOutOfEmail: false }];
  const fields = [...['Id', 'LastName', 'Email'].map(text), optOut];
  const org = await startSalesforce({ Contact: { label: 'Contact', labelPlural: 'Contacts', fields, records } });
  onTestFinished(() => org.close());
  const app = await started({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'r', accessToken: 'access-1', instanceUrl: org.url } });
  await bringOver(app, 'salesforce');
  await app.api(updateStatus, { email: 'ann@harlow.example', status: 'opt-out' });
  await app.use(_syncCore).drain();
  expect(records[0]).toMatchObject({ HasOptedOutOfEmail: true });
});

test('what was changed here before changes were sent goes out once they are, as it stands by then', async () => {
  const hubspot = await account();
  const app = await started(connected(hubspot));
  await bringOver(app, 'hubspot');
  const [harlow] = app.store.getAll('company');
  const [theirs] = hubspot.objects['companies']!;
  const rename = (companyName: string): Promise<unknown> => app.store.patch('company', harlow!.id, { companyName });
  await rename('Harlow & Sons');
  await app.use(_syncCore).savePrefs('hubspot', false, 'manual');
  await rename('Harlow Group');
  await app.use(_syncCore).drain();
  expect(theirs!.properties['name']).toBe('Harlow');
  await app.use(_syncCore).savePrefs('hubspot', true, 'manual');
  expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 1 });
  expect(theirs!.properties['name']).toBe('Harlow Group');
});
