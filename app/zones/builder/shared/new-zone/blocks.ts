/** The page of a new zone as lines of text: one row a line, its parts between bars. */
import { nearestDay, readDay } from '#book/records/shared/read-day.ts';
import type { Block, BlockRow } from '#zones/hub/shared/blocks.ts';
import { _rbId } from '../blocks.ts';
import type { Prefill } from '../routes.ts';
import { kindLabels } from '#zones/hub/shared/tabs.ts';

const withRows = new Set(['tasks', 'pricing', 'links', 'docs', 'qa', 'updates', 'schedule', 'cases']);
const withBody = new Set(['overview', 'section', 'notes', 'form']);
const mostSteps = 8;

export const hasRows = (kind: string): boolean => withRows.has(kind);

/** A card about one party, before anything is known of it. */
export const emptyAbout = (): Partial<Block> => ({
  party: 'mine',
  name: '',
  tagline: '',
  blurb: '',
  site: '',
  location: '',
  logo: '',
  embed: false,
  embedHeight: 640,
  examples: [],
});

export function znNewBlock(kind: string): Block {
  return {
    id: _rbId(),
    kind,
    title: kindLabels[kind] ?? kind,
    audIds: [],
    hidden: false,
    ...(withRows.has(kind) && { rows: [] }),
    ...(withBody.has(kind) && { body: '' }),
    ...(kind === 'emails' && { threadKeys: [] }),
    ...(kind === 'component' && { componentIds: [] }),
    ...(kind === 'calllog' && { calls: [] }),
    ...(kind === 'about' && emptyAbout()),
  };
}

/** What a new zone begins with: what it is about, the open steps, the people, documents and times to meet. */
export function znStarter({ openTasks = [] }: Pick<Prefill, 'openTasks'>): Block[] {
  const rows = openTasks.slice(0, mostSteps).flatMap(({ label, due }, at): BlockRow[] => {
    return label.trim() ? [{ id: `t${at + 1}`, label: label.trim(), due: due.slice(0, 10), done: false }] : [];
  });
  const [overview, tasks, ...rest] = ['overview', 'tasks', 'contacts', 'docs', 'schedule'].map(znNewBlock);
  return [overview!, { ...tasks!, rows }, ...rest];
}

const words = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Without the empty parts at the end, which would only leave bars. */
function joined(...parts: unknown[]): string {
  const texts = parts.map(words);
  while (texts.length > 1 && !texts.at(-1)) texts.pop();
  return texts.join(' | ');
}

function lineOf(kind: string, row: BlockRow): string {
  if (kind === 'tasks') return [row.label, row.due].filter(Boolean).join(' | ');
  if (kind === 'pricing') return joined(row.item, row.price, row.note);
  if (kind === 'qa') return `${row.q ?? ''} | ${row.a ?? ''}`;
  if (kind === 'updates' || kind === 'schedule') return row.label ?? '';
  if (kind === 'cases') return joined(row.label, row.headline, row.url);
  return row.label ? joined(row.label, row.url) : words(row.url);
}

/** An answer may have several paragraphs; here each row has one line. */
const inOneLine = (text: string): string => text.replace(/\s*\n\s*/g, ' ');

export function znRowsText(kind: string, rows: readonly BlockRow[] = []): string {
  return rows.map((row) => inOneLine(lineOf(kind, row))).join('\n');
}

const partsOf = (line: string): string[] => line.split('|').map((part) => part.trim());

/** The day of a step, in any way in which people write days; "31.01." is the nearest one. */
function dayIn(text: string): string {
  const [, day, month] = /^(\d\d?)\.(\d\d?)\.$/.exec(text) ?? [];
  return day ? nearestDay(Number(month), Number(day), new Date(), 30) : readDay(text);
}
const isAddress = (text: string): boolean => /^(?:https?:|www\.)/i.test(text);

/** What each line says; the row that it was read from keeps what a line can't hold. */
function rowOf(kind: string, parts: readonly string[], before: BlockRow, place: number): BlockRow {
  const [first = '', second = '', third = ''] = parts;
  switch (kind) {
    case 'tasks': {
      const id = before.id ?? `t${place + 1}${Math.random().toString(36).slice(2, 5)}`;
      return { ...before, id, label: first, due: dayIn(second), done: before.done ?? false };
    }
    case 'pricing':
      return { ...before, item: first, price: second, note: parts.slice(2).join(' | ') };
    case 'qa':
      return { ...before, q: first, a: parts.slice(1).join(' | ') };
    case 'updates':
    case 'schedule':
      return { ...before, label: parts.join(' | ') };
    case 'cases':
      return { ...before, label: first, headline: second, url: third };
    default: {
      // The title of a page often has a bar, as "Pricing | Marsvik"; and an address alone is no name.
      const address = parts.findLastIndex((part) => isAddress(part));
      const at = address < 0 ? 1 : address;
      return { ...before, label: parts.slice(0, at).join(' | '), url: parts[at] ?? '' };
    }
  }
}

const partsIn = (kind: string, row: BlockRow): string => partsOf(inOneLine(lineOf(kind, row))).join('|');
const nameOf = ({ label, item, q }: BlockRow): string => inOneLine(words(label ?? item ?? q)).trim();

/** The rows whose lines are gone, by those that stayed: who cuts a line mostly pastes it elsewhere. */
const takenOut = new WeakMap<readonly BlockRow[], BlockRow[]>();

/**
 * Reads the lines back. A line that was there before keeps its own row, wherever it stands now; a changed one takes that
 * which followed the same line as it does.
 */
export function znTextRows(kind: string, text: string, rows: readonly BlockRow[] = []): BlockRow[] {
  const lines = text
    .split('\n')
    .map(partsOf)
    .filter((parts) => parts.some(Boolean));
  const known = [...rows, ...(takenOut.get(rows) ?? [])];
  const left = new Set(known.keys());
  const found: (number | undefined)[] = lines.map(() => undefined);
  const isWhole = (row: BlockRow, parts: readonly string[]): boolean => partsIn(kind, row) === parts.join('|');
  const isNamed = (row: BlockRow, [first = '']: readonly string[]): boolean => nameOf(row) === first;
  for (const isSame of [isWhole, isNamed])
    for (const [at, parts] of lines.entries()) {
      found[at] ??= [...left].find((one) => isSame(known[one]!, parts));
      left.delete(found[at] ?? -1);
    }
  let last = -1;
  const read = lines.map((parts, at) => {
    const next = last + 1;
    const own = found[at] ?? (next < rows.length && left.delete(next) ? next : undefined);
    if (own !== undefined && own < rows.length) last = own;
    const before = own === undefined ? {} : known[own]!;
    const row = rowOf(kind, parts, before, at);
    // What a line can't hold, such as paragraphs or a bar in a name, stays until somebody changes the line.
    return own !== undefined && isWhole(before, parts) ? { ...row, ...before } : row;
  });
  takenOut.set(
    read,
    [...left].map((at) => known[at]!),
  );
  return read;
}
