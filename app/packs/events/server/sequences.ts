/** The four sequences of an event and their mails: made once, and found again when their ids were lost. */
import type { App } from '#core/server/app.ts';
import { newId, type TableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Followup } from '#mail/templates/shared/template.ts';
import type { Sequence, Step, StopRules } from '#outreach/sequences/shared/sequence.ts';
import type { EventRecord } from '../shared/event.ts';
import type { EventSequenceIds } from '../shared/routes.ts';
import { mailLookOf, mailOf, type MailLook } from './mail-body.ts';
import { inTemplate, isOfKind, kinds } from './mail-kinds.ts';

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

interface Made {
  app: App;
  event: EventRecord;
  look(): Promise<MailLook>;
  mails: Followup[];
  rebuild: boolean;
  /** It has what it writes before the event. */
  hasOwn: boolean;
}

async function mailFor({ app, event, look, mails, rebuild }: Made, key: keyof typeof kinds): Promise<string> {
  const kind = kinds[key]!;
  const known = mails.find((mail) => isOfKind(mail, kind));
  if (known && !rebuild) return known.id;
  const eventName = firstText(event, 'name', 'title');
  // The library keeps the mails of each event in a folder of that name.
  const made = { ...mailOf(await look(), kind), eventName };
  if (known) {
    await app.store.patch('followup', known.id, { ...made, blocks: null });
    return known.id;
  }
  const name = `${inTemplate(eventName)} — ${kind.tail}`;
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

/** The sequence of a plan, which is made where it isn't found; gives its id. */
async function sequenceFor(made: Made, { word, field, postEvent, enrollRules, steps }: Plan, own: readonly Sequence[]): Promise<string> {
  const { app, event, mails, rebuild, hasOwn } = made;
  const known = app.store.get('sequence', event[field] ?? '') ?? own.find(({ name = '' }) => name.endsWith(word));
  if (known && enrollRules && !known.enrollRules) await app.store.patch('sequence', known.id, { enrollRules });
  // The mails of a sequence that stands are made again only to be written anew.
  if (known && !rebuild) return known.id;
  // Whoever deleted what follows an event doesn't want its guests to get it.
  if (!known && postEvent && hasOwn && event[field]) return event[field];
  const planned: Step[] = [];
  for (const [at, [kind, timing]] of steps.entries()) {
    const hasMail = mails.some((mail) => isOfKind(mail, kinds[kind]));
    if (!known || hasMail) planned.push({ stepNum: at + 1, followupId: await mailFor(made, kind), ...timing });
  }
  if (known) return known.id;
  const name = firstText(event, 'name', 'title');
  const sequence: Sequence = {
    id: newId('Seq-'),
    name: `${name} ${word}`,
    description: `Auto-created for event: ${name}`,
    delayDays: 3,
    steps: planned,
    source: 'event',
    eventId: event.id,
    ...(postEvent && { postEvent }),
    ...(enrollRules && { enrollRules }),
  };
  return (await app.store.put('sequence', sequence)).id;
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
  const hasOwn = plans.every(({ postEvent, field }) => postEvent || store.get('sequence', event[field] ?? ''));
  const made: Made = { app, event, mails, rebuild, hasOwn, look: () => (shared ??= mailLookOf(app, event)) };

  const ids = { inviteSeqId: '', registeredSeqId: '', followupSeqId: '', noShowSeqId: '' };
  for (const plan of plans) ids[plan.field] = await sequenceFor(made, plan, own);

  const registered = store.get('sequence', ids.registeredSeqId);
  // Older sequences get the reminder of the week before once; whoever takes it out has done without it since.
  if (registered && !event.remindWeekFuId && !registered.steps?.some(({ anchor }) => anchor === 'event_week_before')) {
    const steps = stepsWith(registered.steps ?? [], await mailFor(made, 'week'));
    await store.patch('sequence', registered.id, { steps });
  }
  const wantsWaitlist = waitlist || mails.some((mail) => isOfKind(mail, kinds['waitlist']));
  const waitlistFuId = wantsWaitlist ? await mailFor(made, 'waitlist') : '';

  const named = (form: RegExp): string => mails.find(({ name = '' }) => form.test(name))?.id ?? '';
  const all: EventSequenceIds = {
    ...ids,
    remindBeforeFuId: named(/day before/i),
    remindDayFuId: named(/day of$/i),
  };
  const more = { remindWeekFuId: event.remindWeekFuId || named(/Reminder \(1 week\)$/), ...(waitlistFuId && { waitlistFuId }) };
  await store.patch(type, eventId, { ...all, ...more } as object, { onlyChanges: true });
  return all;
}
