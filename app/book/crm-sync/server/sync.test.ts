import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Config } from '#core/shared/config.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { hubspotImport } from '#book/imports/shared/hubspot.ts';
import { importLogs } from '#book/imports/shared/import-log.ts';
import { salesforcePull } from '#book/imports/shared/salesforce-fields.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { convertRecord } from '#book/records/shared/convert.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { wipeAll } from '#frame/settings/shared/storage.ts';
import { features } from '#features.server.ts';
import { startDataverse } from '../../../../services/stand-ins/dataverse.ts';
import { startHubspot } from '../../../../services/stand-ins/hubspot.ts';
import { startSalesforce, type SalesforceObject } from '../../../../services/stand-ins/salesforce.ts';
import { dynamicsEnvironment, syncPlan, syncPrefs, syncStatus } from '../shared/sync.ts';
import { _syncCore } from './index.ts';
import { bringOver } from './testing.ts';

async function started(config: Config, dataDir?: string): Promise<TestApp> {
  const app = await startTestApp(features, dataDir ? { dataDir } : {});
  if (!dataDir) onTestFinished(() => app.close());
  await app.saveConfig(config);
  return app;
}

const first = (app: TestApp, type: string): AnyRecord => app.store.getAll(tableName(type))[0]!;
const nothing = { created: 0, matched: 0, updated: 0, linked: 0, fieldsMade: 0, typesMade: [], conflicts: 0, errors: [] };

