/** The rules of a company's overview: which website it is written from, and which answers of a model are kept. */
import { leftBlank, unannounced } from '#ai/models/shared/own-words.ts';

export const MAX_TEXT = 900;
const shortest = 8;

/** The scheme and host of a website that may be read; nothing for addresses of this computer or its network. */
export function siteOf(website: string | undefined): string {
  const given = (website ?? '').trim().slice(0, 300);
  const address = given && URL.parse(/^https?:\/\//i.test(given) ? given : `https://${given}`);
  if (!address || !/^https?:$/.test(address.protocol)) return '';
  const { hostname, host } = address;
  const isPublic = /\.(?:[a-z]{2,}|xn--[a-z\d-]+)$/i.test(hostname) && !/(?:^|\.)localhost$|\.(?:local|internal|lan)$/i.test(hostname);
  return isPublic ? `${address.protocol}//${host}` : '';
}

/** A model's answer as one paragraph; empty for an excuse. */
export function tidy(answer: string): string {
  const text = unannounced(answer)
    .replace(/<\/?cite[^>]*>|【[^】]*】|\[\d+(?:\s*,\s*\d+)*\]|\(\[[^\]]*\]\([^)]*\)\)/g, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*```\w*|```\s*$/g, '')
    .replace(/^#{1,6} .*$/gm, '')
    .replace(/^\s*(?:[-*•]|\d+[.)])\s+/gm, '')
    .replaceAll('**', '')
    .replace(/\s+/g, ' ')
    .replace(/ ([.,;:])/g, '$1')
    .trim();
  if (text.split(' ').length < shortest || /^(?:none\b|i |i['’]m |sorry|as an ai|unfortunately)/i.test(text) || leftBlank(text).length)
    return '';
  if (text.length <= MAX_TEXT) return text;
  const short = text.slice(0, MAX_TEXT);
  const end = short.lastIndexOf('. ');
  return end > 200 ? short.slice(0, end + 1) : short;
}
