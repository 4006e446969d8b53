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
  return tag.test(text) ? withBareLinks(_sanitizeHtmlAllow(text)) : linked(bareLinks(text)).replace(/\r\n?|\n/g, '<br>');
}

const escapes: { readonly [mark: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const escaped = (text: string): string => text.replace(/[&<>]/g, (mark) => escapes[mark]!);
const unescaped = (text: string): string => text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');

const link = (address: string, words: string): string =>
  `<a href="${escaped(address)}" target="_blank" rel="noopener">${escaped(words)}</a>`;

/** Plain text with its web addresses as links. */
function linked(plain: string): string {
  return linksIn(plain)
    .map(({ text, address }) => (address ? link(address, text) : escaped(text)))
    .join('');
}

/** The mails of web forms are HTML with bare addresses in it. In safe HTML, each mark stands for a tag. */
function withBareLinks(html: string): string {
  let links = 0;
  const pieces = html.split(/(<[^>]*>)/).map((piece, at) => {
    if (at % 2) links += Number(piece.startsWith('<a ')) - Number(piece === '</a>');
    return at % 2 || links || !/https?:|www\./i.test(piece) ? piece : linked(unescaped(piece));
  });
  return pieces.join('');
}