async function salesforceOrg() {
  const text = (name: string, label = name) => ({ name, label, type: 'string' });
  const lookup = (name: string, to: string) => ({ name, type: 'reference', referenceTo: [to] });
  const choices = (...labels: string[]) => labels.map((label) => ({ label, value: label.toUpperCase() }));
  const object = (label: string, fields: SalesforceObject['fields'], records: SalesforceObject['records']): SalesforceObject => ({
    label,
    labelPlural: `${label}s`,
    fields: [{ name: 'Id', type: 'id' }, ...fields],
    records,
  });
  const harlow = {
    Id: 'A1',
    Name: 'Harlow & Sons',
    Website: 'https://www.harlow.example/about',
    Phone: '5035550100',
    Tier__c: 'GOLD',
    Secret__c: 'x',
    ParentId: 'A3',
  };
  const people = [{ Id: 'C1', FirstName: 'Ann', LastName: 'Lee', Email: 'Ann@harlow.example', AccountId: 'A1' }];
  const deal = { Id: 'O1', Name: 'Loggers', Amount: 5000 as number | null, StageName: 'PRICE QUOTE', AccountId: 'A1' };
  const vessel = { Id: 'V1', Name: 'Tern', Gear__c: 'NET;LINE', Skipper__c: 'C1' };
  const org = await startSalesforce({
    Account: object(
      'Account',
      [
        text('Name'),
        text('Website'),
        text('Phone'),
        text('Secret__c', 'Secret'),
        { name: 'Tier__c', label: 'Tier', type: 'picklist', picklistValues: choices('Gold', 'Silver') },
        lookup('ParentId', 'Account'),
        lookup('OwnerId', 'User'),
      ],
      [harlow, { Id: 'A2', Name: 'Orme' }, { Id: 'A3', Name: 'ORME' }],
    ),
    Contact: object('Contact', [text('FirstName'), text('LastName'), text('Email'), lookup('AccountId', 'Account')], people),
    Opportunity: object(
      'Opportunity',
      [
        text('Name'),
        { name: 'Amount', type: 'currency' },
        { name: 'Demo__c', label: 'Demo', type: 'datetime' },
        { name: 'StageName', type: 'picklist', picklistValues: choices('Price quote', 'Contract sent', 'Signed') },
        { name: 'IsClosed', type: 'boolean' },
        { name: 'IsWon', type: 'boolean' },
        lookup('AccountId', 'Account'),
      ],
      [deal],
    ),
    Vessel__c: object(
      'Vessel',
      [
        text('Name', 'Vessel Name'),
        { name: 'Gear__c', label: 'Gear', type: 'multipicklist', picklistValues: choices('Net', 'Line', 'Pots, traps') },
        lookup('Skipper__c', 'Contact'),
      ],
      [vessel],
    ),
  });
  onTestFinished(() => org.close());
  const config = { sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh', accessToken: 'access-1', instanceUrl: org.url } };
  return { org, config, harlow, deal, people, vessel };
}

test('an org comes over with its custom object and links; the dry run and a second run write nothing', async () => {
  const { org, config, deal } = await salesforceOrg();
  const app = await started(config);
  await app.store.put('company', { id: 'own', companyName: 'Orme' });
  const audited = (): number => app.store.count(tableName('audit_log'));
  const before = audited();
  expect(await app.api(syncPlan, { system: 'salesforce' })).toMatchObject({ ok: true });
  expect(audited()).toBe(before);

  org.endToken();
  const run = await bringOver(app, 'salesforce', { 'Account.Secret__c': { action: 'skip' } });
  expect(run).toEqual({ ...nothing, created: 5, matched: 1, linked: 4, fieldsMade: 3, typesMade: ['Vessels'] });
  const listed = expect.arrayContaining([
    expect.objectContaining({ outcome: 'created', name: 'Harlow & Sons' }),
    expect.objectContaining({ outcome: 'duplicate', id: 'own' }),
  ]) as unknown;
  expect(await app.api(importLogs, {})).toMatchObject({
    logs: [{ label: 'Salesforce import', summary: { created: 5, duplicate: 1, total: 6 }, items: listed }],
  });
  const [, harlow, parent] = app.store.getAll('company');
  expect(harlow).toMatchObject({ companyName: 'Harlow & Sons', tier: 'Gold' });
  expect(harlow).not.toHaveProperty('secret');
  expect(app.store.getLinked(harlow!.id)).toContain(parent!.id);
  expect(first(app, 'opportunity')).toMatchObject({ stage: 'Proposal', amount: 5000, companyId: harlow!.id, company: 'Harlow & Sons' });
  expect(first(app, 'vessel')).toMatchObject({ name: 'Tern', gear: ['Net', 'Line'] });
  expect(app.store.getLinked(first(app, 'vessel').id)).toEqual([first(app, 'contact').id]);

  Object.assign(deal, { StageName: 'SIGNED', IsClosed: true, IsWon: true });
  await bringOver(app, 'salesforce');
  expect(first(app, 'opportunity')['stage']).toBe('Closed Won');

  await app.store.remove('contact', first(app, 'contact').id);
  const written = audited();
  expect(await bringOver(app, 'salesforce')).toEqual(nothing);
  expect(audited()).toBe(written);
  expect(org.received.filter(({ method }) => method === 'PATCH')).toEqual([]);
});

test('who was converted there is no open lead here, and all others are', async () => {
  const fields = [
    { name: 'Id', type: 'id' },
    { name: 'Email', type: 'email' },
    { name: 'IsConverted', label: 'Converted', type: 'boolean', updateable: false },
  ];
  const records = [false, true].map((IsConverted) => ({ Id: `L${IsConverted}`, Email: `${IsConverted}@harlow.example`, IsConverted }));
  const org = await startSalesforce({ Lead: { label: 'Lead', labelPlural: 'Leads', fields, records } });
  onTestFinished(() => org.close());
  const app = await started({ sfLoginHost: org.url, sfOAuth: { refreshToken: 'refresh', accessToken: 'access-1', instanceUrl: org.url } });
  await bringOver(app, 'salesforce');
  expect(app.store.getAll('lead').map(({ converted }) => converted)).toEqual([undefined, true]);

  const rows = [0, 1].map((statecode) => ({ leadid: `l${statecode}`, emailaddress1: `${statecode}@orme.example`, statecode }));
  const dataverse = await startDataverse({ lead: { set: 'leads', columns: { emailaddress1: 'String', statecode: 'State' }, rows } });
  onTestFinished(() => dataverse.close());
  const addresses = { microsoftSignInUrl: dataverse.url, dynamicsDiscoveryUrl: `${dataverse.url}/discovery` };
  const another = await started({ ...addresses, dynOAuth: { refreshToken: 'refresh' } });
  await another.api(dynamicsEnvironment, { url: dataverse.url, name: 'Sales' });
  // Who became a contact here is no open lead again because nobody did so there.
  await another.store.put('lead', { id: 'own', email: '0@orme.example', converted: true, contactId: 'c' });
  expect(await bringOver(another, 'dynamics')).toMatchObject({ created: 1, matched: 1, fieldsMade: 0, conflicts: 0 });
  expect(another.store.getAll('lead').map(({ converted }) => converted)).toEqual([true, true]);
});

test('after a wipe the next import brings everything back, and records of own types that stayed no second time', async () => {
  const app = await started({ syncSample: true });
  await bringOver(app, 'sample');
  const site = first(app, 'site');
  await app.api(wipeAll, { confirm: 'WIPE' });
  expect(await bringOver(app, 'sample')).toMatchObject({ created: 5, errors: [] });
  expect(app.store.getAll(tableName('site'))).toMatchObject([{ id: site.id, companyId: first(app, 'opportunity')['companyId'] }]);
  expect(app.store.getLinked(site.id)).toEqual([first(app, 'opportunity')['companyId']]);
});

test('a company that mail brought in gets its name from the CRM; one that the user named keeps it', async () => {
  const { config } = await salesforceOrg();
  const app = await started(config);
  const made = { companyUrl: 'https://harlow.example', _namedBySite: true };
  await app.store.put('company', { id: 'by-mail', companyName: 'Harlow', ...made });
  await bringOver(app, 'salesforce');
  expect(app.store.get('company', 'by-mail')).toMatchObject({ companyName: 'Harlow & Sons', name: 'Harlow & Sons' });
  const another = await started(config);
  await another.store.put('company', { id: 'by-mail', companyName: 'Harlow Timber', ...made });
  await bringOver(another, 'salesforce');
  expect(another.store.get('company', 'by-mail')).toMatchObject({ companyName: 'Harlow Timber', companyPhone: expect.any(String) });
});

test('a company of which HubSpot knows only the website is called by that until it has a name there', async () => {
  const companies = [{ id: '1', properties: { name: null as string | null, domain: 'pelican-cove.example' } }];
  const hubspot = await startHubspot('pat', { companies });
  onTestFinished(() => hubspot.close());
  hubspot.properties = { companies: ['name', 'domain'].map((name) => ({ name, type: 'string' })) };
  const app = await started({ hubspotUrl: hubspot.url, hubspotToken: 'pat' });
  for (const name of [null, 'Pelican Cove Cannery']) {
    companies[0]!.properties.name = name;
    await bringOver(app, 'hubspot');
    expect(app.store.getAll('company').map(({ companyName }) => companyName)).toEqual([name ?? 'Pelican Cove']);
  }
});

test('an account there that is a partner here becomes no company beside that, and its people and deals come in under it', async () => {
  const { config, people } = await salesforceOrg();
  const app = await started(config);
  await app.store.put('partner', { id: 'p', name: 'Harlow and Sons' });
  await bringOver(app, 'salesforce');
  expect(app.store.getAll('company').map(({ companyName }) => companyName)).not.toContain('Harlow & Sons');
  expect(first(app, 'contact')).toMatchObject({ lastName: 'Lee', partnerId: 'p', company: 'Harlow and Sons' });
  expect(first(app, 'opportunity')).toMatchObject({ name: 'Loggers', partnerId: 'p' });
  expect(await bringOver(app, 'salesforce')).toEqual(nothing);
  // It has no website here, and goes by another name by now.
  await app.store.patch('partner', 'p', { name: 'Our friends in Harlow' });
  expect(await bringOver(app, 'salesforce')).toMatchObject({ created: 0 });
  await app.store.put('partner', { id: 'q', name: 'Timber Friends' });
  await app.api(dupesMerge, { type: 'partner', keepId: 'q', mergeIds: ['p'] });
  people.push({ Id: 'C2', FirstName: 'Bo', LastName: 'Ray', Email: 'bo@harlow.example', AccountId: 'A1' });
  expect(await bringOver(app, 'salesforce')).toMatchObject({ created: 1 });
  expect(app.store.getAll('contact')).toMatchObject([{ partnerId: 'q' }, { lastName: 'Ray', partnerId: 'q' }]);
  await app.store.remove('partner', 'q');
  expect(await bringOver(app, 'salesforce')).toMatchObject({ created: 0 });
});

test('a company that was made a partner here gets who is new at its account there', async () => {
  const { config, people } = await salesforceOrg();
  const app = await started(config);
  await bringOver(app, 'salesforce');
  const { id } = app.store.getAll('company').find(({ companyName }) => companyName === 'Harlow & Sons')!;
  await app.api(convertRecord, { fromType: 'company', id, toType: 'partner' });
  people.push({ Id: 'C2', FirstName: 'Bo', LastName: 'Ray', Email: 'bo@harlow.example', AccountId: 'A1' });
  expect(await bringOver(app, 'salesforce')).toMatchObject({ created: 1, updated: 0, conflicts: 0 });
  expect(app.store.getAll('contact')).toMatchObject([
    { lastName: 'Lee', partnerId: id },
    { lastName: 'Ray', partnerId: id },
  ]);
  expect(app.store.get('company', id)).toBeNull();
});

test.for(['pull', 'push'])(
  'changed on both sides, the source keeps the amount and the app the phone, when the %s comes first',
  async (pass) => {
    const { config, harlow, deal } = await salesforceOrg();
    const app = await started(config);
    await bringOver(app, 'salesforce');
    await app.store.patch('opportunity', first(app, 'opportunity').id, { amount: 6000 });
    await app.store.patch('company', first(app, 'company').id, { companyPhone: '5035550111' });
    [deal.Amount, harlow.Phone] = [7000, '5035550122'];
    if (pass === 'pull') await bringOver(app, 'salesforce');
    await app.use(_syncCore).drain();
    expect(await bringOver(app, 'salesforce')).toEqual(nothing);
    expect([deal.Amount, first(app, 'opportunity')['amount']]).toEqual([7000, 7000]);
    expect([harlow.Phone, first(app, 'company')['companyPhone']]).toEqual(['(503) 555-0111', '(503) 555-0111']);
    const { conflicts } = app.use(_syncCore).status();
    expect(conflicts.map(({ field, kept }) => `${field} ${kept}`).toSorted()).toEqual(['amount source', 'companyPhone local']);
  },
);

test('of several choices, one that holds a comma stays chosen there when the list is typed anew', async () => {
  const { config, vessel } = await salesforceOrg();
  vessel.Gear__c = 'LINE;POTS, TRAPS';
  const app = await started(config);
  await bringOver(app, 'salesforce');
  const { id } = first(app, 'vessel');
  await app.api(saveField, { entityType: 'vessel', entityId: id, field: 'gear', value: 'Line, Pots, traps, Net' });
  await app.use(_syncCore).drain();
  expect(vessel.Gear__c).toBe('LINE;POTS, TRAPS;NET');
});

test('an edit made while its record is being sent arrives too, and one that could not be sent is not undone', async () => {
  const { org, config, deal } = await salesforceOrg();
  const app = await started(config);
  await bringOver(app, 'salesforce');
  const { id } = first(app, 'opportunity');
  await app.store.patch('opportunity', id, { name: 'Ten loggers', stage: 'Customer Commit', demo: '2027-03-04' } as object);
  org.whilePatching = () => app.store.patch('opportunity', id, { amount: '' });
  await app.use(_syncCore).drain();
  await app.use(_syncCore).drain();
  // A field with a time takes no bare day.
  const Demo__c = new Date('2027-03-04T00:00').toISOString();
  expect(deal).toMatchObject({ Name: 'Ten loggers', Amount: null, StageName: 'PRICE QUOTE', Demo__c });
  await bringOver(app, 'salesforce');
  expect(first(app, 'opportunity')['stage']).toBe('Customer Commit');

  // What was moved to the user's own life stays there.
  await app.store.patch('company', first(app, 'company').id, { space: 'life' });
  await app.store.patch('opportunity', id, { name: 'Own loggers' });
  await app.use(_syncCore).drain();
  expect(deal).toMatchObject({ Name: 'Ten loggers' });
});

test('a change to somebody who was deleted in the CRM waits for nobody, and they are found again when they are back there', async () => {
  const { config, people } = await salesforceOrg();
  const app = await started(config);
  await bringOver(app, 'salesforce');
  const [ann] = people.splice(0);
  await app.store.patch('contact', first(app, 'contact').id, { lastName: 'Lee-Orr' });
  await app.use(_syncCore).drain();
  expect(await app.api(syncStatus, {})).toMatchObject({ outbox: {}, troubles: [] });
  people.push(ann!);
  await bringOver(app, 'salesforce');
  expect(app.store.getAll('contact')).toMatchObject([{ firstName: 'Ann', lastName: 'Lee-Orr' }]);
});

test('with the CRM down the queue waits ever longer, survives a restart, and empties when it is back', async () => {
  const { org, config, harlow } = await salesforceOrg();
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-sync-'));
  let app = await started(config, dataDir);
  onTestFinished(() => app.close().then(() => rmSync(dataDir, { recursive: true })));
  await bringOver(app, 'salesforce');
  await app.store.patch(tableName('company'), first(app, 'company').id, { tier: 'silver' });
  org.isDown = true;
  const drainAfter = (minutes: number): Promise<unknown> => ((app.now = () => Date.now() + minutes * 60_000), app.use(_syncCore).drain());
  expect([await drainAfter(0), await drainAfter(3), await drainAfter(5)]).toMatchObject([{ retry: 1 }, { retry: 0 }, { retry: 1 }]);
  expect(first(app, 'sync_outbox')).toMatchObject({ tries: 2, error: 'Salesforce 503: Down for maintenance' });
  await app.close();
  app = await started({}, dataDir);
  org.isDown = false;
  expect(await drainAfter(22)).toEqual({ sent: 1, failed: 0, retry: 0 });
  expect([harlow.Tier__c, await app.api(syncStatus, {})]).toMatchObject(['SILVER', { outbox: { sent: 1 } }]);

  // What was put off by a clock a year ahead doesn't wait for that year once it is right.
  await app.store.patch(tableName('company'), first(app, 'company').id, { tier: 'gold' });
  org.isDown = true;
  expect(await drainAfter(365 * 24 * 60)).toMatchObject({ retry: 1 });
  org.isDown = false;
  expect(await drainAfter(30)).toMatchObject({ sent: 1 });
});

test('a Dynamics deal keeps a stage that only reads back otherwise, and is lost by its action, with the reason', async () => {
  const deal = { opportunityid: 'o1', name: 'Loggers', estimatedvalue: 900, salesstage: 1, statecode: 0, _customerid_value: 'a3' };
  const dataverse = await startDataverse({
    account: {
      set: 'accounts',
      columns: { name: 'String', ownerid: 'Owner' },
      rows: ['a1', 'a2', 'a3'].map((id) => ({ accountid: id, name: `Firm ${id}` })),
    },
    opportunity: {
      set: 'opportunities',
      columns: {
        name: 'String',
        estimatedvalue: 'Money',
        demo: 'DateTime',
        salesstage: ['Qualify', 'Develop', 'Propose', 'Close'],
        statecode: 'State',
        customerid: '>account',
      },
      rows: [deal],
    },
  });
  onTestFinished(() => dataverse.close());
  const app = await started({
    microsoftSignInUrl: dataverse.url,
    dynamicsDiscoveryUrl: `${dataverse.url}/discovery`,
    dynOAuth: { refreshToken: 'refresh' },
  });
  expect(await app.api(syncPlan, { system: 'dynamics' })).toEqual({ ok: false, error: 'pick your Dynamics environment first' });
  expect(await app.api(dynamicsEnvironment, { url: 'https://elsewhere.example', name: '' })).toMatchObject({ ok: false });
  await app.api(dynamicsEnvironment, { url: dataverse.url, name: 'Sales' });
  await bringOver(app, 'dynamics');
  const { id, ...brought } = first(app, 'opportunity');
  expect(brought).toMatchObject({ stage: 'Qualified', amount: 900, company: 'Firm a3' });

  await app.store.patch('opportunity', id, { stage: 'Customer Commit', demo: '2027-03-04' } as object);
  await app.use(_syncCore).drain();
  await bringOver(app, 'dynamics');
  expect([deal.salesstage, first(app, 'opportunity')['stage']]).toEqual([3, 'Customer Commit']);
  expect([deal, first(app, 'opportunity')]).toMatchObject([{ demo: new Date('2027-03-04T00:00').toISOString() }, { demo: '2027-03-04' }]);
  await app.store.patch('opportunity', id, { stage: 'Closed Lost', lostReason: 'Too dear' });
  await app.use(_syncCore).drain();
  expect(dataverse.closed).toMatchObject([{ outcome: 'Lose', description: 'Too dear' }]);
  // An answer that got lost has it sent once more.
  await app.use(_syncCore).enqueue('opportunity', id, { stage: 'Closed Lost' });
  expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 1, retry: 0 });

  deal.statecode = 0;
  await app.api(syncPrefs, { system: 'dynamics', push: true, pull: 'hourly' });
  app.now = () => Date.now() + 3_600_000;
  await app.use(_syncCore).pullDue();
  expect([first(app, 'opportunity')['stage'], app.use(_syncCore).status().outbox]).toEqual(['Negotiation', { sent: 1 }]);
});

