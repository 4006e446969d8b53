import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { computeScorecard } from '#team/dashboard/server/door.ts';
import { _teamLeaderboard, pointsOf, type Scorecard } from '#team/dashboard/shared/scorecard.ts';
import { sharedRoomDesk, type TransportKind } from '#team/sharing/server/door.ts';
import { isStopped } from '#team/sharing/shared/room-rules.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { teamStats } from '#team/usage/server/door.ts';
import { _telemetryOn } from '#team/usage/shared/config.ts';
import { createRoom, getRoom, saveGoals, saveRoomSettings } from '../shared/sales-room.ts';

const mostMembers = 100;

function roomOf(app: App, roomId: string): SharedRoom {
  const room = app.use(sharedRoomDesk).live(roomId);
  if (room.rootType !== 'team') throw new Refusal('That is no Sales Room.');
  return room;
}
function manages({ loadConfig }: App, { managerInstallId }: SharedRoom): boolean {
  return Boolean(managerInstallId) && managerInstallId === loadConfig().installId;
}

/** Changes the room as it is now, and shares it with every member. */
async function changed(app: App, roomId: string, change: (room: SharedRoom) => Partial<SharedRoom>): Promise<SharedRoom> {
  const room = roomOf(app, roomId);
  if (!manages(app, room)) throw new Refusal('Only the manager of this Sales Room can change it.');
  const written = await app.store.patch('shared_room', roomId, change(room));
  await app.use(sharedRoomDesk).sendWhole(roomId);
  return written ?? room;
}

/** Puts a member's latest numbers on the board; what is as it was is not sent again. */
async function fold(app: App, roomId: string, member: string, card: Scorecard): Promise<void> {
  const known = roomOf(app, roomId).scoreboard?.[member];
  if (JSON.stringify(known) === JSON.stringify(card)) return;
  await changed(app, roomId, ({ scoreboard }) => ({ scoreboard: { ...scoreboard, [member]: card } }));
}

const picture = z
  .string()
  .max(60_000)
  .regex(/^(?:data:image\/(?:jpeg|png|webp);base64,[\w+/=]+)?$/);
const scorecard = z.object({
  name: z.string().transform((name) => name.trim().slice(0, 90)),
  avatar: picture.catch(''),
  metrics: z.record(z.string().max(40), z.number().finite()),
  quarterEnd: z.number().optional(),
  yearEnd: z.number().optional(),
});

/** A card counts for whoever the relay says sent it, and its points are what its numbers are worth. */
export const scorecards: TransportKind = {
  async take(record, app) {
    const [from, room] = [plainAddress(record.fromEmail), app.store.get('shared_room', record.roomId ?? '')];
    const isMember = room?.collaborators?.some(({ email }) => plainAddress(email) === from);
    const card = scorecard.safeParse(record['scorecard']).data;
    if (!room || room.deleted || room.rootType !== 'team' || !manages(app, room) || !isMember || !card)
      return app.log(`[team_stats] a scorecard from ${from || 'someone'} was dropped`);
    await fold(app, room.id, from, { ...card, email: from, points: pointsOf(card.metrics) });
  },
};

async function foldOwn(app: App, rooms: readonly SharedRoom[]): Promise<void> {
  const card = rooms.length ? await app.use(computeScorecard)() : null;
  const email = plainAddress(card?.email);
  if (card) for (const { id } of rooms) await fold(app, id, email, { ...card, email });
}

/** The members see how their manager does also while the manager doesn't look at the board. */
export async function keepOwnCards(app: App): Promise<void> {
  if (!_telemetryOn(app.loadConfig())) return;
  const rooms = await app.store.find('shared_room', { rootType: 'team' });
  await foldOwn(
    app,
    rooms.filter((room) => !isStopped(room) && manages(app, room)),
  );
}

/** The viewer's numbers go to the board: their own install folds them, or the manager's does. Nobody waits for it. */
async function bringOwn(app: App, room: SharedRoom): Promise<void> {
  try {
    if (!manages(app, room)) return void (await app.use(teamStats).pushTeamStats());
    await foldOwn(app, [room]);
  } catch (error) {
    app.log(`[team_stats] the own scorecard did not reach the board: ${reasonOf(error)}`);
  }
}

const label = z.string().trim().max(80);
const amounts = z.record(z.string(), z.number().nonnegative());
const ofRoom = { roomId: z.string().min(1) };

export const salesRoomRoutes: Answered[] = [
  answer(
    createRoom,
    {
      title: z.string().trim().max(120),
      members: z.array(z.object({ email: z.string(), name: z.string() })).max(mostMembers),
      winnerLabel: label,
      loserLabel: label,
    },
    async ({ title, members, winnerLabel, loserLabel }, app) => {
      if (!title) throw new Refusal('Give the Sales Room a name.');
      const config = app.loadConfig();
      const [me, installId] = [plainAddress(config.userEmail), config.installId];
      if (!me) throw new Refusal('Enter your email address under Settings → My Info first.');
      const people = new Map(members.map(({ email, name }) => [plainAddress(email), name]));
      people.delete(me);
      const room = await app.store.put('shared_room', {
        id: newId('team_', 12),
        rootType: 'team',
        title,
        winnerLabel,
        loserLabel,
        collaborators: [{ email: me, name: ownName(config) }, ...[...people].map(([email, name]) => ({ email, name }))],
        ownerEmail: me,
        ownerName: ownName(config),
        managerEmail: me,
        ...(installId && { ownerInstallId: installId, managerInstallId: installId }),
      });
      await app.use(sharedRoomDesk).sendWhole(room.id);
      return { ok: true, room };
    },
  ),
  answer(getRoom, { ...ofRoom, again: z.stringbool().optional() }, ({ roomId, again }, app) => {
    const room = roomOf(app, roomId);
    if (!again) void bringOwn(app, room);
    return {
      ok: true,
      room,
      leaderboard: _teamLeaderboard(room, app.now()),
      iManage: manages(app, room),
      me: plainAddress(app.loadConfig().userEmail),
    };
  }),
  answer(saveGoals, { ...ofRoom, goals: z.record(z.string().max(40), z.int().positive()) }, async ({ roomId, goals }, app) => {
    return { ok: true, room: await changed(app, roomId, () => ({ goals })) };
  }),
  answer(
    saveRoomSettings,
    {
      ...ofRoom,
      title: z.string().trim().min(1).max(120).optional(),
      winnerLabel: label.optional(),
      loserLabel: label.optional(),
      quotaQ: amounts.optional(),
      quotaA: amounts.optional(),
      rewards: z
        .array(z.object({ threshold: z.number().nonnegative(), reward: z.string().trim().min(1).max(200) }))
        .max(50)
        .optional(),
      fiscalStartMonth: z.int().min(1).max(12).optional(),
    },
    async ({ roomId, ...settings }, app) => {
      const given = onlyGiven(settings);
      return { ok: true, room: await changed(app, roomId, () => given) };
    },
  ),
];
