import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Both answer the file itself, as a download. */
export const exportVcard: Route<{ type: Table; id: string }, never> = route('GET', '/api/export/vcard');
export const exportIcs: Route<{ id: string }, never> = route('GET', '/api/export/ics');

export interface Staging {
  kind: 'vcard' | 'ics';
  type?: Table;
  id: string;
}
/** Writes the same file to disk, to be dragged out of the window. */
export const exportStage: Route<Staging, { ok: true; path: string }> = route('GET', '/api/export/stage');
