import { route, type Route } from '#core/shared/route.ts';

/** Hours of a weekday in which visitors may book. */
export interface BookingWindow {
  /** 0 is Sunday. */
  dow: number;
  /** `HH:MM`. */
  start: string;
  end: string;
}
export interface BookingSettings {
  enabled: boolean;
  windows: BookingWindow[];
  slotMin: number;
  leadHours: number;
  horizonDays: number;
  bufferMin: number;
  title: string;
  location: string;
  note: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    booking?: Partial<BookingSettings>;
    /** An older name of the user's own firm, and the logo on the pages that they publish. */
    myCompany?: string;
    roomLogoUrl?: string;
  }
}

/** An open time, as ISO texts. */
export interface OpenSlot {
  s: string;
  e: string;
}
export interface BookingPageState {
  url: string;
  live: boolean;
  publishedAt: string;
}
/** How the last look at what visitors booked went. */
export interface SweepState {
  at: string;
  ok: boolean;
  stage: string;
  error: string;
  found: number;
  booked: number;
  lost: number;
  skipped: number;
}
export interface BookingConfig {
  ok: true;
  booking: BookingSettings;
  /** Null before the page was first published. */
  page: BookingPageState | null;
  openSlots: number;
  nextSlots: OpenSlot[];
  /** Null until the server has looked. */
  sweep: SweepState | null;
}
export const bookingConfig: Route<object, BookingConfig> = route('GET', '/api/booking/config');
export interface BookingSaved {
  ok: true;
  /** The live page has the new settings. */
  republished?: true;
  republishError?: string;
}
export const saveBooking: Route<{ booking: Partial<BookingSettings> }, BookingSaved> = route('POST', '/api/booking/config');
/** `off` takes the page down; published again, it has the same link. */
export const publishBooking: Route<{ off?: boolean }, { ok: true; url: string; openSlots: number }> = route('POST', '/api/booking/publish');
