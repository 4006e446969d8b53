import { onTestFinished } from 'vitest';
import type { ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { HOUR } from '#ai/agents/shared/days.ts';
import { KINDS } from '#ai/agents/shared/kinds.ts';
import type { Proposal } from '#ai/agents/shared/proposal.ts';
import { runAgents } from '#ai/agents/shared/runs.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { saveAgentSettings } from '#ai/agents/shared/settings.ts';

export const hoursAgo = (hours: number): string => new Date(Date.now() - hours * HOUR).toISOString();

export interface AgentApp extends TestApp {
  /** Runs the agents with only these kinds switched on, and gives what is new and waits. A job's failure is thrown. */
  runFor(...kinds: string[]): Promise<Proposal[]>;
  /** A mail from Ann, unless it says otherwise. */
  receive(id: string, hours: number, fields: object): Promise<unknown>;
}

/** An install with the agents on, and Ann of Harlow on file; `more` takes the place of the routes that it answers. */
export async function startAgentApp(more: ServerFeature = {}): Promise<AgentApp> {
  const taken = new Set(more.routes?.map(({ path }) => path));
  const app = await startTestApp([
    ...features.map((one) => ({ ...one, routes: one.routes?.filter(({ path }) => !taken.has(path)) ?? [] })),
    more,
  ]);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quill.example', qvl: { enabled: true } });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'ann', firstName: 'Ann', lastName: 'Lee', email: 'ann@harlow.example', companyId: 'harlow' });
  const from = { from: 'Ann Lee <ann@harlow.example>', addr: 'ann@harlow.example', dir: 'in', to: 'elin@quill.example' } as const;
  return Object.assign(app, {
    receive: (id: string, hours: number, fields: object) =>
      app.store.put('email', { id, messageId: `<${id}@x>`, date: hoursAgo(hours), ...from, ...fields }),
    async runFor(...kinds: string[]) {
      const off = Object.keys(KINDS).filter((kind) => !kinds.includes(kind.slice('qvl.'.length)));
      await app.api(saveAgentSettings, { policies: Object.fromEntries(off.map((kind) => [kind, 'off'])) });
      const before = new Set((await app.use(proposals).pending()).map(({ id }) => id));
      const ran = await app.api(runAgents, {});
      const error = ran.ok ? Object.values(ran.qvl.jobs).find((job) => job.error)?.error : ran.error;
      if (error) throw new Error(error);
      return (await app.use(proposals).pending()).filter(({ id }) => !before.has(id));
    },
  });
}
