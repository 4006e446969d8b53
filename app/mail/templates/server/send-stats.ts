import type { App } from '#core/server/app.ts';
import { answer, type Answered, service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { sendOutcomes, type SendOutcome } from '#insight/reports/server/door.ts';
import { bare } from '#mail/inbox/shared/turns/threads.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { type Email, wentOut } from '#mail/mailbox/shared/message.ts';
import { isWritten } from '#outreach/tracking/shared/replies.ts';
import { type AllSendStats, type SendStats, sendStats } from '../shared/template.ts';

const answerFields = ['subject', 'mailClass', 'isBounce', 'inReplyTo'] as const;
const sendFields = ['status', 'followupId', 'sequenceId', 'trackId', 'sentAt', 'syncedFromInstall'] as const;

/** The ids of the app's own sends that somebody answered; an absence note and a failure report name the mail they are about too. */
async function answeredSends({ store, use }: App): Promise<Set<string>> {
  const [mails, received] = await Promise.all([use(mailIndex).mails(), store.findLiteSoon('email', answerFields)]);
  const [automatic, asked, answered] = [new Set<string>(), new Set<string>(), new Set<string>()];
  await eachInSteps(received, (mail) => void ((mail as Email).inReplyTo && !isWritten(mail as Email) && automatic.add(mail.id)));
  await eachInSteps(mails, ({ id, dir, irt, gone }) => {
    if (dir === 'in' && irt && !gone && !automatic.has(id)) asked.add(bare(irt));
  });
  await eachInSteps(mails, ({ tbl, id, msgid }) => {
    if (tbl === 'email_send' && asked.has(bare(msgid))) answered.add(id);
  });
  return answered;
}

/** As the analysis of sent mail has it; of a mail that was not tracked only an answer is known. */
async function tally(app: App): Promise<AllSendStats> {
  const { store } = app;
  const [sends, outcomes, answered] = await Promise.all([
    store.findLiteSoon('email_send', sendFields),
    app.use(sendOutcomes)(),
    answeredSends(app),
  ]);
  const outcomeOf = new Map<unknown, SendOutcome>();
  await eachInSteps(outcomes, (outcome) => outcomeOf.set(outcome.id, outcome));
  const [templates, sequences] = [new Map<string, SendStats>(), new Map<string, SendStats>()];
  await eachInSteps(sends, ({ id, status, followupId, sequenceId, trackId, sentAt, syncedFromInstall }) => {
    const outcome = outcomeOf.get(trackId);
    const countInto = (all: Map<string, SendStats>, key: string): void => {
      const stats = all.get(key) ?? { sent: 0, opened: 0, clicked: 0, replied: 0, lastSentAt: '' };
      all.set(key, stats);
      stats.sent++;
      if (outcome?.opened) stats.opened++;
      if (outcome?.clicked) stats.clicked++;
      if (outcome ? outcome.replied : answered.has(id)) stats.replied++;
      if (String(sentAt ?? '') > stats.lastSentAt) stats.lastSentAt = String(sentAt);
    };
    if (syncedFromInstall || !wentOut({ status })) return;
    if (followupId) countInto(templates, String(followupId));
    if (sequenceId) countInto(sequences, String(sequenceId));
  });
  return { templates: Object.fromEntries(templates), sequences: Object.fromEntries(sequences) };
}

/** What became of the mails of each template and sequence; counted again once a mail or an opening was written. */
export const sendTally: Service<() => Promise<AllSendStats>> = service('what became of the mails of templates');

export function makeSendTally(app: App): () => Promise<AllSendStats> {
  const version = (): string => (['email', 'email_send', 'email_track'] as const).map((table) => app.store.tableVersion(table)).join('.');
  return keptBy(app, 'mails of templates', version, () => tally(app));
}

export const answerSendStats: Answered = answer(sendStats, {}, async (_, { use }) => ({ ok: true, ...(await use(sendTally)()) }));
