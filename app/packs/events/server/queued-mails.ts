/** What an event has queued follows it: to another day or time, into a pause while it is called off, and out of it. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { counted } from '#core/shared/counted.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { sequenceOf } from '#book/contacts/shared/outreach.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _evAnchorMs } from '#outreach/sequences/shared/event-times.ts';
import { minuteMs } from '#outreach/sequences/shared/schedule.ts';
import { hasStatus, type ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { _evDateOf } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, isCalledOff, registrationState, sequencesOf } from '../shared/event.ts';
import { eventTeam } from './page-payload.ts';

const movedPast = 'event-date-moved-past';
/** Queues a plain note to the event's own people, but not to whoever caused it; gives their number. */
export async function _evNotifyLinked(app: App, event: EventRecord, subject: string, body: string, excludeEmail = ''): Promise<number> {
  try {
    const team = (await eventTeam(app, event)).filter(
      ({ type, email }) => type === 'contact' && email && email !== excludeEmail.trim().toLowerCase(),
    );
    for (const [at, { id: contactId }] of team.entries()) {
      const first = app.store.get('contact', contactId)?.firstName || 'there';
      const words = `Hello ${first},\n\n${body}`;
      await app.use(sendQueue).add({
        contactId,
        kind: 'event_notice',
        eventId: event.id,
        sequenceId: '',
        sequenceName: 'Event notice',
        followupId: '',
        followupName: 'Event notice',
        parentSendId: '',
        stepNum: 1,
        totalSteps: 1,
        subject,
        inlineSubject: subject,
        body: words,
        inlineBody: words,
        dueAt: new Date(app.now() + minuteMs + at * 20_000).toISOString(),
      });
    }
    if (team.length) app.log(`[events] queued ${team.length} linked-party notice(s): ${subject}`);
    return team.length;
  } catch {
    return 0;
  }
}

/** A mail that was cancelled waits once more, beside the row that tells of it. */
export async function queueAgain(app: App, cancelled: ScheduledEmail, to: { contactId: string; dueAt: string }): Promise<void> {
  const { id: _id, cancelledAt: _at, cancelReason: _reason, cloudSendAt: _cloud, handedAt: _handed, sendId: _send, ...row } = cancelled;
  await app.use(sendQueue).add({ ...row, status: 'pending', ...to });
  const contact = app.store.get('contact', to.contactId);
  if (contact && !sequenceOf(contact))
    await app.store.patch('contact', contact.id, { currentSequence: row.sequenceId }, { actor: 'system' });
}

/**
 * A reminder that a day left no time for is queued again once another day does, for the first may have been mistyped. Nobody gets one
 * twice, and only those who still come.
 */
async function remindAgain(app: App, event: EventRecord, rows: readonly ScheduledEmail[], timeOf: (row: ScheduledEmail) => number | null) {
  const guests = (await app.store.find('lead', { eventId: event.id })).filter(({ status }) => registrationState(status) === 'registered');
  const coming = new Set(guests.flatMap(({ id, contactId = '' }) => [id, contactId]));
  let added = 0;
  for (const step of Map.groupBy(rows, ({ contactId, stepNum }) => `${contactId} ${stepNum}`).values()) {
    await pause();
    const [last] = step.toSorted((a, b) => (b.cancelledAt ?? '').localeCompare(a.cancelledAt ?? ''));
    const at = last?.anchor && coming.has(last.contactId ?? '') ? timeOf(last) : null;
    if (!last || at === null || at < app.now() + 10 * minuteMs) continue;
    if (last.cancelReason !== movedPast || step.some((row) => !hasStatus(row, ['cancelled']))) continue;
    await queueAgain(app, last, { contactId: last.contactId ?? '', dueAt: new Date(at).toISOString() });
    added += 1;
  }
  return added;
}

const waiting = ['pending', 'paused', 'handed'] as const;

