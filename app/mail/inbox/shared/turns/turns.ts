/** A thread as the things its people said, each once, however often the mails quote one another. */
import { readWhen } from '#day/calendar/shared/written-time.ts';
import { _zvBareAddr, _zvNameFlip, lettersOf, writtenName } from './names.ts';
import { _mailDirOf, bare, timeOf } from './threads.ts';
import { _zvStripSignature, _zvTopOf, withoutLastRule } from './trimming.ts';

interface Piece {
  who?: string;
  date?: string;
  text?: string;
  email?: string;
  cut?: boolean;
}

/** What the pipeline reads of a message. */
export interface Spoken {
  id?: string;
  messageId?: string;
  dir?: string;
  direction?: string;
  from?: string;
  to?: string;
  at?: string;
  body?: string;
  summary?: string;
  segments?: readonly Piece[];
}

export interface Turn {
  /** The speaker and the date as they are written. */
  who: string;
  date: string;
  text: string;
  /** By who spoke, whichever way the carrying message went. */
  dir: 'in' | 'out';
  /** 0 for a message's own words, from 1 for what it quotes. */
  si: number;
  /** Of the carrying message. */
  mAt: string;
  mFrom: string;
  mTo: string;
  mId: string;
  /** The speaker's address, where it is known. */
  email: string;
  /** The server shortened the text. */
  cut: boolean;
}

/** Who the user is. */
export interface Self {
  addresses: readonly string[];
  names: readonly string[];
}

/** A name as it is compared with another. */
export const nameKey = (token: string): string => lettersOf(_zvNameFlip(writtenName(token)));

function addressOf({ who = '', email }: Piece, si: number, { from = '' }: Spoken): string {
  const isSender = si === 0 && (!nameKey(who) || nameKey(who) === nameKey(from));
  return _zvBareAddr(email) || _zvBareAddr(who) || (isSender ? _zvBareAddr(from) : '');
}

function flatten(messages: readonly Spoken[], self: Self): Turn[] {
  const sentFrom = messages.filter((message) => _mailDirOf(message) === 'out').map(({ from = '' }) => from);
  const addresses = new Set([...self.addresses, ...sentFrom].map(_zvBareAddr));
  const names = new Set(['you', ...self.names, ...sentFrom].map(nameKey));
  return messages.flatMap((message) => {
    const { id = '', at = '', from = '', to = '', segments } = message;
    const way = _mailDirOf(message) === 'out' ? 'out' : 'in';
    const pieces = segments?.length
      ? segments
      : [{ who: way === 'in' ? from : 'You', date: at, text: message.body || message.summary || '' }];
    return pieces.flatMap((piece: Piece, si): Turn[] => {
      const { who = '', date = '' } = piece;
      const whole = piece.text?.trim();
      if (!whole) return [];
      const top = withoutLastRule((si === 0 && _zvTopOf(whole)) || whole);
      const email = addressOf(piece, si, message);
      // An address outranks a name, which anybody may borrow.
      const isOwn = email ? addresses.has(email) : nameKey(who) ? names.has(nameKey(who)) : way === 'out';
      const text = _zvStripSignature(top).trim() || top;
      return [{ who, date, text, dir: isOwn ? 'out' : 'in', si, mAt: at, mFrom: from, mTo: to, mId: id, email, cut: piece.cut === true }];
    });
  });
}

interface Said {
  key: string;
  lower: string;
}

/** Gateways rewrite the links of a mail, and its answer quotes them so. */
const links = /<?https?:\/\/[^\s<>]+>?/gi;

function said({ text }: Turn): Said {
  const words = text.replace(links, ' ');
  const told = lettersOf(words) ? words : text;
  return { key: lettersOf(told).slice(0, 200), lower: told.toLowerCase() };
}

/** Below this many letters only equal texts are echoes: "Thanks" begins many a letter. */
const telling = 20;
const fewestWords = 12;

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}]{3,}/gu) ?? [];
/** Whether so much of some words stands in a text. */
const holds = (text: string, words: string[], part: number): boolean =>
  words.filter((word) => text.includes(word)).length >= part * words.length;

/** Whether a quoted text repeats one of the others, also where a banner stands before it or a link in it was rewritten. */
function isEcho({ key, lower }: Said, others: readonly Said[]): boolean {
  // Many letters begin alike: "I hope this email finds you well. Could you …"
  const goesOnLike = (other: Said): boolean =>
    lower.length < other.lower.length ? holds(other.lower, wordsOf(lower), 0.7) : holds(lower, wordsOf(other.lower), 0.7);
  const overlaps = (other: Said): boolean =>
    Math.min(key.length, other.key.length) < telling
      ? key === other.key
      : (other.key.includes(key.slice(0, 40)) || key.includes(other.key.slice(0, 40))) && goesOnLike(other);
  if (others.some(overlaps)) return true;
  const words = wordsOf(lower);
  return words.length >= fewestWords && others.some((other) => holds(other.lower, words, 0.85));
}

