import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';

/** A spreadsheet that the user was offered to import. */
export interface StoredOffer extends BaseRecord {
  path: string;
  name: string;
  kind: SheetOffer['kind'];
  status: 'offered' | 'dismissed' | 'imported';
  /** When it was offered last. */
  at?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    sheet_offer: StoredOffer;
  }
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    sheet_offered: { offer: SheetOffer };
    /** The user has answered an offer, in one window for all. */
    sheet_settled: { id: string };
  }
}

/** Looks at a spreadsheet that turned up, and offers to import it when it reads as a list of companies or people. */
export const observeSheet: Route<{ path: string; source?: string }, { ok: true; offered: boolean }> = route('POST', '/api/sheet/observe');
/** Tells of a sheet that the app itself made, by its size: nobody wants to import what they have just exported. */
export const ownSheet: Route<{ bytes: number }, { ok: true }> = route('POST', '/api/sheet/own');
export const resolveSheet: Route<{ id: string; status: 'dismissed' | 'imported' }, { ok: true }> = route('POST', '/api/sheet/resolve');
/** Answers the file itself; the header `X-Sheet-Entity` names the record type that it holds. */
export const sheetFile: Route<{ id: string }, never> = route('GET', '/api/sheet/file');
