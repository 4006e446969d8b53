/** An event that is set up in one go: its record, page, team, questions and invitations. */
import { route, type Route } from '#core/shared/route.ts';
import { _evTimeCompose, zoneWord } from '#day/calendar/shared/event-time.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import type { EventBrand, FormField } from './page-design.ts';
import type { PublishEvent } from './routes.ts';

export type Format = 'in_person' | 'online' | 'hybrid';
export type TeamRole = 'host' | 'support' | 'partner';

/** Somebody on an event's team; `sub` is their title and company. */
export interface TeamMember {
  /** The record's type. */
  kind: string;
  id: string;
  name: string;
  email: string;
  sub: string;
  role: TeamRole;
}
export interface EventSetup {
  ok: true;
  /** The record type in which events are made. */
  type: string;
  fromName: string;
  /** The user's name; empty until they have said it. */
  user: string;
  /** The user, where they have a contact of their own. */
  me?: TeamMember;
  /** What the page bears of the user's organization. */
  brand: EventBrand;
  /** The team can be sent a summary each morning. */
  canSummarize: boolean;
}
export const eventSetup: Route<object, EventSetup> = route('GET', '/api/start/ev-setup');

/** Who gets a summary of the event each morning. */
export const summaryTo: Route<{ recordId: string; personId: string; on: boolean }, { ok: true }> = route('POST', '/api/events/summary-to');

export interface NewEvent extends Pick<PublishEvent, 'mailImage'> {
  type: string;
  name: string;
  kind: Format;
  /** `YYYY-MM-DD`, and `HH:MM`. */
  date: string;
  start: string;
  end: string;
  location: string;
  address: string;
  joinUrl: string;
  description: string;
  /** A picture as a data address; may be empty. */
  banner: string;
  team: Pick<TeamMember, 'kind' | 'id' | 'role'>[];
  fields: FormField[];
  /** 0 for no limit. */
  capacity: number;
  fromName: string;
  replyTo: string;
  /** Contacts. */
  invite: string[];
  inviteNow: boolean;
  kickoff: boolean;
  summary: boolean;
}
export const makeEvent: Route<NewEvent, { ok: true; id: string; type: string; url: string; parts: Part[] }> = route(
  'POST',
  '/api/start/event',
);

/** The hours as the event's record keeps them: by this computer's clock, with its zone where there is a word for it. */
export const hoursText = ({ start, end }: Pick<NewEvent, 'start' | 'end'>): string =>
  [_evTimeCompose(start, null), _evTimeCompose(end, zoneWord() || null)].filter(Boolean).join(' – ');

const isWeb = (text: string): boolean => /^https?:\/\/\S+\.\S+/i.test(text.trim());

/** What is missing of when and where; empty when nothing is. */
export function evWhenErr(
  event: Pick<NewEvent, 'name' | 'date' | 'start' | 'end' | 'kind' | 'location' | 'address' | 'joinUrl'>,
  today: string,
): string {
  const { name, date, start, end, kind, location, address, joinUrl } = event;
  if (!name.trim()) return 'Give it a name.';
  if (!/^\d{4}-\d\d-\d\d$/.test(date)) return 'Pick a day.';
  if (date < today) return 'That day has passed.';
  if (!start || !end || end <= start) return 'The end time has to be after the start.';
  if (kind !== 'online' && !location.trim() && !address.trim()) return 'Where is it? A venue or an address.';
  return kind !== 'in_person' && !isWeb(joinUrl) ? 'The join link for people online (Zoom, Teams, Meet…).' : '';
}
