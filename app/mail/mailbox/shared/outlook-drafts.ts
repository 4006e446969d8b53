import { route, type Route } from '#core/shared/route.ts';

export interface OutlookDraft {
  id: string;
  subject: string;
  /** The recipients, between commas. */
  to: string;
}

/** How far the sending of some drafts has come. */
export interface DraftRun {
  total: number;
  done: number;
  failed: number;
  /** Those that stay in Outlook, for whoever they are to is not to be written to. */
  held: number;
  /** Of the first eight that did not leave: the subject and why. */
  errors: string[];
  running: boolean;
}

/** What lies in the Drafts folder of the connected Outlook, the latest first. */
export const outlookDrafts: Route<object, { ok: true; drafts: OutlookDraft[] }> = route('GET', '/api/outlook/drafts');
/** Sends these drafts one by one, in this order. The pauses between them are seconds, used in turn. */
export const sendOutlookDrafts: Route<{ ids: string[]; pauses?: number[] | undefined }, { ok: true; run: DraftRun }> = route(
  'POST',
  '/api/outlook/drafts/send',
);
/** Null when none runs, nor ended within the last five minutes. */
export const outlookDraftRun: Route<object, { ok: true; run: DraftRun | null }> = route('GET', '/api/outlook/drafts/progress');
