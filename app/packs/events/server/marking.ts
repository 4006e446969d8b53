/** What follows for a guest who came, or didn't: the mark on their lead, and the mails. */
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { enrolment } from '#outreach/sequences/server/door.ts';
import type { EventRecord } from '../shared/event.ts';
import { eventRecords } from './door.ts';
import { cutSends, guestIds, mailedAs } from './guests.ts';
import { isHostedElsewhere, isOwnEvent } from './records.ts';

type Mode = 'attended' | 'noshow' | 'clear';

const marks = {
  attended: { attended: true, noShow: false },
  noshow: { attended: false, noShow: true },
  clear: { attended: undefined, noShow: undefined },
} as const;

export const isMarked = ({ attended, noShow }: Lead, mode: Mode): boolean =>
  mode === 'clear' ? attended === undefined && noShow === undefined : mode === 'attended' ? attended === true : noShow === true;

/** Ends the mails that don't follow for a guest, and puts them into those that do; whether it did. */
async function follow(app: App, event: EventRecord, lead: Lead, mode: Mode): Promise<boolean> {
  const { followupSeqId = '', noShowSeqId = '' } = event;
  const ids = await guestIds(app, lead);
  const next = mode === 'attended' ? followupSeqId : mode === 'noshow' ? noShowSeqId : '';
  const others = [followupSeqId, noShowSeqId].filter((id) => id && id !== next);
  await cutSends(app, ids, others, mode === 'clear' ? 'attendance cleared' : 'attendance changed');
  if (!next || isHostedElsewhere(app, event)) return false;
  try {
    return (await app.use(enrolment).enroll([await mailedAs(app, lead)], next, { force: true })).enrolled > 0;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

/** The mark is written first, so that whoever has it is never enrolled a second time. */
export async function markOne(app: App, event: EventRecord, lead: Lead, mode: Mode): Promise<boolean> {
  await app.store.patch('lead', lead.id, marks[mode]);
  const contact = (await guestIds(app, lead)).map((id) => app.store.get('contact', id)).find(Boolean);
  const subject = contact ? { type: 'contact', rec: contact } : { type: 'lead', rec: lead };
  if (mode !== 'clear') await app.use(rules)._autoEvalEvent(`event.${mode}`, subject, { eventId: event.id });
  return follow(app, event, lead, mode);
}

/** A guest whom a colleague marked hears from the install that has the event's page. */
export async function followMark(app: App, lead: Lead, previous: Lead | undefined): Promise<void> {
  const mode = lead.attended === true ? 'attended' : lead.noShow === true ? 'noshow' : 'clear';
  if (!lead.eventId || (previous ? isMarked(previous, mode) : mode === 'clear' || !lead.syncedFromInstall)) return;
  const event = app.use(eventRecords).byId(lead.eventId)?.rec;
  if (event?.eventUrl && isOwnEvent(app, event)) await follow(app, event, lead, mode);
}
