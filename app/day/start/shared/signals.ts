import { route, type Route } from '#core/shared/route.ts';

/** Counts that the user can see on screen, in words; never whose they are. */
export interface Signals {
  /** What waits for a person. */
  need: string[];
  /** What runs by itself. */
  now: string[];
  /** What happened already. */
  did: string[];
}
export const startSignals: Route<object, { ok: true } & Signals> = route('GET', '/api/start/signals');

const longest = 700;
const labels = { need: 'Needs attention', now: 'In flight', did: 'Recently' } as const;

/** The state of the account as a line for a model; empty when there is nothing to say. */
export function lineOf(signals: Signals): string {
  const parts = (['need', 'now', 'did'] as const)
    .filter((tense) => signals[tense].length > 0)
    .map((tense) => `${labels[tense]}: ${signals[tense].join('; ')}`);
  if (!parts.length) return '';
  const line = `Current state of this account (counts the user can see on screen): ${parts.join('. ')}.`;
  return line.length > longest ? `${line.slice(0, longest - 3)}…` : line;
}
