import { route, type Route } from '#core/shared/route.ts';
import type { PlaceKind } from '#mail/filing/shared/places.ts';

/** What the card of a place, or of a person, shows. */
export interface PlaceCard {
  id: string;
  name: string;
  /** The page of the record behind it, which a person known only by mail lacks. */
  type: 'company' | 'contact' | '';
  detail: string;
  /** The address of its brand mark; empty without one. */
  logo: string;
  kind: string;
  unread: number;
  lastAt: string;
}
/** Their mail counts as far as the mode may see it. */
export const listPlaces: Route<{ mode?: string }, { ok: true; places: PlaceCard[] }> = route('GET', '/api/places');
/** `elsewhere` tells of somebody who wrote only to the other side's mailboxes. */
export const listPeople: Route<{ mode?: string }, { ok: true; people: PlaceCard[]; elsewhere: boolean }> = route('GET', '/api/people');
export const mostPeople = 200;

export const placeKinds: Route<object, { ok: true; kinds: PlaceKind[] }> = route('GET', '/api/place-kinds');
/** Takes the whole list, never a single kind. */
export const savePlaceKinds: Route<{ kinds: Partial<PlaceKind>[] }, { ok: true; kinds: PlaceKind[] }> = route('POST', '/api/place-kinds');
export const setPlaceKind: Route<{ companyId: string; kind: string }, { ok: true }> = route('POST', '/api/place/kind');

export interface Sorted {
  /** New accounts. */
  provisioned: number;
  /** Places that were given a kind. */
  stamped: number;
  /** Brand marks found. */
  logos: number;
}
export const inferPlaces: Route<object, { ok: true } & Sorted> = route('POST', '/api/places/infer');

/** One day of a place's mail. */
export interface DigestDay {
  day: string;
  /** The mails, received and sent. */
  ids: string[];
  /** In one line: "1 bill · 2 promos". */
  gist: string;
}
export const placeDigest: Route<{ companyId: string }, { ok: true; days: DigestDay[] }> = route('GET', '/api/place/digest');
