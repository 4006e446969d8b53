/** The four sequences of an event and their mails: made once, found again when their ids were lost, and moved with its day. */
import type { App } from '#core/server/app.ts';
import { counted } from '#core/shared/counted.ts';
import { newId, type TableName, tableName } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Followup } from '#mail/templates/shared/template.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { _evAnchorMs } from '#outreach/sequences/shared/event-times.ts';
import { minuteMs } from '#outreach/sequences/shared/schedule.ts';
import { hasStatus, type ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import type { Sequence, Step, StopRules } from '#outreach/sequences/shared/sequence.ts';
import { _evDateOf } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, isCalledOff, registrationState, sequencesOf } from '../shared/event.ts';
import type { EventSequenceIds } from '../shared/routes.ts';
import { factsIn, mailLookOf, mailOf, type MailKind, type MailLook } from './mail-body.ts';
import { eventTeam } from './page-payload.ts';

const hi = 'Hi {{FirstName}},\n\n';

export const kinds: Readonly<Record<string, MailKind>> = {
  invite: {
    tail: 'Invite',
    subject: (name) => `You’re invited: ${name}`,
    words: (name) => `${hi}I would love to have you at ${name}. Seats are limited, so please let me know by the page below.`,
    button: 'Save my seat',
    tells: true,
  },
  inviteAgain: {
    tail: 'Invite (second note)',
    subject: (name) => `Will you join us? ${name}`,
    words: (name) => `${hi}A short note in case my invitation to ${name} went under. There is still a seat for you.`,
    button: 'Save my seat',
  },
  waitlist: {
    tail: 'Invite (waitlist)',
    subject: (name) => `${name}: join the waiting list`,
    words: (name) =>
      `${hi}${name} is full at the moment, and I would still love to have you there. Put your name on the waiting list, and you hear from us as soon as a seat is free.`,
    button: 'Join the waiting list',
    tells: true,
  },
  confirmation: {
    tail: 'Confirmation',
    subject: (name) => `You’re registered — ${name}`,
    words: () => `${hi}You have a seat. We look forward to seeing you.`,
    button: 'See the event page',
    calendar: true,
  },
  week: {
    tail: 'Reminder (1 week)',
    subject: (name) => `One week to go: ${name}`,
    words: (name) => `${hi}${name} is a week away. The attached invitation puts it on your calendar.`,
    button: 'See the event page',
  },
  before: {
    tail: 'Reminder (day before)',
    subject: (name) => `Tomorrow: ${name}`,
    words: () => `${hi}We look forward to seeing you tomorrow. Here is all you need:`,
    button: 'See the event page',
  },
  day: {
    tail: 'Day of',
    subject: (name) => `Today: ${name}`,
    words: () => `${hi}Today is the day. See you soon:`,
    button: 'See the event page',
  },
  thanks: {
    tail: 'Thank you',
    subject: (name) => `Thank you for coming to ${name}`,
    words: (name) => `${hi}It was good to have you at ${name}. If a question stayed open, just reply to this email.`,
    isOver: true,
  },
  later: {
    tail: 'Follow-up',
    subject: (name) => `After ${name}`,
    words: (name) => `${hi}I hope ${name} gave you something to take along. Shall we talk about what it could mean for you?`,
    isOver: true,
  },
  missed: {
    tail: 'We missed you',
    subject: (name) => `Sorry we missed you at ${name}`,
    words: (name) =>
      `${hi}It is a pity that you could not make it to ${name}. I am glad to tell you what you missed: just reply to this email.`,
    isOver: true,
  },
};

interface Plan {
  /** The end of the sequence's name. */
  word: string;
  field: 'inviteSeqId' | 'registeredSeqId' | 'followupSeqId' | 'noShowSeqId';
  postEvent?: true;
  enrollRules?: StopRules;
  steps: [kind: keyof typeof kinds, timing?: Partial<Step>][];
}
const plans: readonly Plan[] = [
  { word: 'Invites', field: 'inviteSeqId', steps: [['invite'], ['inviteAgain', { waitDays: 5 }]] },
  {
    word: 'Registered',
    field: 'registeredSeqId',
    // Who answers that they look forward to it, or has a call with the host, comes all the same.
    enrollRules: { stopOnReply: false, stopOnCallBooked: false },
    steps: [
      ['confirmation'],
      ['week', { anchor: 'event_week_before' }],
      ['before', { anchor: 'event_day_before' }],
      ['day', { anchor: 'event_day_of' }],
    ],
  },
  {
    word: 'Follow-up',
    field: 'followupSeqId',
    postEvent: true,
    steps: [
      ['thanks', { anchor: 'event_day_after' }],
      ['later', { anchor: 'event_three_days_after' }],
    ],
  },
  { word: 'No-show', field: 'noShowSeqId', postEvent: true, steps: [['missed', { anchor: 'event_day_after' }]] },
];

