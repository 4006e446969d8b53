import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { roomInbox } from '../shared/room-inbox.ts';
import { longestAnswer } from '../shared/threads.ts';
import {
  answerQuestion,
  archiveZone,
  deleteAct,
  deleteZone,
  markZoneSeen,
  pullZone,
  replyInZone,
  resetLinks,
  unpublishZone,
  zoneList,
} from '../shared/zone.ts';
import { publishAnswer, removeAct, reply } from './activity/conversation.ts';
import { newestAt } from './activity/pull.ts';
import { publishing, rooms, zoneActivity, zoneDesk } from './door.ts';
import { ownZone, zoneOn } from './publishing.ts';

/** How long the list waits for a slow service; what comes later reaches the windows as any write does. */
const syncPatienceMs = 4000;
const id = z.string();
const text = z.string().optional();
const isoNow = (app: App): string => new Date(app.now()).toISOString();

/** What the owner has answered is no news to them any more. */
async function noteReplied(app: App, zoneId: string, at: string): Promise<void> {
  const { repliedTo = [] } = zoneOn(app, zoneId);
  await app.store.patch('prospect_room', zoneId, { repliedTo: [...new Set([...repliedTo, at])] });
}

export const answerZones: Answered[] = [
  answer(zoneList, { sync: z.string().optional() }, async ({ sync }, app) => {
    if (sync) await Promise.race([app.use(zoneActivity)._bzActivitySweep(), wait(syncPatienceMs, undefined, { ref: false })]);
    return { ok: true, rooms: await app.use(zoneDesk).rows() };
  }),
  answer(roomInbox, { roomId: text, only: z.literal('new').optional(), replies: text }, async ({ roomId, only, replies }, app) => {
    const desk = app.use(zoneDesk);
    const [rows, events] = await Promise.all([desk.rows(), replies ? desk.conversation() : desk.events()]);
    const sum = (key: 'unanswered' | 'newCount'): number => rows.reduce((total, row) => total + row[key], 0);
    const items = events.filter((event) => (!roomId || event.roomId === roomId) && (!only || (event.isNew && event.kind !== 'view')));
    return { ok: true, unanswered: sum('unanswered'), newCount: sum('newCount'), items };
  }),
  answer(pullZone, { id }, async (zone, app) => {
    const merged = await app.use(zoneActivity)._roomPullMerge(app.loadConfig(), zone);
    return merged.ok ? { ok: true, activity: merged.activity } : merged;
  }),
  answer(markZoneSeen, { id }, async (sent, app) => {
    const { activity, seenUntil } = zoneOn(app, sent.id);
    await app.store.patch('prospect_room', sent.id, {
      ownerSeenAt: isoNow(app),
      seenUntil: newestAt(activity, seenUntil),
      repliedTo: undefined,
    });
    return { ok: true };
  }),
  answer(archiveZone, { id, on: z.boolean() }, async (sent, app) => {
    const archivedAt = sent.on ? isoNow(app) : '';
    await app.store.patch('prospect_room', zoneOn(app, sent.id).id, { archivedAt: archivedAt || undefined });
    return { ok: true, archivedAt };
  }),
  answer(unpublishZone, { id }, async (sent, app) => {
    const { error } = await app.use(publishing).unpublish(sent.id);
    return error ? { ok: false, error: `${error} The page is still up, and goes down as soon as the service answers.` } : { ok: true };
  }),
  answer(deleteZone, { id }, async (sent, app) => ({ ok: true, remoteRemoved: !(await app.use(publishing).remove(sent.id)).error })),
  answer(
    answerQuestion,
    {
      id,
      at: z.string(),
      a: z.string().trim().max(longestAnswer, `An answer has at most ${longestAnswer} characters.`),
      first: z.boolean().optional(),
    },
    async (sent, app) => {
      await publishAnswer(app, sent.id, sent.at, sent.a, sent.first);
      if (sent.a) await noteReplied(app, sent.id, sent.at);
      return { ok: true };
    },
  ),
  answer(
    replyInZone,
    { id, text: z.string().trim().min(1, 'Write something first.').max(4000), at: z.string().optional() },
    async (sent, app) => {
      const name = await reply(app, sent.id, sent.text, sent.at);
      if (sent.at) await noteReplied(app, sent.id, sent.at);
      return { ok: true, name };
    },
  ),
  answer(deleteAct, { id, at: z.string(), withAnswers: z.boolean().optional() }, async (sent, app) => ({
    ok: true,
    staysThere: await removeAct(app, sent.id, sent.at, sent.withAnswers === true),
  })),
  answer(resetLinks, { id, refs: z.array(z.string()).optional() }, async ({ id: zoneId, refs }, app) => {
    const config = app.loadConfig();
    const zone = ownZone(app, zoneId);
    const { reset } = await app.use(rooms)._roomFnCall(config, { op: 'roomLinkReset', room: zone.roomToken, refs });
    await app.use(zoneActivity)._roomPullMerge(config, zone);
    return { ok: true, reset };
  }),
];
