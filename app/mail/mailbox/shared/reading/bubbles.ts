/**
 * The replies of the app itself carry what was said before as bubbles, which a mail's text holds as lines: initials, a name with
 * its company, the words and their time. In one look the writer's own note is a bubble as well, above the others.
 */
import type { QuotedLine } from './quoted-lines.ts';

const heading = /^conversation history$/i;
const ending = /^(?:people on this email$|threaded by zovira)/i;
const time = /^\d{4}-\d\d-\d\d \d\d:\d\d$/;
const initials = /^(?:\p{Lu}{1,2}|·)$/u;

const nameIn = (head?: QuotedLine): string => head?.text.split(' · ')[0]!.trim() ?? '';

/** An earlier message, as other mail programs quote one. The initials of a bubble on the right stand behind its time. */
function quoted(bubble: readonly QuotedLine[], written: string): readonly QuotedLine[] {
  const at = bubble.findIndex(({ text }) => text.trim() && !initials.test(text.trim()));
  const head = bubble[at];
  return head ? [{ ...head, text: `On ${written}, ${nameIn(head)} wrote:` }, ...bubble.slice(at + 1)] : [];
}

/** The writer's own note, as plain words behind whatever stands before its bubble. */
function noted(lines: readonly QuotedLine[]): readonly QuotedLine[] | undefined {
  const at = lines.findIndex(({ text }, each) => {
    const words = nameIn(lines[each + 1])
      .toUpperCase()
      .split(/\s+/);
    return initials.test(text) && [...text].every((letter, place) => words.at(-place)!.startsWith(letter));
  });
  return at < 0 ? undefined : [...lines.slice(0, at), ...lines.slice(at + 2)];
}

/** A mail's lines without the furniture of such bubbles. */
export function bubblesRead(lines: readonly QuotedLine[]): readonly QuotedLine[] {
  const texts = lines.map(({ text }) => text.trim());
  const isEdge = (text: string): boolean => heading.test(text) || ending.test(text);
  if (!texts.some(isEdge)) return lines;
  const read: QuotedLine[] = [];
  let [start, isHistory] = [0, false];
  for (const [at, text] of texts.entries()) {
    if (!isEdge(text) && !time.test(text)) continue;
    const piece = lines.slice(start, at);
    if (isEdge(text)) read.push(...piece.filter((line) => !isHistory || !initials.test(line.text.trim())), lines[at]!);
    else read.push(...((isHistory ? quoted(piece, text) : noted(piece)) ?? lines.slice(start, at + 1)));
    if (isEdge(text)) isHistory = heading.test(text);
    start = at + 1;
  }
  return [...read, ...lines.slice(start)];
}
