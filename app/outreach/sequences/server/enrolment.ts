import type { Contact } from '#book/contacts/shared/contact.ts';
import { outOfSequence } from '#book/contacts/shared/outreach.ts';
import { _cfDayOf, inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { _mailHappened } from '#mail/mailbox/shared/message.ts';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { _evAnchorMs } from '../shared/event-times.ts';
import { enrolStagger, inOrder, plan, type Timing } from '../shared/plan.ts';
import { _anchorSpreadMs, dayMs, minuteMs } from '../shared/schedule.ts';
import { hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import type { Sequence, Step } from '../shared/sequence.ts';
import { eventMail, sendQueue, type Enrolled, type Enrolment, type EnrolOptions } from './door.ts';
import { settleMerged } from './follow-person.ts';
import { isBarred, personOf, sharingAddress, whyNoMail } from './person.ts';
import { isAhead } from './worker/file-sent.ts';

export function _seqTimingDeps(app: App, sequence: Sequence): Timing {
  const { record = null, date = null } = (sequence.eventId && app.use(eventMail).eventOf(sequence)) || {};
  const day = date && ([date.getFullYear(), date.getMonth(), date.getDate()] as const);
  const cutoffMs = day && !sequence.postEvent ? new Date(...day).getTime() : 0;
  const lastDayMs = Date.parse(`${_cfDayOf(firstText(record ?? {}, 'endDate', 'endsAt'))}T00:00`) || 0;
  return {
    sched: app.loadConfig().sendSchedule ?? {},
    cutoffMs,
    overMs: cutoffMs && inDays(1, Math.max(cutoffMs, lastDayMs)),
    anchorMs: (anchor, contactId) => day && _evAnchorMs(anchor, ...day, record, contactId),
    eventDate: date ? localDay(date) : '',
    firstNeverDefer: Boolean(sequence.eventId),
  };
}

/** Whether a sequence leads up to an event that is over: it takes nobody any more. */
export function isOver(app: App, sequence: Sequence): boolean {
  const { overMs } = _seqTimingDeps(app, sequence);
  return overMs > 0 && app.now() >= overMs;
}

/** What a queued row carries of its step. */
export function stepFields({ store }: App, { id, name = '', steps = [] }: Sequence, step: Step): Partial<ScheduledEmail> {
  const { stepNum, followupId = '', channel, liKind, textBody, anchor } = step;
  const followupName = store.get('followup', followupId)?.name ?? '';
  return {
    sequenceId: id,
    sequenceName: name,
    totalSteps: steps.length,
    stepNum,
    followupId,
    followupName,
    channel,
    liKind,
    textBody,
    anchor,
  };
}

const hasCallBooked = (contact: Contact): boolean =>
  contact.status === 'call booked' || /^(?:yes|true|y)$/i.test(firstText({ ...contact.extra, ...contact }, 'callBooked', 'call_booked'));

const blockingStatuses = new Map([
  ['opt-out', 'opt-out'],
  ['optout', 'opt-out'],
  ['opt_out', 'opt-out'],
  ['remove', 'removed'],
  ['replied', 'replied'],
  ['undeliverable', 'undeliverable'],
]);

/** Whether the history of an address holds it back. `people` are all the contacts that have it. */
export function checkContactBlocked(people: readonly Contact[]): { blocked: false } | { blocked: true; reason: string } {
  const reason = people
    .filter(({ status }) => comparable(status) !== 'inactive')
    .map((contact) => blockingStatuses.get(comparable(contact.status)) ?? (hasCallBooked(contact) ? 'call booked' : ''))
    .find(Boolean);
  return reason ? { blocked: true, reason } : { blocked: false };
}

async function waitingSteps({ store }: App, contactId: string): Promise<ScheduledEmail[]> {
  const rows = await store.find('scheduled_email', { contactId });
  return rows.filter(isAhead);
}

/** After so long without its next mail, a colleague's sequence is taken to have ended. */
const colleaguesRestMs = 14 * dayMs;
const inColleagues = 'in a colleague’s sequence';

/** Since when a colleague's sequence writes to this person; nothing where none does. Its steps wait on their computer, but what has gone out tells of it here. */
async function colleaguesSince({ store, now }: App, contactId: string): Promise<string | undefined> {
  const theirs = (await store.find('email_send', { contactId })).filter(
    ({ syncedFromInstall, sequenceId, sentAt = '' }) => syncedFromInstall && sequenceId && now() - Date.parse(sentAt) < colleaguesRestMs,
  );
  const running = [...Map.groupBy(theirs, ({ sequenceId }) => sequenceId).values()].filter((sent) =>
    sent.every(({ stepNum, totalSteps }) => Number(stepNum) < Number(totalSteps)),
  );
  return running.flatMap((sent) => sent.map(({ sentAt = '' }) => sentAt)).toSorted()[0];
}

/** Each install that writes for an event has its own sequences for it, named alike: what a colleague's has said goes to nobody a second time. */
async function hadFromColleague(app: App, row: ScheduledEmail, { name = '', eventId }: Sequence): Promise<boolean> {
  const kindOf = (called = ''): string | undefined => called.split(' ').at(-1);
  const hadIt = (await app.store.find('email_send', { contactId: row.contactId ?? '' })).some(
    (mail) =>
      mail.syncedFromInstall &&
      mail.eventId === eventId &&
      mail.stepNum === row.stepNum &&
      kindOf(mail.sequenceName) === kindOf(name) &&
      _mailHappened(mail),
  );
  if (hadIt) await app.use(sendQueue).cancel([row], 'sent by a colleague');
  return hadIt;
}

/** Two who enrol a person in the same hour don't know of each other yet: whoever's first mail left later ends their run before its next one. */
export async function giveWay(app: App, row: ScheduledEmail): Promise<boolean> {
  const { contactId = '', sequenceId, enrolledAt } = row;
  const sequence = app.store.get('sequence', sequenceId ?? '');
  if (!sequence) return false;
  // Whoever is invited to an event may be in another sequence.
  if (sequence.eventId) return hadFromColleague(app, row, sequence);
  const theirs = await colleaguesSince(app, contactId);
  if (!theirs) return false;
  const run = (await app.store.find('scheduled_email', { contactId, sequenceId })).filter((row) => row.enrolledAt === enrolledAt);
  const [ours] = run.flatMap(({ sentAt }) => sentAt || []).toSorted();
  if (ours && ours <= theirs) return false;
  await app.use(sendQueue).cancel(run, inColleagues);
  return true;
}

/** `force` lets a person be in two sequences, but never twice in one. */
async function whyNot(
  app: App,
  contact: Contact,
  { id: sequenceId, enrollRules }: Sequence,
  { force = false, besideEvents = false }: EnrolOptions,
): Promise<string> {
  const isBeside = (row: ScheduledEmail): boolean =>
    row.sequenceId !== sequenceId && (force || (besideEvents && Boolean(app.store.get('sequence', row.sequenceId ?? '')?.eventId)));
  if (!contact.email || !firstAddress(contact.email)) return 'no email address';
  if (isUnderReview(contact)) return 'waits for your review';
  if (await isBarred(app, contact)) return 'do not contact';
  const noMail = await whyNoMail(app, contact.email);
  if (noMail) return noMail;
  if (hasCallBooked(contact) && enrollRules?.stopOnCallBooked !== false) return 'call booked';
  if (!(await waitingSteps(app, contact.id)).every(isBeside)) return 'already in a sequence';
  if (!force && (await colleaguesSince(app, contact.id))) return inColleagues;
  // Of a couple each may be a guest of an event.
  for (const other of force ? [] : await sharingAddress(app, contact))
    if ((await waitingSteps(app, other.id)).some((row) => row.sequenceId === sequenceId))
      return `${displayName('contact', other)} has the same address and is in it already`;
  return '';
}

/** Who came to an event is often marked days later. After this time nobody is thanked for it any more. */
const latestAfterMs = 10 * dayMs;

/** What an event sends once it is over goes to each person once, however often they are marked. */
async function stepsHad({ store }: App, { id: sequenceId, postEvent }: Sequence, contactId: string): Promise<Set<number | undefined>> {
  const rows = postEvent ? await store.find('scheduled_email', { contactId, sequenceId }) : [];
  return new Set(rows.filter((row) => hasStatus(row, ['sent', 'processing'])).map(({ stepNum }) => stepNum));
}

/** A step that falls behind its event, or whose time at the event has passed, is left out. What follows an event keeps its distance instead. */
function datedSteps(
  { steps = [], delayDays, postEvent }: Sequence,
  timing: Timing,
  contactId: string,
  nowMs: number,
  had: ReadonlySet<number | undefined>,
): { step: Step; dueAt: string }[] {
  const all = inOrder(steps).filter(({ stepNum }) => !had.has(stepNum));
  const waiting = plan(
    all.filter(({ anchor }) => !anchor),
    { ...timing, nowMs, delayDays, spreadMs: _anchorSpreadMs(contactId) },
  );
  const tied = all.flatMap((step) => {
    const at = step.anchor ? timing.anchorMs(step.anchor, contactId) : null;
    return at === null ? [] : { step, at };
  });
  const lateMs = postEvent ? nowMs + 5 * minuteMs - Math.min(...tied.map(({ at }) => at)) : 0;
  const behindMs = lateMs > 0 && lateMs < latestAfterMs ? lateMs : 0;
  const anchored = tied.flatMap(({ step, at }) => (at + behindMs > nowMs ? { step, dueAt: new Date(at + behindMs).toISOString() } : []));
  return [...waiting.filter(({ cut }) => !cut), ...anchored];
}

/** What ended their last sequence says nothing of the next one. */
const wasTakenOut = ({ status }: Contact): boolean => /^(?:unenrolled|stopped)$/i.test(status ?? '');

export function makeEnrolment(app: App): Enrolment {
  const { store } = app;
  const queue = app.use(sendQueue);
  /** One enrolment at a time, so that a second press finds the rows of the first. */
  let last: Promise<unknown> = Promise.resolve();

  async function enroll(contactIds: readonly string[], sequenceId: string, options: EnrolOptions): Promise<Enrolled> {
    const { fromAccount, fromMs = app.now() } = options;
    const sequence = store.get('sequence', sequenceId);
    if (!sequence) throw new Refusal('That sequence is not on file any more.');
    if (!sequence.steps?.length) throw new Refusal('That sequence has no steps yet.');
    const [timing, began] = [_seqTimingDeps(app, sequence), app.now()];
    if (isOver(app, sequence)) throw new Refusal('The event that this sequence leads up to is over.');
    const invitation = await app.use(eventMail).invitationOf(sequence);
    if (invitation?.closed) throw new Refusal(invitation.closed);
    const run = { enrolledAt: new Date(began).toISOString(), fromAccount: comparable(fromAccount) || undefined };
    const reasons = new Map<string, string>();
    let enrolled = 0;
    for (const contactId of new Set(contactIds)) {
      await pause();
      const contact = personOf(store, contactId);
      const had = await stepsHad(app, sequence, contactId);
      const steps = datedSteps(sequence, timing, contactId, Math.max(began, fromMs) + enrolStagger(enrolled), had);
      const reason = contact
        ? invitation?.answerOf(contact) ||
          (await whyNot(app, contact, sequence, options)) ||
          (steps.length ? '' : 'no step is left to send')
        : 'not on file';
      if (reason) reasons.set(contactId, reason);
      if (reason || !contact) continue;
      // What an event sends beside a person's own sequence takes them out of none.
      const isBeside = ({ sequenceId: other = '' }: ScheduledEmail): boolean =>
        other === contact.currentSequence && !store.get('sequence', other)?.eventId;
      const staysIn = Boolean(sequence.eventId) && (await waitingSteps(app, contactId)).some(isBeside);
      // Whoever is on hold, by now at the latest, gets nothing until the hold ends.
      const hold = personOf(store, contactId)?.status === 'paused' && { status: 'paused', pausedAt: run.enrolledAt, pauseReason: 'paused' };
      await Promise.all([
        ...steps.map(({ step, dueAt }) => queue.add({ ...stepFields(app, sequence, step), ...run, ...hold, contactId, dueAt })),
        // A guest of an event who is no contact has no such field.
        store.patch('contact', contactId, {
          ...(!staysIn && { currentSequence: sequenceId }),
          ...(wasTakenOut(contact) && { status: 'active' }),
        }),
      ]);
      enrolled += 1;
    }
    return { enrolled, blocked: reasons.size, reasons: Object.fromEntries(reasons) };
  }

  return {
    enroll(contactIds, sequenceId, options = {}) {
      const enrolled = last.then(() => enroll(contactIds, sequenceId, options));
      last = enrolled.catch(() => {});
      return enrolled;
    },
    settleMerged: (contactId) => settleMerged(app, contactId),
    async unenroll(contactId, reason) {
      // A follow-up that the user wrote by hand, and news of an event, are no steps.
      const rows = (await store.find('scheduled_email', { contactId })).filter(({ sequenceId }) => sequenceId);
      const cancelled = await queue.cancel(rows, reason);
      await queue.endTasks(rows);
      const contact = store.get('contact', contactId);
      if (!contact) throw new Refusal('That contact is not on file any more.');
      const cleared = outOfSequence(contact);
      // A status that says more, such as an opt-out, stays.
      const isPlain = ['', 'active', 'paused'].includes(contact.status ?? '');
      if (cancelled || cleared) await store.patch('contact', contactId, { ...cleared, ...(isPlain && { status: 'unenrolled' }) });
      return cancelled;
    },
  };
}
