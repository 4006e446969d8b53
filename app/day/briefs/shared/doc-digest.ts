/** What the AI keeps of a document that it has read once. */
import { route, type Route } from '#core/shared/route.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';

export const statuses = ['fit', 'partial', 'gap', 'unknown'] as const;
export type Status = (typeof statuses)[number];

/** A requirement that a document lists, and how well it is met. */
export interface Requirement {
  need: string;
  status: Status;
  how: string;
}
export interface Reading {
  summary: string;
  points: string[];
  rows: Requirement[];
}
export type Counts = Record<Status, number>;
export interface Digest extends Reading {
  v: number;
  at: string;
  /** When the text was extracted that was read: a newer one makes the digest stale. */
  textAt: string;
  parts: number;
  /** How many parts could be read. */
  read: number;
  counts: Counts;
}
/** A digest as a page shows it. */
export interface CleanDigest extends Reading {
  counts: Counts;
  /** Of all requirements; `rows` holds the first. */
  total: number;
}
declare module '#book/documents/shared/document.ts' {
  interface Document {
    digest?: Digest;
    /** When the AI last failed to read it. */
    unreadAt?: string;
    /** Work Zones leave it out. */
    wzHide?: boolean;
  }
}

const version = 1;
const most = { points: 12, rows: 80, pageRows: 40, documents: 60 };

const cut = (value: unknown, length: number): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim().slice(0, length) : '';
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const statusOf = (value: unknown): Status => statuses.find((status) => status === cut(value, 20).toLowerCase()) ?? 'unknown';
/** Two lines that say the same have the same key. */
const keyOf = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

function eachOnce<Item>(items: readonly Item[], textOf: (item: Item) => string): Item[] {
  const seen = new Set<string>();
  return items.filter((item) => {
    const key = keyOf(textOf(item));
    if (!key || seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

/** What a model said of one part of a document; null where it can't be read or says nothing. */
export function parse(text: string): Reading | null {
  const said = text.includes('{') ? answerObject(text) : null;
  if (!said || Array.isArray(said)) return null;
  const points = listOf(said['points']).flatMap((point) => {
    const { text: own, point: other } = Object(point) as { text?: unknown; point?: unknown };
    return cut(typeof point === 'string' ? point : own || other, 200) || [];
  });
  const rows = listOf(said['rows']).flatMap((row): Requirement[] => {
    const { need, requirement, status, how, notes } = Object(row) as { [field: string]: unknown };
    const wanted = cut(need || requirement, 160);
    return wanted ? [{ need: wanted, status: statusOf(status), how: cut(how || notes, 240) }] : [];
  });
  const reading = { summary: cut(said['summary'], 400), points: points.slice(0, 8), rows: rows.slice(0, 40) };
  return reading.summary || reading.points.length || reading.rows.length ? reading : null;
}

const countsOf = (rows: readonly Partial<Requirement>[]): Counts =>
  Object.fromEntries(statuses.map((status) => [status, rows.filter((row) => row.status === status).length])) as Counts;

/** The digest of a document from the readings of its parts, whose points are taken in turns. */
export function merge(given: readonly (Reading | null)[], meta: { at: string; textAt?: string; parts?: number }): Digest {
  const read = given.filter((part) => part !== null);
  const summaries = read.map(({ summary }) => summary).filter(Boolean);
  const [first = '', last = ''] = [summaries[0], summaries.at(-1)];
  const summary = keyOf(first) === keyOf(last) ? first : `${first} ${last}`;
  const turns = Array.from({ length: 8 }, (_, at) => read.flatMap(({ points }) => points[at] ?? [])).flat();
  const rows = eachOnce(
    read.flatMap((part) => part.rows),
    ({ need }) => need,
  ).slice(0, most.rows);
  return {
    v: version,
    at: meta.at.slice(0, 30),
    textAt: (meta.textAt ?? '').slice(0, 30),
    parts: meta.parts || read.length,
    read: read.length,
    summary: summary.slice(0, 600),
    points: eachOnce(turns, (point) => point).slice(0, most.points),
    rows,
    counts: countsOf(rows),
  };
}

/** Null for anything that is no digest, or an empty one. */
export function clean(digest: unknown): CleanDigest | null {
  if (!digest || typeof digest !== 'object') return null;
  const { summary, points, rows } = digest as { [field: string]: unknown };
  const all = listOf(rows).filter((row): row is { [field: string]: unknown } => Boolean(row) && typeof row === 'object');
  const shown = all
    .map((row) => ({ need: cut(row['need'], 160), status: statusOf(row['status']), how: cut(row['how'], 240) }))
    .filter(({ need }) => need)
    .slice(0, most.pageRows);
  const told = listOf(points)
    .flatMap((point) => cut(point, 200) || [])
    .slice(0, most.points);
  const page = { summary: cut(summary, 600), points: told, rows: shown, counts: countsOf(all), total: all.length };
  return page.summary || page.points.length || page.rows.length ? page : null;
}

export interface PageRow {
  name: string;
  ext: string;
  at: string;
  digest: CleanDigest | null;
}
type Listed = {
  name?: string;
  filename?: string;
  kind?: string;
  mimeType?: string;
  at?: string;
  uploadedAt?: string;
  createdAt?: string;
  digest?: unknown;
};

const nameOf = ({ name, filename }: Listed): string => cut(name || filename, 160);
const timeOf = ({ at, uploadedAt, createdAt }: Listed): string => cut(at || uploadedAt || createdAt, 30);
/** The app keeps mails as documents too; they are no files of the account's. */
export const isMail = (document: Listed): boolean =>
  (document.kind || document.mimeType || '').startsWith('message/') || /\.eml$/i.test(nameOf(document));
export const extOf = (name: string): string => /\.([a-z\d]{1,5})$/i.exec(name)?.[1]?.toUpperCase() ?? '';

/** An account's documents as a page lists them, the newest first. */
export function pageRows(documents: readonly Listed[]): PageRow[] {
  return documents
    .filter((document) => nameOf(document) && !isMail(document))
    .toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)))
    .slice(0, most.documents)
    .map((document) => ({ name: nameOf(document), ext: extOf(nameOf(document)), at: timeOf(document), digest: clean(document.digest) }));
}

/** A digest as plain text for a model; empty for none. */
export function toText(name: string, digest: unknown): string {
  const page = clean(digest);
  if (!page) return '';
  const rows = page.rows.map(
    ({ need, status, how }) => `Requirement: ${need} -- ${status === 'unknown' ? 'not stated' : status}${how && `: ${how}`}`,
  );
  return [`Document: ${name.slice(0, 160)}`, page.summary, ...page.points.map((point) => `- ${point}`), ...rows].filter(Boolean).join('\n');
}

export interface DigestRow extends PageRow {
  id: string;
  /** It has text to read. */
  readable: boolean;
  /** It has text, which the app wrote itself. */
  prepared?: boolean;
  /** Its text changed since it was read. */
  stale: boolean;
  hidden: boolean;
}
export interface DigestList {
  ok: true;
  /** An AI provider is set up. */
  ai: boolean;
  docs: DigestRow[];
}
export const digestList: Route<{ companyId: string }, DigestList> = route('GET', '/api/doc-digest/list');
/** Reads one document, or the next few of an account's that were not read yet. */
export const buildDigest: Route<
  { id?: string | undefined; companyId?: string | undefined; force: boolean },
  { ok: true; read: number; left: number; failed: number }
> = route('POST', '/api/doc-digest/build');
export const hideDigest: Route<{ id: string; on: boolean }, { ok: true }> = route('POST', '/api/doc-digest/hide');
