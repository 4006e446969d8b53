import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Aggregation, RecordQuery } from './query.ts';

export const cardKinds = ['query', 'metric', 'ai'] as const;
export type SummaryKind = (typeof cardKinds)[number];

export interface CardMetric {
  agg?: Aggregation | undefined;
  field?: string | undefined;
  /** `auto` shows money where the field's name speaks of it. */
  format?: string | undefined;
}
export interface CardInstruction {
  source?: 'custom' | 'saved' | undefined;
  prompt?: string | undefined;
  /** Of an entry of the user's prompt library. */
  promptName?: string | undefined;
  lastResult?: string | undefined;
  /** ISO. */
  lastAt?: string | undefined;
  lastCount?: number | undefined;
}
export interface SummaryCard {
  id: string;
  kind: SummaryKind;
  title?: string | undefined;
  /** Columns of twelve, and rows of the page's grid. */
  w?: number | undefined;
  h?: number | undefined;
  query?: (RecordQuery & { mode?: 'table' | 'list' | undefined }) | undefined;
  metric?: CardMetric | undefined;
  ai?: CardInstruction | undefined;
}

/** A view that the user composed over the records. */
export interface SummaryPage extends BaseRecord {
  title: string;
  cards: SummaryCard[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    summary_page: SummaryPage;
  }
}

/** The oldest first, as the tabs stand. */
export const summaryPages: Route<object, { ok: true; pages: SummaryPage[] }> = route('GET', '/api/summary-pages');
export type PageContent = Pick<SummaryPage, 'title' | 'cards'>;

/** A page as it is stored, with what was changed on it since `before`: what another window changed meanwhile stays. */
export function withChanges(stored: PageContent, before: PageContent, now: PageContent): PageContent {
  const was = new Map(before.cards.map((card) => [card.id, JSON.stringify(card)]));
  const there = new Map(stored.cards.map((card) => [card.id, card]));
  const shown = new Set(now.cards.map(({ id }) => id));
  const cards = now.cards.flatMap((card) => (JSON.stringify(card) === was.get(card.id) ? (there.get(card.id) ?? []) : card));
  const added = stored.cards.filter(({ id }) => !was.has(id) && !shown.has(id));
  return { title: now.title === before.title ? stored.title : now.title, cards: [...cards, ...added] };
}

/** A page without an id is new; the answer to its storing holds it. `before` is what the window had of it. */
export const changePages: Route<
  | { action: 'upsert'; page: PageContent & { id?: string | undefined }; before?: PageContent | undefined }
  | { action: 'remove'; id: string },
  { ok: true; page?: SummaryPage }
> = route('POST', '/api/summary-pages');
