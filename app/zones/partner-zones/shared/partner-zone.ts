// A partner's pages: which accounts and people they hold, and what the walk that makes them reads and sends.
import { route, type Route } from '#core/shared/route.ts';
import type { Notify } from '#zones/hub/shared/work-zone.ts';

/** By account: the keys of the parts of its customer's zone that the partner gets too. */
export type Share = { [cid: string]: string[] };
/** What a partner's page may show beside the accounts. */
export const partsOfPage = {
  wins: 'Deals won together',
  events: 'Their coming events',
  about: 'Who they are, in their own words',
  activity: 'How customers read the zones that the partner is on',
} as const;
export type PagePart = keyof typeof partsOfPage;
const onUnlessOff: ReadonlySet<string> = new Set<PagePart>(['wins', 'events', 'about']);
export type Shown = { [part: string]: boolean };
export const isShown = (part: PagePart, stored: Shown = {}): boolean => stored[part] ?? onUnlessOff.has(part);

/** Somebody who left a partner, with the address by which they read its pages. */
export interface Leaver {
  id: string;
  email: string;
}
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    /** Accounts that came by themselves, because the partner works on them. */
    partnerAuto?: string[];
    /** The note that goes with each of them. */
    partnerTell?: string;
    partnerShare?: Share;
    partnerShow?: Shown;
    /** The partner's people who were filed elsewhere a moment ago, and whose reading is still to be ended. */
    leavers?: Leaver[];
  }
}

export interface PartnerAccount {
  cid: string;
  name: string;
  /** The deals through which the partner came to it. */
  deals: string[];
  /** It has a deal that is not closed. */
  open: boolean;
}
export interface PartnerPerson {
  id: string;
  name: string;
  title: string;
  /** In lower case; may be empty. */
  email: string;
}
export interface PartnerRow {
  id: string;
  name: string;
  accounts: number;
  people: number;
  /** How many of its pages are live. */
  live: number;
}
/** A part of a customer's zone that can go onto a partner's page. */
export interface OfferedPart {
  key: string;
  kind: string;
  title: string;
  what: string;
  /** It names a price. */
  money: boolean;
}
export interface Offer {
  title: string;
  blocks: OfferedPart[];
}

export interface PartnerStatus {
  ok: true;
  partner: { id: string; name: string };
  live: number;
  people?: (PartnerPerson & { ofPartner: boolean })[];
  accounts?: PartnerAccount[];
  excluded?: string[];
  /** Accounts that were put on the pages by hand. */
  added?: { cid: string; name: string }[];
  tell?: string;
  notify?: Notify;
  show?: Shown;
  share?: Share;
  offer?: { [cid: string]: Offer };
}
export interface PartnerSetup {
  partnerId: string;
  people: { id?: string | undefined; name?: string | undefined; title?: string | undefined; email: string }[];
  excluded: string[];
  tell: string;
  notify: Notify;
  share: Share;
  show: Shown;
  /** The accounts added by hand that stay. */
  extra: string[];
}
export interface MadePage {
  id: string;
  name: string;
  email: string;
  url: string;
  roomId: string;
  error?: string;
}
export interface PeopleAdded {
  ok: true;
  added: string[];
  already: string[];
  bad: string[];
  full: boolean;
  /** They were added, but the page could not be sent up. */
  pubError?: string;
  /** Empty while the page is not published. */
  roomId: string;
  published: boolean;
  /** By address: the reference in their link. */
  refs: { [email: string]: string };
}

/** With `light`, only who the partner is and how many of its pages are live. */
export const partnerStatus: Route<{ partnerId: string; light?: string | undefined }, PartnerStatus> = route(
  'GET',
  '/api/partner-zone/status',
);
export const listPartners: Route<object, { ok: true; partners: PartnerRow[] }> = route('GET', '/api/partner-zone/partners');
export const setUpPartner: Route<PartnerSetup, { ok: true; pages: MadePage[]; accounts: number }> = route(
  'POST',
  '/api/partner-zone/setup',
);
export const addPeople: Route<{ id: string; people: { email: string; name?: string | undefined }[] }, PeopleAdded> = route(
  'POST',
  '/api/partner-zone/people/add',
);
export const removePerson: Route<{ id: string; email: string }, { ok: true; pubError?: string }> = route(
  'POST',
  '/api/partner-zone/people/remove',
);
