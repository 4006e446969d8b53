import { expect, test, vi } from 'vitest';
import { features } from '#features.server.ts';
import { shareKeys, transport } from '#team/sharing/server/door.ts';
import { addPeople } from '#team/sharing/shared/share-routes.ts';
import { teammates } from '#team/sync/server/door.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { createRoom, getRoom, saveGoals } from '../shared/sales-room.ts';
import { keepOwnCards } from './sales-rooms.ts';

test('the board follows each member’s latest numbers, under the name of who sent them, and every member sees it', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'eve@nib.example']);
  const [ann, ben, eve] = world.installs;
  for (const app of world.installs) await app.use(shareKeys)._e2eEnsureKeys();
  for (const app of world.installs) await app.use(shareKeys).publish();
  const members = [{ email: 'Ben@quill.example', name: 'Ben' }];
  const made = await ann.api(createRoom, { title: 'Q3 sprint', members, winnerLabel: 'Champion', loserLabel: 'Buys coffee' });
  const roomId = made.ok ? made.room.id : '';
  const report = async (app: typeof ann, deals: number, more: object = {}): Promise<void> => {
    const card = { name: 'Somebody', email: 'ann@quill.example', avatar: 'javascript:1', points: 1e9, metrics: { dealsWon: deals } };
    const own = { toEmail: 'ann@quill.example', fromEmail: '', id: `tstat_${deals}${app.port}` };
    await app.use(transport).shareHubPush({ kind: 'team_stats', roomId, scorecard: card, ...own, ...more });
    await ann.use(transport).takeIn({ fresh: true });
  };
  const board = async (app: typeof ann): Promise<unknown> => {
    const answer = await app.api(getRoom, { roomId, again: true });
    return answer.ok ? answer.leaderboard.cards.map(({ email, points, avatar }) => [email, points, avatar]) : answer;
  };
  for (const deals of [1, 3, 2]) await report(ben, deals);
  await report(eve, 9);
  expect(await board(ann)).toEqual([['ben@quill.example', 200, '']]);
  await ben.use(transport).takeIn({ fresh: true });
  expect(await board(ben)).toEqual([['ben@quill.example', 200, '']]);
  const lastQuarter = { name: 'Ben', metrics: { dealsWon: 2, revenueYTD: 900 }, quarterEnd: Date.now() - 1, yearEnd: Date.now() + 9e6 };
  await report(ben, 2, { scorecard: lastQuarter });
  expect(await ann.api(getRoom, { roomId, again: true })).toMatchObject({
    leaderboard: { cards: [{ awaited: true, points: 0, metrics: { revenueYTD: 900 } }], totals: { dealsWon: 0 } },
  });
  await report(ben, 2);
  // The manager's own numbers come by themselves, and under the address by which the page knows them.
  await ann.saveConfig({ userEmail: 'Ann@Quill.example' });
  await keepOwnCards(ann);
  await ben.use(transport).takeIn({ fresh: true });
  expect(await board(ben)).toEqual([
    ['ben@quill.example', 200, ''],
    ['ann@quill.example', 0, ''],
  ]);

  expect(await ben.api(saveGoals, { roomId, goals: { dealsWon: 5 } })).toMatchObject({ ok: false });
  expect(await ann.api(saveGoals, { roomId, goals: { dealsWon: 5 } })).toMatchObject({ ok: true, room: { goals: { dealsWon: 5 } } });
  expect(await eve.api(getRoom, { roomId })).toMatchObject({ ok: false });
  await ben.use(transport).takeIn({ fresh: true });
  // Somebody who joins the team later joins its room as well.
  expect(await ann.api(addPeople, { roomId, people: [{ email: 'eve@nib.example', name: 'Eve' }] })).toMatchObject({
    added: [{ name: 'Eve' }],
  });
  await eve.use(transport).takeIn({ fresh: true });
  expect(await eve.api(getRoom, { roomId, again: true })).toMatchObject({ room: { goals: { dealsWon: 5 } } });
  vi.spyOn(ann.use(teammates), 'hasLeft').mockImplementation((address) => address === 'ben@quill.example');
  expect(await ann.api(saveGoals, { roomId, goals: { dealsWon: 7 } })).toMatchObject({ ok: true });
  await ben.use(transport).takeIn({ fresh: true });
  expect(await ben.api(getRoom, { roomId })).toMatchObject({ room: { goals: { dealsWon: 5 } } });
});
