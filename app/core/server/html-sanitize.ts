import sanitizeHtml from 'sanitize-html';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { _feedUrlOk, parseAddress } from './outbound/address.ts';
import { sheetLooks } from './sheet-looks.ts';
import { withoutDepths } from './without-depths.ts';

const tags = [
  'a',
  'abbr',
  'address',
  'article',
  'aside',
  'b',
  'bdi',
  'bdo',
  'big',
  'blockquote',
  'br',
  'caption',
  'center',
  'cite',
  'code',
  'col',
  'colgroup',
  'dd',
  'del',
  'dfn',
  'div',
  'dl',
  'dt',
  'em',
  'figcaption',
  'figure',
  'font',
  'footer',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'header',
  'hr',
  'i',
  'img',
  'ins',
  'kbd',
  'li',
  'main',
  'mark',
  'nav',
  'ol',
  'p',
  'pre',
  'q',
  's',
  'samp',
  'section',
  'small',
  'span',
  'strike',
  'strong',
  'sub',
  'sup',
  'table',
  'tbody',
  'td',
  'tfoot',
  'th',
  'thead',
  'time',
  'tr',
  'tt',
  'u',
  'ul',
  'var',
  'wbr',
];

/** No `class`, `id` or `name`: the app's own styles and scripts would take the element for theirs. */
const attributes = {
  '*': ['align', 'bgcolor', 'data-signature', 'dir', 'height', 'lang', 'style', 'title', 'valign', 'width'],
  a: ['href', 'rel', 'target'],
  col: ['span'],
  colgroup: ['span'],
  font: ['color', 'face', 'size'],
  img: ['alt', 'border', 'src'],
  li: ['value'],
  ol: ['reversed', 'start', 'type'],
  table: ['border', 'cellpadding', 'cellspacing'],
  td: ['colspan', 'nowrap', 'rowspan'],
  th: ['colspan', 'nowrap', 'rowspan', 'scope'],
  ul: ['type'],
};

