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
/** A page without an id is new; the answer to its storing holds it. */
export const changePages: Route<
  { action: 'upsert'; page: { id?: string | undefined; title: string; cards: SummaryCard[] } } | { action: 'remove'; id: string },
  { ok: true; page?: SummaryPage }
> = route('POST', '/api/summary-pages');
