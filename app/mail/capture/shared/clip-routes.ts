import { route, type Route } from '#core/shared/route.ts';
import type { FieldSuggestion } from './clip-fields.ts';
import type { Clip } from './clip.ts';

interface Done {
  ok: true;
}
/** A clip as its page lists it: with the first of the page's own words at most. */
export interface ListedClip extends Omit<Clip, 'text'> {
  gist: string;
  /** The name of the account that it is filed under. */
  company: string;
  /** What it tells of that account and the account's record lacks. */
  offers: FieldSuggestion[];
}
export const clipList: Route<object, Done & { clips: ListedClip[] }> = route('GET', '/api/clip/list');

export interface ClippedPage {
  url: string;
  title: string;
  description?: string;
  text: string;
}
/** Keeps a whole page. Other sites prove themselves by the clipper's `key` in the query. */
export const clipPage: Route<ClippedPage, Done & { id: string; company: string }> = route('POST', '/api/clip/add');

/** `field` is one that the list offered, or `__all`; one that was filled meanwhile is refused. */
export const applyClipFact: Route<{ clipId: string; field: string }, Done & { applied: string[] }> = route('POST', '/api/clip/apply-fact');
export const deleteClip: Route<{ id: string }, Done> = route('POST', '/api/clip/delete');
/** `applied` names what the clip knew and the contact lacked. */
export const assignClipPerson: Route<
  { id: string; index: number; contactId: string },
  Done & { name: string; contactId: string; applied: string[] }
> = route('POST', '/api/clip/assign-person');
/** Makes a contact of a found person, or of every one who is none yet. */
export const addClipPeople: Route<{ id: string; index?: number }, Done & { added: string[] }> = route('POST', '/api/clip/add-people');
/** `isReadable` where an AI is set up that reads the clip for the account's brief. */
export const fileClip: Route<{ id: string; companyId: string }, Done & { company: string; isReadable: boolean }> = route(
  'POST',
  '/api/clip/file',
);

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** A whole page was clipped; `company` is empty while it is filed nowhere. */
    clip_landed: { id: string; title: string; company: string };
  }
}
