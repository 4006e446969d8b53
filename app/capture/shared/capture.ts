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
  jobTitle?: string;
  /** The company's name, as the text has it. */
  company?: string;
  linkedIn?: string;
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
export const captureExtract: Route<ClippedText, { ok: true } & Captured> = route('POST', '/api/capture-extract');
/** Gives a clip that waits on the server, once. */
export const captureStaged: Route<{ token: string }, { ok: true } & ClippedText> = route('GET', '/api/capture-staged');
