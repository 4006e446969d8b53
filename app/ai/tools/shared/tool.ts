import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Duplicate } from '#book/records/shared/review-routes.ts';

/** A JSON Schema of a tool's arguments. */
export interface InputSchema {
  type: 'object';
  properties?: { [name: string]: unknown };
  required?: string[];
}
export interface ToolDefinition {
  name: string;
  description: string;
  input_schema: InputSchema;
}
/** The arguments as a model wrote them: nothing in them is sure to be what the schema asks. */
export type ToolInput = { readonly [name: string]: unknown };

/** A record that waits for the user's review before it is one of the book. */
export interface PendingCreate {
  type: 'pending_create';
  entityType: string;
  entityId: string;
  label: string;
  record: AnyRecord;
  duplicates: Duplicate[];
}
export interface SearchResults {
  type: 'search_results';
  query: string;
  records: (AnyRecord & { _type: string })[];
}
export interface SequenceEnrolled {
  type: 'sequence_enroll';
  sequenceName: string;
}
/** A document that a tool filed. */
export interface ReportFile {
  type: 'report_file';
  label: string;
  docId: string;
  folderId: string;
  filename?: string;
  mimeType?: string;
}
/** A record that a tool made or changed, to be opened. */
export interface RecordTouched {
  type: 'create' | 'update' | 'note' | 'link';
  entityType: string;
  entityId: string;
  label: string;
  navigate?: { panel?: string; editId?: string; openContactId?: string };
}
/** A walkthrough of the start page that does what was asked for. */
export interface WalkthroughOffer {
  type: 'walkthrough';
  key: string;
  label: string;
}
/** A page of the app, or a part of the settings, where the user does it. */
export interface PlaceOffer {
  type: 'place';
  at: { page: string; tab?: string; sub?: string };
  label: string;
}
/** What the screen shows after a turn, beside its words. A feature whose tool has a kind of its own declares it here. */
export interface AiActions {
  pending: PendingCreate;
  search: SearchResults;
  enrolled: SequenceEnrolled;
  file: ReportFile;
  touched: RecordTouched;
  walkthrough: WalkthroughOffer;
  place: PlaceOffer;
}
export type AiAction = AiActions[keyof AiActions];

export interface ToolAnswer {
  /** What the model reads next. */
  result: string;
  actions: AiAction[];
  /** The tool refused, broke, or is unknown; `result` says why. */
  failed?: true;
}

/** The text of an answer that holds nothing. */
export const noResponse = '(no response)';

/** How a turn of the chat, or any other run of a model with tools, ended. */
export type LoopAnswer =
  | {
      ok: true;
      text: string;
      actions: AiAction[];
      webSearchUsed: boolean;
      /** The web was to be searched, and the model that answered can't. */
      searchUnavailable?: true;
      /** The text breaks off. */
      cut?: boolean;
      /** What was tried and refused in the end, whatever the text says. */
      undone?: string[];
      unanswered?: never;
    }
  /**
   * What tools did before the failure is done all the same. Where the first request was `unanswered`, they did nothing, and
   * another provider can be asked.
   */
  | { ok: false; error: string; actions: AiAction[]; needsSetup?: boolean; unanswered?: true };

/** The app's own tools, as far as they can be used now. */
export const toolList: Route<object, { ok: true; tools: ToolDefinition[] }> = route('GET', '/api/ai/tools');

/** The schema of an object with these properties, for a tool's definition. */
export function inputOf(properties: { [name: string]: unknown } = {}, ...required: string[]): InputSchema {
  return { type: 'object', properties, required };
}
type Argument = (description: string) => object;
export const aText: Argument = (description) => ({ type: 'string', description });
export const aNumber: Argument = (description) => ({ type: 'number', description });
export const aFlag: Argument = (description) => ({ type: 'boolean', description });
export const anObject: Argument = (description) => ({ type: 'object', description, additionalProperties: true });
export const someTexts: Argument = (description) => ({ type: 'array', items: { type: 'string' }, description });
