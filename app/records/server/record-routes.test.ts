import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { records } from './index.ts';

test('a record of any type is made, changed field by field, and read alone or with its kind', async () => {
  const app = await startTestApp([records]);
  const ask = async (path: string, record?: object): Promise<{ id: string }> =>
    (await app.request(`/api/entity/${path}`, record && { method: 'POST', body: JSON.stringify({ record }) })).json() as Promise<{ id: string }>;
  const { id } = await ask('boat', { name: 'Marsvik II', berths: 4 });
  await ask('boat', { id, berths: 6 });
  expect(await ask(`boat/${id}`)).toMatchObject({ ok: true, record: { id, name: 'Marsvik II', berths: 6 } });
  expect(await ask('boat')).toMatchObject({ ok: true, records: [{ id }] });
  expect(await ask('quay')).toEqual({ ok: true, records: [] });
  expect([await ask('boat/none'), await ask('Boat;drop')]).toMatchObject([{ ok: false }, { ok: false }]);
  await app.close();
});
