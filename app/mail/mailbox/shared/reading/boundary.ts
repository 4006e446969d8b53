import { rawLines } from '#core/shared/raw-lines.ts';
import { smallInPlace } from '#core/shared/searched.ts';
import { _ebZvCard, _ebZvCard2, _ebZvCard3 } from './cards.ts';
import { _ebFirstNonBlank, _ebHeaderBlockEnd, _ebHeaderKey, headerValue } from './header-block.ts';
import { isForeignAttribution, opensForeignMail, withoutVerb } from './languages.ts';
import { _ebDeMailto, _ebExtractEmail, _ebExtractWho, displayName, nameAtEndOf } from './names.ts';

/** Where a quoted message begins in a mail's text. */
export interface Boundary {
  at: number;
  /** Its first line of content. */
  contentStart: number;
}

/** Who wrote a quoted message; each field may be empty. */
export interface QuotedSender {
  /** A name, else an address. */
  who: string;
  /** As it is written. */
  date: string;
  email: string;
}

/** Some programs draw a line before and after it. */
const withoutRules = (line: string): string => line.trim().replace(/^-{3,4}\s+(?=on\s)|\s-{3,4}$/gi, '');

/**
 * A mail program names the day or an address. "On your website you wrote:", "On Monday we wrote:" and "On this I agree with what
 * Bo wrote" are a person's words.
 */
const inEnglish = /^on\s(?:(?=.*(?:[\d@]|day\b(?!.*\b(?:i|we|you|he|she|they)\s+wrote))).+\bwrote\s*:|.*@.*\bwrote)$/i;

/** "On Tuesday, Ann Lee <ann@…> wrote:", in any language. */
export function _ebQuoteHeader(line: string): boolean {
  return line.length < 2000 && (inEnglish.test(withoutRules(line)) || isForeignAttribution(line));
}

/** "The forwarded message is from Bo" is what somebody says of one. */
const isForward = (line: string): boolean => /^\W*(?:begin )?forwarded message\W*$|(?<![-=])[-=]{3,} ?forwarded message/.test(line);
const isOriginal = (line: string): boolean => /(?<!-)-{3,} ?original message ?-{3,}/.test(line);
/** Headings and footers of the history that the app adds to its own mails. */
const isOwnHistory = (line: string): boolean =>
  /^(?:conversation history$|people on this email$|threading provided by zovira|threaded by zovira)/.test(line);

/** The quoted message that begins at a line, if one does. */
export function _ebBoundaryAt(lines: readonly string[], at: number): Boundary | undefined {
  const line = lines[at]?.trim().toLowerCase() ?? '';
  if (!line) return undefined;
  const starts = (contentStart: number): Boundary => ({ at, contentStart });
  const next = _ebFirstNonBlank(lines, at + 1);
  const blockEnd = (from: number, otherwise: number): number => {
    const end = _ebHeaderBlockEnd(lines, from);
    return end < 0 ? otherwise : end;
  };
  if (isForward(line)) return starts(blockEnd(next, next));
  if (isOriginal(line)) return starts(blockEnd(next, at + 1));
  if (_ebQuoteHeader(line)) return starts(at + 1);
  if (isOwnHistory(line)) return starts(next);
  if (_ebZvCard(lines[at]!)) return starts(at + 1);
  const card = _ebZvCard2(lines, at) ?? _ebZvCard3(lines, at);
  if (card) return starts(card.end + 1);
  const end = _ebHeaderBlockEnd(lines, opensForeignMail(line) ? next : at);
  return end < 0 ? undefined : starts(end);
}

/** Who wrote the message that a boundary's first line opens. */
export function _ebParseHeaderWho(lines: readonly string[], at: number): QuotedSender {
  const line = lines[at]?.trim() ?? '';
  const card = _ebZvCard(line) ?? _ebZvCard2(lines, at) ?? _ebZvCard3(lines, at);
  if (card) return { who: card.who, date: card.date, email: '' };
  return _ebQuoteHeader(line) ? fromQuoteHeader(line) : fromHeaderBlock(lines, at);
}

