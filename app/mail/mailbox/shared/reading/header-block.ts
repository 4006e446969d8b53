import { headerKeyOf } from './languages.ts';

const mostLines = 14;
const mostContinued = 3;

const isBlank = (line: string | undefined): boolean => !line?.trim();

const isEnglish = (line = ''): boolean => /^\s*\*?(?:from|sent|date|to|b?cc|subject|reply-to|importance|attachments)\*?\s*:/i.test(line);

/** The English name of the mail header that a line begins with, in lower case; empty for any other line. */
export function _ebHeaderKey(line: string): string {
  return headerKeyOf(line);
}

export function headerValue(line: string): string {
  return line
    .slice(line.search(/[:：]/) + 1)
    .replace(/^[\s*]+/, '')
    .trim();
}

/** The first line with text at or after `index`; the number of lines when there is none. */
export function _ebFirstNonBlank(lines: readonly string[], index: number): number {
  let at = index;
  while (at < lines.length && isBlank(lines[at])) at += 1;
  return at;
}

/** The index after the headers of a quoted message that begin at `start`, or -1 when none do. */
export function _ebHeaderBlockEnd(lines: readonly string[], start: number): number {
  const seen = new Set<string>();
  let hits = 0;
  let blanks = 0;
  const isForeign = !isEnglish(lines[start]);
  let at = start;
  for (let looked = 0; at < lines.length && looked < mostLines; at += 1, looked += 1) {
    const line = lines[at]!;
    if (isBlank(line)) {
      if (++blanks === 2 && hits) break;
      continue;
    }
    const key = isForeign || isEnglish(line) ? _ebHeaderKey(line) : '';
    if (!key) break;
    seen.add(key);
    hits += 1;
    blanks = 0;
    if (!headerValue(line)) at = continued(lines, at);
    else if (['to', 'cc', 'bcc'].includes(key)) at = wrapped(lines, at);
  }
  // These are everyday words, too: a journey goes "From: Boston, To: Denver, Date: 5 May".
  const isAnchored = seen.has('subject') || (!isForeign && (seen.has('sent') || lines.slice(start, at).some((line) => line.includes('@'))));
  return hits >= 2 && seen.has('from') && isAnchored ? at : -1;
}

/** Some mail programs put a header's value on the lines below its name. Gives the last of them. */
function continued(lines: readonly string[], at: number): number {
  let last = at;
  while (last - at < mostContinued && !isBlank(lines[last + 1]) && !_ebHeaderKey(lines[last + 1]!)) last += 1;
  return last;
}

const mostWrapped = 30;

const belowPeople = /^(?:b?cc|subject|importance|attachments)$/;

/** A long list of people goes on over several lines. Gives the last of them. */
function wrapped(lines: readonly string[], at: number): number {
  const end = at + 1 + lines.slice(at + 1, at + 1 + mostWrapped).findIndex((line) => isBlank(line) || _ebHeaderKey(line));
  if (end > at && belowPeople.test(_ebHeaderKey(lines[end] ?? ''))) return end - 1;
  let last = at;
  while (last < end - 1 && /[,;]\s*$/.test(lines[last]!)) last += 1;
  return last;
}
