import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import { linksIn } from '#core/shared/links-in.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';
import { withoutPadding } from '../../shared/reading/padding.ts';

const names = `a|p|div|span|br|table|tr|td|th|tbody|thead|img|ul|ol|li|b|i|strong|em|h[1-6]|blockquote|font|center|hr|pre|u|s|small|sup|sub|
  figure|figcaption|article|section|header|footer|body|html|style|head`.replace(/\s*\n\s*/g, '');
/** The name ends there: `<b.lee@firm.example>` is an address. */
const tag = new RegExp(`</?(?:${names})[\\s/>]`, 'i');

/** A mail's text or HTML, safe to stand in the app's own page. */
export function _sanitizeEmailHtml(body: string): string {
  const text = withoutPadding(body);
  return tag.test(text) ? _sanitizeHtmlAllow(text) : fromText(text);
}

const escapes: { readonly [mark: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };

/** Plain text with its web addresses as links. */
function fromText(plain: string): string {
  const escaped = (piece: string): string => piece.replace(/[&<>]/g, (mark) => escapes[mark]!);
  const link = (address: string, words: string): string =>
    `<a href="${escaped(address)}" target="_blank" rel="noopener">${escaped(words)}</a>`;
  const html = linksIn(bareLinks(plain)).map(({ text, address }) => (address ? link(address, text) : escaped(text)));
  return html.join('').replace(/\r\n?|\n/g, '<br>');
}
