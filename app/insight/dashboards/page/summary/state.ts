import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { newId } from '#core/shared/records.ts';
import type { QueryField, QueryType } from '#ai/tools/shared/query.ts';
import { queryMeta } from '../../shared/query.ts';
import { changePages, type PageContent, type SummaryCard, type SummaryKind, type SummaryPage } from '../../shared/summary-page.ts';

/** The pages in the order of their tabs, and the one that shows. */
export const _spState: { pages: SummaryPage[]; activeId: string } = { pages: [], activeId: '' };
export const _spMeta: { types: QueryType[]; fields: { [type: string]: QueryField[] } } = { types: [], fields: {} };

export function _spActivePage(): SummaryPage | undefined {
  return _spState.pages.find(({ id }) => id === _spState.activeId);
}

/** Each page as this window last read or stored it, by which the server tells what was changed here. */
const lastKnown = new Map<string, PageContent>();
export function notePages(pages: readonly SummaryPage[]): void {
  for (const { id, title, cards } of pages) lastKnown.set(id, structuredClone({ title, cards }));
}

let saving: Promise<unknown> = Promise.resolve();

/** Stores a page as it then stands, one save after another. What the server refuses stays on the screen, and is said. */
export function _spSavePage(page: SummaryPage | undefined = _spActivePage()): Promise<unknown> {
  saving = saving.then(async () => {
    if (!page) return;
    const { id, title, cards } = structuredClone(page);
    const answer = await ask(changePages, { action: 'upsert', page: { id, title, cards }, before: lastKnown.get(id) });
    if (answer.ok) lastKnown.set(id, { title, cards });
    else showToast({ kind: 'error', title: `“${title || 'Untitled'}” was not saved`, msg: answer.error });
  });
  return saving;
}

const starts: { [Kind in SummaryKind]: Omit<SummaryCard, 'id' | 'kind'> } = {
  query: {
    title: 'Query',
    w: 12,
    h: 4,
    query: { type: '', filters: [], match: 'all', sort: { field: '', dir: 'asc' }, limit: 50, fields: [], mode: 'table' },
  },
  metric: {
    title: 'Metric',
    w: 4,
    h: 2,
    query: { type: '', filters: [], match: 'all' },
    metric: { agg: 'count', field: '', format: 'auto' },
  },
  ai: {
    title: 'AI summary',
    w: 6,
    h: 3,
    query: { type: '', filters: [], match: 'all', limit: 50, sort: { field: '', dir: 'asc' } },
    ai: { source: 'custom', prompt: '' },
  },
};

export const _spNewCardId = (): string => newId('card-');

export function newCard(kind: SummaryKind, own: Partial<SummaryCard> = {}): SummaryCard {
  return { ...structuredClone(starts[kind]), id: _spNewCardId(), kind, ...own };
}

const within = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, Math.round(value)));
export const _spSpan = (width: number | undefined): number => within(width || 6, 2, 12);
export const _spCardH = ({ h, kind }: SummaryCard): number => within(h || starts[kind].h!, 1, 8);

/** The fields of a record type, as they are known or read `anew`; a load that failed is tried again when they are next needed. */
export async function _spLoadFields(type: string, anew = false): Promise<QueryField[]> {
  const known = _spMeta.fields[type];
  if (!type || (known && !anew)) return known ?? [];
  const answer = await ask(queryMeta, { type });
  if (!answer.ok) return known ?? [];
  _spMeta.types = answer.types;
  return (_spMeta.fields[type] = answer.fields);
}

export function _spTypeLabel(type: string): string {
  return _spMeta.types.find((one) => one.type === type)?.label ?? type;
}
