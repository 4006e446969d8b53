/** Each pattern also takes what is never closed, so that a page can't make the search go over its end again and again. */
const unseen = /<(script|style)\b[^]*?(?:<\/\1\b[^>]*(?:>|$)|$)|<!--[^]*?(?:-->|$)|<[^>]*(?:>|$)|&[a-z]+;/gi;

const accents: { readonly [name: string]: string } = {
  acute: '\u0301',
  caron: '\u030c',
  cedil: '\u0327',
  circ: '\u0302',
  grave: '\u0300',
  ring: '\u030a',
  tilde: '\u0303',
  uml: '\u0308',
};
const letters: { readonly [name: string]: string } = { szlig: 'ß', aelig: 'æ', oelig: 'œ', oslash: 'ø', Oslash: 'Ø', rsquo: '’' };
const references = new RegExp(`&(?:([a-z])(${Object.keys(accents).join('|')})|(${Object.keys(letters).join('|')})|#(\\d{2,5}));`, 'gi');

/** Many a site writes its letters as references, as in "M&uuml;nchen": without them a street has another name. */
const withLetters = (html: string): string =>
  html.replace(references, (written: string, letter?: string, accent?: string, name?: string, code?: string) => {
    if (letter && accent) return (letter + accents[accent.toLowerCase()]).normalize();
    const character = name ? letters[name] : String.fromCharCode(Number(code));
    return character && /[\p{L}’]/u.test(character) ? character : written;
  });

/** The words of a web page, its title and description first. */
export function pageText(page: string): string {
  const html = withLetters(page);
  const title = /<title\b[^>]*(?:>|$)([^<]*)/i.exec(html)?.[1] ?? '';
  const about = descriptionIn(html);
  const text = html.replace(unseen, ' ').replace(/\s+/g, ' ').trim();
  return `Title: ${title}${about ? `\nMeta: ${about}` : ''}\n${text}`;
}

function descriptionIn(html: string): string {
  for (const [tag] of html.matchAll(/<meta\b[^>]*(?:>|$)/gi)) {
    const [, after] = tag.split(/\sname\s*=\s*["']description["']/i);
    const [, double, single] = /\scontent\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(after ?? '') ?? [];
    if (double || single) return double || single || '';
  }
  return '';
}
