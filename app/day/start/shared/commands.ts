/** What is typed while a list of numbered rows shows: "done 2", "tomorrow 1 3", "open 2". */
import type { TaskMove } from './tasks-due.ts';

export type Command =
  /** Rows from 0, in the order in which they are to be done. */
  | { action: TaskMove; rows: number[] }
  | { action: 'open'; row: number }
  /** A row is missing, with the sentence that asks for it. */
  | { ask: string };

const actions: readonly [action: TaskMove | 'open', words: RegExp, name: string][] = [
  ['nextweek', /\b(?:next week|nextweek|monday)\b/, 'next week'],
  ['tomorrow', /\b(?:tomorrow|later)\b/, 'tomorrow'],
  ['done', /\b(?:done|complete|completed|finish|finished|check)\b/, 'done'],
  ['open', /\b(?:open|show)\b/, 'open'],
];
export const askWhichOpen = 'Which one? Type "open 2".';

export function plain(text: string): string {
  return text.toLowerCase().replace(/[,#]/g, ' ').replace(/\s+/g, ' ').trim();
}

/** All that a command is made of. "Call Anna tomorrow at 3" is none: it must not move the third task. */
const ofCommands = new Set(
  'next week nextweek monday tomorrow later done complete completed finish finished check open show all everything the task tasks number no row rows and to mark move set as it them is are until for off with please me'.split(
    ' ',
  ),
);
function isCommand(text: string): boolean {
  const words = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  return !/\d[:.]\d/.test(text) && words.every((word) => ofCommands.has(word) || /^\d{1,2}$/.test(word));
}

/** "2-4" names the rows between, too. */
function spelledOut(text: string): string {
  return text.replace(/\b(\d{1,2}) ?(?:[-–]|to) ?(\d{1,2})\b/g, (said, first: string, last: string) => {
    const [from, to] = [Number(first), Number(last)];
    return from < to ? Array.from({ length: to - from + 1 }, (_, at) => from + at).join(' ') : said;
  });
}

/** The rows that a text numbers, from 0. */
export function numbered(text: string, count: number): number[] {
  const named = [...spelledOut(text).matchAll(/\b\d{1,2}\b/g)].map(([number]) => Number(number) - 1);
  return [...new Set(named)].filter((row) => row >= 0 && row < count);
}

/** "Tasks tomorrow" and "show next week" ask to see something, and must not move what is due today. */
function asksToSee(text: string, action: TaskMove | 'open'): boolean {
  if (/\d/.test(text)) return false;
  const isOfTasks = /\btasks\b/.test(text);
  if (action === 'open') return isOfTasks;
  return /\bshow\b/.test(text) || (isOfTasks && action !== 'done' && !/\b(?:all|everything|move|set)\b/.test(text));
}

/** Nothing for a text that names no action. */
export function taskCommand(typed: string, count: number): Command | undefined {
  const text = plain(typed);
  const [action, , name] = actions.find(([, words]) => words.test(text)) ?? [];
  if (!action || !count || !isCommand(text) || asksToSee(text, action)) return undefined;
  const rows = numbered(text, count);
  if (action === 'open') return rows[0] === undefined ? { ask: askWhichOpen } : { action, row: rows[0] };
  if (/\b(?:all|everything)\b/.test(text)) return { action, rows: Array.from({ length: count }, (_, at) => at) };
  if (rows.length) return { action, rows };
  return count === 1 ? { action, rows: [0] } : { ask: `Which one? Type the number too, like "${name} 2", or "${name} all".` };
}

/** What is typed while the entries of a day show: the whole day, one of them, or nothing that is meant for them. */
export function dayCommand(typed: string, count: number): 'day' | { row: number } | { ask: string } | undefined {
  const text = plain(typed);
  if (!count) return undefined;
  if (/\b(?:whole|all|full)\b.*\bday\b|\bmy day\b/.test(text)) return 'day';
  if (!isCommand(text) || (!/\b(?:open|show)\b/.test(text) && !/^\d{1,2}$/.test(text))) return undefined;
  const [named] = /\b\d{1,2}\b/.exec(text) ?? [];
  const row = named ? Number(named) - 1 : count === 1 ? 0 : -1;
  return row >= 0 && row < count ? { row } : { ask: askWhichOpen };
}
