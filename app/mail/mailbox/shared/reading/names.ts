import { everyAddress, firstAddress } from '#core/shared/header-addresses.ts';

/** A word of a person's name as it stands in text, such as "O'Neil-Hart" or "Jr.". */
export const titleCase: string = String.raw`\p{Lu}[\p{L}'’.-]+`;
const nameWord = String.raw`\p{Lu}\p{Ll}[\p{L}'’.-]*`;

const familyFirst = new RegExp(String.raw`^\s*(${titleCase}(?:\s+${titleCase})?)\s*,\s*(${titleCase}(?:\s+${titleCase}){0,2})\s*$`, 'u');
const nameAtEnd = new RegExp(String.raw`(?<![\p{L}'’.-])(${nameWord}(?:\s+${nameWord}){0,3})\s*$`, 'u');

export const _ebExtractEmail: typeof firstAddress = firstAddress;

/** Without the copy of an address that Outlook leaves behind a name: "Ann Lee [mailto:ann@…]". */
export function _ebDeMailto(text: string): string {
  return text.replace(/(?<!\s)\s*[[<(]mailto:[^\][()<>]*[\])>]/gi, '');
}

/** The person's name that ends a sentence; empty when there is none. */
export function nameAtEndOf(text: string): string {
  return nameAtEnd.exec(text.slice(-200))?.[1] ?? '';
}

/** The same of a text that may be a name alone, and then family name first. */
export function _ebNameBefore(text: string): string {
  const [, family, given] = familyFirst.exec(text.length > 200 ? '' : text) ?? [];
  return family && given ? `${given} ${family}` : nameAtEndOf(text);
}

/** Who a From value names: a person, else an address. */
export function _ebExtractWho(from: string): string {
  const value = _ebDeMailto(from.slice(0, 1000)).replaceAll('"', '');
  const bracket = value.indexOf('<');
  const named = bracket > 0 ? _ebNameBefore(value.slice(0, bracket)) || _ebExtractEmail(value.slice(bracket)) : '';
  if (named) return named;
  const rest = value
    .replace(/<[^>]*>/g, '')
    .replace(everyAddress, '')
    .trim()
    .replace(/[;,]+$/, '')
    .trim();
  return rest && rest.length <= 50 ? rest : _ebExtractEmail(value);
}