/** Outlook sets its paragraphs tight in a style sheet, which goes as all of them do. */
const tightSheet = /\bp(?:\.\w+)?\s*(?:,[^{}]{0,200})?\{\s*margin(?:-top)?\s*:\s*0/i;
const longestSheet = 50_000;
/** Browsers nest no deeper; what stands further in keeps its words. */
const deepest = 500;

/** Mail bodies and other HTML from outside, rebuilt from listed tags and attributes so that it may stand inside the app's own page. */
export function _sanitizeHtmlAllow(written: string): string {
  const html = withoutDepths(written);
  const lineStyle = tightSheet.test(html.slice(0, longestSheet)) ? 'margin:0;' : '';
  const looks = sheetLooks(html);
  return sanitizeHtml(html, {
    allowedTags: tags,
    allowedAttributes: attributes,
    allowedSchemes: ['http', 'https', 'mailto', 'tel', 'cid', 'data'],
    nonTextTags: ['script', 'style', 'textarea', 'option', 'xmp', 'title'],
    parseStyleAttributes: false,
    nestingLimit: deepest,
    transformTags: {
      '*': (tagName, given) => {
        const sheet = (tagName === 'p' ? lineStyle : '') + looks(tagName, given['class'], given['id']);
        return { tagName, attribs: safeAttributes(tagName, given, sheet) };
      },
      body: (tagName, given) => {
        const style = safeStyle(groundOf(given));
        return { tagName: style ? 'div' : tagName, attribs: { style } };
      },
    },
  });
}

const white = /^(?:white|#fff(?:fff)?|rgb\(255, ?255, ?255\)|none|transparent|inherit|initial)$/i;

/** The colours of a whole mail that isn't white: its light words would not be seen without them. */
function groundOf({ style = '', bgcolor = '', text = '' }: sanitizeHtml.Attributes): string {
  const valueOf = (name: string): string => new RegExp(`(?:^|;)\\s*${name}\\s*:\\s*([^;!]+)`, 'i').exec(style)?.[1]?.trim() ?? '';
  const ground = valueOf('background-color') || valueOf('background') || bgcolor;
  const ink = valueOf('color') || text;
  return ground && !white.test(ground) ? `background:${ground}${ink && `;color:${ink}`}` : '';
}

/** How mail programs mark a signature, this one included. One mark stays for all, so that a quote can leave it out. */
export const isSignature = ({ class: names = '', id, 'data-zv-sig': own, 'data-signature': known }: sanitizeHtml.Attributes): boolean =>
  Boolean(own ?? known) || id === 'Signature' || /(?:^|\s)gmail_signature(?:\s|$)/.test(names);

function safeAttributes(
  tag: string,
  { style = '', href = '', src = '', ...rest }: sanitizeHtml.Attributes,
  sheet: string,
): sanitizeHtml.Attributes {
  const safe = {
    'data-signature': isSignature(rest) ? '1' : '',
    style: safeStyle(sheet) + safeStyle(style),
    href: tag === 'a' ? cleanAddress(href, /^(?:mailto|tel):/i, mayLeadTo) : '',
    src: tag === 'img' ? cleanAddress(src, /^(?:data:image\/|cid:)/i, mayLoad) : '',
  };
  return {
    ...rest,
    ...onlyFilled(safe),
    ...(tag === 'a' && { target: '_blank', rel: 'noopener' }),
  };
}

/**
 * The address without the characters that would hide its scheme, or empty text. One without a full scheme, or on this
 * computer, would be answered by the app itself.
 */
function cleanAddress(address: string, otherSchemes: RegExp, mayReach: (url: URL) => boolean): string {
  const clean = withoutControls(address)
    .replace(/[\t\n\r]/g, '')
    .trim()
    // Many mails leave out the scheme: they mean the web.
    .replace(/^(?:\/\/(?=[^/])|(?=www\.))/i, 'https://');
  const url = URL.parse(clean);
  return url && (/^https?:\/\//i.test(clean) ? mayReach(url) : otherSchemes.test(clean)) ? clean : '';
}

/** A link waits for a click, so it may lead into the user's own network. */
function mayLeadTo({ hostname }: URL): boolean {
  return !/(?:^|\.)localhost\.?$/.test(hostname) && !['loopback', 'unspecified'].includes(parseAddress(hostname)?.range() ?? '');
}

/** A picture is requested unasked, so only from the public internet. */
function mayLoad({ href, hostname }: URL): boolean {
  return _feedUrlOk(href) && /[.:]./.test(hostname);
}

/** Line ends and tabs stay, which separate words. */
function withoutControls(text: string): string {
  // eslint-disable-next-line no-control-regex -- they are what is removed
  return text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '');
}

const named: { readonly [name: string]: string } = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00a0',
  tab: '\t',
  newline: '\n',
};

export function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([0-9a-f]+)|#([0-9]+)|([a-z]+));?/gi, (written, hex?: string, decimal?: string, name?: string) => {
    if (name) return named[name.toLowerCase()] ?? written;
    const code = hex ? parseInt(hex, 16) : Number(decimal);
    return code > 0 && code < 0x110000 ? String.fromCodePoint(code) : '';
  });
}

/** What runs code, reaches for another sheet, names a picture without `url()`, or hides any of it from a reader of the text. */
const refused = /(?:expression|image-set|image|src)\s*\(|behaviou?r\s*:|-moz-binding|@import|javascript:|vbscript:|[<>\\{}]/i;
/** No part of it can match in two ways: a sender's long style would keep the server busy for minutes. */
const urls = /url\s*\((?:\s*(['"])([^'"()]*)\1\s*|([^'"()]*))\)/gi;
/** What lifts an element out of its place, and so over the app around it. */
const positioning =
  /^\s*(?:position|z-index|inset|top|right|bottom|left|(?:-\w+-)?transform|translate|rotate|scale|offset|margin[\w-]*\s*:.*-\s*[\d.])/is;

/** A style that may stand inside the app's page, or empty text when it must go. */
export function safeStyle(style: string): string {
  const text = withoutControls(decodeEntities(style)).replace(/\/\*.*?(?:\*\/|$)/gs, ' ');
  if (refused.test(text)) return '';
  const checked = text.replace(urls, (_, quote = '', quoted?: string, bare = '') => {
    const clean = cleanAddress(quoted ?? bare, /^data:image\//i, mayLoad);
    return clean ? `url(${quote}${clean}${quote})` : 'none';
  });
  if (/url\s*\(/i.test(checked.replace(urls, ''))) return '';
  const inPlace = checked.split(';').filter((declaration) => !positioning.test(declaration));
  return inPlace.join(';').slice(0, 2000);
}
