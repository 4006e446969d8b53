import { _ebQuoteHeader } from './boundary.ts';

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

const longestAttribution = 5;
/** The full stops of "9:30 a.m." and "Harlow Inc." end none. */
const endsSentence = /(?:[!?]|\s\p{Ll}{2,}\.)\s*$/u;

/** "On … wrote:" as one line, and over how many a mail program has wrapped it. */
function attributionAt(lines: readonly QuotedLine[], at: number): { text: string; length: number } | undefined {
  let text = lines[at]!.text.trim();
  if (!text.startsWith('On ') || _ebQuoteHeader(text)) return undefined;
  for (let length = 2; length <= longestAttribution; length += 1) {
    const line = lines[at + length - 1];
    const more = line?.text.trim();
    if (!line || !more || more.startsWith('On ') || endsSentence.test(text.slice(-40))) return undefined;
    // The bracket that closes an address may have been wrapped to where it reads as a quote mark.
    const closesAddress = line.depth > lines[at]!.depth && text.lastIndexOf('<') > text.lastIndexOf('>');
    text += `${closesAddress ? '> ' : text.endsWith('<') ? '' : ' '}${more}`;
    if (_ebQuoteHeader(text)) return /[\d@]/.test(text) || more === 'wrote:' ? { text, length } : undefined;
  }
  return undefined;
}

const fullLine = 65;

/** Some programs wrap a quoted line once more and give its tail too few marks. */
function isWrappedTail({ text, depth }: QuotedLine, before?: QuotedLine, after?: QuotedLine): boolean {
  if (!before || before.depth <= depth || after?.depth !== before.depth) return false;
  return before.text.length >= fullLine && !/[.!?:]\s*$/.test(before.text.slice(-10)) && /^\p{Ll}/u.test(text);
}

/** A mail's lines with the depth at which each is quoted, and with what wrapping has torn apart put together. */
export function quotedLines(body: string): QuotedLine[] {
  const lines = body.split(/\r\n?|\n/).map(unmarked);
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
