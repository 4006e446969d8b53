import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { counted } from '#core/shared/counted.ts';
import { makeTurns } from '#zones/hub/server/door.ts';
import { ZV_ANCHOR_MAP } from '#outreach/sequences/shared/event-times.ts';
import { hasStatus } from '#outreach/sequences/shared/scheduled-email.ts';
import { waitOf } from '#outreach/sequences/shared/plan.ts';
import { text } from '#book/records/shared/first-text.ts';
import { type EventRecord, sequencesOf } from '../shared/event.ts';
import { mailLog } from '../shared/mail-log.ts';
import {
  ensureSequences,
  type EventEmail,
  type EventEmails,
  eventEmails,
  type EventSequenceIds,
  waitlistTemplate,
} from '../shared/routes.ts';
import { eventRecords, eventSequences, type FoundEvent } from './door.ts';
import { makeEventMailLog, writtenByHand } from './mail-log.ts';
import { lookOf } from './invite-look.ts';
import { _evBrandFor, _evFromNameFor } from './page-payload.ts';
import { isHostedElsewhere } from './records.ts';
import { _evEnsureSequences, type EnsureOptions } from './sequences.ts';

export interface EventSequences {
  /** Makes what the event lacks; what is asked for one event is done in turn. */
  ensure(event: FoundEvent, options?: EnsureOptions): Promise<EventSequenceIds>;
}
export function makeEventSequences(app: App): EventSequences {
  const inTurn = makeTurns();
  return { ensure: ({ rec, type }, options) => inTurn(rec.id, () => _evEnsureSequences(app, rec, type, options)) };
}

async function emailsOf(app: App, event: EventRecord): Promise<EventEmails> {
  const { store } = app;
  const [mails, brand] = [await store.find('followup', { eventId: event.id }), await _evBrandFor(app, event)];
  const rows: EventEmail[] = [];
  for (const id of sequencesOf(event)) {
    const sequence = store.get('sequence', id);
    const queue = sequence ? await store.find('scheduled_email', { sequenceId: id }) : [];
    for (const step of sequence?.steps ?? []) {
      const mail = mails.find((one) => one.id === step.followupId) ?? store.get('followup', step.followupId ?? '');
      if (!mail) continue;
      const ofStep = queue.filter(({ stepNum }) => stepNum === step.stepNum);
      const wait = step.stepNum === 1 ? 'at once' : `${counted(waitOf(step, sequence?.delayDays), 'day')} after the one before`;
      rows.push({
        id: mail.id,
        name: text(mail.name),
        subject: text(mail.subject),
        body: text(mail.body),
        sequence: /(\S+)$/.exec(text(sequence?.name))?.[1] ?? '',
        when: step.anchor ? (ZV_ANCHOR_MAP.get(step.anchor)?.[2] ?? '') : wait,
        sent: ofStep.filter((row) => hasStatus(row, ['sent'])).length,
        queued: ofStep.filter((row) => hasStatus(row, ['pending', 'paused', 'handed'])).length,
      });
    }
  }
  const sum = (key: 'sent' | 'queued'): number => rows.reduce((all, row) => all + row[key], 0);
  const { kitName: name = '', primary, accent } = brand;
  return {
    ok: true,
    minted: Boolean(store.get('sequence', event.inviteSeqId ?? '') && store.get('sequence', event.registeredSeqId ?? '')),
    ...(isHostedElsewhere(app, event) && { elsewhere: true }),
    sent: sum('sent') + (await writtenByHand(app, event.id)).length,
    queued: sum('queued'),
    emails: rows,
    brand: { name, primary, accent },
    from: _evFromNameFor(event, app.loadConfig()),
    look: lookOf(event),
    tagline: text(event.inviteTagline),
    byRelay: app.loadConfig().eventSendVia === 'relay',
  };
}

const notThere = 'This event is not on file any more.';

export const answerMail: Answered[] = [
  answer(ensureSequences, { type: z.string(), id: z.string(), rebuild: z.boolean().optional() }, async ({ id, rebuild }, app) => {
    const event = app.use(eventRecords).byId(id);
    return event ? { ok: true, ...(await app.use(eventSequences).ensure(event, { rebuild })) } : refuse(404, notThere);
  }),
  answer(waitlistTemplate, { recordId: z.string() }, async ({ recordId }, app) => {
    const event = app.use(eventRecords).byId(recordId);
    if (!event) return refuse(404, notThere);
    await app.use(eventSequences).ensure(event, { waitlist: true });
    return { ok: true, id: text(app.use(eventRecords).byId(recordId)?.rec.waitlistFuId) };
  }),
  answer(eventEmails, { type: z.string(), id: z.string() }, ({ id }, app) => {
    const event = app.use(eventRecords).byId(id);
    return event ? emailsOf(app, event.rec) : refuse(404, notThere);
  }),
  answer(mailLog, { type: z.string(), id: z.string(), limit: z.coerce.number().min(1).max(1000).optional() }, ({ id, limit }, app) => {
    const event = app.use(eventRecords).byId(id);
    return event ? makeEventMailLog(app).log(event.rec, { limit }) : refuse(404, notThere);
  }),
];
