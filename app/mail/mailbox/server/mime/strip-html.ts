import { Parser } from 'htmlparser2';

const endsLine = new Set(['p', 'div', 'tr', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
const unread = new Set(['style', 'script', 'title']);

const pieceLength = 8192;

/** The text of an HTML mail, each block on a line of its own. Reads on only until it has `enough` letters. `toLink` gives what follows a link. */
export function _imapStripHtml(html: string, enough: number = Infinity, toLink?: (address: string, words: string) => string): string {
  let text = '';
  let link = { address: '', at: 0 };
  let letters = 0;
  let skipped = 0;
  let pre = 0;
  const parser = new Parser({
    onopentagname(name) {
      if (unread.has(name)) skipped += 1;
      if (name === 'pre') pre += 1;
      text += name === 'br' ? '\n' : ' ';
    },
    // Attributes are read only where they are wanted.
    ...(toLink && {
      onopentag(name: string, { href = '' }: { [attribute: string]: string }) {
        if (name === 'a') link = { address: href, at: text.length };
        if (endsLine.has(name) && text.slice(text.lastIndexOf('\n') + 1).trim()) text += '\n';
      },
    }),
    ontext(piece) {
      if (skipped) return;
      text += pre ? piece : piece.replace(/\s+/g, ' ');
      letters += piece.trim().length;
    },
    onclosetag(name) {
      if (unread.has(name)) skipped -= 1;
      if (name === 'pre') pre -= 1;
      if (name === 'a' && toLink) text += toLink(link.address, text.slice(link.at).trim());
      if (name !== 'br') text += endsLine.has(name) ? '\n' : ' ';
    },
  });
  for (let at = 0; at < html.length && letters < enough; at += pieceLength) parser.write(html.slice(at, at + pieceLength));
  parser.end();
  return text.replaceAll('\u00a0', ' ');
}

/** The same, whole and without the blanks that its tags leave behind. */
export function _emlStripHtml(html: string, toLink?: (address: string, words: string) => string): string {
  const lines = _imapStripHtml(html, Infinity, toLink).split('\n');
  return lines
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** What a mail says where no HTML is drawn, with the addresses that its links lead to. */
export function plainOf(html: string): string {
  const toLink = (address: string, words: string): string =>
    words && /^https?:/i.test(address) && !words.includes(address) ? ` (${address})` : '';
  return _emlStripHtml(html.replace(/<\/p\s*>/gi, '</p><br>'), toLink).replace(/ +(?=[.,](?:\s|$))/g, '');
}
