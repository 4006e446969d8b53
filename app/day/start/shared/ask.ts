import { route, type Route } from '#core/shared/route.ts';

/** Which records a list shows; what the text did not set is absent. */
export interface ListFilter {
  /** Words to match. */
  q?: string;
  state?: string;
  /** Amounts in whole units of the currency. */
  min?: number;
  max?: number;
  buyers?: boolean;
}

/** What the user typed, as it was understood: the view that answers it. */
export type Understood =
  | { view: 'home' | 'listings' | 'mboard' }
  | { view: 'day'; date: string }
  | { view: 'list'; type: string; f: ListFilter }
  /** A walkthrough, by its key, or another action; `who` is the name that the text gave it. */
  | { view: 'act'; act: string; who: string }
  /** A record to find by its name, and for an update the field and its new value. */
  | { view: 'search'; term: string; type?: string; update?: { field?: string; value?: string } };

/** Reads a typed request without AI. What can't be placed is refused, and goes to the chat. */
export const startAsk: Route<{ q: string }, { ok: true } & Understood> = route('GET', '/api/start/ask');
