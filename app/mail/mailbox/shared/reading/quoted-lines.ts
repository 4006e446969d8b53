import { _ebBoundaryAt, _ebQuoteHeader } from './boundary.ts';
import { opensForeignQuote } from './languages.ts';

/** A line of a mail without its quote marks. */
export interface QuotedLine {
  text: string;
  /** How many `>` stood before it. */
  depth: number;
}

function unmarked(line: string): QuotedLine {
  const marks = /^(?:> ?)*/.exec(line)![0];
  return { text: line.slice(marks.length), depth: marks.replaceAll(' ', '').length };
}

/** Yahoo's apps let the quoted words begin on the line that says whose they are. */
const sameLine = /^(\s*On\s(?=.*\d)[^<>]{1,200}<[^<>\s]+@[^<>\s]+>\s*wrote:)\s+(?=\S)/;

const longestAttribution = 5;
/** The full stops of "9:30 a.m." and "Harlow Inc." end none. */
const endsSentence = /(?:[!?]|\s\p{Ll}{2,}\.)\s*$/u;

/** In most other languages such a line begins with the day, too; in some with who wrote. */
const opensOtherwise = /^(?:(?:il giorno )?(?:\p{L}+[.,]*\s+){0,2}\d|[^<>]{1,60}<[^<>\s]+@[^<>\s]+>,? )/iu;

/** "On … wrote:" as one line, and over how many a mail program has wrapped it. */
function attributionAt(lines: readonly QuotedLine[], at: number): { text: string; length: number } | undefined {
  let text = lines[at]!.text.trim();
  const opens = text.startsWith('On ') ? /^On / : opensOtherwise;
  if (!opens.test(text) || _ebQuoteHeader(text)) return undefined;
  for (let length = 2; length <= longestAttribution; length += 1) {
    const line = lines[at + length - 1];
    const more = line?.text.trim();
    if (!line || !more || opens.test(more) || endsSentence.test(text.slice(-40))) return undefined;
    // The bracket that closes an address may have been wrapped to where it reads as a quote mark.
    const closesAddress = line.depth > lines[at]!.depth && text.lastIndexOf('<') > text.lastIndexOf('>');
    text += `${closesAddress ? '> ' : text.endsWith('<') ? '' : ' '}${more}`;
    if (_ebQuoteHeader(text)) return /[\d@]/.test(text) || more === 'wrote:' ? { text, length } : undefined;
  }
  return undefined;
}

const originalRule = /^-{3,} ?Original Message ?-{3,}$/i;
const bareHeader = /^(From|To|Cc|Date|Subject) (?=\S)/;

/** Some programs write the headers below "Original Message" without their colons. */
function withColons(lines: QuotedLine[]): QuotedLine[] {
  for (const [at, line] of lines.entries()) {
    if (!originalRule.test(line.text.trim())) continue;
    for (let next = at + 1; bareHeader.test(lines[next]?.text ?? ''); next += 1) {
      lines[next] = { ...lines[next]!, text: lines[next]!.text.replace(bareHeader, '$1: ') };
    }
  }
  return lines;
}

const fullLine = 65;

/** Some programs wrap a quoted line once more and give its tail too few marks. */
function isWrappedTail({ text, depth }: QuotedLine, before?: QuotedLine, after?: QuotedLine): boolean {
  if (!before || before.depth <= depth || after?.depth !== before.depth) return false;
  return before.text.length >= fullLine && !/[.!?:]\s*$/.test(before.text.slice(-10)) && /^\p{Ll}/u.test(text);
}

/** A mail's lines with the depth at which each is quoted, and with what wrapping has torn apart put together. */
export function quotedLines(body: string): QuotedLine[] {
  const lines = withColons(body.split(/\r\n?|\n/).flatMap((line) => line.replace(sameLine, '$1\n').split('\n').map(unmarked)));
  const mended: QuotedLine[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!;
    const attribution = attributionAt(lines, at);
    const depth = isWrappedTail(line, lines[at - 1], lines[at + 1]) ? lines[at - 1]!.depth : line.depth;
    mended.push({ text: attribution?.text ?? line.text, depth });
    at += (attribution?.length ?? 1) - 1;
  }
  return mended;
}

/** Where a text begins to quote with a line that says who wrote, or with headers in another language than English; -1 without one. */
export function quoteStart(text: string): number {
  const raw = text.split('\n');
  const lines = raw.map((line) => unmarked(sameLine.exec(line)?.[1] ?? line));
  const texts = lines.map((line) => line.text);
  let index = 0;
  for (const [at, line] of texts.entries()) {
    const isQuote = _ebQuoteHeader(line) || attributionAt(lines, at) || (opensForeignQuote(line) && _ebBoundaryAt(texts, at));
    if (isQuote) return index;
    index += raw[at]!.length + 1;
  }
  return -1;
}
