import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import type { Cloud } from '../services/cloud/cloud.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp, type RunningApp } from './kit/app.ts';

const [annAt, benAt] = ['ann@quill.example', 'ben@harbor.example'];

const post = async (app: RunningApp, path: string, sent: object): Promise<Record<string, unknown>> =>
  (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json();

/** A whole app that is verified for its address and has published its key. */
async function install(cloud: Cloud, email: string, companies?: number): Promise<RunningApp> {
  const app = await startApp({ companies, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: cloud.address } });
  const { installId } = await (await app.request('/api/config')).json();
  await post(app, '/api/config', { userEmail: email, appToken: cloud.callers.issue({ email, installId }) });
  await app.request('/api/share/inbox');
  return app;
}

test('a note that is typed in a shared account appears in a window of the other install', async () => {
  await using world = await startWorld([], []);
  await using ann = await install(world.cloud, annAt, 5);
  await using ben = await install(world.cloud, benAt);
  const recipientMeta = [{ id: `invite:${benAt}`, label: 'Ben', email: benAt, name: 'Ben', invite: false }];
  const share = { rootType: 'company', rootId: 'company-1', includeContactIds: [], recipientContactIds: [], message: '', draft: false };
  const { roomId } = await post(ann, '/api/shared/room/create', { ...share, recipientMeta });
  await ben.request('/api/share/inbox');
  expect(await post(ben, '/api/shared/room/accept', { roomId, copyToOwn: true, merge: true })).toMatchObject({ ok: true });

  const [writer, reader] = await Promise.all([ann.open(), ben.open()]);
  for (const page of [writer, reader]) await page.evaluate(`_saOpenRoom('${roomId}')`);
  await writer.locator(`#rmNoteBox_${roomId}`).fill('The second hall opens in May');
  await writer.getByRole('button', { name: 'Save note' }).click();
  await writer
    .getByRole('dialog')
    .getByRole('button', { name: /^Share/ })
    .first()
    .click();
  // The other install looks for news now and then; on a busy machine that may take longer than anybody waits here.
  const arrived = async (): Promise<number> => {
    await ben.request('/api/share/inbox');
    return reader.getByText('The second hall opens in May').count();
  };
  await expect.poll(arrived).toBeGreaterThan(0);
  expect(JSON.stringify(world.cloud.db.prepare('SELECT * FROM transport_records').all())).not.toContain('second hall');
});

test('a receiver that is killed in the middle of a batch holds every share once after its restart', async () => {
  await using world = await startWorld([], []);
  await using ann = await install(world.cloud, annAt);
  await using ben = await install(world.cloud, benAt);
  await ben.server.stop();
  const names = Array.from({ length: 120 }, (_, at) => `Firm ${at}`);
  for (const name of names)
    await post(ann, '/api/share/create', { toEmail: benAt, entityType: 'company', entityId: name, entityLabel: name, payload: { name } });

  function countOf(table: string): number {
    const db = new Database(join(ben.dataDir, 'out/storage/zovira.db'), { readonly: true });
    const exists = db.prepare('SELECT 1 FROM sqlite_master WHERE name = ?').get(table);
    const count = exists ? (db.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number) : 0;
    db.close();
    return count;
  }
  await ben.restart();
  while (!countOf('shared_with_me')) await sleep(1);
  ben.server.process.kill('SIGKILL');
  await ben.restart();
  const { items } = await (await ben.request('/api/share/inbox')).json();
  expect(items.map(({ entityLabel }: { entityLabel: string }) => entityLabel).sort()).toEqual(names.toSorted());
  expect(countOf('shared_update')).toBe(names.length);
});
