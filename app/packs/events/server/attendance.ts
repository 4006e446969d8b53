/** Marks who came to an event, and puts each into the mails that follow for them. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal, refuse } from '#core/server/reply.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import type { EventRecord } from '../shared/event.ts';
import { markAttendance } from '../shared/routes.ts';
import { eventRecords } from './door.ts';
import { cutSends, guestIds } from './guests.ts';

type Mode = 'attended' | 'noshow' | 'clear';

const marks = {
  attended: { attended: true, noShow: false },
  noshow: { attended: false, noShow: true },
  clear: { attended: undefined, noShow: undefined },
} as const;

const isMarked = ({ attended, noShow }: Lead, mode: Mode): boolean =>
  mode === 'clear' ? attended === undefined && noShow === undefined : mode === 'attended' ? attended === true : noShow === true;

/** The mark is written first, so that whoever has it is never enrolled a second time. */
async function markOne(app: App, event: EventRecord, lead: Lead, mode: Mode): Promise<boolean> {
  const { followupSeqId = '', noShowSeqId = '' } = event;
  await app.store.patch('lead', lead.id, marks[mode]);
  const ids = await guestIds(app, lead);
  const next = mode === 'attended' ? followupSeqId : mode === 'noshow' ? noShowSeqId : '';
  const others = [followupSeqId, noShowSeqId].filter((id) => id && id !== next);
  await cutSends(app, ids, others, mode === 'clear' ? 'attendance cleared' : 'attendance changed');
  const contact = ids.map((id) => app.store.get('contact', id)).find(Boolean);
  const subject = contact ? { type: 'contact', rec: contact } : { type: 'lead', rec: lead };
  if (mode !== 'clear') await app.maybe(rules)?._autoEvalEvent(`event.${mode}`, subject, { eventId: event.id });
  if (!next) return false;
  try {
    return (await app.use(enrolment).enroll([lead.contactId || (ids[0] ?? lead.id)], next, { force: true })).enrolled > 0;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

export const answerAttendance: Answered = answer(
  markAttendance,
  { recordId: z.string(), leadIds: z.array(z.string()), mode: z.enum(['attended', 'noshow', 'clear']) },
  async ({ recordId, leadIds, mode }, app) => {
    const event = app.use(eventRecords).byId(recordId)?.rec;
    if (!event) return refuse(404, 'That event is not on file any more.');
    let [marked, enrolled] = [0, 0];
    for (const id of new Set(leadIds)) {
      const lead = app.store.get('lead', id);
      if (lead?.eventId !== event.id) continue;
      marked += 1;
      if (!isMarked(lead, mode) && (await markOne(app, event, lead, mode))) enrolled += 1;
    }
    return { ok: true, marked, enrolled };
  },
);