test('accounts that were merged in Dynamics, which goes on listing both, are one here', async () => {
  const masterid = null as string | null;
  const [harlow, double, late] = ['Harlow', 'Harlow Marine', 'Orme'].map((name, at) => ({
    accountid: `a${at}`,
    name,
    merged: at === 1,
    _masterid_value: at === 1 ? 'a0' : masterid,
  })) as [object, object, { merged: boolean; _masterid_value: string | null }];
  const columns = { name: 'String', merged: 'Boolean', masterid: '>account' };
  const dataverse = await startDataverse({ account: { set: 'accounts', columns, rows: [double, harlow, late] as never } });
  onTestFinished(() => dataverse.close());
  const signedIn = { dynamicsDiscoveryUrl: `${dataverse.url}/discovery`, dynOAuth: { refreshToken: 'refresh' } };
  const app = await started({ microsoftSignInUrl: dataverse.url, ...signedIn });
  await app.api(dynamicsEnvironment, { url: dataverse.url, name: 'Sales' });
  const names = (): unknown[] => app.store.getAll('company').map(({ companyName }) => companyName);
  expect(await bringOver(app, 'dynamics')).toMatchObject({ created: 2, errors: [] });
  expect(names()).toEqual(['Harlow', 'Orme']);
  Object.assign(late, { merged: true, _masterid_value: 'a0' });
  expect(await bringOver(app, 'dynamics')).toMatchObject({ created: 0, errors: [] });
  expect(names()).toEqual(['Harlow']);
  expect(await bringOver(app, 'dynamics')).toMatchObject({ created: 0, updated: 0, errors: [] });
});

