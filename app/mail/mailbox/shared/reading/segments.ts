import { rawLines } from '#core/shared/raw-lines.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';
import { _ebBoundaryAt, _ebParseHeaderWho, type QuotedSender } from './boundary.ts';
import { bubblesRead } from './bubbles.ts';
import { withoutNotice, withoutUnsubscribe, withoutWarning } from './added.ts';
import { _ebFirstNonBlank } from './header-block.ts';
import { foreignThanks } from './languages.ts';
import { _fixMojibake } from './mojibake.ts';
import { withoutPadding } from './padding.ts';
import { quotedLines } from './quoted-lines.ts';
import { _ebExtractWho } from './names.ts';
import { _CAP_SIGNOFF_RE, _capIsOrgLine, _DEVICE_RE, _sigTitleLine } from './signature.ts';

/** One message of a thread, as a mail's text holds it. */
export interface Segment extends QuotedSender {
  text: string;
  /** A signature was left out. */
  cut?: true;
}

const longestSignature = 40;
/** Ends a letter, or is all of it. */
const thanks = new RegExp(`^\\s*(?:(?:many )?(?:thanks|thank you|thx)|have a|${foreignThanks})(?!\\p{L})`, 'iu');

/** The text without its sign-off and signature; empty when nothing else is there. `who` wrote it, and may sign with the name alone. */
export function _ebStripSignature(text: string, who = ''): string {
  // A telephone names itself in the middle where its owner wrote on below.
  const lines = withoutNotice(text)
    .split('\n')
    .filter((line) => !_DEVICE_RE.test(line));
  const first = lines.findIndex((line) => line.trim());
  const isNearEnd = (at: number): boolean => lines.length - at <= longestSignature;
  const isSignOff = (line: string, at: number): boolean => {
    if (!isNearEnd(at)) return false;
    const ending = withoutName(line, name);
    const needsName = ending === line && (at === first || thanks.test(line));
    return _CAP_SIGNOFF_RE.test(ending) && isSignature(lines.slice(at + 1), needsName, name);
  };
  const isRule = (line: string, at: number): boolean =>
    line === '-- ' || (line === '--' && isNearEnd(at) && isSignature(lines.slice(at + 1), true, name));
  const name = lettersOf(_ebExtractWho(who));
  const isName = (line: string, at: number): boolean =>
    name !== '' && at > first && lettersOf(nameIn(line)) === name && isLetterhead(lines, at);
  const end = lines.findIndex((line, at) => isRule(line, at) || isSignOff(line, at) || isName(line, at));
  if (end < 0) return lines.join('\n').trim();
  const said = lines.slice(0, end).join('\n').trim();
  // "Hi Bo, Thank you! Ann" is a letter of thanks.
  if (isGreeting(said) && _CAP_SIGNOFF_RE.test(withoutName(lines[end]!, name)))
    return lines
      .slice(0, end + 1)
      .join('\n')
      .trim();
  return said || (thanks.test(lines[end]!) ? lines[end]!.trim() : '');
}

/** "Best, Ann" without the name, where that is the writer's. */
function withoutName(line: string, writer: string): string {
  const words = line.trim().split(/\s+/);
  const isWriters = (count: number): boolean => {
    const name = lettersOf(words.slice(-count).join(''));
    return name.length > 1 && writer.startsWith(name);
  };
  const named = [3, 2, 1].find((count) => count < words.length && isWriters(count));
  return named ? words.slice(0, -named).join(' ') : line;
}

/** How a letter begins, in the languages that the app's users write. */
export const greeting: RegExp = new RegExp(
  rawLines`
    ^(?:
      hi|hello|hey|dear|good (?:morning|afternoon|evening|day)|hallo|moin|servus|guten|sehr geehrte|liebe|bonjour|salut|cher|hola|
      buen|estimad|ciao|gentile|olá|beste|geachte|hej|hei|kära?|kjære|kære|cześć|dzień
    )(?!\p{Ll}{3})
  `,
  'iu',
);

/** Whether nothing but the reader's name was said. */
export const isGreeting = (text: string): boolean =>
  /^\S+(?: \S+){0,5}$/.test(text) && !/[.?]$/.test(text) && (text.endsWith(',') || greeting.test(text));

/** A line of a plain mail without the marks that stand for bold letters, pictures and links. */
const withoutMarkup = (line: string): string =>
  line
    .replace(/\[(?:cid|image):[^\]]*\]|<https?:[^>\s]*>/gi, '')
    .replace(/(?<![^\s*])\*+(?=\S)|(?<=\S)\*+(?![^\s*])/g, '')
    .trim();

const nameIn = (line: string): string => line.split(/[,|·(]| [-–] /)[0]!.trim();

/**
 * Whether the lines below a sign-off are a signature. A letter may begin with "Thanks!" and go on, so there a name must follow.
 * Below the writer's own name and telephone, or title, their firm says what it likes.
 */
function isSignature(lines: string[], needsName: boolean, writer = ''): boolean {
  const written = lines.map(withoutMarkup).filter(Boolean);
  if (written.some((line) => line.endsWith('?') || postscript.test(line))) return false;
  if (written.filter((line) => listed.test(line)).length > 1) return false;
  const name = nameIn(written[0] ?? '');
  // "i. A. Dr. Ann Lee" is Ann Lee.
  const isWriters = name.split(/[^\p{L}]+/u).some((word) => word.length > 1 && writer.includes(word.toLowerCase()));
  const prose = written.findIndex((line) => line.length > 120 || isSentence(line));
  const goesOn = isWriters && written.slice(1, prose).some(isFurniture) && !written.some((line) => greeting.test(line));
  if (prose >= 0 && !goesOn) return false;
  return !needsName || !name || signersName.test(name);
}

const lettersOf = (text: string): string => text.toLowerCase().replace(/[^\p{L}]+/gu, '');

const announces = /:\s*$|\b(?:follows|following|below|folgt|folgende\w*|suivante?s?|siguientes?)\b/i;

const isFurniture = (line: string): boolean => _sigTitleLine(line) || /\S@\S|https?:|www\.|\d[\d ()./-]{6,}\d/.test(line);

/** Whether a signature goes on below a name. "The new contact is:" names somebody to the reader. */
function isLetterhead(lines: readonly string[], at: number): boolean {
  const [before, below] = [lines.slice(0, at).findLast((line) => line.trim()) ?? '', lines.slice(at + 1)];
  return below.length < longestSignature && !announces.test(before) && below.some(isFurniture) && isSignature(below, false);
}

const signersName = /^[-–~]*\s*(?:\p{L}+|(?:\p{Lu}[\p{L}'’.-]*\s+(?:\p{Ll}{2,3}\s+){0,2}){0,3}\p{Lu}(?:[\p{L}'’-]*|r?\.))$/u;

/** What is ordered or asked for, line by line. */
const listed = /^(?:[-–•*]\s+(?=\S+ \S)|\d{1,3}[.)]\s|\d+\s*(?:[x×]|pcs|pieces|st(?:k|ck|ück)?\.?)\s)/i;

/** Below a signature stands what its writer had forgotten. */
const postscript = /^\(?p\.? ?(?:p\.? ?)?[sd](?:\.|:|\s)/i;

/** "Head of Sales, Lee & Sons Inc." ends in a full stop, too. */
function isSentence(line: string): boolean {
  const words = line.split(/\s+/);
  return /\s\p{Ll}+[.!]$/u.test(line) || (/[.!]$/.test(line) && words.length > 4 && !_capIsOrgLine(words.at(-1)!));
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
