import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { shareStamps } from './door.ts';
import { sharing } from './index.ts';

test('a note counts as shared while it is in any shared account, and is written only when that changes', async () => {
  const app = await startTestApp([sharing]);
  const stamp = (room: string, on: boolean): Promise<void> => app.use(shareStamps)._shareStampOrigin('note', 'n', room, on);
  await app.store.put('note', { id: 'n', text: 'Agreed' });
  await Promise.all([stamp('a', true), stamp('b', true)]);
  const version = app.store.tableVersion('note');
  await Promise.all([stamp('a', true), stamp('c', false)]);
  expect(app.store.tableVersion('note')).toBe(version);
  await stamp('a', false);
  expect(app.store.get('note', 'n')).toMatchObject({ sharedRoomIds: ['b'], sharedToRoom: true });
  await stamp('b', false);
  expect(app.store.get('note', 'n')).toMatchObject({ sharedRoomIds: [], sharedToRoom: false });
  await app.close();
});
