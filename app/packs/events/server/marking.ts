/** What follows for a guest who came, or didn't: the mark on their lead, and the mails. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import type { EventRecord } from '../shared/event.ts';
import { cutSends, guestIds } from './guests.ts';

type Mode = 'attended' | 'noshow' | 'clear';

const marks = {
  attended: { attended: true, noShow: false },
  noshow: { attended: false, noShow: true },
  clear: { attended: undefined, noShow: undefined },
} as const;

export const isMarked = ({ attended, noShow }: Lead, mode: Mode): boolean =>
  mode === 'clear' ? attended === undefined && noShow === undefined : mode === 'attended' ? attended === true : noShow === true;

/** The mark is written first, so that whoever has it is never enrolled a second time. */
export async function markOne(app: App, event: EventRecord, lead: Lead, mode: Mode): Promise<boolean> {
  const { followupSeqId = '', noShowSeqId = '' } = event;
  await app.store.patch('lead', lead.id, marks[mode]);
  const ids = await guestIds(app, lead);
  const next = mode === 'attended' ? followupSeqId : mode === 'noshow' ? noShowSeqId : '';
  const others = [followupSeqId, noShowSeqId].filter((id) => id && id !== next);
  await cutSends(app, ids, others, mode === 'clear' ? 'attendance cleared' : 'attendance changed');
  const contact = ids.map((id) => app.store.get('contact', id)).find(Boolean);
  const subject = contact ? { type: 'contact', rec: contact } : { type: 'lead', rec: lead };
  if (mode !== 'clear') await app.use(rules)._autoEvalEvent(`event.${mode}`, subject, { eventId: event.id });
  if (!next) return false;
  try {
    return (await app.use(enrolment).enroll([lead.contactId || (ids[0] ?? lead.id)], next, { force: true })).enrolled > 0;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}
