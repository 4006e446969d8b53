/** A site's name has a point or a port: `n/a`, `see below` and a mail address lead nowhere. */
const leadsToSite = /^(?:https?:\/\/\S|[^\s./?#:@]+(?:\.[^\s./?#:@]+)*(?:\.[^\s./?#:@]+|:\d+)(?:[/?#:]|$))/i;

/**
 * A web address as people type it, made one that can be followed: always `https`, and `www.` before a bare domain. Empty
 * for a text that is none.
 */
export function normalizeUrl(typed: unknown): string {
  const text = String(typed ?? '').trim();
  if (!leadsToSite.test(text)) return '';
  const address = /^https?:\/\//i.test(text) ? text.slice(text.indexOf('://') + 3) : text;
  const end = address.indexOf('/');
  const host = end < 0 ? address : address.slice(0, end);
  const isBare = host.split('.').length === 2 && !/^www\./i.test(host);
  return `https://${isBare ? 'www.' : ''}${address}`;
}

/** An address as people say it. */
export const shownAddress = (address: string): string => address.replace(/^https?:\/\/(www\.)?|\/$/gi, '');

/** The site of an address that can be followed, with its umlauts: a browser's own form of `müller.de` is `xn--mller-kva.de`. */
export function shownHost(address: string): string {
  return address.replace(/^https?:\/\//i, '').replace(/[/?#].*$/s, '');
}

/** An address as people type it or copy it out of a mail's angle brackets, with what a browser needs in front: without that it leads nowhere. */
export function wholeAddress(typed: string = ''): string {
  const text = typed.trim().replace(/^<(\S+)>$/, '$1');
  if (/^[^\s@/:]+@[^\s@/:]+\.[^\s@/:]+$/.test(text)) return `mailto:${text}`;
  return /^[^\s@/:]+\.[^\s@/:.]{2,}(?:[:/?#]|$)/.test(text) ? `https://${text}` : text;
}

/** A page on LinkedIn in the same way, of which people often type only the last part. */
export function normalizeLinkedinUrl(typed: unknown, of: 'in' | 'company' = 'in'): string {
  const text = String(typed ?? '')
    .trim()
    .replace(/^(?:@|\/+)/, '');
  if (/linkedin\.com|^https?:/i.test(text)) return normalizeUrl(text);
  if (/^(in|company|school|showcase|pub)\//i.test(text)) return `https://www.linkedin.com/${text}`;
  return /^[^\s/]{3,}\/?$/.test(text) ? `https://www.linkedin.com/${of}/${text}` : '';
}
