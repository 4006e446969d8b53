import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export type InspectionResult = 'clear' | 'items' | 'major';
/** One thing that an inspector found. */
export interface Finding extends Partial<Record<'section' | 'rating' | 'ratingLabel' | 'text', string>> {
  /** `major`, `review` or `note`. */
  severity?: string;
  repairs?: boolean;
  monitor?: boolean;
}

/** An inspection as it is kept on a listing and on its property. */
export interface Inspection {
  /** Of its kind and day: a second filing with the same renews the row. */
  key: string;
  inspId: string;
  kind: string;
  when: string;
  who: string;
  result: InspectionResult | '';
  note: string;
  /** The buyer or the Rudi Zadu that the note was written for; nothing where it is for everybody. */
  noteFor?: string;
  items: Finding[];
  reportUrl: string;
  docId: string;
  /** How many pages of the report are kept. */
  pages: number;
  listingId: string;
  propertyId: string;
  zoneId: string;
  contactId: string;
  at: string;
}

/** The pages of a report as pictures, under the inspection's id. */
export interface InspectionPages extends BaseRecord {
  pages: string[];
  at: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    inspection_pages: InspectionPages;
  }
}

export interface InspectedHome {
  /** `listing:` or `property:` and an id. */
  id: string;
  label: string;
}
export const inspectionsFor: Route<
  { type: string; id: string },
  { ok: true; type: string; id: string; homes: InspectedHome[]; rows: (Inspection & { homeLabel: string })[] }
> = route('GET', '/api/inspection/for');

export interface InspectionUpload {
  type: string;
  id: string;
  /** Which home the report is about; that of the record when empty. */
  home?: string;
  name: string;
  dataB64: string;
  pages?: string[];
}
export const fileInspection: Route<
  InspectionUpload,
  {
    ok: true;
    /** No sections of an inspection were found. */
    empty: boolean;
    items: number;
    counts: { major: number; review: number };
    /** A model wrote the summary. */
    ai: boolean;
    zones: { refreshed: number };
  }
> = route('POST', '/api/inspection/file');
