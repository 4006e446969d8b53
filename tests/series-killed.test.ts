import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { startKillingSmtp } from './kit/killing-smtp.ts';

test('killed at any moment of a pass, the app sends each mail of a zone’s series once', async () => {
  const email = 'elin@quill.example';
  const smtp = await startKillingSmtp(email);
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, ...smtp.environment };
  await using app = await startApp({ environment });
  const post = async (path: string, body: object): Promise<Record<string, unknown>> =>
    (await (await app.request(path, { method: 'POST', body: JSON.stringify(body) })).json()) as Record<string, unknown>;

  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  await post('/api/config', { ...smtp.settings, userEmail: email, appToken: world.cloud.callers.issue({ email, installId }) });

  const people = ['ann', 'ben', 'cy', 'di'];
  await post('/api/entity/company', { record: { id: 'Comp-1', companyName: 'Marsvik Seafood' } });
  const contacts = people.map((id) => ({ id, name: `${id} Holm`, email: `${id}@marsvik.example` }));
  const blocks = [{ id: 'b1', kind: 'overview', title: 'Overview', body: 'Coldline watches every cold room.' }];
  const { id } = await post('/api/room/publish', { entityId: 'Comp-1', title: 'The cold room', contacts, blocks });
  expect(id).toBeTruthy();
  expect(await post('/api/room/campaign/start', { id })).toMatchObject({ ok: true });
  expect(await post('/api/room/campaign/approve', { id, all: true })).toMatchObject({ ok: true });

  for (const moment of ['connecting', 'naming the recipient', 'after the last byte'] as const) {
    const killed = smtp.killAt(moment, () => app.server.process.kill('SIGKILL'));
    void post('/api/room/campaign/tick', {}).catch(() => {});
    await killed;
    await app.restart();
  }
  // Whatever was taken just as the app died can't be known to have gone, and is not sent again.
  await expect
    .poll(async () => (await post('/api/room/campaign/tick', {}).catch(() => ({}))) && smtp.arrived.toSorted(), { timeout: 60_000 })
    .toEqual(people.map((one) => `${one}@marsvik.example`));
  await post('/api/room/campaign/tick', {});
  expect(smtp.arrived).toHaveLength(people.length);
});
