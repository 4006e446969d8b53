/** Cancels a registration that the event's page doesn't know: the same work, from the user's own mailbox. */
import type { App } from '#core/server/app.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import { _evWindowMs, wholeDaysOf } from '#day/calendar/shared/event-clock.ts';
import type { EventRecord } from '../shared/event.ts';
import { cancelMail } from '../shared/notice-mail.ts';
import { roomOf } from '../shared/room.ts';
import { cancelIcs } from './calendar-files.ts';
import type { FoundEvent } from './door.ts';
import { guestIds, leaveSequences } from './guests.ts';
import { _evWhenWords } from './mail-body.ts';
import { _evBrandFor, _evFromNameFor, _evReplyToListFor, eventSender, organizerOf } from './page-payload.ts';

export interface Cancelled {
  mailed: boolean;
  /** Empty when there was none. */
  mailError: string;
  /** The sends that were cancelled. */
  cut: number;
}

async function tellGuest(app: App, lead: Lead, event: EventRecord | undefined): Promise<Omit<Cancelled, 'cut'>> {
  const config = app.loadConfig();
  const to = lead.email?.trim() ?? '';
  if (!to) return { mailed: false, mailError: 'They have no email address.' };
  const { startsAt, meetMins } = _evWindowMs(event ?? null);
  const [title, name] = [firstText(event ?? {}, 'name', 'title'), displayName('lead', lead)];
  const fromName = event ? _evFromNameFor(event, config) : '';
  const from = organizerOf(app, config);
  const domain = config.eventCalendarDomain;
  const calendar = cancelIcs({
    startMs: startsAt,
    days: wholeDaysOf(event ?? null),
    to,
    meetMins,
    token: event?.eventToken,
    domain,
    title,
    fromName,
    from,
    name,
    sequence: event && roomOf(config.eventRooms ?? [], event)?.calendarSequence,
    nowMs: app.now(),
  });
  const replyTo = event ? _evReplyToListFor(event, config) : '';
  const accent = event && (await _evBrandFor(app, event)).accent;
  const when = event && _evWhenWords(event);
  const mail = cancelMail({ title, name, accent, when, ics: Boolean(calendar), replyTo: Boolean(replyTo) });
  const file = { name: 'cancel.ics', mime: 'text/calendar; charset=utf-8; method=CANCEL', data: Buffer.from(calendar).toString('base64') };
  const sent = await app.use(sending)._sendEmailDirect(config, {
    purpose: 'service',
    to: [to],
    ...mail,
    track: false,
    ...(event && eventSender(event, config)),
    ...(calendar && { attachments: [file] }),
    about: { contactId: lead.contactId || lead.id, entityType: 'lead', entityId: lead.id },
  });
  return sent.ok ? { mailed: true, mailError: '' } : { mailed: false, mailError: sent.error };
}

export async function _hostCancel(
  app: App,
  given: Lead,
  own: FoundEvent | null,
  { quiet = false }: { quiet?: boolean | undefined } = {},
): Promise<Cancelled> {
  const lead = (await app.store.patch('lead', given.id, { status: 'unregistered', registered: false })) ?? given;
  const cut = own ? await leaveSequences(app, lead, own.rec) : 0;
  const text = `The registration for ${firstText(own?.rec ?? {}, 'name', 'title') || 'the event'} was cancelled.`;
  const note = { text, kind: 'event_cancelled', system: true };
  await app.use(notes).addNoteToEntity('lead', lead.id, note);
  const [contactId] = (await guestIds(app, lead)).filter((id) => app.store.get('contact', id));
  if (contactId) await app.use(notes).addNoteToEntity('contact', contactId, note);
  return { cut, ...(quiet ? { mailed: false, mailError: '' } : await tellGuest(app, lead, own?.rec)) };
}
