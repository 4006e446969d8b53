// What counties and listing services write in capitals, as people write it.
import { capital } from '#core/shared/capital.ts';

/** Stay in capitals. */
const CTY_KEEP_CAPS: ReadonlySet<string> = new Set(
  'LLC LLP LP PLLC PC NA USA US PO NE NW SE SW II III IV HOA FBO IRA DBA RV FM MLK'.split(' '),
);

export function _ctyTitle(given: string): string {
  const words = given.toLowerCase().replace(/[\p{L}\p{N}'’-]+/gu, (word) => {
    if (CTY_KEEP_CAPS.has(word.toUpperCase()) || /^(?:\d+[a-z]|[nsew]?\d+[nsew]\d+)$/.test(word)) return word.toUpperCase();
    if (/^mc\p{L}{2,}$/u.test(word)) return `Mc${capital(word.slice(2))}`;
    if (/^o['’]\p{L}{2,}$/u.test(word)) return `O${word.charAt(1)}${capital(word.slice(2))}`;
    return capital(word).replace(/-\p{L}/gu, (pair) => pair.toUpperCase());
  });
  return words.replace(/\s+/g, ' ').trim();
}

/** The same for what is mostly written as people do: only what is all in capitals changes. */
export const uncapitalized = (said: string): string => (/\p{Ll}/u.test(said) ? said : _ctyTitle(said));
