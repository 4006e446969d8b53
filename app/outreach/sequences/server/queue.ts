import { notes } from '#book/notes/server/door.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import type { App } from '#core/server/app.ts';
import { callerWindow } from '#core/server/caller-mark.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import { newId } from '#core/shared/records.ts';
import { hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import type { StopRules } from '../shared/sequence.ts';
import { eventMail, type SendQueue } from './door.ts';
import { leaveWhenDone, noteFinish } from './worker/file-sent.ts';

const isEventNews = ({ kind }: ScheduledEmail): boolean => kind === 'event_notice';

/** Whether a row's sequence goes on where this rule would end it. Guests hear in any case that their event has moved. */
export function goesOn({ store }: App, row: ScheduledEmail, rule: keyof StopRules): boolean {
  return isEventNews(row) || store.get('sequence', row.sequenceId ?? '')?.enrollRules?.[rule] === false;
}

/** The rule of a sequence by which it goes on or not, for a status or a reason to hold it. */
export const ruleFor = (reason: string): keyof StopRules | undefined =>
  reason === 'replied' ? 'stopOnReply' : reason === 'call booked' ? 'stopOnCallBooked' : undefined;

export function makeSendQueue(app: App): SendQueue {
  const { store } = app;
  const now = (): string => new Date(app.now()).toISOString();

  const change: SendQueue['change'] = async (id, from, fields) => {
    const row = store.get('scheduled_email', id);
    if (!row) return null;
    const { ifUnsent } = row;
    if (hasStatus(row, from)) {
      const comesBack = row.status === 'processing' && fields.status === 'pending';
      return store.patch('scheduled_email', id, { ...fields, ...(ifUnsent && { ...(comesBack && ifUnsent), ifUnsent: undefined }) });
    }
    if (row.status !== 'processing') return null;
    const stops = hasStatus(fields, ['cancelled', 'paused']) && from.includes('pending') && ifUnsent?.status !== 'cancelled';
    const goesOnAgain = fields.status === 'pending' && ifUnsent && from.some((status) => status === ifUnsent.status);
    if (stops || goesOnAgain) await store.patch('scheduled_email', id, { ifUnsent: stops ? fields : undefined });
    return null;
  };

  const cancel: SendQueue['cancel'] = async (rows, cancelReason) => {
    let cancelled = 0;
    for (const { id } of rows) {
      await pause();
      if (await change(id, ['pending', 'paused', 'handed'], { status: 'cancelled', cancelledAt: now(), cancelReason })) cancelled += 1;
    }
    return cancelled;
  };

  return {
    change,
    cancel,
    async endSteps(rows, reason) {
      const cancelled = await cancel(rows, reason);
      const runs = new Map(rows.map((row) => [`${row.contactId} ${row.sequenceId}`, row]));
      for (const row of runs.values()) {
        await pause();
        await leaveWhenDone(app, row);
      }
      return cancelled;
    },
    add: ({ id = newId('Sch-', 5), ...row }) => store.put('scheduled_email', { id, status: 'pending', ...row }),
    async endTasks(rows) {
      for (const { taskId = '' } of rows) {
        const task = taskId ? store.get('activity', taskId) : null;
        if (task && !isOver(task)) await store.patch('activity', taskId, { status: 'cancelled', cancelledAt: now() }, { actor: 'system' });
      }
    },
    cancelStepsFor: async (contactId, reason) =>
      contactId ? cancel(await store.find('scheduled_email', { contactId, status: 'pending' }), reason) : 0,
    async _engPauseSequence({ type, rec }, reason) {
      if (type !== 'contact' && type !== 'lead') return 0;
      const pauseReason = reason || 'replied';
      const rule = ruleFor(pauseReason);
      let held = 0;
      for (const row of await store.find('scheduled_email', { contactId: rec.id })) {
        // A guest who is away today, or answers, still comes to the event.
        if (rule ? goesOn(app, row, rule) : row.anchor || isEventNews(row)) continue;
        if (type === 'lead' && (row.eventId || store.get('sequence', row.sequenceId ?? '')?.eventId)) continue;
        // Whoever answered while they were on hold gets no more when the hold ends.
        if (row.pauseReason === 'paused') await change(row.id, ['paused'], { pauseReason });
        if (await change(row.id, ['pending'], { status: 'paused', pausedAt: now(), pauseReason })) held += 1;
      }
      const text = `Sequence paused (${pauseReason}): ${counted(held, 'pending send')} held — resume from the Scheduled queue`;
      if (held) await app.use(notes).addNoteToEntity(type, rec.id, { text, kind: 'sequence_pause', system: true });
      return held;
    },
  };
}

/** Hears of every write of the queue, which has no audit and so no write hook: it tells the windows, and the cloud's queue. */
export const queueWatch: Service<(row: ScheduledEmail, stored: ScheduledEmail | undefined) => void> = service('the watch over the queue');

const noticeMs = 600;

export function makeQueueWatch(app: App): (row: ScheduledEmail, stored: ScheduledEmail | undefined) => void {
  let news: { writes: number; by: string } | undefined;
  function tellWindows(): void {
    const { writes, by } = news!;
    news = undefined;
    app.broadcast({ type: 'data', tables: { scheduled_email: writes }, ...(by && { by: { scheduled_email: by } }) });
  }
  return (row, stored) => {
    const by = callerWindow();
    if (!news) app.after('the news of the queue', noticeMs, tellWindows);
    news = { writes: (news?.writes ?? 0) + 1, by: !news || news.by === by ? by : '' };
    if (stored?.status !== 'handed') return;
    if (row.status === 'sent') app.after('the end of a sequence', 0, () => noteFinish(app, row));
    else if (row.status !== 'handed') app.after('taking an email back from the cloud', 0, () => app.use(eventMail).leftHanded(row, stored));
  };
}
