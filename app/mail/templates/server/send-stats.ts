import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { bare } from '#mail/inbox/shared/turns/threads.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { wentOut } from '#mail/mailbox/shared/message.ts';
import { genuineOpens } from '#outreach/tracking/shared/scanner-clicks.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';
import { type AllSendStats, type SendStats, sendStats } from '../shared/template.ts';

const sendFields = ['status', 'followupId', 'sequenceId', 'trackId', 'sentAt'] as const;
const trackFields = ['openCount', 'clickCount', 'clickSuspect', 'sentAt', 'firstOpenAt', 'lastOpenAt'] as const;

/** The ids of the app's own sends that a received mail answers. */
async function answeredSends({ use }: App): Promise<Set<string>> {
  const mails = await use(mailIndex).mails();
  const [asked, answered] = [new Set<string>(), new Set<string>()];
  await eachInSteps(mails, ({ dir, irt, gone }) => {
    if (dir === 'in' && irt && !gone) asked.add(bare(irt));
  });
  await eachInSteps(mails, ({ tbl, id, msgid }) => {
    if (tbl === 'email_send' && asked.has(bare(msgid))) answered.add(id);
  });
  return answered;
}

/** Opens and clicks by machines don't count. */
async function tally(app: App): Promise<AllSendStats> {
  const { store } = app;
  const [sends, tracks, answered] = await Promise.all([
    store.findLiteSoon('email_send', sendFields),
    store.findLiteSoon(tableName('email_track'), trackFields),
    answeredSends(app),
  ]);
  const trackById = new Map<unknown, (typeof tracks)[number]>();
  await eachInSteps(tracks, (track) => trackById.set(track.id, track));
  const [templates, sequences] = [new Map<string, SendStats>(), new Map<string, SendStats>()];
  await eachInSteps(sends, ({ id, status, followupId, sequenceId, trackId, sentAt }) => {
    const track = trackById.get(trackId);
    const countInto = (all: Map<string, SendStats>, key: string): void => {
      const stats = all.get(key) ?? { sent: 0, opened: 0, clicked: 0, replied: 0, lastSentAt: '' };
      all.set(key, stats);
      stats.sent++;
      if (genuineOpens(track as EmailTrack | undefined)) stats.opened++;
      if (Number(track?.clickCount) > 0 && !track?.clickSuspect) stats.clicked++;
      if (answered.has(id)) stats.replied++;
      if (String(sentAt ?? '') > stats.lastSentAt) stats.lastSentAt = String(sentAt);
    };
    if (!wentOut({ status })) return;
    if (followupId) countInto(templates, String(followupId));
    if (sequenceId) countInto(sequences, String(sequenceId));
  });
  return { templates: Object.fromEntries(templates), sequences: Object.fromEntries(sequences) };
}

export const answerSendStats: Answered = answer(sendStats, {}, async (_, app) => ({ ok: true, ...(await tally(app)) }));
