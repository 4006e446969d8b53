/** An account's recent days, each with its notes, mails, calls and meetings as short items. */
import type { Block } from '#zones/hub/shared/blocks.ts';
import { cut, firstOf, openingOf } from '#zones/hub/shared/cut.ts';

export const MAX_ITEMS = 160;
/** Most of what a model writes of a call or a record fits. */
export const MAX_TEXT = 1500;
export const MAX_TOTAL = 24_000;
const mostDays = 60;
const longestFirstLine = 200;
/** With less room than this left, an entry has its title alone. */
const shortestText = 40;

const kinds = ['note', 'email', 'call', 'meeting'] as const;
export type LogItem = {
  k: (typeof kinds)[number];
  /** Its title, and what it says. */
  t: string;
  x: string;
  /** A model wrote it. */
  ai?: 1;
  /** How many it stands for, where that is more than one. */
  n?: number;
};
export type LogDay = { day: string; items: LogItem[] };

interface FiledNote {
  title?: string | undefined;
  full?: string | undefined;
  text?: string | undefined;
}
interface Parts {
  title: string;
  text: string;
}

/** A note filed from a prompt opens with its own name and a colon, on a line of its own. */
export function noteParts({ title: given, full, text }: FiledNote): Parts {
  const whole = (full || text || '').replaceAll('\r', '').trim();
  const title = cut(given?.trim(), 80);
  const [opening, heading = ''] = /^(\p{Lu}[\p{L}\p{M}\p{N} &/'’-]{2,48}):\s*\n+/u.exec(whole) ?? [];
  const isSame = title.toLowerCase() === heading.toLowerCase();
  if (opening && (!title || isSame)) return { title: title || heading, text: whole.slice(opening.length).trim() };
  if (title && whole.toLowerCase().startsWith(`${title.toLowerCase()}:`)) return { title, text: whole.slice(title.length + 1).trim() };
  return { title, text: whole };
}

/** The same of what a model wrote: its title is the name of the prompt, which the text need not say again. */
export function aiParts(note: FiledNote & { promptName?: string | undefined }): Parts {
  const { title: given, text } = noteParts(note);
  const title = note.promptName?.trim() || given.split(/\s+[—–-]\s+|:/)[0]?.trim() || 'AI summary';
  const [opening = '', ...rest] = text.split('\n');
  // Models set it as a heading, or in bold.
  const first = opening.replace(/^[#*_\s]+|[*_\s]+$/g, '');
  const saysAgain =
    first.length < longestFirstLine &&
    first.toLowerCase().startsWith(title.toLowerCase()) &&
    (/[—–:]/.test(first) || first.length === title.length) &&
    rest.length > 0;
  return { title, text: saysAgain ? rest.join('\n').trim() : text };
}

/** One shape and one size, whoever made the log. */
export function cleanLog(days: Block['log'] | null): LogDay[] {
  let [count, left] = [0, MAX_TOTAL];
  return firstOf(days, mostDays).flatMap(({ day = '', items }) => {
    if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) return [];
    const kept = firstOf(items, Infinity).flatMap(({ k, t, x, ai, n = 0 }): LogItem | [] => {
      if (!kinds.includes(k as LogItem['k']) || count >= MAX_ITEMS) return [];
      const [whole, room] = [x ?? '', Math.min(MAX_TEXT, left)];
      const text = whole.length > room && room < shortestText ? '' : openingOf(whole, room);
      count += 1;
      left -= text.length;
      return { k: k as LogItem['k'], t: cut(t, 160), x: text, ...(ai && { ai }), ...(n > 1 && { n: Math.min(999, n) }) };
    });
    return kept.length ? { day, items: kept } : [];
  });
}
