import { z } from 'zod';
import { outOfSequence } from '#book/contacts/shared/outreach.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { addressIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { emptyTokens, enrollAddress, enrollContacts, unenrollContact } from '../shared/enrolment.ts';
import { previewPlan, previewSequence, reflowSequence } from '../shared/plan.ts';
import { dayMs } from '../shared/schedule.ts';
import { activeStatuses } from '../shared/scheduled-email.ts';
import { archiveRecord, heldPeople, longestText, longestWait, removeSequence, sequenceList, storeSequence } from '../shared/sequence.ts';
import type { AbTest, Sequence, Step } from '../shared/sequence.ts';
import { enrolment, sendQueue } from './door.ts';
import { emptyTokensFor } from './empty-tokens.ts';
import { _seqTimingDeps, checkContactBlocked, isOver } from './enrolment.ts';
import { peopleOnHold } from './held.ts';
import { reflow } from './reflow.ts';

const text = z.string().optional();
const flag = z.boolean().optional();
const number = z.coerce.number().catch(0);
const delayDays = number.transform((days) => Math.min(365, Math.round(days))).optional();
const test = z.looseObject({ id: z.string(), arms: z.array(z.object({ key: z.string(), followupId: z.string() })) });
const sentStep = z.object({
  stepNum: number,
  followupId: text,
  channel: text,
  liKind: text,
  textBody: text,
  waitDays: number,
  anchor: text,
  ab: test.nullish(),
});

function stepOf(
  { stepNum, followupId = '', channel, liKind, textBody = '', waitDays, anchor, ab }: z.infer<typeof sentStep>,
  at: number,
): Step {
  return {
    stepNum: Math.trunc(stepNum) || at + 1,
    followupId,
    ...(channel === 'linkedin' && { channel, liKind: liKind === 'message' ? liKind : 'connect' }),
    ...(channel === 'text' && { channel, textBody: textBody.slice(0, longestText) }),
    ...(anchor ? { anchor } : waitDays >= 1 && { waitDays: Math.min(longestWait, Math.round(waitDays)) }),
    ...(ab && { ab: ab as unknown as AbTest }),
  };
}
const steps = z
  .array(sentStep.nullable())
  .max(100)
  .transform((sent) => sent.filter((step) => step !== null).map(stepOf));

/** A screen that knew nothing of a step's test must not end it, nor one that has not heard of its end start it again. */
function withTests(sent: readonly Step[], stored: Sequence | null): Step[] {
  return sent.map((step) => {
    const tested = step.ab && stored?.steps?.find(({ ab }) => ab?.id === step.ab?.id);
    if (tested?.ab && tested.ab.status !== step.ab?.status) {
      const isUntouched = step.followupId === tested.ab.arms[0]?.followupId;
      return { ...step, ab: tested.ab, ...(isUntouched && { followupId: tested.followupId ?? '' }) };
    }
    const ab = step.ab ?? stored?.steps?.find(({ stepNum, followupId }) => stepNum === step.stepNum && followupId === step.followupId)?.ab;
    return ab ? { ...step, ab } : step;
  });
}

/** A new name, new words of a text and another kind of LinkedIn message change no timing, so no reflow brings them to the rows. */
async function followWords({ store, use }: App, before: Sequence, { id, name = '', steps: after = [] }: Sequence): Promise<void> {
  const reworded = after.filter(({ stepNum, channel, textBody, liKind }) =>
    before.steps?.some(
      (old) => old.stepNum === stepNum && channel && old.channel === channel && (old.textBody !== textBody || old.liKind !== liKind),
    ),
  );
  if (name === before.name && !reworded.length) return;
  for (const row of await store.find('scheduled_email', { sequenceId: id })) {
    await pause();
    const step = reworded.find(({ stepNum, channel }) => stepNum === row.stepNum && channel === row.channel);
    const words = step && { textBody: step.textBody, liKind: step.liKind };
    await use(sendQueue).change(row.id, activeStatuses, { sequenceName: name, ...words });
  }
}

async function remove({ store, use }: App, id: string): Promise<void> {
  const rows = await store.find('scheduled_email', { sequenceId: id });
  await use(sendQueue).endSteps(rows, 'sequence deleted');
  await use(sendQueue).endTasks(rows);
  await store.remove('sequence', id);
}

const eventDayOf = (app: App, sequence: Sequence): string => (sequence.eventId ? _seqTimingDeps(app, sequence).eventDate : '');

/** Two weeks after an event its guests were thanked or missed, and nobody else is. */
const isLongAfter = (app: App, sequence: Sequence): boolean =>
  Boolean(sequence.postEvent) && app.now() > Date.parse(`${eventDayOf(app, sequence)}T00:00`) + 14 * dayMs;

const gone = (): Reply => refuse(404, 'That sequence is not on file any more.');

