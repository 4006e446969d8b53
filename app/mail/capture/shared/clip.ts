import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Somebody whom a clipped page names. */
export interface ClippedName {
  name?: string;
  title?: string;
  email?: string;
  phone?: string;
  linkedIn?: string;
  /** Set once they are on file. */
  contactId?: string;
}
export interface ClippedFacts {
  address?: string;
  city?: string;
  state?: string;
  zip?: string;
  phone?: string;
  website?: string;
  industry?: string;
  /** A number or a range. */
  employees?: string;
  /** Its page there, and what it says of itself on it. */
  linkedIn?: string;
  about?: string;
}
/** A web page that the user clipped, and whom it is about. */
export interface Clip extends BaseRecord {
  url: string;
  title?: string;
  /** What the page says of itself, for programs. */
  description?: string;
  /** Its own words. */
  text?: string;
  capturedAt?: string;
  summary?: string;
  /** What it says that may matter to a deal, each in a few words. */
  signals?: string[];
  facts?: string[];
  /** Why an AI could not read it. */
  aiError?: string;
  /** The account that it is filed under. */
  companyId?: string;
  people?: ClippedName[];
  /** What it tells of the company that it is about. */
  companyFacts?: ClippedFacts;
  /** The contact whose own profile it is. */
  personEnrich?: { contactId?: string };
  /** The note that it left on a contact, under the clip's and the contact's ids, with the text as it was written. */
  personNote?: { key: string; id: string; text: string };
}
declare module '#book/notes/shared/note.ts' {
  interface Note {
    /** The clipped page that it was written from. */
    clipId?: string;
  }
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    clip: Clip;
  }
}

/** What a clip tells: as an AI summed it up, else in the page's own first words. */
export function gistOf({ summary, description, text = '' }: Pick<Clip, 'summary' | 'description' | 'text'>): string {
  const words = (summary || description || text.slice(0, 2000)).replace(/\s+/g, ' ').trim();
  return summary || words.length <= 240 ? words : `${words.slice(0, 240).replace(/[.,;:]*\s\S*$/, '')}…`;
}

/** The clips that are about a record, the newest first. */
export const recordClips: Route<{ type: string; id: string }, { ok: true; clips: Clip[] }> = route('GET', '/api/clip/for');
