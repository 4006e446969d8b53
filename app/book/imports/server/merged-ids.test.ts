import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { features } from '#features.server.ts';
import { startHubspot } from '../../../../services/stand-ins/hubspot.ts';
import { startPipelineCrm } from '../../../../services/stand-ins/pipeline-crm.ts';
import { startSalesforce } from '../../../../services/stand-ins/salesforce.ts';
import type { StandIn } from '../../../../services/stand-ins/stand-in.ts';
import { hubspotImport } from '../shared/hubspot.ts';
import { pipelineImport, pipelineStatus } from '../shared/pipeline-crm.ts';
import { salesforcePull } from '../shared/salesforce-fields.ts';
import { mergedIds } from './merged-ids.ts';

/** Each has two accounts, and at each of them a person without an address and a deal. */
const systems: Record<
  string,
  (accounts?: [string, string]) => Promise<{ crm: StandIn; config: object; bring(app: TestApp): Promise<unknown> }>
> = {
  async HubSpot([one, other] = ['Harlow', 'Timber Works']) {
    const at = (id: string): object => ({ associations: { companies: { results: [{ id }] } } });
    const crm = await startHubspot('t', {
      companies: [
        { id: '1', properties: { name: one } },
        { id: '2', properties: { name: other } },
      ],
      contacts: [
        { id: '3', properties: { firstname: 'Ann', lastname: 'Lee' }, ...at('1') },
        { id: '4', properties: { firstname: 'Anna', lastname: 'Leigh' }, ...at('2') },
      ],
      deals: [
        { id: '5', properties: { dealname: 'Loggers' }, ...at('1') },
        { id: '6', properties: { dealname: 'Ten loggers' }, ...at('2') },
      ],
    });
    const what = { companies: true, contacts: true, deals: true };
    return { crm, config: { hubspotUrl: crm.url, hubspotToken: 't' }, bring: (app) => app.api(hubspotImport, { what }) };
  },
  async Salesforce() {
    const object = (...records: object[]): { label: string; labelPlural: string; fields: []; records: Record<string, unknown>[] } => ({
      label: '',
      labelPlural: '',
      fields: [],
      records: records.map((record) => ({ ...record, LastModifiedDate: '2026-03-01T10:00:00.000+0000' })),
    });
    const crm = await startSalesforce({
      Account: object({ Id: 'A1', Name: 'Harlow' }, { Id: 'A2', Name: 'Timber Works' }),
      Contact: object({ Id: 'C1', LastName: 'Lee', AccountId: 'A1' }, { Id: 'C2', LastName: 'Leigh', AccountId: 'A2' }),
      Opportunity: object({ Id: 'O1', Name: 'Loggers', AccountId: 'A1' }, { Id: 'O2', Name: 'Ten loggers', AccountId: 'A2' }),
    });
    const config = { sfLoginHost: crm.url, sfOAuth: { refreshToken: 'refresh' } };
    return { crm, config, bring: (app) => app.api(salesforcePull, { objects: ['account', 'contact', 'opportunity'], full: true }) };
  },
  async 'Pipeline CRM'([one, other] = ['Harlow', 'Timber Works']) {
    const crm = await startPipelineCrm('t', {
      companies: [
        { id: 1, name: one },
        { id: 2, name: other },
      ],
      people: [
        { id: 3, first_name: 'Ann', last_name: 'Lee', company_id: 1 },
        { id: 4, first_name: 'Anna', last_name: 'Leigh', company_id: 2 },
      ],
      deals: [
        { id: 5, name: 'Loggers', company_id: 1 },
        { id: 6, name: 'Ten loggers', company_id: 2 },
      ],
    });
    return {
      crm,
      config: { pipelineCrmUrl: crm.url, pipelineCrmToken: 't' },
      async bring(app) {
        await app.api(pipelineImport, { what: { companies: true, people: true, deals: true } });
        await vi.waitFor(async () => expect(await app.api(pipelineStatus, {})).toMatchObject({ running: false }), 30_000);
      },
    };
  },
};