/** After its day or time changed: what is tied to the event moves with it, and what no longer fits is cancelled. */
export async function _evReanchor(app: App, event: EventRecord, before: EventRecord): Promise<number> {
  const date = _evDateOf(event);
  if (!date) return 0;
  const day = [date.getFullYear(), date.getMonth(), date.getDate()] as const;
  const [queue, cutoff, soon] = [app.use(sendQueue), new Date(...day).getTime(), app.now() + 10 * minuteMs];
  const timeOf = ({ anchor = '', contactId = '' }: ScheduledEmail): number | null => _evAnchorMs(anchor, ...day, event, contactId);

  async function moveRow(row: ScheduledEmail, isPostEvent = false): Promise<number> {
    const [at, due] = [timeOf(row), Date.parse(row.dueAt ?? '')];
    if (at === null) return !isPostEvent && due >= cutoff ? queue.endSteps([row], 'event-date-moved') : 0;
    // A reminder that stays where it was may well be due in a moment.
    if (at === due) return 0;
    if (at < soon) return queue.endSteps([row], movedPast);
    // What the cloud holds comes back here first, and is handed over again at its new time.
    const status = row.status === 'handed' ? { status: 'pending' } : {};
    return (await queue.change(row.id, waiting, { dueAt: new Date(at).toISOString(), ...status })) ? 1 : 0;
  }

  // Whoever came is thanked for that day, though the event is held again on another.
  const isHeldAgain = (_evDateOf(before)?.getTime() ?? cutoff) < app.now() && cutoff > app.now();
  let changed = 0;
  for (const sequenceId of sequencesOf(event)) {
    const sequence = app.store.get('sequence', sequenceId);
    if (!sequence || (isHeldAgain && sequence.postEvent)) continue;
    const rows = await app.store.find('scheduled_email', { sequenceId });
    changed += await remindAgain(app, event, rows, timeOf);
    for (const row of rows) {
      await pause();
      if (hasStatus(row, waiting)) changed += await moveRow(row, sequence.postEvent);
    }
  }
  if (changed)
    app.log(`[events] date change re-anchored/cancelled ${counted(changed, 'pending send')} for ${firstText(event, 'name') || event.id}`);
  return changed;
}

/** What the cloud holds was written before a change: it comes back and is written anew, unless it leaves in a moment. */
async function takeBack(app: App, held: { readonly sequenceId: string } | { readonly contactId: string }, mailId?: string): Promise<void> {
  for (const { id, dueAt = '', followupId } of await app.store.find('scheduled_email', { ...held, status: 'handed' }))
    if ((!mailId || mailId === followupId) && Date.parse(dueAt) > app.now() + 10 * minuteMs)
      await app.use(sendQueue).change(id, ['handed'], { status: 'pending' });
}

export async function writeAnew(app: App, event: EventRecord, mailId?: string): Promise<void> {
  for (const sequenceId of sequencesOf(event)) await takeBack(app, { sequenceId }, mailId);
}

/** A guest whose address or name was put right is written to by it. */
export async function followAddress(app: App, before: object, person: AnyRecord): Promise<void> {
  const isSame = ['email', 'firstName', 'name'].every((field) => firstText(before, field) === firstText(person, field));
  if (!isSame) await takeBack(app, { contactId: person.id });
}

const reasons = { off: 'event cancelled', down: 'event page taken down', open: 'event without a day' };

/** Why a queued mail of an event waits; empty while it may go. */
function whyHeld(event: EventRecord, { sequenceId, anchor }: ScheduledEmail): string {
  if (isCalledOff(event)) return reasons.off;
  // The invitations lead to the page.
  if (event['unpublishedAt'] && sequenceId === event.inviteSeqId) return reasons.down;
  return anchor && !_evDateOf(event) ? reasons.open : '';
}

/** What an event has queued waits while it is called off, and goes on once it is on again; a reminder whose time has passed by then never goes. */
export async function followState(app: App, event: EventRecord): Promise<void> {
  const queue = app.use(sendQueue);
  const pausedAt = new Date(app.now()).toISOString();
  let changed = 0;
  for (const sequenceId of sequencesOf(event)) {
    for (const row of await app.store.find('scheduled_email', { sequenceId })) {
      const pauseReason = whyHeld(event, row);
      if (pauseReason) {
        if (await queue.change(row.id, ['pending', 'handed'], { status: 'paused', pausedAt, pauseReason })) changed += 1;
      } else if (row.status === 'paused' && Object.values(reasons).includes(row.pauseReason ?? '')) {
        const isLate = row.anchor && !(Date.parse(row.dueAt ?? '') > app.now());
        if (isLate) await queue.endSteps([row], movedPast);
        else await queue.change(row.id, ['paused'], { status: 'pending', pausedAt: undefined, pauseReason: undefined });
        changed += 1;
      }
    }
  }
  if (changed) app.log(`[events] ${counted(changed, 'queued send')} of ${event.id} followed what became of it`);
}
