/** The only sender of queued rows. It claims a row before it sends, so that no message goes twice. */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { clockTrouble } from '#core/server/true-time.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { mergeValues } from '#mail/templates/server/door.ts';
import { _applyEmailVarMap as applyVars } from '#mail/templates/shared/merge-variables.ts';
import { textSteps } from '#outreach/texts/server/door.ts';
import { deadAddresses } from '#outreach/tracking/server/door.ts';
import { isShutOut } from '#team/policy/shared/leaving.ts';
import { _doNotContact } from '../../shared/do-not-contact.ts';
import { enrolStagger } from '../../shared/plan.ts';
import { minuteMs } from '../../shared/schedule.ts';
import { beforeRestore, behindForgotten, hasStatus, longForgotten, leftToCopy, type ScheduledEmail } from '../../shared/scheduled-email.ts';
import { armFor } from '../ab-tests.ts';
import { eventMail, hearAnswers, sendQueue, teamStops, type QueueWorker } from '../door.ts';
import { giveWay } from '../enrolment.ts';
import { keepDistance } from '../keep-distance.ts';
import { pendingRows } from '../pending.ts';
import { isBarred, personOf, whyHeld } from '../person.ts';
import { afterWeekend } from '../weekends.ts';
import { settleClaims } from './claims.ts';
import { deliver, purposeOf, relayFor, senderOf } from './deliver.ts';
import { leaveWhenDone, noteFinish } from './file-sent.ts';
import { isLongForgotten, isOverdue, isTooLate, isWeekGone, tooLate } from './late.ts';
import { composeLetter, type Insights } from './letter.ts';
import { linkedinTask } from './linkedin.ts';
import { makeSendTurns } from './turns.ts';

interface Pass {
  insights: Insights;
  /** The senders that could not be reached, with the reason: their other mails wait for the next pass. */
  offline: Map<string, string>;
  /** How many mails of it were to go long ago. */
  overdue: number;
}

/** Of mails that are long overdue so many go at once. The others follow at the pace of an enrolment: hundreds within minutes look like spam. */
const overdueAtOnce = 10;

const shutMs = 10 * minuteMs;

const waitsForMail = 'Waits for a connection to your mailbox, to see who has answered';