test('a Dynamics deal that was won counts for what it brought, on the day that it did', async () => {
  const deal = { name: 'Loggers', estimatedvalue: 900, estimatedclosedate: '2026-12-31', statecode: 0 };
  const won = { statecode: 1, actualvalue: 850, actualclosedate: '2026-03-02' };
  const lost = { statecode: 2, actualvalue: 0, actualclosedate: '2026-03-03' };
  const rows = [deal, { ...deal, name: 'Winches', ...won }, { ...deal, name: 'Nets', ...lost }].map((row, at) =>
    Object.assign(row, { opportunityid: `o${at}` }),
  );
  const [money, day] = ['Money', 'DateTime'];
  const columns = { name: 'String', estimatedvalue: money, actualvalue: money, estimatedclosedate: day, actualclosedate: day };
  const dataverse = await startDataverse({
    opportunity: { set: 'opportunities', columns: { ...columns, salesstage: ['Qualify'], statecode: 'State' }, rows },
  });
  onTestFinished(() => dataverse.close());
  const signedIn = { dynamicsDiscoveryUrl: `${dataverse.url}/discovery`, dynOAuth: { refreshToken: 'refresh' } };
  const app = await started({ microsoftSignInUrl: dataverse.url, ...signedIn });
  await app.api(dynamicsEnvironment, { url: dataverse.url, name: 'Sales' });
  await bringOver(app, 'dynamics');
  expect(app.store.getAll('opportunity').map(({ amount, closeDate }) => [amount, closeDate])).toEqual([
    [900, '2026-12-31'],
    [850, '2026-03-02'],
    [900, '2026-03-03'],
  ]);
  await app.store.patch('opportunity', first(app, 'opportunity').id, { stage: 'Closed Won' });
  await app.use(_syncCore).drain();
  expect(dataverse.closed).toMatchObject([{ outcome: 'Win', actualrevenue: 900 }]);
});

