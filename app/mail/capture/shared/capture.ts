import { route, type Route } from '#core/shared/route.ts';

/** What the extractor finds in a text. */
export interface CapturedCompany {
  name: string;
  domain?: string;
  phone?: string;
  address?: string;
  city?: string;
  state?: string;
  zip?: string;
}
export interface CapturedContact {
  name: string;
  email?: string;
  phone?: string;
  /** Beside a phone of their desk. */
  mobile?: string;
  jobTitle?: string;
  /** The company's name, as the text has it. */
  company?: string;
  linkedIn?: string;
  /** Set for who wants no mail. */
  unsubscribed?: string;
}
export interface CapturedNote {
  text: string;
}
export interface CapturedEvent {
  title: string;
  /** A day, `YYYY-MM-DD`. */
  date: string;
  /** `14:30`; empty for the whole day. */
  time?: string;
}
export interface Captured {
  companies: CapturedCompany[];
  contacts: CapturedContact[];
  notes: CapturedNote[];
  events: CapturedEvent[];
}

export interface ClippedText {
  text: string;
  /** The address and title of the page that it is from. */
  sourceUrl?: string;
  sourceTitle?: string;
}
/** Where a record came from that was made from a captured text. */
export const fromCapture = 'Quick capture';

export const captureExtract: Route<ClippedText, { ok: true } & Captured> = route('POST', '/api/capture-extract');
/** Gives a clip that waits on the server, once. */
export const captureStaged: Route<{ token: string }, { ok: true } & ClippedText> = route('GET', '/api/capture-staged');

export interface Kept {
  ok: true;
  /** How many records came of each list; what was on file already is among `known`. */
  saved: { [List in keyof Captured]: number };
  known: number;
  /** The record to look at next. */
  first: { type: 'company' | 'partner' | 'contact' | 'note' | 'activity'; id: string } | null;
}
export interface Chosen extends Captured, Omit<ClippedText, 'text'> {
  /** The text names more companies than those that were chosen: the one that is left is not everybody's. */
  namesOthers?: boolean;
}
/** Files what the user chose of a capture: people under their companies, notes and dates on the first of them. */
export const captureSave: Route<Chosen, Kept> = route('POST', '/api/capture-save');

/** The key by which a clip from a web page proves to be the user's own. */
export const clipperKey: Route<object, { ok: true; key: string }> = route('GET', '/api/capture-clipper');
/** Keeps a clip until a window takes it; `taken` tells whether one did at once. Other sites prove themselves by `key` in the query. */
export const stageClip: Route<ClippedText, { ok: true; token: string; taken: boolean }> = route('POST', '/api/capture-stage');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** A web page was clipped; the first window that asks for the clip gets it. */
    clip: { token: string };
  }
}
