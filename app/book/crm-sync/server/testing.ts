import { onTestFinished } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startHubspot, type Hubspot, type HubspotObject } from '../../../../services/stand-ins/hubspot.ts';
import type { PlanEdits } from '../shared/plan.ts';
import { syncApply, syncPlan, syncPrefs, type RunSummary } from '../shared/sync.ts';

/** What the wizard does from its dry run on; from then on changes go back to the system, which is read again by hand. */
export async function bringOver(app: TestApp, system: string, edits: PlanEdits = {}): Promise<RunSummary> {
  const planned = await app.api(syncPlan, { system });
  const applied = planned.ok ? await app.api(syncApply, { planId: planned.plan.id, edits }) : planned;
  if (!applied.ok) throw new Error(applied.error);
  await app.api(syncPrefs, { system, push: true, pull: 'manual' });
  return applied.run;
}

export function row(id: string, properties: HubspotObject['properties'], company?: string): HubspotObject {
  return { id, properties, ...(company && { associations: { companies: { results: [{ id: company }] } } }) };
}

/** A small HubSpot account: two companies with a person each, and a deal that was won. */
export async function account(): Promise<Hubspot> {
  const hubspot = await startHubspot('pat', {
    companies: [row('1', { name: 'Harlow', domain: 'harlow.example' }), row('2', { name: 'Orme', domain: 'orme.example' })],
    contacts: [
      row('3', { firstname: 'Ann', lastname: 'Lee', email: 'ann@harlow.example' }, '1'),
      row('4', { firstname: 'Cy', lastname: 'Roe' }, '2'),
    ],
    deals: [row('5', { dealname: 'Loggers', amount: '5000', dealstage: '12', closedate: new Date().toISOString() }, '1')],
  });
  onTestFinished(() => hubspot.close());
  const named = (...names: string[]): object[] => names.map((name) => ({ name }));
  hubspot.properties = {
    companies: named('name', 'domain'),
    contacts: named('firstname', 'lastname', 'email'),
    deals: named('dealname', 'amount', 'closedate'),
  };
  return hubspot;
}

export const connected = (hubspot: Hubspot): object => ({ hubspotUrl: hubspot.url, hubspotToken: 'pat' });

export async function started(config: object): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig(config);
  return app;
}
