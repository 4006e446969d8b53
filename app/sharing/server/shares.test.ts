import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { sharedRooms } from '../shared/share-routes.ts';

test('a shared view says whether it is the user’s own', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { installId: ownerInstallId } = await app.saveConfig({ userEmail: 'Me@harlow.example' });
  const owners = [{}, { guestRoom: true }, { ownerInstallId }, { ownerInstallId: 'there' }, { ownerInstallId: 'there', ownerEmail: 'ME@harlow.example' }];
  for (const [at, owner] of owners.entries()) await app.store.put('shared_room', { id: `r${at}`, ...owner });
  const answer = await app.api(sharedRooms, {});
  expect(answer.ok && answer.rooms.map(({ mine }) => mine)).toEqual([true, false, true, false, true]);
});
