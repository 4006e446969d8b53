import { route, type Route } from '#core/shared/route.ts';

/** Tells people of an event's team that its page is live, each with their own link to hand on. */
export const sendKickoff: Route<{ recordId: string; personIds: string[] }, { ok: true; sent: number; failed: string[] }> = route(
  'POST',
  '/api/events/kickoff-send',
);
