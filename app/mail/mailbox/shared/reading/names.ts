import { everyAddress, firstAddress, unquoted } from '#core/shared/header-addresses.ts';
import { writesFor } from './languages.ts';

/** A word of a person's name as it stands in text, such as "O'Neil-Hart" or "Jr.". */
export const titleCase: string = String.raw`\p{Lu}[\p{L}'’.-]+`;
const nameWord = String.raw`\p{Lu}\p{Ll}[\p{L}'’.-]*`;

/** "Ann Lee, PhD" begins with the given name. */
const credential = String.raw`(?:[JS]r|Ph\.?D|MBA|CPA|MD|Esq|I{2,3}|IV)\b`;
const familyFirst = new RegExp(
  String.raw`^\s*((?:\p{Ll}{1,3}\s+){0,2}${titleCase}(?:\s+${titleCase})?)\s*,\s*(?!${credential})(${titleCase}(?:\s+${titleCase}){0,2})\s*$`,
  'u',
);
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
  return inOrder(text) || nameAtEndOf(text);
}

function inOrder(text: string): string {
  const [, family, given] = familyFirst.exec(text.length > 200 ? '' : text) ?? [];
  return family && given ? `${given} ${family}` : '';
}

const longestName = 60;

/** A display name as it is said: "O'Brien, Peter", "Jan van der Berg", "Harlow & Co.". One small word is what a mailbox is called. */
export function displayName(written: string): string {
  const name = unquoted(written.replace(everyAddress, '')).replace(/[ ,]+$/, '');
  return name.length > longestName || /^\p{Ll}\S*$/u.test(name) ? '' : inOrder(name) || name;
}

/** Who a From value names: a person, else an address. An assistant's mail is that of whom they write for. */
export function _ebExtractWho(from: string): string {
  const value = _ebDeMailto(from.slice(0, 1000).replace(writesFor, ''));
  const bracket = value.indexOf('<');
  const named = bracket > 0 ? displayName(value.slice(0, bracket)) || _ebExtractEmail(value.slice(bracket)) : '';
  if (named) return named;
  const rest = value
    .replaceAll('"', '')
    .replace(/<[^>]*>/g, '')
    .replace(everyAddress, '')
    .replace('[]', '')
    .trim()
    .replace(/[;,]+$/, '')
    .trim();
  return rest && rest.length <= 50 ? rest : _ebExtractEmail(value);
}