const trimEnd = (text: string): string => text.replace(/[,\s]+$/, '').trim();

/** Where a comma follows, any short word in capitals is one; without it, it may begin a name: "9:30 ANN LEE". */
const timeZone = String.raw`\([A-Z]{2,5}\)|(?:MES?Z|CES?T|GMT|UTC|[ECMP][SD]T|BST|WES?T|EES?T)(?:[+-][\d:]+)?(?![^\s,])|[A-Z]{3,4}(?:[+-][\d:]+)?(?=,)`;

/** A mail program names the writer behind the clock, or behind the year. */
const behindDay = new RegExp(
  [
    rawLines`
      ^(
        .*(?:\d[:.h]\d\d|\d{4}|[./]\d\d)(?!\d)[^\s\p{L}]*(?:\s*(?:[AaPp]\.?[Mm]\.?|Uhr|h)(?!\p{L}))?
        (?:\s+(?:${timeZone}))?
      )
    `,
    String.raw`[\s,]+(?!(?:[AaPp]\.?[Mm]\.?|Uhr|h)$)(\D{2,60})$`,
  ].join(''),
  'u',
);

/** Day and writer apart, from what stands before the writer's address. */
function dayAndWriter(text: string, isEnglish: boolean): Pick<QuotedSender, 'who' | 'date'> {
  const [, day = '', written = ''] = behindDay.exec(text) ?? [];
  // Some languages put a word before the name, others the name before the day.
  const isName = isEnglish ? written : /^["']?\p{Lu}/u.test(written) || !/\d/.test(text);
  const who = (isName && displayName(written || text)) || nameAtEndOf(text);
  const before = day || (who ? text.slice(0, Math.max(0, text.lastIndexOf(who))) : text);
  return { who, date: /\d/.test(before) || who ? trimEnd(before) : '' };
}

function fromQuoteHeader(line: string): QuotedSender {
  const isEnglish = inEnglish.test(withoutRules(line));
  const said = isEnglish
    ? withoutRules(line)
        .replace(/^on\s+/i, '')
        .replace(/\s*wrote\s*:?$/i, '')
    : withoutVerb(line);
  const email = _ebExtractEmail(said);
  const rest = _ebDeMailto(said);
  const address = email ? smallInPlace(rest).indexOf(email) : -1;
  const before = address < 0 ? rest : rest.slice(0, address).replace(/[<(]+\s*$/, '');
  const { who, date } = dayAndWriter(before.trimEnd(), isEnglish);
  // "Ann Lee <ann@…> schrieb am 5. Jan. 2026 um 9:30:"
  const behind = address < 0 ? '' : rest.slice(address + email.length).replace(/^[^\p{L}\d]+/u, '');
  return { who: who || email, date: date || (/\d/.test(behind) ? behind : ''), email };
}

function fromHeaderBlock(lines: readonly string[], at: number): QuotedSender {
  const line = lines[at]?.toLowerCase() ?? '';
  const start = isForward(line.trim()) || isOriginal(line) || opensForeignMail(line) ? _ebFirstNonBlank(lines, at + 1) : at;
  const end = _ebHeaderBlockEnd(lines, start);
  const range = lines.slice(start, end < 0 ? start + 8 : end);
  const valueOf = (...keys: string[]): string => {
    const index = range.findIndex((each) => keys.includes(_ebHeaderKey(each)));
    if (index < 0) return '';
    const next = range[_ebFirstNonBlank(range, index + 1)] ?? '';
    return headerValue(range[index]!) || (_ebHeaderKey(next) ? '' : next.trim());
  };
  const from = valueOf('from');
  return { who: _ebExtractWho(from), date: valueOf('date', 'sent'), email: _ebExtractEmail(from) };
}
