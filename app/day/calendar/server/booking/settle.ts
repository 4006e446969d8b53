/** Makes a meeting of one booking, and tells its visitor. The first to book a slot has it; whoever comes later is told so. */
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith, worksAt } from '#book/companies/server/door.ts';
import { leadConversion } from '#book/leads/server/door.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { mailFiling, sending } from '#mail/mailbox/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { BookingSettings } from '../../shared/booking.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import type { Person } from '../invite/calendar-text.ts';
import { holdSequences } from '../hold-sequences.ts';
import { readBusy } from './busy.ts';
import type { Handled } from './page.ts';
import { _bkFirstName, _bookingCfg, isFree, isOffered, type Span } from './slots.ts';
import { apology, confirmation, notice } from './mails.ts';
import { type Booking, titleForVisitor } from './booking.ts';

const minute = 60_000;

async function isColleague(app: App, email: string): Promise<boolean> {
  const { emails, domains } = _ownMailIdentity(app.loadConfig());
  if (emails.includes(email) || domains.includes(email.split('@')[1] ?? '')) return true;
  const listed = await app.api(orgRoster, {});
  return listed.ok && listed.people.some((one) => one.email.toLowerCase() === email);
}

const isOwnLead = ({ converted, eventId, syncedFromInstall, name, firstName }: Lead): boolean =>
  !converted && !eventId && !syncedFromInstall && Boolean(name || firstName);

/** The booker as a contact, on the account that their mail belongs to. */
async function personFor(app: App, { email, name }: Booking): Promise<Partial<Activity>> {
  if (await isColleague(app, email)) return {};
  const known = (await app.use(addressIndex)()).withAddress(email);
  const earlier = known.find(({ type, id }) => type === 'contact' && app.store.get('contact', id));
  if (earlier) return { contactId: earlier.id };
  // Who wrote by a form before is that person, with what they wrote. A guest of an event stays one.
  const lead = known.flatMap(({ type, id }) => (type === 'lead' && app.store.get('lead', id)) || []).find(isOwnLead);
  const converted = lead && (await app.use(leadConversion).convert(lead.id));
  if (converted) return { contactId: converted.contactId };
  const filing = app.use(mailFiling);
  const mail = { id: '', from: email, addr: email };
  const companyId = filing._mailResolveCompanyMemo(mail, 'in', await filing._mailCtxCached(app.loadConfig()));
  const account = accountWith(app.store, companyId);
  const { first, last } = splitName(name.includes('@') ? '' : name);
  const contact = await app.store.put(
    'contact',
    {
      id: newId('Cont-', 8),
      firstName: first || _bkFirstName(email),
      lastName: last,
      email,
      source: 'booking',
      ...(account && worksAt(account)),
    },
    { actor: 'system' },
  );
  if (account) await app.store.link(account.id, contact.id);
  return { contactId: contact.id };
}

/** Whether the page shows the slot, with the notice that the user wants. Its hours stay those of home when the user has flown since. */
function isShown({ content }: Zone, { leadHours }: BookingSettings, start: number, now: number): boolean {
  const slots = content?.booking?.slots ?? [];
  return start >= now + leadHours * 60 * minute && slots.some(({ s }) => Date.parse(s) === start);
}

/** The slot, when the user offered it and it is free still. A visitor's own word for its end counts for nothing. */
async function slotFor(app: App, page: Zone, { start, at }: Booking): Promise<Span | undefined> {
  const config = app.loadConfig();
  const bk = _bookingCfg(config);
  const slot = [start, start + bk.slotMin * minute] as const;
  if (Number.isNaN(start) || start < app.now()) return undefined;
  // What was open when it was picked: the notice that the user wants counts from there.
  const pickedAt = Math.min(Date.parse(at), app.now()) - 5 * minute;
  if (!isOffered(bk, start, pickedAt) && !isShown(page, bk, start, pickedAt)) return undefined;
  const { spans } = await readBusy(app, config, start - 24 * 60 * minute, slot[1] + 24 * 60 * minute);
  return isFree(slot, spans, bk.bufferMin) ? slot : undefined;
}

