import { Parser } from 'htmlparser2';
import { unwrap } from '#mail/filing/shared/links.ts';

const endsLine = new Set(['p', 'div', 'tr', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
const withinLine = new Set(['a', 'b', 'i', 'u', 's', 'em', 'strong', 'span', 'font', 'small', 'sub', 'sup', 'o:p']);
const unread = new Set(['style', 'script', 'title', 'iframe']);

const pieceLength = 8192;

/** Pages set words apart by their styles, so a blank stands between two; none before the full stop that follows a bold one. */
const joins = { before: /[\s(@/'’"$€£#-]$/, after: /^[\s.,;:!?)@/'’"%-]/ };

/** Some mail programs indent a paragraph with the same element. */
const isCited = (attribute: string, value: string): boolean =>
  (attribute === 'type' && value === 'cite') ||
  (attribute === 'class' && /quote/i.test(value)) ||
  (attribute === 'style' && /border-left(?!:\s*(?:none|0))/i.test(value));

/** Where a quote begins or ends, and how deep the text is quoted from there on. */
interface Turn {
  at: number;
  depth: number;
}

/** Marks the quoted lines as plain mails do: without that, an answer between them can't be told from what it answers. */
function withMarks(text: string, turns: readonly Turn[]): string {
  let [marked, from, marks] = ['', 0, ''];
  for (const { at, depth } of [...turns, { at: text.length, depth: 0 }]) {
    const lines = text.slice(from, at);
    marked += marks ? lines.replace(/^[ \t]*(?=\S)/gm, marks) : lines;
    [from, marks] = [at, '> '.repeat(depth)];
  }
  return marked;
}

/** The text of an HTML mail, each block on a line of its own. Reads on only until it has `enough` letters. `toLink` gives what follows a link. */
export function _imapStripHtml(html: string, enough: number = Infinity, toLink?: (address: string, words: string) => string): string {
  let text = '';
  let link = { address: '', at: 0 };
  let letters = 0;
  let skipped = 0;
  let pre = 0;
  let opened = '';
  /** Something stands on the last line. */
  let isBegun = false;
  /** The words on this line that were read last, and whether a tag like that of bold letters has come since. */
  let last = '';
  let isSetApart = false;
  const turns: Turn[] = [];
  /** Of each open block whether it quotes. */
  const blocks: boolean[] = [];
  /** Ends the line, or leaves a blank. */
  const gap = (isEnd: boolean): void => {
    text += isEnd ? '\n' : ' ';
    isBegun &&= !isEnd;
    last = '';
  };
  const turn = (): void => {
    gap(true);
    turns.push({ at: text.length, depth: blocks.filter(Boolean).length });
  };
  const parser = new Parser({
    onopentagname(name) {
      opened = name;
      if (name === 'blockquote') blocks.push(false);
      if (unread.has(name)) skipped += 1;
      if (name === 'pre') pre += 1;
      if (withinLine.has(name)) isSetApart = true;
      else gap(name === 'br' || (isBegun && endsLine.has(name)));
    },
    onattribute(name, value) {
      if (opened !== 'blockquote' || blocks.at(-1) || !isCited(name, value)) return;
      blocks[blocks.length - 1] = true;
      turn();
    },
    // All attributes are gathered only where they are wanted.
    ...(toLink && {
      onopentag(name: string, { href = '' }: { [attribute: string]: string }) {
        if (name === 'a') link = { address: href, at: text.length };
      },
    }),
    ontext(piece) {
      if (skipped) return;
      const words = pre ? piece : piece.replace(/\s+/g, ' ');
      text += isSetApart && last && !joins.before.test(last) && !joins.after.test(words) ? ` ${words}` : words;
      [last, isSetApart] = [words, false];
      const { length } = piece.trim();
      letters += length;
      isBegun ||= length > 0;
    },
    onclosetag(name) {
      if (unread.has(name)) skipped -= 1;
      if (name === 'pre') pre -= 1;
      if (name === 'a' && toLink) text += toLink(link.address, text.slice(link.at).trim());
      if (withinLine.has(name)) isSetApart = true;
      else if (name !== 'br') gap(endsLine.has(name));
      if (name === 'blockquote' && blocks.pop()) turn();
    },
  });
  for (let at = 0; at < html.length && letters < enough; at += pieceLength) parser.write(html.slice(at, at + pieceLength));
  parser.end();
  return (turns.length ? withMarks(text, turns) : text).replaceAll('\u00a0', ' ');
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
  const toLink = (address: string, words: string): string => {
    const link = unwrap(address);
    return words && /^https?:/i.test(link) && !words.includes(link) ? ` (${link})` : '';
  };
  return _emlStripHtml(html.replace(/<\/p\s*>/gi, '</p><br>'), toLink);
}
