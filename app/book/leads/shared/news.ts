import { route, type Route } from '#core/shared/route.ts';

/** Someone who came forward by themselves, as the chat tells of it. */
export interface LeadNews {
  /** `event` for a guest who registered. */
  kind: 'lead' | 'event';
  at: string;
  title: string;
  sub: string;
  entityType: 'lead' | 'contact';
  entityId: string;
}
/** Who came from outside after `since`; `latest` is the time of the newest there is. */
export const leadNews: Route<{ since: string }, { ok: true; latest: string; items: LeadNews[] }> = route('GET', '/api/notify/leads');
