/** A mail program puts a message on a drag as HTML, and as text under a few lines of headers. */
import { momentOf, readWhen } from '#day/calendar/shared/written-time.ts';
import { headerValue } from './reading/header-block.ts';
import { headerKeyOf } from './reading/languages.ts';

const linesOf = (text: string, most: number): string[] => text.split('\n', most).map((line) => line.trim());

const englishKeyOf = (line: string): string => /^(from|to|subject|sent|date):/i.exec(line)?.[1]?.toLowerCase() ?? '';

/** Tells the header that a line begins with, in the language of the drag. "De:" and "A:" stand in other texts too, so both its sender and its subject must be there. */
function headersOf(lines: readonly string[]): ((line: string) => string) | undefined {
  if (lines.some((line) => /^(?:from|subject)$/.test(englishKeyOf(line)))) return englishKeyOf;
  const keys = new Set(lines.map(headerKeyOf));
  return keys.has('from') && keys.has('subject') ? headerKeyOf : undefined;
}

export function readsLikeMail(text: string): boolean {
  return headersOf(linesOf(text, 60)) !== undefined;
}

const _hdrSafe = (value: string): string => value.replace(/[\r\n]+/g, ' ');

/** Programs write "March 2, 2026 at 10:02 AM" or "2. März 2026 10:02", which is no date of a mail. */
function asDate(written: string, now: Date): string {
  const found = Number.isNaN(Date.parse(written)) || /^\D*\d+\.\d/.test(written) ? readWhen(written, now) : null;
  return (found && momentOf(found.startsAt, found.timezone)) || written;
}

/** A message built from what a drag holds; its files and its exact headers don't survive one. */
export function _outlookDragToEml(html: string, text: string, now: Date = new Date()): { raw: string; from: string; subj: string } {
  const lines = linesOf(text, 40);
  const keyOf = headersOf(lines) ?? englishKeyOf;
  const header = (key: string): string => headerValue(lines.find((line) => keyOf(line) === key) ?? '');
  const [from, subj] = [header('from'), header('subject')];
  const [type, body] = html.trim() ? ['html', html] : ['plain', text];
  const headers = {
    From: from,
    To: header('to'),
    Subject: subj,
    Date: asDate(header('sent') || header('date'), now) || now.toUTCString(),
    'MIME-Version': '1.0',
    'Content-Type': `text/${type}; charset=utf-8`,
  };
  const head = Object.entries(headers).flatMap(([name, value]) => (value ? `${name}: ${_hdrSafe(value)}\n` : []));
  return { raw: `${head.join('')}\n${body}`, from, subj };
}
