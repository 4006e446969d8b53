import { isOnePhone, telOf } from '#book/records/shared/phone-number.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import type { Network } from './website.ts';

/** What no link of a page may hold, in the form that browsers give it: `Joe's` stands in the address of many a map. */
const encoded = (character: string): string => encodeURIComponent(character).replace("'", '%27');

/** Where a link leads that was typed or pasted: a site without its `https://`, a mail address or a phone number. */
export function linkTyped(typed: string): string {
  const text = typed.trim();
  if (isOnePhone(text) && text.replaceAll(/\D/g, '').length >= 7) return telOf(text);
  const address = wholeAddress(text);
  const [, site = '', rest = ''] = /^(https?:\/\/[^\s"'<>/?#]+)([/?#].*)$/is.exec(address) ?? [];
  return site ? site + rest.replaceAll(/[\s"'<>]/g, encoded) : address;
}

/** Where a name alone says whose page it is. */
const profiles: { readonly [network in Network]?: string } = {
  instagram: 'https://www.instagram.com/',
  facebook: 'https://www.facebook.com/',
  youtube: 'https://www.youtube.com/@',
  tiktok: 'https://www.tiktok.com/@',
  x: 'https://x.com/',
};
/** The page on a network, of which many type only the name: `@hillriders`. */
export function profileTyped(network: string, typed: string): string {
  const [, name] = /^@([\w.-]+)$/.exec(typed.trim()) ?? [];
  const profile = profiles[network as Network];
  return name && profile ? profile + name : linkTyped(typed);
}