/** The reminder of the week before stands second; what followed the first step moves on by one. */
export function stepsWith(given: readonly unknown[], followupId: string): Step[] {
  const steps = (Array.isArray(given) ? given : []).filter((step): step is Step => Boolean(step) && typeof step === 'object');
  if (steps.some(({ anchor }) => anchor === 'event_week_before')) return steps;
  const moved = steps.map((step) => (step.stepNum >= 2 ? { ...step, stepNum: step.stepNum + 1 } : step));
  return [...moved, { stepNum: 2, followupId, anchor: 'event_week_before' }].toSorted((a, b) => a.stepNum - b.stepNum);
}

const movedPast = 'event-date-moved-past';

const tailOf = ({ name = '' }: Pick<Followup, 'name'>): string => (name.includes(' — ') ? name.slice(name.indexOf(' — ') + 3) : '');

interface Made {
  app: App;
  event: EventRecord;
  look(): Promise<MailLook>;
  mails: Followup[];
  rebuild: boolean;
}

async function mailFor({ app, event, look, mails, rebuild }: Made, key: keyof typeof kinds): Promise<string> {
  const kind = kinds[key]!;
  const known = mails.find((mail) => tailOf(mail) === kind.tail);
  if (known && !rebuild) return known.id;
  const eventName = firstText(event, 'name', 'title');
  // The library keeps the mails of each event in a folder of that name.
  const made = { ...mailOf(await look(), kind), eventName };
  if (known) {
    await app.store.patch('followup', known.id, { ...made, blocks: null });
    return known.id;
  }
  const name = `${eventName.replaceAll(' — ', ' – ')} — ${kind.tail}`;
  const fixed = { defaultDelayDays: 3, mode: 'template' as const, source: 'event', eventId: event.id };
  const mail = await app.store.put('followup', {
    id: newId('Fu-'),
    name,
    ...made,
    ...fixed,
    ...(key === 'week' && { attachInvite: true }),
  });
  mails.push(mail);
  return mail.id;
}

export interface EnsureOptions {
  /** Writes every mail anew from the record and its look. */
  rebuild?: boolean | undefined;
  /** Makes the invite of the waiting list too. */
  waitlist?: boolean;
}

/** To be called for one event after the other: two at once would both find nothing, and both make them. */
export async function _evEnsureSequences(
  app: App,
  given: EventRecord,
  type: TableName,
  { rebuild = false, waitlist = false }: EnsureOptions = {},
): Promise<EventSequenceIds> {
  const { store } = app;
  const event = (store.get(type, given.id) as EventRecord | null) ?? given;
  const { id: eventId } = event;
  const own = await store.find('sequence', { eventId });
  const mails = await store.find('followup', { eventId });
  let shared: Promise<MailLook> | undefined;
  const made: Made = { app, event, mails, rebuild, look: () => (shared ??= mailLookOf(app, event)) };

  const ids: Partial<Record<Plan['field'], string>> = {};
  for (const { word, field, postEvent, enrollRules, steps } of plans) {
    const known = store.get('sequence', event[field] ?? '') ?? own.find(({ name = '' }) => name.endsWith(word));
    ids[field] = known?.id;
    if (known && enrollRules && !known.enrollRules) await store.patch('sequence', known.id, { enrollRules });
    // The mails of a sequence that stands are made again only to be written anew.
    if (known && !rebuild) continue;
    const planned: Step[] = [];
    for (const [at, [kind, timing]] of steps.entries()) {
      const hasMail = mails.some((mail) => tailOf(mail) === kinds[kind]?.tail);
      if (!known || hasMail) planned.push({ stepNum: at + 1, followupId: await mailFor(made, kind), ...timing });
    }
    if (known) continue;
    const name = firstText(event, 'name', 'title');
    const sequence: Sequence = {
      id: newId('Seq-'),
      name: `${name} ${word}`,
      description: `Auto-created for event: ${name}`,
      delayDays: 3,
      steps: planned,
      source: 'event',
      eventId,
      ...(postEvent && { postEvent }),
      ...(enrollRules && { enrollRules }),
    };
    ids[field] = (await store.put('sequence', sequence)).id;
  }

  const registered = store.get('sequence', ids.registeredSeqId ?? '');
  if (registered && !registered.steps?.some(({ anchor }) => anchor === 'event_week_before')) {
    const steps = stepsWith(registered.steps ?? [], await mailFor(made, 'week'));
    await store.patch('sequence', registered.id, { steps });
  }
  const wantsWaitlist = waitlist || mails.some((mail) => tailOf(mail) === kinds['waitlist']?.tail);
  const waitlistFuId = wantsWaitlist ? await mailFor(made, 'waitlist') : '';

  const named = (form: RegExp): string => mails.find(({ name = '' }) => form.test(name))?.id ?? '';
  const all: EventSequenceIds = {
    inviteSeqId: ids.inviteSeqId ?? '',
    registeredSeqId: ids.registeredSeqId ?? '',
    followupSeqId: ids.followupSeqId ?? '',
    noShowSeqId: ids.noShowSeqId ?? '',
    remindBeforeFuId: named(/day before/i),
    remindDayFuId: named(/day of$/i),
  };
  const more = { remindWeekFuId: event.remindWeekFuId || named(/Reminder \(1 week\)$/), ...(waitlistFuId && { waitlistFuId }) };
  await store.patch(type, eventId, { ...all, ...more } as object, { onlyChanges: true });
  return all;
}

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

