import { bareLinks } from '#mail/filing/shared/links.ts';
import { _ebBoundaryAt, _ebParseHeaderWho, type QuotedSender } from './boundary.ts';
import { bubblesRead } from './bubbles.ts';
import { withoutUnsubscribe, withoutWarning } from './added.ts';
import { _ebFirstNonBlank } from './header-block.ts';
import { _fixMojibake } from './mojibake.ts';
import { withoutPadding } from './padding.ts';
import { quotedLines } from './quoted-lines.ts';
import { _ebStripSignature } from './without-signature.ts';

/** One message of a thread, as a mail's text holds it. */
export interface Segment extends QuotedSender {
  text: string;
  /** A signature was left out. */
  cut?: true;
}

/** Above the list of people that the app adds to its own mails. */
const peopleHeading = /^\s*people on this email\s*$/i;

/** A message while its lines are gathered. Answers between its quoted lines break it into several passages. */
interface Gathered {
  sender: QuotedSender;
  /** How deep its own lines are quoted. */
  depth: number;
  passages: string[][];
}

/** The messages that a mail's text holds, its sender's first. */
function gather(body: string, sender: QuotedSender): [own: Gathered, ...quoted: Gathered[]] {
  const quoted = bubblesRead(quotedLines(withoutPadding(_fixMojibake(body))));
  const lines = quoted.map(({ text }) => text);
  const own: Gathered = { sender, depth: 0, passages: [[]] };
  const messages: [Gathered, ...Gathered[]] = [own];
  /** Who writes at each depth, the outermost first. */
  let writers = [own];
  let writer = own;
  for (let at = 0; at < lines.length; at += 1) {
    const { text, depth } = quoted[at]!;
    const boundary = _ebBoundaryAt(lines, at);
    if (boundary) {
      const content = quoted[_ebFirstNonBlank(lines, boundary.contentStart)];
      writer = { sender: _ebParseHeaderWho(lines, at), depth: Math.max(depth, Math.min(content?.depth ?? 0, depth + 1)), passages: [[]] };
      writers = [...writers.filter((outer) => outer.depth < writer.depth), writer];
      if (!peopleHeading.test(text)) messages.push(writer);
      at = Math.max(at, boundary.contentStart - 1);
      continue;
    }
    const next = text.trim() ? (writers.findLast((each) => each.depth <= depth) ?? own) : writer;
    if (next !== writer) next.passages.push([]);
    writer = next;
    // What is quoted without a name keeps its marks: these are not the writer's words.
    writer.passages.at(-1)!.push(text.trim() ? '> '.repeat(depth - writer.depth) + text : '');
  }
  return messages;
}

/** A mail's text cut into the messages of its thread, the newest first; the first holds the sender's own words. */
export function _emailThreadSegments(body: string, who = '', date = '', email = ''): Segment[] {
  return gather(body, { who, date, email })
    .map((message, at) => segmentOf(message, at > 0))
    .filter(({ text }, at) => text || !at);
}

/** All that a mail's sender wrote, their signature too: above what they quote, between its lines and below it. */
export function ownWordsOf(body: string): string {
  const [own] = gather(body, { who: '', date: '', email: '' });
  return passagesOf(own).join('\n\n');
}

/** Outlook draws a line over what it quotes. */
function withoutLastLine(lines: string[]): string[] {
  const last = lines.findLastIndex((line) => line.trim());
  return /^_{10,}$/.test(lines[last]?.trim() ?? '') ? lines.slice(0, last) : lines;
}

function passagesOf({ passages }: Gathered): string[] {
  return passages.map((lines) => withoutWarning(withoutLastLine(lines).join('\n')).trim()).filter(Boolean);
}

function segmentOf(message: Gathered, isQuoted: boolean): Segment {
  const { sender } = message;
  const whole = passagesOf(message)
    .map((passage) => (isQuoted ? withoutUnsubscribe(passage) : passage))
    .filter(Boolean);
  const text = whole
    .map((passage) => _ebStripSignature(passage, sender.who))
    .filter(Boolean)
    .join('\n\n');
  return { ...sender, text, ...(text !== whole.join('\n\n') && { cut: true as const }) };
}

const beginning = 140;
/** Of a link in a plain mail; in a short line its words are enough. */
const addressBehind = /(?<=[^\s:])<https?:[^\s<>]*>/gi;

/** How a mail begins, on one line: what its sender wrote, who may have signed with the name alone, else what was sent on. */
export function beginningOf(body: string, who = ''): string {
  const [first] = _emailThreadSegments(body.slice(0, 4000), who).filter(({ text }) => text);
  return bareLinks((first?.text ?? '').replace(addressBehind, ''))
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, beginning);
}
