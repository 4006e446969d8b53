import { z } from 'zod';
import { answer, type Answered, service, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { bookingConfig, type BookingSaved, type BookingSettings, publishBooking, saveBooking } from '../../shared/booking.ts';
import { _bookingPublishCore, _bookingSlots, bookingPage, bookingPages, refreshBookingPages, takeDownBooking } from './page.ts';
import { _bookingCfg } from './slots.ts';
import type { BookingSweep } from './sweep.ts';

export const bookingSweep: Service<BookingSweep> = service('the sweep of bookings');

/** Enough to offer some on each of the next days. */
const mostShown = 60;
const settings = z.record(z.string(), z.unknown()) as z.ZodType<Partial<BookingSettings>>;

export const bookingRoutes: Answered[] = [
  answer(bookingConfig, {}, async (_, app) => {
    const [page, { bk, slots }] = await Promise.all([bookingPage(app), _bookingSlots(app, app.loadConfig())]);
    return {
      ok: true,
      booking: bk,
      page: page ? { url: page.url ?? '', live: isLive(page), publishedAt: page.publishedAt ?? '' } : null,
      openSlots: slots.length,
      nextSlots: slots.slice(0, mostShown),
      sweep: app.use(bookingSweep).state(),
    };
  }),
  answer(saveBooking, { booking: settings }, async ({ booking }, app): Promise<BookingSaved> => {
    await app.saveConfig((stored) => ({ booking: _bookingCfg({ booking: { ..._bookingCfg(stored), ...booking } }) }));
    if (!(await bookingPages(app)).some(isLive)) return { ok: true };
    try {
      await refreshBookingPages(app);
      return { ok: true, republished: true };
    } catch (error) {
      return { ok: true, republishError: reasonOf(error) };
    }
  }),
  answer(publishBooking, { off: z.boolean().optional() }, async ({ off }, app) => {
    try {
      // Nobody looks at a page that is down, and whoever booked just before counts on it.
      if (off) await app.use(bookingSweep).run();
      if (off) return { ok: true, url: (await takeDownBooking(app)).url ?? '', openSlots: 0 };
      const { rec, slots } = await _bookingPublishCore(app);
      return { ok: true, url: rec.url ?? '', openSlots: slots.length };
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    }
  }),
];
