import { route, type Route } from '#core/shared/route.ts';
import type { LayoutEntry, LayoutScope } from './layout.ts';

/** What is stored for exactly this type and scope; an empty list, or none, when nothing is. */
export const readLayout: Route<{ type: string; scope?: LayoutScope }, { ok: true; layout?: LayoutEntry[] | null }> = route(
  'GET',
  '/api/entity-layout',
);
/** Takes the place of the whole stored layout. */
export const saveLayout: Route<{ type: string; scope?: LayoutScope; layout: LayoutEntry[] }, { ok: true }> = route(
  'POST',
  '/api/entity-layout',
);

/** What a record has beside its own fields: a card may wait for one, and the record's head shows some. */
export interface Signals {
  address?: boolean;
  /** What the open deals come to, the won ones, and the day on which the next open one should close. */
  openPipeline?: number;
  wonValue?: number;
  nextClose?: string;
  /** When a person and the user were last in touch. */
  lastContactedAt?: string;
}
export const entitySignals: Route<{ type: string; id: string }, { ok: true } & Signals> = route('GET', '/api/entity-signals');
