import { route, type Route } from '#core/shared/route.ts';

type OfZone<More = object> = { id: string } & More;
/** The chat answers from them, or the page shows them. */
export type Which = 'ask' | 'show';

export interface ChatStatus {
  ok: true;
  on: boolean;
  /** The published page has the chat. */
  live: boolean;
  /** The page does not follow yet. */
  needsPublish: boolean;
  published: boolean;
  /** How many sections and accounts the page's words come from, and the accounts of which some found no room. */
  sections: number;
  accounts: number;
  cut: string[];
  chars: number;
  docsTicked: number;
  docs: { id: string; name: string; chars: number; pieces: number }[];
  /** Without text to answer from; and with more than there is room for. */
  docsUnread: string[];
  docsOver: string[];
  showTicked: number;
  showLive: number;
  perDay: number;
}
export const chatStatus: Route<OfZone, ChatStatus> = route('GET', '/api/work-zone/ask/status');
export const setChat: Route<OfZone<{ on: boolean }>, ChatStatus> = route('POST', '/api/work-zone/ask/set');

export interface PickerRow {
  id: string;
  group: string;
  /** Filed on one of the page's accounts. */
  acct: boolean;
  name: string;
  ext: string;
  at: string;
  from: 'email' | 'web' | 'upload';
  /** The file itself is on this computer. */
  file: boolean;
  chars: number;
  pieces: number;
  on: boolean;
}
export interface Picker {
  ok: true;
  which: Which;
  max: number;
  budget: number;
  perDoc: number;
  maxPieces: number;
  groups: string[];
  docs: PickerRow[];
}
export const chatDocs: Route<OfZone<{ which?: string | undefined }>, Picker> = route('GET', '/api/work-zone/ask/docs');
export const setChatDocs: Route<OfZone<{ docs: string[]; which?: string | undefined }>, ChatStatus> = route(
  'POST',
  '/api/work-zone/ask/docs',
);
