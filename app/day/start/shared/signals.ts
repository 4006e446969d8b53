import { route, type Route } from '#core/shared/route.ts';

export interface SignalEntry {
  /** A count in words that the user can see on screen; never whose it is. */
  text: string;
  /** When the last of them was, ISO. */
  at?: string;
  /** The page that shows them; of the settings, with a colon and the tab. */
  go?: string;
}
export interface Signals {
  /** What waits for a person. */
  need: SignalEntry[];
  /** What runs by itself. */
  now: SignalEntry[];
  /** What happened already. */
  did: SignalEntry[];
}
export const startSignals: Route<object, { ok: true; at: string } & Signals> = route('GET', '/api/start/signals');

const longest = 700;
export const tenses = { need: 'Needs attention', now: 'In flight', did: 'Recently' } as const;
export const tenseKeys = Object.keys(tenses) as (keyof Signals)[];

/** The state of the account as a line for a model; empty when there is nothing to say. */
export function lineOf(signals: Signals): string {
  const parts = tenseKeys
    .filter((tense) => signals[tense].length > 0)
    .map((tense) => `${tenses[tense]}: ${signals[tense].map(({ text }) => text).join('; ')}`);
  if (!parts.length) return '';
  const line = `Current state of this account (counts the user can see on screen): ${parts.join('. ')}.`;
  return line.length > longest ? `${line.slice(0, longest - 3)}…` : line;
}
