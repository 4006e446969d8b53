// The sections of an account are texts in a small Markdown, and each value in them stays on one line.
import { localDay } from '#book/records/shared/calendar-day.ts';
import { openingOf } from '#zones/hub/shared/cut.ts';

export function inLine(value: unknown, most: number): string {
  return String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, most);
}

/** The beginning of a longer text, with whole words. */
export function opening(value: unknown, most: number): string {
  return openingOf(inLine(value, Infinity), most);
}

/** The entries of a list that somebody wrote a line each, without what marks them. */
export function listed(text: string = ''): string[] {
  return text
    .split(/\r?\n/)
    .map((line) => line.replace(/^\s*(?:[-–*•]|\d+[.)])\s+/, '').trim())
    .filter(Boolean);
}

/** A name in bold, as far as its own asterisks leave that. */
export function bold(name: string): string {
  return name.includes('*') ? name : `**${name}**`;
}

/** The local day of a time. A bare day stays as it is: read as a time, it would fall a day back west of Greenwich. */
export function day(time: string): string {
  return time.length === 10 ? time : localDay(new Date(time));
}

/** A brief's entries may end with where they came from, in square brackets. */
export function withoutSource(text: string): string {
  return text.replace(/\s*\[[^\]]*\]\s*$/, '');
}

export function plural(count: number, one: string, many = `${one}s`): string {
  return count === 1 ? one : many;
}
