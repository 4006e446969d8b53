/** Looks for what visitors booked on the user's pages, has it settled, and keeps the pages true. */
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { zoneActivity } from '#zones/hub/server/door.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { isLive, type Zone } from '#zones/hub/shared/zone.ts';
import type { SweepState } from '../../shared/booking.ts';
import { _bookingSlots, bookingPages, hostOf, refreshBookingPages } from './page.ts';
import { _bkDisplayName } from './slots.ts';
import { type Booking, bookingOf, isBooking } from './booking.ts';
import { notedOf, settle, tell } from './settle.ts';

const minute = 60_000;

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
      const known = notedOf(app, page, booking);
      // A lost computer may have settled it after it last left word: nobody needs an apology for a meeting that was.
      const settledUntil = Math.max(Date.parse(page.handedAt ?? '') || 0, store.restoredAt);
      const isPast = !known && Date.parse(act.at) < settledUntil && booking.start < app.now();
      if (isPast || (known && known.mail !== 'due')) {
        counts.skipped++;
        continue;
      }
      const entry = known ?? (await settle(app, page, booking, before));
      if (!known) {
        counts.found++;
        counts[entry.state]++;
      }
      const error = entry.mail === 'due' ? await tell(app, page, booking, entry) : '';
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
