/** What the start page asks about homes, their sellers and their buyers. */
import { route, type Route } from '#core/shared/route.ts';
import type { RecordRef } from '#day/start/shared/view.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import type { MatchRow } from './home-records.ts';
import type { ProcessStep } from './zone-content.ts';

type Done<More = object> = { ok: true } & More;

export interface Person {
  /** Empty for one who is only named. */
  id: string;
  name: string;
  email: string;
}
export interface OpenHouse {
  id: string;
  /** `YYYY-MM-DD`. */
  date: string;
  time: string;
  /** It has a public page. */
  live: boolean;
}
/** A home that an agent carries, with its seller, their page and what is planned there. */
export interface SellerHome extends RecordRef {
  addr: string;
  town: string;
  price: string;
  status: string;
  thumb: string;
  /** The user is its agent. */
  mine: boolean;
  closed: boolean;
  seller?: Person | undefined;
  page?: { live: boolean; url: string; publishedAt: string } | undefined;
  ohs: OpenHouse[];
}
/** `canPublish`: sellers can be given a page of their own. */
export const sellerHomes: Route<object, Done<{ homes: SellerHome[]; canPublish: boolean }>> = route('GET', '/api/start/seller-homes');

/** Somebody who may hold a home open. */
export interface Host extends Person {
  role: string;
}
export interface OpenHouseSetup extends Done {
  listingId: string;
  type: string;
  hosts: Host[];
  /** The user's own contact; may be empty. */
  me: string;
  fromName: string;
}
export const openHouseSetup: Route<{ listing: string }, OpenHouseSetup> = route('GET', '/api/start/oh-setup');

export interface NewOpenHouse {
  listingId: string;
  kind: 'open' | 'broker';
  /** `YYYY-MM-DD`, and `HH:MM`. */
  date: string;
  start: string;
  end: string;
  note: string;
  /** Contacts, as the invited are. */
  hosts: string[];
  publish: boolean;
  /** The hosts get a link by which visitors sign in at the door. */
  signIn: boolean;
  invite: string[];
  fromName: string;
}
/** Each part tells of one thing that was done, or was not. */
export const makeOpenHouse: Route<NewOpenHouse, Done<{ id: string; type: string; url: string; parts: Part[] }>> = route(
  'POST',
  '/api/start/open-house',
);

/** The homes that fit one buyer. */
export interface BuyerMatches {
  contactId: string;
  name: string;
  email: string;
  /** How many searches they have. */
  searches: number;
  rows: (MatchRow & { thumb?: string; sent?: { status: string } })[];
}
export const buyerMatches: Route<{ contact: string }, Done<BuyerMatches>> = route('GET', '/api/start/matches');

export interface ZoneTag {
  kind: 'asked' | 'want' | 'starred' | 'toured' | 'fit' | 'hidden';
  who?: string;
  level?: string;
}
export interface ZoneHome extends RecordRef {
  addr: string;
  town: string;
  price: string;
  status: string;
  thumb: string;
  tags: ZoneTag[];
}
export interface FeedRow {
  /** Names the row. */
  at: string;
  who: string;
  text: string;
  /** Of a question. */
  question?: { answer: string };
}
export interface ShowingRow {
  at: string;
  /** The buyer's first name. */
  who: string;
  home: string;
  homeType: string;
  addr: string;
  thumb: string;
  level: string;
  interest: string;
  rows: { label: string; value: string; text: boolean }[];
  thoughts: string;
}
/** A buyer household's page, as its agent sees it. */
export interface StartZone {
  id: string;
  name: string;
  /** Empty for one that was never published here: one that is live without it is a colleague's. */
  roomId: string;
  url: string;
  live: boolean;
  /** `link` is somebody's own address of the page; empty while it is not published. */
  people: (Person & { link: string })[];
  /** The newest first. */
  feed: FeedRow[];
  brief: string;
  /** Where they are on the way to their home, as the key of one of the steps. */
  stage: string;
  steps: ProcessStep[];
  homes: ZoneHome[];
  feedback: ShowingRow[];
}
export const startZone: Route<{ id: string }, Done<StartZone>> = route('GET', '/api/start/zone');
