/** The page of a new zone as lines of text: one row a line, its parts between bars. */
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
  return kind === 'cases' ? joined(row.label, row.headline, row.url) : joined(row.label, row.url);
}

/** An answer may have several paragraphs; here each row has one line. */
const inOneLine = (text: string): string => text.replace(/\s*\n\s*/g, ' ');

export function znRowsText(kind: string, rows: readonly BlockRow[] = []): string {
  return rows.map((row) => inOneLine(lineOf(kind, row))).join('\n');
}

const partsOf = (line: string): string[] => line.split('|').map((part) => part.trim());

const isDay = (text: string): boolean => /^\d{4}-\d\d-\d\d$/.test(text);

/** What each line says; the row that it was read from keeps what a line can't hold. */
function rowOf(kind: string, parts: readonly string[], before: BlockRow, place: number): BlockRow {
  const [first = '', second = '', third = ''] = parts;
  switch (kind) {
    case 'tasks': {
      const id = before.id ?? `t${place + 1}${Math.random().toString(36).slice(2, 5)}`;
      return { ...before, id, label: first, due: isDay(second) ? second : '', done: before.done ?? false };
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
    default:
      return { ...before, label: first, url: second };
  }
}

/**
 * Reads the lines back. A line that was there before keeps its own row, wherever it stands now; a changed one takes that
 * which followed the same line as it does.
 */
export function znTextRows(kind: string, text: string, rows: readonly BlockRow[] = []): BlockRow[] {
  const lines = text
    .split('\n')
    .map(partsOf)
    .filter((parts) => parts.some(Boolean));
  const nameOf = ({ label, item, q }: BlockRow): string => inOneLine(words(label ?? item ?? q)).trim();
  const left = new Set(rows.keys());
  const same = lines.map(([first = '']) => {
    const found = [...left].find((at) => nameOf(rows[at]!) === first);
    if (found !== undefined) left.delete(found);
    return found;
  });
  let last = -1;
  return lines.map((parts, at) => {
    const own = same[at] ?? (left.delete(last + 1) ? last + 1 : undefined);
    last = own ?? last;
    const before = own === undefined ? {} : rows[own]!;
    // Its paragraphs stay until somebody changes its line.
    const isSame = lineOf(kind, before).includes('\n') && partsOf(inOneLine(lineOf(kind, before))).join('|') === parts.join('|');
    return isSame ? before : rowOf(kind, parts, before, at);
  });
}
