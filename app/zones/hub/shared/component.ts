import type { BaseRecord } from '#core/shared/records.ts';

export const componentKinds = ['scorecard', 'summary', 'table', 'listing'] as const;
export type ComponentKind = (typeof componentKinds)[number];

export interface ScoreGroup {
  label: string;
  /** `score` runs from 0 to 100; `var` names a merge variable. */
  metrics: { label: string; value: string; score?: number | null; var?: string }[];
}
export interface ShownBrief {
  summary: string;
  whatTheyDo: string[];
  priorities: string[];
  tech: string[];
  signals: string[];
  risks: string[];
  people: { name: string; title: string }[];
  timeline: { date: string; what: string }[];
}
/** By kind: `groups`; `text` and `brief`; `columns` and `rows`; `items`. */
export interface ComponentData {
  groups?: ScoreGroup[];
  text?: string;
  brief?: ShownBrief;
  columns?: string[];
  rows?: string[][];
  items?: { title: string; subtitle: string; image: string; url: string; meta: string[] }[];
}

/** A piece of data that lives on an account or a contact, and that a zone can show. */
export interface Component extends BaseRecord {
  entityType: string;
  entityId: string;
  /** Where the data comes from, and what tells several of one provider apart. */
  provider: string;
  sourceKey: string;
  kind: ComponentKind;
  title: string;
  summary: string;
  data: ComponentData;
  /** The document as it was imported, so that it can be read again. */
  raw: unknown;
  /** A live one is read from its source again at every publish. */
  mode: 'live' | 'snapshot';
  refresh: object | null;
  scope: 'all' | 'aud' | 'internal';
  ttl: number;
  generatedAt: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    component: Component;
  }
}

export type ComponentInput = Partial<Omit<Component, 'kind' | 'mode' | 'scope'>> & {
  kind?: string;
  /** Another name for `kind`. */
  display?: string;
  mode?: string;
  scope?: string;
};
export type PublishedComponent = Pick<Component, 'id' | 'kind' | 'title' | 'provider' | 'generatedAt' | 'summary' | 'data'>;
