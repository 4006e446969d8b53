import { route, type Route } from '#core/shared/route.ts';
import type { Power, Rating } from './ratings.ts';

/** One time that the user and a person were in touch. */
export interface Touch {
  type: 'sent' | 'in' | 'auto' | 'open' | 'click' | 'note' | 'meeting' | 'activity';
  /** Where it is written down. */
  channel?: 'note' | 'activity';
  date: string;
  /** An open that was likely a machine's. */
  suspect?: boolean;
  subject?: string;
  /** Of an activity: `call`, `text`, `linkedin`, … */
  actType?: string;
  /** Nobody was reached. */
  attempt?: boolean;
}

/** A mail that waits for its time. */
export interface ScheduledSend {
  date: string;
  /** `sequence` for the step of one, anything else for a follow-up. */
  kind: string;
  sequenceName?: string;
  stepNum?: number;
  totalSteps?: number;
  subject?: string;
}

export interface ContactRelationship {
  ok: true;
  /** How well the user knows them, and why. */
  rating: Rating;
  power: Power;
  engagement: string;
  /** How the notes about them sound. */
  toneLabel: string;
  /** The oldest first. */
  touches: Touch[];
  scheduled: ScheduledSend[];
}
export const contactRelationship: Route<{ contactId: string }, ContactRelationship> = route('GET', '/api/contact-relationship');