/**
 * A reminder that a day left no time for is queued again once another day does, for the first may have been mistyped. Nobody gets one
 * twice, and only those who still come.
 */
async function remindAgain(app: App, event: EventRecord, rows: readonly ScheduledEmail[], timeOf: (row: ScheduledEmail) => number | null) {
  const guests = (await app.store.find('lead', { eventId: event.id })).filter(({ status }) => registrationState(status) === 'registered');
  const coming = new Set(guests.flatMap(({ id, contactId = '' }) => [id, contactId]));
  let added = 0;
  for (const step of Map.groupBy(rows, ({ contactId, stepNum }) => `${contactId} ${stepNum}`).values()) {
    const [last] = step.toSorted((a, b) => (b.cancelledAt ?? '').localeCompare(a.cancelledAt ?? ''));
    const at = last?.anchor && coming.has(last.contactId ?? '') ? timeOf(last) : null;
    if (!last || at === null || at < app.now() + 10 * minuteMs) continue;
    if (last.cancelReason !== movedPast || step.some((row) => !hasStatus(row, ['cancelled']))) continue;
    const { id: _id, cancelledAt: _at, cancelReason: _reason, cloudSendAt: _cloud, handedAt: _handed, sendId: _send, ...row } = last;
    await app.use(sendQueue).add({ ...row, contactId: last.contactId ?? '', status: 'pending', dueAt: new Date(at).toISOString() });
    added += 1;
  }
  return added;
}

/** After its day or time changed: what is tied to the event moves with it, and what no longer fits is cancelled. */
export async function _evReanchor(app: App, event: EventRecord, before: EventRecord): Promise<number> {
  const date = _evDateOf(event);
  if (!date) return 0;
  const day = [date.getFullYear(), date.getMonth(), date.getDate()] as const;
  const [queue, cutoff, soon] = [app.use(sendQueue), new Date(...day).getTime(), app.now() + 10 * minuteMs];
  const waiting = ['pending', 'paused', 'handed'] as const;
  // Whoever came is thanked for that day, though the event is held again on another.
  const isHeldAgain = (_evDateOf(before)?.getTime() ?? cutoff) < app.now() && cutoff > app.now();
  let changed = 0;
  for (const sequenceId of sequencesOf(event)) {
    const sequence = app.store.get('sequence', sequenceId);
    if (isHeldAgain && sequence?.postEvent) continue;
    const rows = sequence ? await app.store.find('scheduled_email', { sequenceId }) : [];
    const timeOf = ({ anchor = '', contactId = '' }: ScheduledEmail): number | null => _evAnchorMs(anchor, ...day, event, contactId);
    changed += await remindAgain(app, event, rows, timeOf);
    for (const row of rows) {
      if (!hasStatus(row, waiting)) continue;
      const [at, due] = [timeOf(row), Date.parse(row.dueAt ?? '')];
      // A reminder that stays where it was may well be due in a moment.
      if (at !== null && at === due) continue;
      if (at !== null && at >= soon) {
        // What the cloud holds comes back here first, and is handed over again at its new time.
        const status = row.status === 'handed' ? { status: 'pending' } : {};
        if (await queue.change(row.id, waiting, { dueAt: new Date(at).toISOString(), ...status })) changed += 1;
      } else if (at !== null) changed += await queue.cancel([row], movedPast);
      else if (!sequence?.postEvent && due >= cutoff) changed += await queue.cancel([row], 'event-date-moved');
    }
  }
  if (changed)
    app.log(`[events] date change re-anchored/cancelled ${counted(changed, 'pending send')} for ${firstText(event, 'name') || event.id}`);
  return changed;
}