test('a deal began when it did there, whichever way it comes', async () => {
  const began = '2025-11-03T10:00:00.000Z';
  const hubspot = await startHubspot('pat', { deals: [{ id: '1', properties: { dealname: 'Loggers', createdate: began } }] });
  hubspot.properties = { deals: [{ name: 'dealname' }, { name: 'createdate', type: 'datetime' }] };
  const fields = [
    { name: 'Name', type: 'string' },
    { name: 'CreatedDate', type: 'datetime' },
  ];
  const records = [{ Id: 'O1', Name: 'Loggers', CreatedDate: began.replace('Z', '+0000') }];
  const org = await startSalesforce({ Opportunity: { label: 'Opportunity', labelPlural: 'Opportunities', fields, records } });
  const rows = [{ opportunityid: 'o1', name: 'Loggers', createdon: began }];
  const columns = { name: 'String', createdon: 'DateTime' };
  const dataverse = await startDataverse({ opportunity: { set: 'opportunities', columns, rows } });
  onTestFinished(() => Promise.all([hubspot.close(), org.close(), dataverse.close()]).then(() => {}));
  const config = {
    hubspotUrl: hubspot.url,
    hubspotToken: 'pat',
    sfLoginHost: org.url,
    sfOAuth: { refreshToken: 'refresh', accessToken: 'access-1', instanceUrl: org.url },
    microsoftSignInUrl: dataverse.url,
    dynamicsDiscoveryUrl: `${dataverse.url}/discovery`,
    dynOAuth: { refreshToken: 'refresh' },
  };
  const ways: ((app: TestApp) => Promise<unknown>)[] = [
    (app) => bringOver(app, 'hubspot'),
    (app) => bringOver(app, 'salesforce'),
    async (app) => {
      await app.api(dynamicsEnvironment, { url: dataverse.url, name: 'Sales' });
      return bringOver(app, 'dynamics');
    },
    (app) => app.api(hubspotImport, { what: { deals: true } }),
    (app) => app.api(salesforcePull, { objects: ['opportunity'] }),
  ];
  for (const bring of ways) {
    const app = await started(config);
    await bring(app);
    expect(app.store.getAll('opportunity')).toMatchObject([{ name: 'Loggers', startedAt: began }]);
  }
});

