import type { ConfigRules } from '../feature.ts';
import { isSealed, openText, sealText } from './cipher.ts';
import { changeTexts, copyOf, eachHolder, type Fields } from './places.ts';

/**
 * On an object whose credential did not open and so reads as empty: its texts as they are stored, by key. A copy made
 * by spreading carries them, so whoever saves that copy back, now or after an unlock, blanks nothing.
 */
export const unopened: unique symbol = Symbol('unopened');
export type Unopened = { [unopened]?: Record<string, string> };

export interface Sealing {
  /** Whether the master key is at hand. */
  isOpen(): boolean;
  /** A copy with its credentials opened; those that don't open read as empty. */
  open(stored: Fields): Fields & Unopened;
  /** A copy with its credentials sealed; without a key none is written, and what was sealed before stays. */
  seal(config: Fields): Fields;
}

/** Every place that holds a credential. */
export const sealedPlaces = (rules: ConfigRules[]): string[] =>
  rules.flatMap((rule) => [...(rule.secrets ?? []), ...(rule.withheld ?? [])]);

export function makeSealing(rules: ConfigRules[], masterKey: () => Buffer | undefined): Sealing {
  const places = sealedPlaces(rules);
  const secrets = rules.flatMap((rule) => rule.secrets ?? []);

  const change = (config: Fields, work: (text: string, holder: Fields, key: string) => string): Fields => {
    const copy = copyOf(config);
    for (const place of places) eachHolder(copy, place, (holder, key) => changeTexts(holder, key, work));
    return copy;
  };

  return {
    isOpen: () => !!masterKey(),
    open: (stored) =>
      change(stored, (text, holder: Fields & Unopened, name) => {
        const key = masterKey();
        const clear = isSealed(text) ? key && openText(key, text) : text;
        if (!key || clear === undefined) holder[unopened] = { ...holder[unopened], [name]: text };
        return clear ?? '';
      }),
    seal(config) {
      const whole = putBackUnopened(copyOf(config));
      for (const place of secrets) eachHolder(whole, place, numberToText);
      return change(whole, (text, holder: Fields & Unopened, name) => {
        const key = masterKey();
        if (isSealed(text)) return text;
        return key ? sealText(key, text) : (holder[unopened]?.[name] ?? '');
      });
    },
  };
}

function numberToText(holder: Fields, key: string): void {
  if (typeof holder[key] === 'number' || typeof holder[key] === 'boolean') holder[key] = String(holder[key]);
}

function putBackUnopened<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  const holder = value as Fields & Unopened;
  for (const [key, sealed] of Object.entries(holder[unopened] ?? {})) if (holder[key] === '') holder[key] = sealed;
  for (const inner of Object.values(holder)) putBackUnopened(inner);
  return value;
}