/** The bubbles of one of the app's own replies, come back as text: nobody's words or the user's, each above its stamp. */
const isOwnHistory = ({ who, dir, text }: Turn): boolean => (!who || dir === 'out') && /^ *\d{4}-\d\d-\d\d \d\d:\d\d *$/m.test(text);

/** A message that is only quoted, but by several others, is kept once; two people may both have said "Yes". */
function withoutEchoes(turns: Turn[]): Turn[] {
  const told = turns.filter(({ si }) => si === 0).map(said);
  const short = new Set<string>();
  return turns.filter((turn) => {
    if (turn.si === 0) return true;
    const quote = said(turn);
    const bySpeaker = `${nameKey(turn.who) || turn.email} ${quote.key}`;
    if (!quote.key || isOwnHistory(turn) || short.has(bySpeaker) || isEcho(quote, told)) return false;
    if (quote.key.length < telling) short.add(bySpeaker);
    else told.push(quote);
    return true;
  });
}

const dayMs = 86_400_000;
const numbers = /(?<!\d)(\d\d?)([-/.])(\d\d?)\2(?=\d\d)/;

/** `Date.parse` takes a day without a year for one of 2001; it lies in the year of the mail that carries it, or in the one before. */
function inItsYear(time: number, line: string, carried: number): number[] {
  if (!carried || new Date(time).getFullYear() !== 2001 || line.includes('2001')) return [time];
  const year = new Date(carried).getFullYear();
  return [year, year - 1].map((each) => new Date(time).setFullYear(each));
}

/** Short months that are another word elsewhere; between a day and a year they can be nothing else. */
const shortMonths = new Map(
  'gen:jan sty:jan lut:feb kwi:apr mag:may cze:jun lip:jul ago:aug sie:aug set:sep wrz:sep paź:oct lis:nov gru:dec'
    .split(' ')
    .map((pair) => pair.split(':') as [string, string]),
);
const monthWithin = /(?<=\d (?:de )?)\p{L}{3}(?=\.? (?:de )?20\d\d)/u;

/** The times that a quote's header may mean, in any language: "05/10/2026 10:12" is in May or in October. */
function writtenTimes(date: string, carried: number): number[] {
  const line = date
    .replace(/\s+/g, ' ')
    .replaceAll(' at ', ' ')
    .replace(monthWithin, (name) => shortMonths.get(name.toLowerCase()) ?? name);
  const read = (text: string): number => timeOf(readWhen(text, new Date())?.startsAt);
  const mark = numbers.exec(line)?.[2];
  if (!mark) return inItsYear(timeOf(line) || read(line), line, carried);
  const dayFirst = read(line.replace(numbers, '$1.$3.'));
  return mark === '.' ? [dayFirst] : [read(line.replace(numbers, '$1/$3/')), dayFirst];
}

/**
 * A quote's header prints its writer's wall clock, but it can never be later than the message that carries it. Of two days
 * that it may mean, the one shortly before that message counts.
 */
export function turnTime({ si = 0, date = '', mAt }: Partial<Pick<Turn, 'si' | 'date' | 'mAt'>>): number {
  const carried = timeOf(mAt);
  if (carried && !si) return carried;
  const times = writtenTimes(date, carried);
  if (!carried) return times.find(Boolean) ?? 0;
  const written = Math.max(...times.filter((time) => time < carried + dayMs));
  return written > 0 && written < carried ? written : carried - si * 60_000;
}

/** Whoever writes to themselves has the mail as sent and as received: it was said once. */
function withoutReturned(messages: readonly Spoken[]): Spoken[] {
  const idOf = ({ messageId = '' }: Spoken): string => bare(messageId.trim());
  const sent = new Set(messages.filter((message) => _mailDirOf(message) === 'out').map(idOf));
  return messages.filter((message) => _mailDirOf(message) === 'out' || !idOf(message) || !sent.has(idOf(message)));
}

/** The turns of a thread's messages, the newest first. */
export function threadTurns(messages: readonly Spoken[], self: Self): Turn[] {
  const timed = withoutEchoes(flatten(withoutReturned(messages), self)).map((turn) => ({ turn, time: turnTime(turn) }));
  return timed
    .reverse()
    .sort((a, b) => b.time - a.time)
    .map(({ turn }) => turn);
}
