/** Where a letter ends and its signature begins. */
import { withoutNotice } from './added.ts';
import { greeting, isGreeting } from './greeting.ts';
import { foreignThanks } from './languages.ts';
import { _ebExtractWho } from './names.ts';
import { _CAP_SIGNOFF_RE, _capIsOrgLine, _DEVICE_RE, _sigTitleLine } from './signature.ts';

const longestSignature = 40;
/** Ends a letter, or is all of it. */
const thanks = new RegExp(`^\\s*(?:(?:many )?(?:thanks|thank you|thx)|have a|${foreignThanks})(?!\\p{L})`, 'iu');

/** The text without its sign-off and signature; empty when nothing else is there. `who` wrote it, and may sign with the name alone. */
export function _ebStripSignature(text: string, who = ''): string {
  // A telephone names itself in the middle where its owner wrote on below.
  const lines = withoutNotice(text)
    .split('\n')
    .filter((line) => !_DEVICE_RE.test(line));
  const name = lettersOf(_ebExtractWho(who));
  const end = signedAt(lines, name);
  if (end < 0) return lines.join('\n').trim();
  const textTo = (last: number): string => lines.slice(0, last).join('\n').trim();
  const said = textTo(end);
  // "Hi Bo, Thank you! Ann" is a letter of thanks.
  if (isGreeting(said) && _CAP_SIGNOFF_RE.test(withoutName(lines[end]!, name))) return textTo(end + 1);
  return said || (thanks.test(lines[end]!) ? lines[end]!.trim() : '');
}

/** The line with which a signature begins: a rule, a sign-off or the writer's own name; -1 without any. */
function signedAt(lines: readonly string[], writer: string): number {
  const first = lines.findIndex((line) => line.trim());
  const isNearEnd = (at: number): boolean => lines.length - at <= longestSignature;
  const isRule = (line: string, at: number): boolean =>
    line === '-- ' || (line === '--' && isNearEnd(at) && isSignature(lines.slice(at + 1), true, writer));
  const isSignOff = (line: string, at: number): boolean => {
    if (!isNearEnd(at)) return false;
    const ending = withoutName(line, writer);
    const needsName = ending === line && (at === first || thanks.test(line));
    return _CAP_SIGNOFF_RE.test(ending) && isSignature(lines.slice(at + 1), needsName, writer);
  };
  const isName = (line: string, at: number): boolean =>
    writer !== '' && at > first && lettersOf(nameIn(line)) === writer && isLetterhead(lines, at);
  return lines.findIndex((line, at) => isRule(line, at) || isSignOff(line, at) || isName(line, at));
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
function isSignature(lines: readonly string[], needsName: boolean, writer = ''): boolean {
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
