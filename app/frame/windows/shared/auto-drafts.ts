import { route, type Route } from '#core/shared/route.ts';

export interface WaitingDraft {
  id: string;
  status: string;
}
/** The mails that wait to be sent, written by the user or for them. */
export const autoDrafts: Route<object, { drafts: WaitingDraft[] }> = route('GET', '/api/auto-drafts');
