import { route, type Route } from '#core/shared/route.ts';

export interface HeldEvent {
  name: string;
  /** Its day and time, as its page tells them. */
  when: string;
  /** How many were registered. */
  guests: number;
}
/** Whether an event has taken place with guests, where the changes would have it take place again. */
export const heldEvent: Route<{ recordId: string; changes: { [field: string]: unknown } }, { ok: true; held?: HeldEvent }> = route(
  'POST',
  '/api/events/held',
);
/** Makes another event like this one, still without a day. Guests, mails and the page stay with the one that was. */
export const nextEvent: Route<{ recordId: string }, { ok: true; id: string }> = route('POST', '/api/events/next');
