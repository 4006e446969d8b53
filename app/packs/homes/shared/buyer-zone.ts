import { route, type Route } from '#core/shared/route.ts';
import type { InspectionRow } from '#zones/hub/shared/blocks.ts';
import type { HomeCard } from './home-card.ts';
import type { ProcessStep } from './zone-content.ts';

/** The agent as buyers see them. */
export type AgentCard = Record<'name' | 'initials' | 'title' | 'firm' | 'phone' | 'email' | 'photo', string>;

export const initialsOf = (name: string): string =>
  name
    .split(/\s+/)
    .map((part) => part.charAt(0).toUpperCase())
    .join('')
    .slice(0, 2);

/** Whether the user is done with a Rudi Zadu, as once its people have bought: those who look for a home again get another. */
export const isFinished = ({ status }: { status?: unknown }): boolean => /closed|archiv|lost/i.test(String(status ?? ''));

type Done<More = object> = { ok: true } & More;

/** The Rudi Zadus that a contact is on, the latest changed first. */
export const zonesForContact: Route<{ id: string }, Done<{ zones: { id: string; name: string; live: boolean }[] }>> = route(
  'GET',
  '/api/buyer-zone/for-contact',
);
/** Makes one for these people; they keep the one that they are on together already. */
export const createBuyerZone: Route<{ contactIds: string[] }, Done<{ id: string; name: string }>> = route('POST', '/api/buyer-zone/create');
/** The page of a showing day's people as the day's record names it. */
export interface DayZone {
  id: string;
  name: string;
  live: boolean;
  /** Carries a query already. */
  url: string;
  /** Its owner's key, with which a look counts as no visit. */
  pk: string;
}
export interface ZoneOfDay {
  zone: DayZone | null;
  created: boolean;
  /** Those who were not on it yet. */
  joined: { id: string; name: string }[];
}
/** The Rudi Zadu of the people on a showing day. With `ensure` one is made where they have none, and whoever is not on it joins. */
export const zoneForDay: Route<{ id: string; ensure?: '1' }, Done<ZoneOfDay>> = route('GET', '/api/buyer-zone/for-day');
/** Publishes a Rudi Zadu as it stands, without its editor. */
export const publishBuyerZone: Route<{ id: string }, Done<{ url: string; links: { [contactId: string]: string } }>> = route(
  'POST',
  '/api/buyer-zone/publish',
);
/** Keeps these sections for new ones; `reset` goes back to the usual. */
export const saveZoneTemplate: Route<{ blocks?: { [field: string]: unknown }[]; reset?: boolean }, Done> = route(
  'POST',
  '/api/buyer-zone/template',
);
/** `live`: the published page has the rule already; `error` tells why it has not. */
export const requireSignIn: Route<{ id: string; required: boolean }, Done<{ required: boolean; live: boolean; error?: string }>> = route(
  'POST',
  '/api/buyer-zone/sign-in',
);
export const readProcess: Route<object, Done<{ steps: ProcessStep[] }>> = route('GET', '/api/buyer-zone/process');
export const saveProcess: Route<{ steps: object[] }, Done<{ steps: ProcessStep[] }>> = route('POST', '/api/buyer-zone/process');

export interface UnpublishedZone {
  id: string;
  name: string;
  people: string;
}
/** Those for which no page was ever built. */
export const unpublishedZones: Route<object, Done<{ zones: UnpublishedZone[] }>> = route('GET', '/api/buyer-zone/unpublished');
/** The address at which the agent answers waiting questions from a phone; `rotate` puts a new one in its place. */
export const agentLink: Route<{ rotate?: boolean }, Done<{ url: string }>> = route('POST', '/api/agent/link');

/** What the editor of a Rudi Zadu is told beside what it shares with the zone builder. */
export interface ZoneDraft {
  ok: true;
  /** Of its published page; empty for one that never was. */
  roomId: string;
  buyers: { id: string; name: string; email: string }[];
  /** Who signed in on the page and is not on it. */
  signInAsks: { email: string; name?: string }[];
  /** Absent where no contact stands for the user, so that the page shows none of their homes. */
  me: { id: string; name: string } | false;
  listings: Pick<HomeCard, 'id' | 'label'>[];
  fits: Pick<HomeCard, 'id' | 'label'>[];
  inspections: InspectionRow[];
  steps: ProcessStep[];
}
export const zoneDraft: Route<{ recordId: string }, ZoneDraft> = route('GET', '/api/buyer-zone/draft');

export interface InterestQuestion extends Record<'text' | 'by' | 'byName' | 'label' | 'at' | 'answer' | 'roomId' | 'zoneName', string> {
  /** `listing:` and the id of the home that it is about; `type` is its record type, empty where the home needs no naming. */
  about: string;
  type?: string;
}
export interface InterestHome extends Record<'listingId' | 'type' | 'address' | 'town' | 'price' | 'at' | 'who', string> {}
/** What happened on one of a buyer's pages. */
export interface ZoneOfInterest {
  id: string;
  name: string;
  starred: InterestHome[];
  requested: InterestHome[];
  questions: InterestQuestion[];
}
export interface InterestedPerson extends Record<'id' | 'name' | 'email' | 'requestedAt', string> {
  starred: boolean;
  zones: string[];
}
/** Stars, requests and questions: of a buyer's pages, or about one home on all of them. */
export const zoneInterest: Route<
  { contact?: string; listing?: string },
  Done<{ zones: ZoneOfInterest[]; people: InterestedPerson[]; questions: InterestQuestion[] }>
> = route('GET', '/api/zone/interest');
