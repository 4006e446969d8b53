import { route, type Route } from './route.ts';

/** What the server tells every open window, by `type`; each feature adds its own events. */
export interface ServerEvents {
  /** Tables that were written, with the number of writes gathered; `by` names the window of those that only one wrote. */
  data: { tables: Record<string, number>; by?: Record<string, string> };
  /** A line of a long job; without a level it only informs. */
  log: { text: string; level?: 'ok' | 'warning' | 'error' };
  /** The configuration was saved: a copy of it is out of date. */
  config_changed: object;
  server_shutdown: object;
}
export type ServerEvent = { [Type in keyof ServerEvents]: { type: Type } & ServerEvents[Type] }[keyof ServerEvents];

/** Each event is one unnamed message whose data is the event's JSON text. */
export const eventsRoute: Route<object, void> = route('GET', '/events');
