import { route, type Route } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';

export interface EventSummary {
  id: string;
  type: string;
  name: string;
  /** The day as it is stored. */
  when: string;
  past: boolean;
  registered: number;
  attended: number;
  noShow: number;
  hasInvites: boolean;
  followedUpAt: string;
}

export interface SequenceInfo {
  id: string;
  name: string;
  /** `n` counts from 1. */
  steps: { n: number; kind: string; name: string; delayDays: number }[];
  archived: boolean;
  delayDays: number;
}
export interface Guest {
  leadId: string;
  name: string;
  detail: string;
  attended: boolean;
  noShow: boolean;
}
/** Somebody who was invited and didn't register. */
export interface Invited {
  contactId: string;
  name: string;
  detail: string;
  clicks: number;
  opens: number;
}
export interface EventToFollow {
  event: { id: string; name: string; when: string };
  people: { registered: Guest[]; clicked: Invited[]; invited: Invited[] };
  /** Those that the user may pick for who didn't register. */
  allSeqs: { id: string; name: string; steps: number }[];
  /** The event's own. */
  followup: SequenceInfo | null;
  noshow: SequenceInfo | null;
  /** A colleague has the event's page, and their install writes to the guests. */
  elsewhere?: true;
}

// One address takes both; `event` tells them apart.
export const eventsToFollow: Route<object, { ok: true; events: EventSummary[] }> = route('GET', '/api/start/after-event');
export const eventToFollow: Route<{ event: string }, { ok: true } & EventToFollow> = route('GET', '/api/start/after-event');

export interface ToEnroll {
  sequenceId: string;
  contactIds: string[];
}
export interface AfterEventPlan {
  event: string;
  /** Ids of leads. */
  attended?: string[] | undefined;
  noshow?: string[] | undefined;
  clicked?: ToEnroll | undefined;
  invited?: ToEnroll | undefined;
}
export type EventPart = Part & { ok: boolean; key: 'attended' | 'noshow' | 'clicked' | 'invited' };
/** One run does the work for the walkthrough and for an approved proposal of the agents. */
export const runAfterEvent: Route<AfterEventPlan, { ok: true; event: string; parts: EventPart[] }> = route(
  'POST',
  '/api/start/after-event/run',
);
