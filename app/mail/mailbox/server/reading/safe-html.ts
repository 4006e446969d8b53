import { _sanitizeHtmlAllow } from '#core/server/html-sanitize.ts';
import { linksIn } from '#core/shared/links-in.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';
import { withoutPadding } from '../../shared/reading/padding.ts';

/** The name ends there: `<b.lee@firm.example>` is an address. */
const tagOf = (names: string): RegExp => new RegExp(`</?(?:${names})[\\s/>]`, 'i');
const inLine = tagOf('a|span|img|b|i|strong|em|font|u|s|small|sup|sub');
const ofLayout = tagOf(
  rawLines`
    p|div|br|table|tr|td|th|tbody|thead|ul|ol|li|h[1-6]|blockquote|center|hr|pre|figure|figcaption|article|section|header|footer|
    body|html|style|head
  `,
);
const lineEnds = /\r\n?|\n/g;

/** A mail's text or HTML, safe to stand in the app's own page. */
export function _sanitizeEmailHtml(body: string): string {
  const text = withoutPadding(body);
  if (ofLayout.test(text)) return withBareLinks(_sanitizeHtmlAllow(text));
  // Web forms write plain lines with a link or a bold word in them.
  const lines = inLine.test(text) ? withBareLinks(_sanitizeHtmlAllow(text)) : linked(bareLinks(text));
  return lines.replace(lineEnds, '<br>');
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
