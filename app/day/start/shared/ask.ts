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
  sellers?: boolean;
}

/** What an update was asked to change; the words are the user's. */
export interface UpdateHint {
  field?: string;
  value?: string;
}

/** What the user typed, as it was understood: the view that answers it. */
export type Understood =
  | { view: 'home' | 'listings' | 'mboard' }
  | { view: 'day'; date: string }
  | { view: 'list'; type: string; f: ListFilter }
  /** A walkthrough, by its key, or another action; `who` is the name that the text gave it. */
  | { view: 'act'; act: string; who: string }
  /** A record to find by its name, and for an update the field and its new value. Where it was a guess, a name that nobody has is a question. */
  | { view: 'search'; term: string; type?: string; update?: UpdateHint; isGuess?: true };

/**
 * Reads a typed request without AI. What can't be placed is refused, and goes to the chat. Within a conversation (`talk`) a
 * bare name is a reply.
 */
export const startAsk: Route<{ q: string; talk?: '1' | undefined }, { ok: true } & Understood> = route('GET', '/api/start/ask');

/** A person or company whose name is close to what was typed. */
export interface FuzzyRow {
  type: 'contact' | 'company';
  id: string;
  name: string;
  sub: string;
  /** Lower is closer. */
  score: number;
}
/** "Did you mean": asked once an exact search found nobody. */
export const startFuzzy: Route<{ q: string; type?: string | undefined; mode?: string }, { ok: true; rows: FuzzyRow[] }> = route(
  'GET',
  '/api/start/fuzzy',
);
