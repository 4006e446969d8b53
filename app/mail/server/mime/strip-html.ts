import { Parser } from 'htmlparser2';

const endsLine = new Set(['p', 'div', 'tr', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
const unread = new Set(['style', 'script']);

/** The text of an HTML mail, each block on a line of its own. */
export function _imapStripHtml(html: string): string {
  let text = '';
  let skipped = 0;
  const parser = new Parser({
    onopentagname(name) {
      if (unread.has(name)) skipped += 1;
      text += name === 'br' ? '\n' : ' ';
    },
    ontext(piece) {
      if (!skipped) text += piece;
    },
    onclosetag(name) {
      if (unread.has(name)) skipped -= 1;
      if (name !== 'br') text += endsLine.has(name) ? '\n' : ' ';
    },
  });
  parser.end(html);
  return text.replaceAll('\u00a0', ' ');
}
