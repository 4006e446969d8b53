/** Whose an address or a website is: the names that it is made of. */
import { _domainBrand } from '#core/shared/domain.ts';
import { beginsAs, spellingsOf } from '#book/companies/shared/named-by-site.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';

/** Whether a text such as an address ends with a name. */
export const endsAs = (text: string, name: string): boolean =>
  spellingsOf(name).some((one) => one.length > 2 && spellingsOf(text)[0]!.endsWith(one));

/** Whether every part of an address begins a word of a name, as in "emma.th" for Emma Thompson. */
export function isShortFor(local: string, name: string): boolean {
  const words = name.split(/[\s-]/).flatMap(spellingsOf);
  const parts = local.toLowerCase().split(/[._-]/);
  return parts.some((part) => part.length > 2) && parts.every((part) => part && words.some((word) => word.startsWith(part)));
}

/** Whether an address is made of one of the words of a name. */
export function isMadeOf(email: string, name: string): boolean {
  const local = email.split('@', 1)[0]!.toLowerCase();
  const parts = local.split(/[._-]/);
  return name
    .split(' ')
    .flatMap(spellingsOf)
    .some((word) => (word.length > 2 && local.includes(word)) || parts.includes(word));
}

export function workDomain(email = ''): string {
  const domain = email.slice(email.indexOf('@') + 1);
  return email && !isFreeMail(domain) ? _domainBrand(domain).dom : '';
}

/** "Harlow Marine" over an address at harlowmarine.com is the firm. */
export function isNamedLike(line: string, domain: string): boolean {
  return domain !== '' && comparable(line).replace(/[^\p{L}\p{N}]/gu, '') === domain.slice(0, domain.indexOf('.')).replaceAll('-', '');
}

export const inCapitals: RegExp = /^(?:(?:\p{Lu}[\p{L}'’-]*|&|of|and|the|und|de|et) ?){1,6}$/u;
/** "Tarn Ice Works" among the lines of somebody at tarnice.com. */
export function isNamedAfter(line: string, ...domains: readonly string[]): boolean {
  return inCapitals.test(line) && beginsAs(line, ...domains);
}
