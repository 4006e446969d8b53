import type { Patience } from './retry.ts';

/** How many tokens a minute each model may be sent, and how many it was. */
export interface Ceilings {
  /** What the provider announced outranks what was assumed, in either direction. */
  _aiTpmNote(provider: string, model: string, limit: number | undefined): void;
  /** The characters of one request that fit under the ceiling. */
  _aiTpmChars(provider: string, model: string): number;
  spend(provider: string, model: string, chars: number): void;
  _aiTpmGate(provider: string, model: string, needTokens: number, label?: string): Promise<void>;
}

const minute = 60_000;
export const charsPerToken = 4;
/** The share of a ceiling that input may take; the rest is for the answer and for what the estimate misses. */
const safeShare = 0.8;

/** What a new account is allowed. A server of the user's own has no ceiling until it announces one. */
function assumed(provider: string, model: string): number {
  if (provider === 'openai') return /mini|nano/.test(model) ? 200_000 : 30_000;
  if (provider === 'anthropic') return /haiku/.test(model) ? 50_000 : 30_000;
  return provider === 'gemini' ? 250_000 : Infinity;
}

const _aiTpmKey = (provider: string, model: string): string => `${provider}:${model}`;

export function makeCeilings({ log, sleep, now }: Patience & { now(): number }): Ceilings {
  const learned = new Map<string, number>();
  const spent = new Map<string, { at: number; tokens: number }[]>();
  const ceilingOf = (provider: string, model: string): number => learned.get(_aiTpmKey(provider, model)) ?? assumed(provider, model);
  const lastMinute = (key: string) => (spent.get(key) ?? []).filter(({ at }) => now() - at < minute);
  const _aiTpmChars = (provider: string, model: string): number => Math.floor(ceilingOf(provider, model) * safeShare * charsPerToken);

  return {
    _aiTpmChars,
    _aiTpmNote(provider, model, limit = 0) {
      const key = _aiTpmKey(provider, model);
      const before = learned.get(key);
      if (!(limit > 0) || limit === before) return;
      learned.set(key, limit);
      const was = before ? ` (was ${before.toLocaleString()})` : '';
      log(
        `[ai] ${key} token ceiling is ${limit.toLocaleString()}/min${was} — input budget now ${_aiTpmChars(provider, model).toLocaleString()} chars`,
      );
    },
    spend(provider, model, chars) {
      const key = _aiTpmKey(provider, model);
      spent.set(key, [...lastMinute(key), { at: now(), tokens: Math.ceil(chars / charsPerToken) }]);
    },
    async _aiTpmGate(provider, model, needTokens, label) {
      const need = Math.max(0, needTokens);
      for (let waits = 0; waits < 4; waits += 1) {
        const [ceiling, recent] = [ceilingOf(provider, model), lastMinute(_aiTpmKey(provider, model))];
        const inFlight = recent.reduce((sum, { tokens }) => sum + tokens, 0);
        // With nothing spent, no wait would make more room.
        if (!recent[0] || inFlight + need <= ceiling * safeShare) return;
        const wait = Math.min(65_000, Math.max(1500, 61_000 - (now() - recent[0].at)));
        log(
          `[ai] ${label || 'pass'}: ${inFlight} of ${ceiling} tokens spent this minute, next pass needs ${need} — waiting ${Math.round(wait / 1000)}s`,
        );
        await sleep(wait);
      }
    },
  };
}