test('a size that is only known roughly stays here, and what was changed beside it reaches HubSpot', async () => {
  const harlow = { id: '1', properties: { name: 'Harlow', phone: '', numberofemployees: '60' } };
  const hubspot = await startHubspot('pat', { companies: [harlow] });
  onTestFinished(() => hubspot.close());
  hubspot.properties = { companies: [{ name: 'name' }, { name: 'phone' }, { name: 'numberofemployees', type: 'number' }] };
  const app = await started({ hubspotUrl: hubspot.url, hubspotToken: 'pat' });
  await bringOver(app, 'hubspot');
  const { id } = first(app, 'company');
  await app.store.patch('company', id, { companyEmployees: '51-200', companyPhone: '(503) 555-0100' } as object);
  expect(await app.use(_syncCore).drain()).toMatchObject({ sent: 1 });
  expect(harlow.properties).toEqual({ name: 'Harlow', phone: '(503) 555-0100', numberofemployees: '60' });
  await bringOver(app, 'hubspot');
  expect(first(app, 'company')).toMatchObject({ companyEmployees: '51-200' });
});

test('HubSpot gives stages of any pipeline and custom objects, and says which scope a refused write lacks', async () => {
  const associations = { companies: { results: [{ id: '1' }] } };
  const chance = 'hs_deal_stage_probability';
  const deal = { id: '8', properties: { dealname: 'Loggers', dealstage: '11', hs_num_visits: '4', [chance]: '0.4' }, associations };
  const hubspot = await startHubspot('pat', {
    companies: [{ id: '1', properties: { name: 'Harlow' } }],
    contacts: [{ id: '5', properties: { email: 'ann@harlow.example', hs_email_optout: 'true' } }],
    deals: [deal, { id: '9', properties: { dealname: 'Winches', dealstage: '12' } }],
    '2-7': [{ id: '3', properties: { hull: 'Tern' }, associations }],
  });
  onTestFinished(() => hubspot.close());
  const optOut = { name: 'hs_email_optout', label: 'Unsubscribed from all email', type: 'bool', hubspotDefined: true };
  hubspot.properties = {
    companies: [{ name: 'name' }],
    contacts: [{ name: 'email' }, optOut],
    deals: [{ name: 'dealname' }, { name: 'hs_num_visits', hubspotDefined: true }, { name: chance, type: 'number' }],
  };
  hubspot.schemas = [{ name: 'boats', objectTypeId: '2-7', labels: { singular: 'Boat', plural: 'Boats' }, properties: [{ name: 'hull' }] }];
  const app = await started({ hubspotUrl: hubspot.url, hubspotToken: 'pat' });
  expect(await bringOver(app, 'hubspot')).toEqual({ ...nothing, created: 5, linked: 2, fieldsMade: 1, typesMade: ['Boats'] });
  expect(first(app, 'contact')).toMatchObject({ unsubscribed: true });
  // Its pipeline calls the stage "Gewonnen", and says that it ends a deal.
  expect(app.store.getAll('opportunity').map(({ stage }) => stage)).toEqual(['Qualified', 'Closed Won']);
  expect([first(app, 'opportunity'), first(app, 'boat')]).toMatchObject([
    { stage: 'Qualified' },
    { name: 'Tern', companyId: first(app, 'company').id },
  ]);

  hubspot.mayWrite = false;
  await app.store.patch('opportunity', first(app, 'opportunity').id, { stage: 'Proposal' });
  await app.use(_syncCore).drain();
  expect(first(app, 'sync_outbox')['error']).toContain('needs the write scope');
  hubspot.mayWrite = true;
  expect(first(app, 'opportunity')['probability']).toBe(40);
  await app.store.patch('opportunity', first(app, 'opportunity').id, { name: 'Ten loggers', probability: 60 } as object);
  await app.use(_syncCore).drain();
  expect(deal.properties).toMatchObject({ dealstage: '21', dealname: 'Ten loggers', [chance]: 0.6 });
  // Both pipelines have a stage that wins a deal; this one is in the second.
  await app.store.patch('opportunity', first(app, 'opportunity').id, { stage: 'Closed Won' });
  await app.use(_syncCore).drain();
  expect(deal.properties.dealstage).toBe('22');
});
