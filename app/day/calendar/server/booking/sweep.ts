/** Turns what visitors booked into meetings. The first to book a slot has it; whoever comes later is told so. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith, worksAt } from '#book/companies/server/door.ts';
import { leadConversion } from '#book/leads/server/door.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { mailFiling, sending } from '#mail/mailbox/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { SweepState } from '../../shared/booking.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import type { Person } from '../invite/calendar-text.ts';
import { holdSequences } from '../hold-sequences.ts';
import { readBusy } from './busy.ts';
import { _bookingSlots, bookingPages, type Handled, hostOf, refreshBookingPages } from './page.ts';
import { _bkDisplayName, _bkFirstName, _bookingCfg, isFree, isOffered, type Span } from './slots.ts';
import { apology, confirmation, notice } from './mails.ts';
import { type Booking, bookingOf, isBooking, titleForVisitor } from './booking.ts';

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

/** The slot, when the user offered it and it is free still. A visitor's own word for its end counts for nothing. */
async function slotFor(app: App, { start, at }: Booking): Promise<Span | undefined> {
  const config = app.loadConfig();
  const bk = _bookingCfg(config);
  const slot = [start, start + bk.slotMin * minute] as const;
  if (Number.isNaN(start) || start < app.now()) return undefined;
  // What was open when it was picked: the notice that the user wants counts from there.
  if (!isOffered(bk, start, Math.min(Date.parse(at), app.now()) - 5 * minute)) return undefined;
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

type Counts = Pick<SweepState, 'found' | 'booked' | 'lost' | 'skipped'>;

export interface BookingSweep {
  state(): SweepState | null;
  /** Looks at what was booked, one look at a time. */
  run(): Promise<void>;
}

export function makeBookingSweep(app: App): BookingSweep {
  const { store } = app;
  let state: SweepState | null = null;
  let running: Promise<void> | undefined;

  function _bookingMark(stage: string, more: Partial<SweepState> = {}): void {
    const { error = '' } = more;
    state = { at: new Date(app.now()).toISOString(), stage, found: 0, booked: 0, lost: 0, skipped: 0, ...more, ok: !error, error };
    if (error) app.log(`[booking] ${stage}: ${error}`);
  }

  /** Writes into the log as it stands now. */
  async function note(id: string, key: string, entry: Handled): Promise<void> {
    const bookingLog = { ...store.get('prospect_room', id)?.bookingLog, [key]: entry };
    await store.patch('prospect_room', id, { bookingLog }, { actor: 'system' });
  }

  /** Sends once: the entry says so before the mail leaves, and only a mail that surely stayed here is tried again. */
  async function mail(page: Zone, booking: Booking, entry: Handled): Promise<string> {
    const meeting = store.get('activity', entry.activityId ?? '');
    if (entry.state === 'booked' && !meeting) return '';
    const message = meeting ? await confirmation(app, booking, meeting) : apology(app, booking, page.url);
    await note(page.id, booking.key, { ...entry, mail: 'sent' });
    const sent = await app.use(sending)._sendEmailDirect(app.loadConfig(), message);
    if (!sent.ok) {
      await note(page.id, booking.key, { ...entry, mail: sent.outcome === 'later' ? 'due' : 'failed' });
      return `the mail to ${booking.email} did not go out: ${sent.error}`;
    }
    await app.use(sending)._sendEmailDirect(app.loadConfig(), notice(app, booking, meeting));
    return '';
  }

  /** The meeting that an earlier submission got for the same person and time. */
  function meetingOf(page: Zone, earlier: Booking | undefined): Activity | undefined {
    const { activityId = '' } = store.get('prospect_room', page.id)?.bookingLog?.[earlier?.key ?? ''] ?? {};
    const meeting = store.get('activity', activityId);
    return meeting?.status === 'open' && Date.parse(meeting.meetingStart ?? '') === earlier?.start ? meeting : undefined;
  }

  async function settle(page: Zone, booking: Booking, earlier?: Booking): Promise<Handled> {
    const { key, at, ref } = booking;
    // Whoever booked before a backup was put back has had their mail.
    const wasTold = Date.parse(at) < store.restoredAt;
    // Whoever got no answer, or opened the mail on another device too, books the same time again: they have it.
    const held = meetingOf(page, earlier);
    if (held) {
      const { meetingStart: slot = '', id: activityId, notes: known = '' } = held;
      const invited = (Array.isArray(held.attendees) ? held.attendees : []) as Person[];
      const further = booking.guests.filter(({ email }) => !invited.some((one) => one.email === email));
      const entry: Handled = { at, ref, slot, state: 'booked', activityId, mail: further.length && !wasTold ? 'due' : 'sent' };
      await note(page.id, key, entry);
      const changes = {
        ...(!known.includes(booking.note) && { notes: `${booking.note}\n${known}` }),
        ...(further.length > 0 && { attendees: [...invited, ...further] }),
      };
      if (Object.keys(changes).length) await store.patch('activity', activityId, changes, { actor: 'system' });
      return entry;
    }
    // A stop between the meeting and its entry must not take the slot from the one who has it.
    const made = store.get('activity', `Act-bk-${key}`);
    const slot = made ? undefined : await slotFor(app, booking);
    const meeting = made ?? (slot && (await storeMeeting(app, booking, slot)));
    if (meeting) await holdSequences(app, booking.email);
    const about = { at, ref, slot: new Date(booking.start || 0).toISOString(), mail: wasTold ? 'sent' : 'due' } as const;
    const entry: Handled = meeting ? { ...about, state: 'booked', activityId: meeting.id } : { ...about, state: 'lost' };
    await note(page.id, key, entry);
    return entry;
  }

  /** Whether the page offers what is taken, misses what has opened, or names who had it before. A calendar that can't be read changes nothing. */
  async function isStale({ content }: Zone): Promise<boolean> {
    const { bk, slots, isPartial } = await _bookingSlots(app, app.loadConfig());
    const earliest = new Date(app.now() + bk.leadHours * 60 * minute).toISOString();
    const shown = (content?.booking?.slots ?? []).filter(({ s }) => s >= earliest).map(({ s }) => s);
    const open = slots.map(({ s }) => s);
    return !isPartial && (shown.join() !== open.join() || content?.booking?.host !== hostOf(app.loadConfig()).name);
  }

  async function look(): Promise<void> {
    const counts = { found: 0, booked: 0, lost: 0, skipped: 0 };
    const errors: string[] = [];
    // Without the hours of the lost computer that had the page, everybody who booked there would be told that their time is taken.
    const pages = (await bookingPages(app)).filter((page) => isLive(page) && (!page.handedFrom || app.loadConfig().booking));
    if (!pages.length) return;
    for (const page of pages) {
      const merged = await app.use(zoneActivity)._roomPullMerge(app.loadConfig(), page);
      if (!merged.ok) return _bookingMark('reading bookings', { error: merged.error });
      await settleAll(page, merged.activity, counts, errors);
    }
    const latest = (await bookingPages(app)).filter(isLive);
    if (counts.booked + counts.lost > 0 || (await Promise.all(latest.map(isStale))).some(Boolean)) await refreshBookingPages(app);
    _bookingMark('up to date', { ...counts, error: errors.join('; ') });
  }

  async function settleAll(page: Zone, activity: readonly Act[], counts: Counts, errors: string[]): Promise<void> {
    const submitted = activity.filter(isBooking).toSorted((a, b) => a.at.localeCompare(b.at));
    const [names, mine] = [await app.use(addressIndex)(), _ownMailIdentity(app.loadConfig()).emails];
    function nameAt(email: string): string {
      const known = names.withAddress(email).find(({ type }) => type === 'contact');
      const contact = known && store.get('contact', known.id);
      return (contact && displayName('contact', contact)) || _bkDisplayName(email);
    }
    const earlier = new Map<string, Booking>();
    for (const act of submitted) {
      const booking = bookingOf(act, nameAt, mine);
      if (!booking) continue;
      const sameAgain = `${booking.email} ${booking.start}`;
      const before = earlier.get(sameAgain);
      earlier.set(sameAgain, booking);
      const known = store.get('prospect_room', page.id)?.bookingLog?.[booking.key];
      // A lost computer may have settled it after it last left word: nobody needs an apology for a meeting that was.
      const settledUntil = Math.max(Date.parse(page.handedAt ?? '') || 0, store.restoredAt);
      const isPast = !known && Date.parse(act.at) < settledUntil && booking.start < app.now();
      if (isPast || (known && known.mail !== 'due')) {
        counts.skipped++;
        continue;
      }
      const entry = known ?? (await settle(page, booking, before));
      if (!known) {
        counts.found++;
        counts[entry.state]++;
      }
      const error = entry.mail === 'due' ? await mail(page, booking, entry) : '';
      if (error) errors.push(error);
    }
  }

  return {
    state: () => state,
    run: () =>
      (running ??= look()
        .catch((error: unknown) => _bookingMark('booking', { error: reasonOf(error) }))
        .finally(() => (running = undefined))),
  };
}
