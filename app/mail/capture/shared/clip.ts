import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A web page that the user clipped, and whom it is about. */
export interface Clip extends BaseRecord {
  url: string;
  title?: string;
  capturedAt?: string;
  summary?: string;
  /** What it says that may matter to a deal, each in a few words. */
  signals?: string[];
  /** Why an AI could not read it. */
  aiError?: string;
  /** The account that it is filed under. */
  companyId?: string;
  people?: { name?: string; email?: string; contactId?: string }[];
  /** The contact whose own profile it is. */
  personEnrich?: { contactId?: string };
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    clip: Clip;
  }
}

/** The clips that are about a record, the newest first. */
export const recordClips: Route<{ type: string; id: string }, { ok: true; clips: Clip[] }> = route('GET', '/api/clip/for');
