import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { cut, firstOf } from './cut.ts';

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

const texts = (list: readonly unknown[] | undefined, most: number, length: number): string[] =>
  firstOf(list, most).map((text) => cut(text, length));
/** People type `quay4.example/rent`, which on a page leads nowhere. */
function secure(typed: unknown): string {
  const address = wholeAddress(String(typed ?? ''));
  return /^https:\/\//i.test(address) ? address : '';
}
const mostGroups = 8;
const mostInGroup = 6;
/** What a group has too much goes on in another of the same name. */
function partsOf({ label, metrics }: ScoreGroup): ScoreGroup[] {
  const all = firstOf(metrics, mostInGroup * mostGroups);
  return all.flatMap((_, at) => (at % mostInGroup ? [] : { label, metrics: all.slice(at, at + mostInGroup) }));
}

export function shownBrief(brief: Partial<ShownBrief>): ShownBrief {
  const list = (given?: string[]): string[] => texts(given, 8, 300).filter(Boolean);
  return {
    summary: cut(brief.summary, 2000),
    whatTheyDo: list(brief.whatTheyDo),
    priorities: list(brief.priorities),
    tech: list(brief.tech),
    signals: list(brief.signals),
    risks: list(brief.risks),
    people: firstOf(brief.people, 8).flatMap(({ name, title }) => (name ? { name: cut(name, 120), title: cut(title, 120) } : [])),
    timeline: firstOf(brief.timeline, 8).flatMap(({ date, what }) => (what ? { date: cut(date, 10), what: cut(what, 300) } : [])),
  };
}

function shownData({ kind, data, summary }: PublishedComponent): ComponentData {
  switch (kind) {
    case 'scorecard': {
      const named = firstOf(data.groups, mostGroups).filter(({ label }) => label);
      const groups = named.flatMap(partsOf).map(({ label, metrics }) => ({
        label: cut(label, 60),
        metrics: metrics.map((one) => ({
          label: cut(one.label, 40),
          value: cut(one.value, 24),
          score: Number.isFinite(one.score) ? one.score : null,
        })),
      }));
      return { groups: groups.slice(0, mostGroups) };
    }
    case 'summary':
      return { text: cut(data.text || summary, 6000), ...(data.brief && { brief: shownBrief(data.brief) }) };
    case 'table':
      return { columns: cells(data.columns, 40), rows: firstOf(data.rows, 50).map((row) => cells(row, 120)) };
    case 'listing':
      return {
        items: firstOf(data.items, 24).map(({ title, subtitle, image, url, meta }) => ({
          title: cut(title, 120),
          subtitle: cut(subtitle, 160),
          image: String(image).includes('/') ? secure(image) : '',
          url: secure(url),
          meta: texts(meta, 6, 40),
        })),
      };
    default:
      return {};
  }
}

/** A missing cell keeps its place. */
function cells(row: readonly unknown[] | undefined, length: number): string[] {
  return Array.isArray(row) ? row.slice(0, 8).map((cell) => cut(cell, length)) : [];
}

/** What a reader gets of a component. */
export function publishedComponent(component: PublishedComponent): PublishedComponent {
  const { id, kind, title, provider, generatedAt, summary } = component;
  return {
    id: cut(id, 80),
    kind,
    title: cut(title, 120),
    provider: cut(provider, 80),
    generatedAt: cut(generatedAt, 40),
    summary: cut(summary, 4000),
    data: shownData(component),
  };
}

/** Why readers would see nothing of what somebody filled in; empty when they will. */
export function whyUnseen({ groups = [], text = '', rows = [], items = [] }: ComponentData): string {
  const scored = groups.filter(({ metrics }) => metrics.some(({ value, score }) => value.trim() || typeof score === 'number'));
  if (scored.some(({ label }) => !label.trim())) return 'Give each group of figures a name: zones leave out a group without one.';
  const texts = [text, ...rows.flat(), ...items.flatMap(({ title, subtitle, image, url, meta }) => [title, subtitle, image, url, ...meta])];
  return scored.length || texts.some((one) => one.trim()) ? '' : 'Nothing is filled in yet.';
}

type Saved = { ok: true; id: string };
/** Without an `id` it adds one, and never replaces another. */
export const saveComponent: Route<
  Pick<ComponentInput, 'id' | 'entityType' | 'kind' | 'title' | 'provider' | 'scope' | 'raw'> & { entityId: string } & Omit<
      ComponentData,
      'brief'
    >,
  Saved
> = route('POST', '/api/component/save');
/** What is stored on a record, the newest first; without what is worked out for each zone. */
export const listComponents: Route<{ entityType?: string; entityId: string }, { ok: true; components: Component[] }> = route(
  'GET',
  '/api/component/list',
);
export const deleteComponent: Route<{ id: string }, { ok: true }> = route('POST', '/api/component/delete');
/** For outside tools. `entityRef` is a record's id, a company's domain or name, or a contact's address. */
export const ingestComponent: Route<
  Omit<ComponentInput, 'id' | 'entityType' | 'entityId' | keyof BaseRecord> & { entityRef: string },
  Saved
> = route('POST', '/api/component/ingest');
/** `text` is a report's JSON, bare or inside a text or rich-text file; each of its sections becomes a scorecard. */
export const importReport: Route<
  { entityType?: string; entityId: string; text: string },
  { ok: true; components: PublishedComponent[]; created: string[] }
> = route('POST', '/api/components/import-report');
