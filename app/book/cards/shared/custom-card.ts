import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';

/** One line of a fields card: a value of the record, of a related record, or a live list. */
export interface Block {
  id: string;
  /** The record's own field that holds the value. */
  key?: string;
  label?: string;
  /** `text`, `select`, `checklist`, `links`, `table`, `ai`, or the type of a plain input. */
  input?: string;
  dataType?: string;
  options?: string[];
  /** Of a table. */
  columns?: string[];
  binding?: { relation: string; field: string };
  component?: string;
  display?: { style?: string; fields?: string[] };
  /** Of an AI field: an entry of the prompt library, else the instruction itself. */
  promptName?: string;
  prompt?: string;
}

/** What every record type's page can take over. */
export interface CardDefinition {
  id: string;
  title?: string | undefined;
  kind?: 'blocks' | 'text' | undefined;
  blocks?: Block[] | undefined;
  w?: number | undefined;
  h?: number | undefined;
}
export type Definitions = { [cardId: string]: CardDefinition };

export const isCustomCard = ({ type }: Pick<LayoutEntry, 'type'>): boolean => String(type).startsWith('cc_');
export const blocksOf = ({ ccBlocks }: LayoutEntry): Block[] => (Array.isArray(ccBlocks) ? (ccBlocks as Block[]) : []);

export const customCards: Route<object, { ok: true; cards: Definitions }> = route('GET', '/api/custom-cards');
/** Each takes the place of the definition with its id. */
export const noteCards: Route<{ cards: CardDefinition[] }, { ok: true }> = route('POST', '/api/custom-cards');
/** The text of a text card, on one record. Where another than `before` stands there by now, it is refused with that as `now`. */
export const saveCardText: Route<
  { entityType: Table; entityId: string; cardId: string; text: string; before?: string | undefined },
  { ok: true }
> = route('POST', '/api/entity/custom-card');
/** Writes a column's formula from words; `cols` are the keys it may name. */
export const writeFormula: Route<{ description: string; cols: string[] }, { ok: true; formula: string }> = route('POST', '/api/ai/formula');
/** The newest answer that is kept on a record under the name of a prompt. */
export const latestRun: Route<{ type: string; id: string; prompt: string }, { ok: true; run: { text: string; at: string } | null }> = route(
  'GET',
  '/api/ai/latest-run',
);

export function cardTexts(record: AnyRecord): { [cardId: string]: string } {
  const texts = record['_cc'];
  return texts && typeof texts === 'object' && !Array.isArray(texts) ? (texts as { [cardId: string]: string }) : {};
}
