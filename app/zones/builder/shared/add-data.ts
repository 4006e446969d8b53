// The forms in which data is put on a record, and how they read a document that was pasted or dropped.
import { readAmount } from '#book/records/shared/field-format.ts';
import type { Component, ComponentData, ComponentKind } from '#zones/hub/shared/component.ts';

export interface TypedMetric {
  label: string;
  value: string;
  score: string;
  var: string;
}
export interface TypedItem {
  title: string;
  subtitle: string;
  image: string;
  url: string;
  /** Its parts with commas between them. */
  meta: string;
}
/** Each shape's own values; texts, as they are typed. */
export interface Forms {
  scorecard: { label: string; metrics: TypedMetric[] }[];
  summary: string;
  table: { columns: string[]; rows: string[][] };
  listing: TypedItem[];
}

export const metric = (label: string = ''): TypedMetric => ({ label, value: '', score: '', var: '' });
export const item = (): TypedItem => ({ title: '', subtitle: '', image: '', url: '', meta: '' });
export const emptyForms = (): Forms => ({
  scorecard: [{ label: '', metrics: [metric('Mobile'), metric('Desktop')] }],
  summary: '',
  table: { columns: ['', ''], rows: [['', '']] },
  listing: [item()],
});

const text = (value: unknown): string =>
  value === undefined || value === null ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value as string);
const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null && !Array.isArray(value);
const objects = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.filter(isObject) : []);
const first = (from: Record<string, unknown>, ...names: string[]): string => text(names.map((name) => from[name]).find((one) => text(one)));
const filled = <Entry>(list: Entry[], blank: Entry): Entry[] => (list.length ? list : [blank]);

const metricOf = (one: Record<string, unknown>): TypedMetric => ({
  label: first(one, 'label', 'name', 'title', 'metric'),
  value: first(one, 'value', 'displayValue', 'score'),
  score: typeof one['score'] === 'number' ? text(one['score']) : '',
  var: text(one['var']),
});
const itemOf = (one: Record<string, unknown>): TypedItem => ({
  title: first(one, 'title', 'name', 'label'),
  subtitle: first(one, 'subtitle', 'description', 'blurb'),
  image: first(one, 'image', 'photo', 'picture', 'thumbnail'),
  url: first(one, 'url', 'link', 'href'),
  meta: Array.isArray(one['meta']) ? one['meta'].map(text).join(', ') : text(one['meta']),
});
const tableOf = (columns: unknown[], rows: unknown[][]): Forms['table'] => ({
  columns: columns.length ? columns.map(text) : ['', ''],
  rows: filled(
    rows.map((row) => row.map(text)),
    ['', ''],
  ),
});

/** A saved component as its form shows it. */
export function formsOf({ kind, data = {}, summary }: Pick<Component, 'kind' | 'data' | 'summary'>): Forms {
  const forms = emptyForms();
  if (kind === 'scorecard')
    forms.scorecard = filled(
      (data.groups ?? []).map(({ label, metrics }) => ({
        label,
        metrics: metrics.map((one) => ({ label: one.label, value: text(one.value), score: text(one.score), var: one.var ?? '' })),
      })),
      { label: '', metrics: [metric()] },
    );
  if (kind === 'summary') forms.summary = data.text || summary;
  if (kind === 'table') forms.table = tableOf(data.columns ?? [], data.rows ?? []);
  if (kind === 'listing') forms.listing = filled(objects(data.items).map(itemOf), item());
  return forms;
}

/** What a form sends to be saved. A score that is no number is none. */
export function dataOf(kind: ComponentKind, { scorecard, summary, table, listing }: Forms): Omit<ComponentData, 'brief'> {
  const score = (typed: string): number | null => readAmount(typed.replace('%', ''), '.') ?? null;
  const parts = (typed: string): string[] =>
    typed
      .split(',')
      .map((part) => part.trim())
      .filter(Boolean);
  switch (kind) {
    case 'scorecard':
      return {
        groups: scorecard.map(({ label, metrics }) => ({ label, metrics: metrics.map((one) => ({ ...one, score: score(one.score) })) })),
      };
    case 'summary':
      return { text: summary };
    case 'table':
      return table;
    default:
      return { items: listing.map((one) => ({ ...one, meta: parts(one.meta) })) };
  }
}

const ownFields = ['groups', 'metrics', 'categories', 'columns', 'items', 'text', 'summary'];

/** A document's own data, out of the envelopes that tools put around it: often its one list, beside how many there are. */
function contentOf(document: unknown): unknown {
  if (!isObject(document)) return document;
  const inner = document['data'] ?? document['lighthouseResult'];
  if (isObject(inner) || Array.isArray(inner)) return inner;
  const lists = Object.values(document).filter((value) => objects(value).length);
  return lists.length === 1 && !ownFields.some((name) => name in document) ? lists[0] : document;
}

