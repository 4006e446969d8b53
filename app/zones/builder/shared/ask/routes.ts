import { route, type Route } from '#core/shared/route.ts';

declare module '#zones/hub/shared/zone.ts' {
  interface Zone {
    /** Whether the page is to have a chat, and the documents that it answers from; absent until somebody ticks them. */
    askOn?: boolean;
    askSetAt?: string;
    askDocs?: string[];
    askDocsAt?: string;
    /** Whether the page is to show the business case. */
    caseOn?: boolean;
    caseSetAt?: string;
  }
}
declare module '#book/documents/shared/document.ts' {
  interface Document {
    /** The user's own group for it on the organization's shelf. */
    shelfGroup?: string;
  }
}

export interface AskStatus {
  ok: true;
  /** It is a customer's zone: others have no chat. */
  eligible: boolean;
  on: boolean;
  live: boolean;
  /** The page does not follow yet. */
  needsPublish: boolean;
  /** The parts of the page that the chat answers from. */
  sections: string[];
  chars: number;
  hasProductInfo: boolean;
  docsTicked: number;
  docs: { id: string; name: string; chars: number; pieces: number; account: boolean }[];
  /** Ticked, but without text; and with more text than there is room for. */
  docsUnread: string[];
  docsOver: string[];
  caseOn: boolean;
  caseAvail: boolean;
  caseKit: boolean;
  caseNeedsPublish: boolean;
}

export interface ShelfRow {
  id: string;
  group: string;
  ownGroup: boolean;
  filename: string;
  chars: number;
  pieces: number;
  on: boolean;
  at: string;
  /** A file of the account, and not of the organization. */
  account?: true;
}
export interface Shelf {
  ok: true;
  max: number;
  budget: number;
  perDoc: number;
  maxPieces: number;
  /** What the latest zone answers from, for a zone that was never asked. */
  suggest: string[];
  groups: string[];
  docs: ShelfRow[];
}

type OfZone<More = object> = { id: string } & More;
export const askStatus: Route<OfZone, AskStatus> = route('GET', '/api/room/ask/status');
export const askSet: Route<OfZone<{ on: boolean }>, AskStatus> = route('POST', '/api/room/ask/set');
export const askShelf: Route<OfZone, Shelf> = route('GET', '/api/room/ask/docs');
export const askDocs: Route<OfZone<{ docs: string[] }>, AskStatus> = route('POST', '/api/room/ask/docs');
export const askCase: Route<OfZone<{ on: boolean }>, AskStatus> = route('POST', '/api/room/ask/case');
/** An empty `group` takes the document back to the group that it has by itself. */
export const askGroup: Route<{ docId: string; group: string }, { ok: true; id: string; group: string }> = route(
  'POST',
  '/api/room/ask/group',
);