export function makeQueueWorker(app: App): QueueWorker {
  const { store } = app;
  const queue = app.use(sendQueue);
  const hasTurn = makeSendTurns(app);
  const now = (): string => new Date(app.now()).toISOString();
  /** The mailboxes that refused the sign-in are left alone for a while. A change of the settings may have mended it. */
  const shut = new Map<string, { at: number; why: string }>();
  app.config.onSave(() => shut.clear());
  const whyShut = (sender: string): string | undefined => {
    const { at = -Infinity, why } = shut.get(sender) ?? {};
    return Math.abs(app.now() - at) < shutMs ? why : undefined;
  };

  const settle = ({ id }: ScheduledEmail, fields: Partial<ScheduledEmail>): Promise<unknown> =>
    queue.change(id, ['pending', 'processing'], { claim: undefined, error: undefined, ...fields });
  const fail = (row: ScheduledEmail, error: string): Promise<unknown> => settle(row, { status: 'error', error, processedAt: now() });
  const drop = (row: ScheduledEmail, cancelReason: string): Promise<unknown> =>
    settle(row, { status: 'cancelled', cancelledAt: now(), cancelReason });
  const done = (row: ScheduledEmail, more: Partial<ScheduledEmail> = {}): Promise<unknown> =>
    settle(row, { status: 'sent', processedAt: now(), sentAt: now(), ...more });

  function isDue(row: ScheduledEmail | null): row is ScheduledEmail {
    return row?.status === 'pending' && (Date.parse(row.dueAt ?? '') <= app.now() || Boolean(relayFor(app, row)?.wants(row, app.now())));
  }

  /** Takes a row for sending, unless it or its person changed while its message was being made: then the next pass looks again. */
  async function claim(row: ScheduledEmail, contact: Contact, leaving = false): Promise<boolean> {
    const isAsBefore = (known: ScheduledEmail | null): boolean => {
      const person = personOf(store, contact.id);
      const isReachable = Boolean(person) && !_doNotContact(person) && person?.email === contact.email;
      return isReachable && isDeepStrictEqual(store.get('scheduled_email', row.id), known);
    };
    if (!isAsBefore(row)) return false;
    // Kept before it is asked for: should the row have to wait after all, the service must know it again.
    const turn = row.turn ?? randomUUID();
    const kept = row.turn ? row : await store.patch('scheduled_email', row.id, { turn });
    const isOurs = row.isOthers || (await hasTurn(row, turn));
    if (!isAsBefore(kept)) return false;
    if (isOurs) await store.patch('scheduled_email', row.id, { status: 'processing', claim: { at: now(), leaving } });
    else await queue.change(row.id, ['pending'], { status: 'paused', pausedAt: now(), pauseReason: leftToCopy, isOthers: true });
    return isOurs;
  }

  async function sendText(row: ScheduledEmail, contact: Contact): Promise<unknown> {
    const companyId = contact.companyId ?? '';
    const { vars } = await app.use(mergeValues)({ contact, companyId, text: row.textBody ?? '' });
    const fillVars = (message: string): string => applyVars(message, { ...vars, signature: '' }, '', { into: 'text' });
    if (!(await claim(row, contact, true))) return;
    const outcome = await app.use(textSteps).runTextStep({ sch: row, contact, company: store.get('company', companyId), fillVars });
    if (outcome.status === 'sent') return done(row);
    if (outcome.status === 'deferred') return settle(row, { status: 'pending', dueAt: outcome.dueAt });
    return outcome.status === 'skipped' ? drop(row, outcome.reason) : fail(row, outcome.reason);
  }

  async function makeTask(row: ScheduledEmail, contact: Contact): Promise<void> {
    const task = await linkedinTask(app, row, contact, store.get('company', contact.companyId ?? ''));
    if (!(await claim(row, contact))) return;
    await store.put('activity', task, { actor: 'system' });
    await done(row, { taskId: task.id });
  }

  async function sendMail(row: ScheduledEmail, contact: Contact, pass: Pass): Promise<unknown> {
    const { insights, offline } = pass;
    const to = firstAddress(contact.email || contact.emailCandidates?.find(({ deliverable }) => deliverable !== 'bounced')?.address || '');
    if (!to) return fail(row, 'This contact has no email address.');
    const held = await whyHeld(app, { purpose: purposeOf(row), to });
    if (held) return drop(row, held);
    const sender = relayFor(app, row) ? 'the relay' : senderOf(app, row);
    const waitsFor = offline.get(sender) ?? whyShut(sender);
    if (waitsFor !== undefined) return row.error === waitsFor ? undefined : queue.change(row.id, ['pending'], { error: waitsFor });
    if (isOverdue(app, row) && ++pass.overdue > overdueAtOnce) {
      const turn = app.now() + enrolStagger(pass.overdue - overdueAtOnce);
      await queue.change(row.id, ['pending'], { dueAt: new Date(turn).toISOString() });
      return keepDistance(app, row, turn);
    }
    const letter = await composeLetter(app, row, contact, insights);
    if (!(await claim(row, contact))) return;
    const failed = await deliver(app, { row, to, letter });
    // A send whose end is unknown keeps its claim, until the Sent folder has been looked at.
    if (!failed || failed.outcome === 'unknown') {
      // The homes that it told of are no news in the person's next mail.
      const { matchListingIds } = letter;
      return matchListingIds && store.patch('scheduled_email', row.id, { matchListingIds });
    }
    if (failed.outcome === 'held') return drop(row, failed.error);
    if (!failed.outcome) {
      const goesOn = failed.isDeadAddress && (await app.use(deadAddresses).giveUp(contact.id, to, failed.error));
      // To the next address that the person may have, unless they were stopped meanwhile.
      return goesOn ? settle(row, { status: 'pending' }) : fail(row, failed.error);
    }
    if (failed.isOffline) offline.set(sender, failed.error);
    if (failed.isShut) shut.set(sender, { at: app.now(), why: failed.error });
    return settle(row, { status: 'pending', error: failed.error || undefined });
  }

  /** The row with the template that goes now: the waiting list's invite, or its arm of a test. */
  async function withTemplate(row: ScheduledEmail): Promise<ScheduledEmail | null> {
    const change = row.channel ? null : ((await app.use(eventMail).swap(row)) ?? (await armFor(app, row)));
    if (change) await queue.change(row.id, ['pending'], change);
    return store.get('scheduled_email', row.id);
  }

  /** What was due before a backup was put back has left since that was written, most likely. The relay knows by itself what it sent. */
  function mayHaveGone(row: ScheduledEmail): boolean {
    const last = Math.max(Date.parse(row.dueAt ?? ''), Date.parse(row.createdAt ?? '') || 0);
    return last <= store.restoredAt && !relayFor(app, row);
  }

  const hold = ({ id }: ScheduledEmail, pauseReason: string): Promise<unknown> =>
    queue.change(id, ['pending'], { status: 'paused', pausedAt: now(), pauseReason });

  /** Holds a step that is long forgotten with all that follows it: nobody gets the third without the second. */
  async function holdForgotten({ contactId = '', sequenceId = '' }: ScheduledEmail): Promise<void> {
    const steps = await store.find('scheduled_email', { contactId, status: 'pending' });
    for (const step of steps)
      if (step.sequenceId === sequenceId) await hold(step, isLongForgotten(app, step) ? longForgotten : behindForgotten);
  }

  async function fire(found: ScheduledEmail, pass: Pass): Promise<unknown> {
    if (mayHaveGone(found)) return hold(found, beforeRestore);
    if (isDue(store.get('scheduled_email', found.id)) && isLongForgotten(app, found)) return holdForgotten(found);
    const row = await withTemplate(found);
    if (!isDue(row)) return;
    const restsUntil = afterWeekend(app, row);
    if (restsUntil) {
      await queue.change(row.id, ['pending'], { dueAt: new Date(restsUntil).toISOString() });
      return keepDistance(app, row, restsUntil);
    }
    const contact = personOf(store, row.contactId ?? '');
    if (!contact) return drop(row, 'contact deleted');
    const isBarredNow = await isBarred(app, contact);
    if (isBarredNow) await drop(row, 'do not contact');
    if (isBarredNow || (await giveWay(app, row))) return leaveWhenDone(app, row);
    if (isTooLate(app, row) || isWeekGone(app, row)) await drop(row, tooLate);
    else if (row.channel === 'text') await sendText(row, contact);
    else if (row.channel === 'linkedin') await makeTask(row, contact);
    else await sendMail(row, contact, pass);
    if (hasStatus(store.get('scheduled_email', row.id) ?? row, ['sent', 'handed', 'processing'])) await keepDistance(app, row, app.now());
    return noteFinish(app, row);
  }

  async function dueRows(): Promise<ScheduledEmail[]> {
    const aheadMs = app.loadConfig().eventSendVia === 'relay' ? app.use(eventMail).handOffMs : 0;
    const due: ScheduledEmail[] = [];
    for (const { id, dueMs } of await app.use(pendingRows)()) {
      if (dueMs > app.now() + aheadMs) break;
      await pause();
      const row = store.get('scheduled_email', id);
      if (isDue(row)) due.push(row);
    }
    return due;
  }

  /** A clock that is ahead is told of above the list. */
  async function sayWhyWaiting(due: ScheduledEmail[]): Promise<void> {
    if (clockTrouble(app)) return;
    for (const { id, error } of due) if (!error) await queue.change(id, ['pending'], { error: waitsForMail });
  }

  async function runPass(): Promise<void> {
    await settleClaims(app);
    await app.use(teamStops).bringIn();
    if (!(await dueRows()).length) return;
    const hasHeard = await app.use(hearAnswers)();
    const due = await dueRows();
    if (!hasHeard) return sayWhyWaiting(due);
    await app.use(eventMail).prePull(due);
    const pass: Pass = { insights: {}, offline: new Map(), overdue: 0 };
    for (const row of due) {
      await pause();
      if (app.config.isLocked()) return;
      // Guests still hear of their event.
      if (purposeOf(row) === 'outreach' && isShutOut(app.loadConfig())) continue;
      try {
        await fire(row, pass);
      } catch (error) {
        if (!(error instanceof Refusal)) app.log(`[scheduled] ${row.id}: ${reasonOf(error)}`);
        if (!store.get('scheduled_email', row.id)?.claim?.leaving) await fail(row, reasonOf(error));
      }
    }
  }

  async function pass(): Promise<void> {
    // Behind the App Lock the mailbox's password reads as empty, and every mail would become a draft.
    if (app.config.isLocked()) return;
    await runPass().catch((error: unknown) => app.log(`[scheduled] the pass ended early: ${reasonOf(error)}`));
  }

  let _schedWorkerRunning: Promise<void> | undefined;
  let again = false;
  async function run(): Promise<void> {
    do {
      again = false;
      await pass();
    } while (again);
    _schedWorkerRunning = undefined;
  }
  return {
    // What is to go now may have come too late for a pass under way: one more follows, for all who asked meanwhile.
    processScheduledEmails() {
      again = true;
      return (_schedWorkerRunning ??= run());
    },
  };
}
