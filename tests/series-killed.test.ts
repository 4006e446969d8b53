import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('killed at any moment of a pass, the app sends each mail of a zone’s series once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-series-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') };
  await using app = await startApp({ environment });
  const post = async (path: string, body: object): Promise<Record<string, unknown>> =>
    (await (await app.request(path, { method: 'POST', body: JSON.stringify(body) })).json()) as Record<string, unknown>;

  const arrived: string[] = [];
  let trap: { moment: string; sprung(): void } | undefined;
  const survives = (moment: string): boolean => {
    if (trap?.moment !== moment) return true;
    app.server.process.kill('SIGKILL');
    trap.sprung();
    trap = undefined;
    return false;
  };
  const smtp = await startSmtp('elin@quill.example', {
    onConnect: (_, done) => done(survives('connecting') ? null : new Error('gone')),
    onRcptTo: (_to, _session, done) => done(survives('naming the recipient') ? null : new Error('gone')),
    async onData(stream, { envelope }, done) {
      await buffer(stream);
      arrived.push(envelope.rcptTo[0]!.address);
      survives('after the last byte');
      done();
    },
  });
  onTestFinished(async () => {
    await smtp.close();
    rmSync(folder, { recursive: true });
  });
  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  const email = 'elin@quill.example';
  await post('/api/config', { ...smtp.settings, userEmail: email, appToken: world.cloud.callers.issue({ email, installId }) });

  const people = ['ann', 'ben', 'cy', 'di'];
  await post('/api/entity/company', { record: { id: 'Comp-1', companyName: 'Marsvik Seafood' } });
  const contacts = people.map((id) => ({ id, name: `${id} Holm`, email: `${id}@marsvik.example` }));
  const blocks = [{ id: 'b1', kind: 'overview', title: 'Overview', body: 'Coldline watches every cold room.' }];
  const { id } = await post('/api/room/publish', { entityId: 'Comp-1', title: 'The cold room', contacts, blocks });
  expect(id).toBeTruthy();
  expect(await post('/api/room/campaign/start', { id })).toMatchObject({ ok: true });
  expect(await post('/api/room/campaign/approve', { id, all: true })).toMatchObject({ ok: true });

  for (const moment of ['connecting', 'naming the recipient', 'after the last byte']) {
    const killed = new Promise<void>((sprung) => (trap = { moment, sprung }));
    void post('/api/room/campaign/tick', {}).catch(() => {});
    await killed;
    await app.restart();
  }
  // Whatever was taken just as the app died can't be known to have gone, and is not sent again.
  await expect
    .poll(async () => (await post('/api/room/campaign/tick', {}).catch(() => ({}))) && arrived.toSorted(), { timeout: 60_000 })
    .toEqual(people.map((one) => `${one}@marsvik.example`));
  await post('/api/room/campaign/tick', {});
  expect(arrived).toHaveLength(people.length);
});