test.each(Object.entries(systems))('what was merged here stays one record when %s is imported again', async (_, start) => {
  const { crm, config, bring } = await start();
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), crm.close()])));
  await app.saveConfig(config);
  await bring(app);
  const types = ['company', 'contact', 'opportunity'] as const;
  for (const type of types) {
    const [kept, other] = app.store.getAll(type);
    await app.api(dupesMerge, { type, keepId: kept!.id, mergeIds: [other!.id] });
  }
  await bring(app);
  expect(types.map((type) => app.store.count(type))).toEqual([1, 1, 1]);
});

test.each(['HubSpot', 'Pipeline CRM'])('an account that %s has twice is one here, and stays it under another name', async (system) => {
  const { crm, config, bring } = await systems[system]!(['Harlow', 'Harlow']);
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), crm.close()])));
  await app.saveConfig(config);
  await bring(app);
  const [harlow] = app.store.getAll('company');
  await app.store.patch('company', harlow!.id, { companyName: 'Timber Works', name: 'Timber Works' } as object);
  await bring(app);
  expect(['company', 'contact', 'opportunity'].map((type) => app.store.count(type as 'company'))).toEqual([1, 2, 2]);
});

test('a record merged here has the news of the one that Salesforce kept of the two', async () => {
  const LastModifiedDate = '2026-03-01T10:00:00.000+0000';
  const records = ['A1', 'A2'].map((Id): Record<string, unknown> => ({ Id, Name: `Harlow ${Id}`, LastModifiedDate }));
  const crm = await startSalesforce({ Account: { label: '', labelPlural: '', fields: [], records } });
  const app = await startTestApp(features);
  onTestFinished(async () => void (await Promise.all([app.close(), crm.close()])));
  await app.saveConfig({ sfLoginHost: crm.url, sfOAuth: { refreshToken: 'refresh' } });
  const bring = (full: boolean): Promise<unknown> => app.api(salesforcePull, { objects: ['account'], full });
  await bring(true);
  const [kept, other] = app.store.getAll('company');
  await app.api(dupesMerge, { type: 'company', keepId: kept!.id, mergeIds: [other!.id] });
  // While both are there, the one that stayed here tells the news.
  Object.assign(records[1]!, { Name: 'Harlow Yard', LastModifiedDate: '2026-03-02T10:00:00.000+0000' });
  await bring(false);
  expect(app.store.getAll('company')).toMatchObject([{ companyName: 'Harlow A1', sfId: 'A1' }]);
  records.shift();
  Object.assign(records[0]!, { Name: 'Harlow Timber', LastModifiedDate: '2026-03-03T10:00:00.000+0000' });
  for (const full of [false, true]) {
    await bring(full);
    expect(app.store.getAll('company')).toMatchObject([{ id: kept!.id, companyName: 'Harlow Timber', sfId: 'A2' }]);
  }
});

test('of records that were merged one after another, the last stands for all', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const add = (hubspotId: string): Promise<unknown> =>
    app.store.put('company', Object.assign({ id: `Comp-harlow${hubspotId}` }, { hubspotId }));
  for (const id of ['1', '2', '3']) await add(id);
  const merge = (id: string, into: string): Promise<unknown> =>
    app.api(dupesMerge, { type: 'company', keepId: `Comp-harlow${into}`, mergeIds: [`Comp-harlow${id}`] });
  await merge('1', '2');
  await merge('2', '3');
  const merged = (): object => Object.fromEntries(mergedIds(app.store, 'hubspotId', 'company'));
  expect(merged()).toEqual({ 1: '3', 2: '3' });
  // One that came back, as from a colleague, stands for itself again.
  await add('1');
  await expect.poll(merged).toEqual({ 2: '3' });
  await merge('3', '1');
  await expect.poll(merged).toEqual({ 2: '1', 3: '1' });
});
