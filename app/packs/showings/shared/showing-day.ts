import { route, type Route } from '#core/shared/route.ts';

/** Closes a day's page to new answers; those that came stay. */
export const unpublishDay: Route<{ id: string }, { ok: true }> = route('POST', '/api/showing-day/unpublish');
export const publishDay: Route<{ recordId: string }, { ok: true }> = route('POST', '/api/showing-day/publish');

// One address takes both; `preview` tells them apart.
/** `fresh` are those who have not had the latest summary. */
export const summaryPreview: Route<
  { recordId: string; preview: true },
  { ok: true; rated: boolean; people: { email: string; name: string; fresh: boolean }[] }
> = route('POST', '/api/showing-day/summary-out');
export const summaryOut: Route<{ recordId: string }, { ok: true; sent: number; note?: string }> = route(
  'POST',
  '/api/showing-day/summary-out',
);

export interface Stop extends Partial<Record<'address' | 'town' | 'headline' | 'price' | 'listingId' | 'listingType', string>> {
  id: string;
  /** `HH:MM`. */
  at?: string;
  mins?: number;
  /** The listing's agent. */
  agentContactId?: string;
}
/** A day on which the user takes buyers to several homes. */
export interface ShowingDay {
  id: string;
  name?: string;
  /** `YYYY-MM-DD`, and the first stop's time. */
  date?: string;
  time?: string;
  stops?: Stop[];
  /** What the listing's agent answered, by stop. */
  confirm?: { [stopId: string]: { status: 'to-ask' | 'confirmed' | 'declined' } };
  /** Of its Vozi Zevir; kept when that is closed. */
  zevirToken?: string;
  zevirClosedAt?: string;
}