export const sequenceRoutes: Answered[] = [
  answer(sequenceList, { includeArchived: text, toEnroll: z.literal('1').optional() }, ({ includeArchived, toEnroll }, app) => {
    const listed = app.store.getAll('sequence').filter(({ archived }) => includeArchived === '1' || !archived);
    const sequences = toEnroll ? listed.filter((sequence) => !isOver(app, sequence) && !isLongAfter(app, sequence)) : listed;
    return { ok: true, sequences: sequences.map((sequence) => ({ ...sequence, eventDay: eventDayOf(app, sequence) })) };
  }),

  answer(heldPeople, {}, async (_, app) => ({ ok: true, contactIds: [...(await peopleOnHold(app))] })),

  answer(emptyTokens, { sequenceId: z.string(), contactIds: z.array(z.string()) }, ({ sequenceId, contactIds }, app) =>
    emptyTokensFor(app, sequenceId, contactIds),
  ),

  answer(
    storeSequence,
    {
      id: text,
      name: z.string().trim().default(''),
      description: z.string().trim().optional(),
      delayDays,
      fromAccount: z.string().trim().toLowerCase().optional(),
      enrollRules: z.object({ stopOnReply: flag, stopOnCallBooked: flag, stopOnOptOut: flag }).optional(),
      steps: steps.optional(),
    },
    async ({ id, ...sent }, app) => {
      const stored = id ? app.store.get('sequence', id) : null;
      if (id && !stored) return gone();
      if (!sent.name) return refuse(400, 'Name is required');
      const fields = onlyGiven(sent);
      const sequence = await app.store.put('sequence', {
        id: newId('Seq-'),
        delayDays: 5,
        ...stored,
        ...fields,
        steps: sent.steps ? withTests(sent.steps, stored) : (stored?.steps ?? []),
      });
      if (stored) await followWords(app, stored, sequence);
      return { ok: true, sequence };
    },
  ),

  answer(removeSequence, { id: z.string().min(1) }, async ({ id }, app) => {
    await remove(app, id);
    return { ok: true };
  }),

  answer(
    archiveRecord,
    { type: z.enum(['sequence', 'followup']), id: z.string(), archived: z.boolean() },
    async ({ type, id, archived }, { store }) => {
      const record = await store.patch(type, id, { archived, ...(!archived && { archivedReason: '' }) });
      return record ? { ok: true, name: record.name ?? '' } : refuse(404, 'That is not on file any more.');
    },
  ),

  answer(previewSequence, { id: text, delayDays, steps }, (sent, app) => {
    const timing = _seqTimingDeps(app, app.store.get('sequence', sent.id ?? '') ?? { id: '' });
    return { ok: true, eventDate: timing.eventDate, steps: previewPlan(sent.steps, sent.delayDays, app.now(), timing) };
  }),

  answer(reflowSequence, { id: z.string() }, async ({ id }, app) => {
    const sequence = app.store.get('sequence', id);
    return sequence ? { ok: true, ...(await reflow(app, sequence)) } : gone();
  }),

  answer(
    enrollContacts,
    { contactIds: z.array(z.string()), sequenceId: z.string(), force: flag },
    async ({ contactIds, sequenceId, force }, { use }) => {
      const { enrolled, blocked, reasons } = await use(enrolment).enroll(contactIds, sequenceId, { force });
      return { ok: true, enrolled, blocked, reasons: [...new Set(Object.values(reasons))] };
    },
  ),

  answer(
    enrollAddress,
    { email: z.string(), contactId: text, sequence: z.string(), fromAccount: text },
    async ({ email, contactId, sequence, fromAccount }, { store, use }) => {
      const address = comparable(email.replaceAll('\u200b', ''));
      const people = (await use(addressIndex)())
        .withAddress(address)
        .flatMap(({ type, id }) => (type === 'contact' && store.get('contact', id)) || []);
      const contact = people.find(({ id }) => id === contactId) ?? people[0];
      if (!contact) return refuse(404, `No contact has the address ${address}.`);
      const check = checkContactBlocked(people);
      const reason = check.blocked
        ? check.reason
        : (await use(enrolment).enroll([contact.id], sequence, { fromAccount })).reasons[contact.id];
      return reason ? { ok: false, blocked: [{ reason }], error: `${address}: ${reason}` } : { ok: true };
    },
  ),

  answer(
    unenrollContact,
    { contactId: z.string().min(1), reason: z.string().default('manual') },
    async ({ contactId, reason }, { store, use }) => {
      const isNamed = outOfSequence(store.get('contact', contactId) ?? {}) !== undefined;
      const cancelled = await use(enrolment).unenroll(contactId, reason);
      return { ok: true, cancelled, wasIn: isNamed || cancelled > 0 };
    },
  ),
];
