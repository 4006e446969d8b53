import { route, type Route } from '#core/shared/route.ts';

/** Prints all that is known of a home for buyers, and files it on the record; as long as nothing changed, it is the same document. */
export const listingReport: Route<
  { type: string; id: string },
  { ok: true; docId: string; filename: string; address: string; agent: string }
> = route('POST', '/api/listing/report');

declare module '#book/documents/shared/document.ts' {
  interface Document {
    /** Of a home's printed report: what it was made from. */
    reportMark?: string;
  }
}
