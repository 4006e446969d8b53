import { expect, test } from 'vitest';
import { openStore } from '#core/server/store/open.ts';
import { tableName } from '#core/shared/records.ts';
import { request, type Route } from '#core/shared/route.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { startApp, type RunningApp } from './kit/app.ts';

const type = tableName('journey');

/** True once the server has acknowledged it; false when it died first. */
async function acknowledged<Sent>(app: RunningApp, route: Route<Sent, unknown>, sent: Sent): Promise<boolean> {
  const { path, body } = request(route, sent);
  const answer = await app.request(path, { method: route.method, ...(body && { body }) }).then(
    (reply) => reply.json(),
    () => undefined,
  );
  if (answer && !answer.ok) throw new Error(answer.error);
  return Boolean(answer);
}

test('every acknowledged write outlives a server that is killed without warning', async () => {
  await using app = await startApp();
  const kept = new Map<string, string>();
  let count = 0;
  let savedName = 0;
  while (kept.size < 10_000) {
    const killAt = Math.min(kept.size + 200 + Math.random() * 1500, 10_000);
    const writers = Array.from({ length: 16 }, async () => {
      for (;;) {
        const id = `write-${(count += 1)}`;
        if (!(await acknowledged(app, saveRecord, { type, record: { id, text: `${id} of ${killAt}` } }))) return;
        kept.set(id, `${id} of ${killAt}`);
        if (kept.size >= killAt) app.server.process.kill('SIGKILL');
      }
    });
    const saver = async (): Promise<void> => {
      for (let name = savedName + 1; await acknowledged(app, writeConfig, { userName: String(name) }); name += 1) savedName = name;
    };
    await Promise.all([...writers, saver()]);
    await app.restart();
  }
  const config = await (await app.request(readConfig.path)).json();
  expect(Number(config.userName)).toBeGreaterThanOrEqual(savedName);
  await app.server.stop();

  const store = openStore(app.dataDir);
  const stored = new Map(store.getAll(type).map((record) => [record.id, record['text']]));
  expect([...kept].filter(([id, text]) => stored.get(id) !== text)).toEqual([]);
  const audited = new Set(
    store
      .rawAll<{ id: string }>(`SELECT data ->> 'entityId' AS id FROM audit_log WHERE data ->> 'entityType' = 'journey'`)
      .map(({ id }) => id),
  );
  expect([...kept.keys()].filter((id) => !audited.has(id))).toEqual([]);
  expect(store.rawAll('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
  store.close();
});

test('thirty changes at once to one record, and to the configuration, all survive', async () => {
  await using app = await startApp();
  const fields = Array.from({ length: 30 }, (_, at) => ({ [`field${at}`]: `value ${at}` }));
  await Promise.all(fields.map((change) => acknowledged(app, saveRecord, { type, record: { id: 'one', ...change } })));
  await Promise.all(fields.map((change) => acknowledged(app, writeConfig, change)));
  const all = Object.assign({}, ...fields);
  expect(await (await app.request(readConfig.path)).json()).toMatchObject(all);
  await app.server.stop();
  const store = openStore(app.dataDir);
  expect(store.get(type, 'one')).toMatchObject(all);
  store.close();
});
