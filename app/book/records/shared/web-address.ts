/** A web address as people type it, made one that can be followed: always `https`, and `www.` before a bare domain. */
export function normalizeUrl(typed: unknown): string {
  const text = String(typed ?? '').trim();
  if (!text) return '';
  const address = /^https?:\/\//i.test(text) ? text.slice(text.indexOf('://') + 3) : text;
  const end = address.indexOf('/');
  const host = end < 0 ? address : address.slice(0, end);
  const isBare = host.split('.').length === 2 && !/^www\./i.test(host);
  return `https://${isBare ? 'www.' : ''}${address}`;
}

/** The same for a page on LinkedIn, of which people often type only the last part. */
export function normalizeLinkedinUrl(typed: unknown, of: 'in' | 'company' = 'in'): string {
  const text = String(typed ?? '')
    .trim()
    .replace(/^@/, '');
  if (!text || /linkedin\.com|^https?:/i.test(text)) return normalizeUrl(text);
  const path = text.replace(/^\/+/, '');
  return `https://www.linkedin.com/${/^(in|company|school|showcase|pub)\//i.test(path) ? path : `${of}/${path}`}`;
}