/** Puts an event's new name in the place of its old one, where that stands as a whole; within a tag it is part of an address. */
function renamed(words: string, old: string, name: string): string {
  const whole = new RegExp(String.raw`<[^<>]*>|(?<![\p{L}\p{N}])${RegExp.escape(old)}(?![\p{L}\p{N}])`, 'gu');
  return words.replace(whole, (found) => (found === old ? name : found));
}

/** Those who were met at an event say so under its name. */
const contacts = tableName('contact');

/** What the mails of an event are written from. */
const toldOf = (event: EventRecord): string =>
  JSON.stringify([
    ...factsIn(event),
    ...[['name', 'title'], ['eventUrl', 'registrationUrl'], ['description']].map((fields) => firstText(event, ...fields)),
  ]);

/** The event's mails tell its new name, day and place. One that was changed by hand keeps its other words; the others are written anew. */
export async function followFacts(app: App, before: EventRecord, given: EventRecord): Promise<void> {
  // The link to a page that is gone is replaced by the next one's.
  const event = { ...given, eventUrl: firstText(given, 'eventUrl', 'registrationUrl') || firstText(before, 'eventUrl', 'registrationUrl') };
  if (toldOf(before) === toldOf(event)) return;
  const [told, now] = [factsIn(before), factsIn(event)];
  // A day or a place may be open again; a link is only ever replaced.
  const moves = told.flatMap((fact, at) =>
    fact && fact !== now[at] && (now[at] || fact.startsWith('>')) ? [[fact, now[at] || '><'] as const] : [],
  );
  const [old, name] = [before, event].map((one) => firstText(one, 'name', 'title')) as [string, string];
  const isRenamed = old && name && old !== name;
  const looks = [await mailLookOf(app, before), await mailLookOf(app, event)] as const;
  const change = { actor: 'system', reason: 'the event changed', onlyChanges: true } as const;
  for (const { id } of await app.store.find('followup', { eventId: event.id })) {
    // Read anew, for its links may have been moved while the others were written.
    const mail = app.store.get('followup', id);
    if (!mail) continue;
    const kind = Object.values(kinds).find(({ tail }) => tail === tailOf(mail));
    const [was, is] = looks.map((look) => kind && mailOf(look, kind).body);
    const moved = moves.reduce((text, [from, to]) => text.replaceAll(from, () => to), mail.body ?? '');
    const body = is && was === mail.body ? is : isRenamed ? renamed(moved, xmlText(old), xmlText(name)) : moved;
    const names = isRenamed && {
      subject: renamed(mail.subject ?? '', old, name),
      name: renamed(mail.name ?? '', old, name.replaceAll(' — ', ' – ')),
      eventName: name,
    };
    await app.store.patch('followup', mail.id, { body, ...names }, change);
  }
  for (const { id, name: own = '', description = '' } of isRenamed ? await app.store.find('sequence', { eventId: event.id }) : []) {
    await app.store.patch('sequence', id, { name: renamed(own, old, name), description: renamed(description, old, name) }, change);
    for (const { id: rowId, sequenceName = '', followupName = '' } of await app.store.find('scheduled_email', { sequenceId: id })) {
      const names = { sequenceName: renamed(sequenceName, old, name), followupName: renamed(followupName, old, name) };
      await app.use(sendQueue).change(rowId, ['pending', 'paused', 'handed'], names);
    }
  }
  for (const { id } of isRenamed ? await app.store.find(contacts, { sourceEventId: event.id }) : [])
    await app.store.patch(contacts, id, { sourceEventName: name } as object, change);
  await writeAnew(app, event);
}

/** What the cloud holds was written before a change: it comes back and is written anew, unless it leaves in a moment. */
export async function writeAnew(app: App, event: EventRecord, mailId?: string): Promise<void> {
  for (const sequenceId of sequencesOf(event))
    for (const { id, dueAt = '', followupId } of await app.store.find('scheduled_email', { sequenceId, status: 'handed' }))
      if ((!mailId || mailId === followupId) && Date.parse(dueAt) > app.now() + 10 * minuteMs)
        await app.use(sendQueue).change(id, ['handed'], { status: 'pending' });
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
        if (isLate) await queue.cancel([row], movedPast);
        else await queue.change(row.id, ['paused'], { status: 'pending', pausedAt: undefined, pauseReason: undefined });
        changed += 1;
      }
    }
  }
  if (changed) app.log(`[events] ${counted(changed, 'queued send')} of ${event.id} followed what became of it`);
}
