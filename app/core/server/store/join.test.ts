import { expect, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import type { ServerFeature } from '../feature.ts';
import { startTestApp } from '../testing.ts';

const deal = tableName('deal');

test('each feature shapes a write and hears of it in its turn, and none that fails stops the write or the next', async () => {
  const heard: string[] = [];
  const hears = (name: string, more: ServerFeature = {}): ServerFeature => ({
    ...more,
    beforeWrite: ({ record }) => void (record.shapedBy = `${record.shapedBy ?? ''}${name}`),
    onWrite: ({ record }) => void heard.push(`${name} ${record.id} ${record.shapedBy}`),
  });
  const fails: ServerFeature[] = [
    {
      beforeWrite: () => {
        throw new Error('no shape');
      },
      onWrite: () => {
        throw new Error('at once');
      },
    },
    { onWrite: () => Promise.reject(new Error('later')) },
  ];
  const app = await startTestApp([hears('a', { tables: { unaudited: ['queue'] } }), ...fails, hears('b')]);
  await app.saveConfig({ installId: 'install-ann', callerName: ' Ann ' });
  expect(await app.store.put(deal, { id: '1' })).toMatchObject({ shapedBy: 'ab', createdBy: 'Ann', createdByInstallId: 'install-ann' });
  await app.store.put(tableName('queue'), { id: 'q' });
  expect(heard).toEqual(['a 1 ab', 'b 1 ab']);
  await app.saveConfig({ userName: 'Ann Lee' });
  expect((await app.store.put(deal, { id: '2' })).createdBy).toBe('Ann Lee');
  await vi.waitFor(() => {
    for (const fault of ['no shape', 'at once', 'later']) expect(app.lines).toContain(`[store] a write hook failed: ${fault}`);
  });
  await app.close();
});