async function storeMeeting(app: App, booking: Booking, [start, end]: Span): Promise<Activity> {
  const { location } = _bookingCfg(app.loadConfig());
  const { name, email, note, zone, guests } = booking;
  const from = new Date(start);
  const link = joinUrlOf(location) || (/^https:\/\/\S+$/.exec(location.trim())?.[0] ?? '');
  const id = `Act-bk-${booking.key}`;
  const lines = [note, location && `Where: ${location}`, `Booked on your booking page by ${name} (${email})${zone && `, ${zone}`}.`];
  return app.store.put(
    'activity',
    {
      id,
      cardId: `Card-${id}`,
      activityType: 'meeting',
      subject: `Meeting with ${name}`,
      status: 'open',
      date: new Date(app.now()).toISOString(),
      dueDate: localDay(from),
      meetingTime: localClock(from),
      meetingStart: from.toISOString(),
      meetingEnd: new Date(end).toISOString(),
      meetingDurationMin: (end - start) / minute,
      notes: lines.filter(Boolean).join('\n'),
      source: 'booking',
      ...(link && { meetingUrl: link }),
      invitation: { subject: titleForVisitor(app, name), description: note, location },
      attendees: [{ email, name }, ...guests],
      ...(await personFor(app, booking)),
    },
    { actor: 'system', reason: 'booked by a visitor' },
  );
}

/** Writes into the page's log as it stands now. */
async function note({ store }: App, page: Zone, { key }: Booking, entry: Handled): Promise<Handled> {
  const bookingLog = { ...store.get('prospect_room', page.id)?.bookingLog, [key]: entry };
  await store.patch('prospect_room', page.id, { bookingLog }, { actor: 'system' });
  return entry;
}

/** What the page's log holds of a booking that was looked at before. */
export function notedOf({ store }: App, page: Zone, booking: Booking | undefined): Handled | undefined {
  return store.get('prospect_room', page.id)?.bookingLog?.[booking?.key ?? ''];
}

/** Sends once: the entry says so before the mail leaves, and only a mail that surely stayed here is tried again. Gives why it did not go. */
export async function tell(app: App, page: Zone, booking: Booking, entry: Handled): Promise<string> {
  const meeting = app.store.get('activity', entry.activityId ?? '');
  if (entry.state === 'booked' && !meeting) return '';
  const message = meeting ? await confirmation(app, booking, meeting) : apology(app, booking, page.url);
  await note(app, page, booking, { ...entry, mail: 'sent' });
  const sent = await app.use(sending)._sendEmailDirect(app.loadConfig(), message);
  if (!sent.ok) {
    await note(app, page, booking, { ...entry, mail: sent.outcome === 'later' ? 'due' : 'failed' });
    return `the mail to ${booking.email} did not go out: ${sent.error}`;
  }
  await app.use(sending)._sendEmailDirect(app.loadConfig(), notice(app, booking, meeting));
  return '';
}

/** The meeting that an earlier booking got for the same person and time. */
function heldBy(app: App, page: Zone, earlier: Booking | undefined): Activity | undefined {
  const meeting = app.store.get('activity', notedOf(app, page, earlier)?.activityId ?? '');
  return meeting?.status === 'open' && Date.parse(meeting.meetingStart ?? '') === earlier?.start ? meeting : undefined;
}

/** What a visitor wrote anew for a meeting that they have, and whom they bring along. */
function additions({ notes = '', attendees }: Activity, booking: Booking): Pick<Partial<Activity>, 'notes' | 'attendees'> {
  const invited = (Array.isArray(attendees) ? attendees : []) as Person[];
  const further = booking.guests.filter(({ email }) => !invited.some((one) => one.email === email));
  return {
    ...(!notes.includes(booking.note) && { notes: `${booking.note}\n${notes}` }),
    ...(further.length > 0 && { attendees: [...invited, ...further] }),
  };
}

/** `earlier` is the same visitor's booking of the same time. */
export async function settle(app: App, page: Zone, booking: Booking, earlier?: Booking): Promise<Handled> {
  const { key, at, ref, start, email } = booking;
  // Whoever booked before a backup was put back has had their mail.
  const wasTold = Date.parse(at) < app.store.restoredAt;
  // Whoever got no answer, or opened the mail on another device too, books the same time again: they have it.
  const held = heldBy(app, page, earlier);
  if (held) {
    const more = additions(held, booking);
    const mail = more.attendees && !wasTold ? 'due' : 'sent';
    const entry = await note(app, page, booking, { at, ref, slot: held.meetingStart ?? '', state: 'booked', activityId: held.id, mail });
    if (Object.keys(more).length) await app.store.patch('activity', held.id, more, { actor: 'system' });
    return entry;
  }
  // A stop between the meeting and its entry must not take the slot from the one who has it.
  const made = app.store.get('activity', `Act-bk-${key}`);
  const slot = made ? undefined : await slotFor(app, page, booking);
  const meeting = made ?? (slot && (await storeMeeting(app, booking, slot)));
  if (meeting) await holdSequences(app, email);
  const about = { at, ref, slot: new Date(start || 0).toISOString(), mail: wasTold ? 'sent' : 'due' } as const;
  return note(app, page, booking, meeting ? { ...about, state: 'booked', activityId: meeting.id } : { ...about, state: 'lost' });
}