/** The audit tools' categories, each with a score from 0 to 1. */
function categories(content: unknown): Record<string, unknown>[] {
  const found = isObject(content) && isObject(content['categories']) ? objects(Object.values(content['categories'])) : [];
  return found.map((one) => {
    const score = typeof one['score'] === 'number' ? Math.round(one['score'] * (one['score'] <= 1 ? 100 : 1)) : undefined;
    return { label: one['title'], value: score, score };
  });
}

export interface Detected {
  /** Empty for a document that can't be read. */
  shape: ComponentKind | '';
  note: string;
}

/** Which form a document fills; `note` says what was found in it, or why it can't be read. */
export function _adImportDetect(document: unknown): Detected {
  const content = contentOf(document);
  const found = (shape: ComponentKind, count: number, what: string): Detected => ({
    shape,
    note: `This holds ${count} ${what}${count === 1 ? '' : 's'}, and will be a ${shape}.`,
  });
  if (typeof content === 'string') return found('summary', 1, 'text');
  if (Array.isArray(content)) {
    if (content.length && content.every(Array.isArray)) return found('table', Math.max(0, content.length - 1), 'row');
    const entries = objects(content);
    if (!entries.length) return { shape: '', note: 'This is a list without entries that can be read.' };
    if (entries.every((one) => objects(one['metrics']).length)) return found('scorecard', entries.length, 'group');
    if (entries.every((one) => typeof one['score'] === 'number')) return found('scorecard', entries.length, 'score');
    const isListing = entries.some((one) => itemOf(one).title && (itemOf(one).url || itemOf(one).image));
    return isListing ? found('listing', entries.length, 'item') : found('table', entries.length, 'row');
  }
  if (!isObject(content)) return { shape: '', note: 'This holds a single value. Paste a list or an object.' };
  if (objects(content['groups']).length) return found('scorecard', objects(content['groups']).length, 'group');
  if (objects(content['metrics']).length) return found('scorecard', objects(content['metrics']).length, 'score');
  if (categories(content).length) return found('scorecard', categories(content).length, 'score');
  if (Array.isArray(content['columns']) && Array.isArray(content['rows'])) return found('table', content['rows'].length, 'row');
  if (objects(content['items']).length) return found('listing', objects(content['items']).length, 'item');
  if (first(content, 'text', 'summary')) return found('summary', 1, 'text');
  const figures = Object.values(content).filter((value) => typeof value === 'number');
  if (figures.length) return found('scorecard', figures.length, 'figure');
  return { shape: '', note: 'Nothing in this looks like scores, a table, a list or a text.' };
}

function groupsIn(content: unknown): Forms['scorecard'] {
  const ofGroup = (one: Record<string, unknown>) => ({
    label: first(one, 'label', 'name', 'title'),
    metrics: objects(one['metrics']).map(metricOf),
  });
  const alone = (metrics: Record<string, unknown>[], label = 'Scores') => [{ label, metrics: metrics.map(metricOf) }];
  if (Array.isArray(content))
    return objects(content).some((one) => one['metrics']) ? objects(content).map(ofGroup) : alone(objects(content));
  if (!isObject(content)) return [];
  if (objects(content['groups']).length) return objects(content['groups']).map(ofGroup);
  if (objects(content['metrics']).length) return alone(objects(content['metrics']), first(content, 'label', 'title') || undefined);
  if (categories(content).length) return alone(categories(content));
  const figures = Object.entries(content).filter(([, value]) => typeof value === 'number');
  return alone(figures.map(([label, value]) => ({ label, value })));
}

function tableIn(content: unknown): Forms['table'] {
  if (isObject(content)) {
    const columns = (content['columns'] as unknown[]).map((column) =>
      isObject(column) ? first(column, 'label', 'title', 'name') : column,
    );
    const cells = (row: unknown): unknown[] => (isObject(row) ? columns.map((column) => row[text(column)]) : [row].flat());
    return tableOf(columns, (content['rows'] as unknown[]).map(cells));
  }
  const rows = Array.isArray(content) ? (content as unknown[]) : [];
  if (rows.every(Array.isArray)) return tableOf(rows[0] ?? [], rows.slice(1));
  const columns = [...new Set(objects(rows).flatMap(Object.keys))];
  return tableOf(
    columns,
    objects(rows).map((row) => columns.map((column) => row[column])),
  );
}

/** The values of the form for this shape, read from a document. */
export function _adImportMap(document: unknown, shape: ComponentKind): Partial<Forms> {
  const content = contentOf(document);
  if (shape === 'scorecard') return { scorecard: groupsIn(content) };
  if (shape === 'summary') return { summary: isObject(content) ? first(content, 'text', 'summary') : text(content) };
  if (shape === 'table') return { table: tableIn(content) };
  return { listing: objects(isObject(content) ? content['items'] : content).map(itemOf) };
}
