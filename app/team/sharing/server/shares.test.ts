import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { ownedRecord, sharedRooms } from '../shared/share-routes.ts';

test('a shared view says whether it is the user’s own', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { installId: ownerInstallId } = await app.saveConfig({ userEmail: 'Me@harlow.example' });
  const owners = [
    {},
    { guestRoom: true },
    { ownerInstallId },
    { ownerInstallId: 'there' },
    { ownerInstallId: 'there', ownerEmail: 'ME@harlow.example' },
  ];
  for (const [at, owner] of owners.entries()) await app.store.put('shared_room', { id: `r${at}`, ...owner });
  const answer = await app.api(sharedRooms, {});
  expect(answer.ok && answer.rooms.map(({ mine }) => mine)).toEqual([true, false, true, false, true]);
});

test('a view finds the user’s own record: where it came from, the copy made of it, or one of the same name', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('company', { id: 'named', companyName: 'Marsvik, AS' });
  await store.put('lead', { id: 'lead', firstName: 'Zoë', lastName: 'Berg' });
  await store.put('company', { id: 'copy', companyName: 'Other', sharedFromRoom: 'r2' } as never);
  for (const room of [
    { id: 'r1', rootOriginId: 'copy' },
    { id: 'r2', title: 'marsvik as' },
    { id: 'r3', rootLabel: 'marsvik as' },
    { id: 'r4', title: '-' },
    { id: 'r5', title: 'Zoë Berg', rootType: 'lead' },
  ])
    await store.put('shared_room', room);
  const found = async (roomId: string): Promise<string | undefined> => {
    const answer = await app.api(ownedRecord, { roomId });
    return answer.ok ? answer.owned?.id : answer.error;
  };
  expect(await app.api(ownedRecord, { roomId: 'r5' })).toMatchObject({ owned: { id: 'lead', name: 'Zoë Berg' } });
  expect([await found('r1'), await found('r2'), await found('r3'), await found('r4'), await found('none')]).toEqual([
    'copy',
    'copy',
    'named',
    undefined,
    undefined,
  ]);
});
