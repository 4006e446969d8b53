/** What the start page asks about records: lists of them, the homes on the market, one record's fields, and its summary. */
import type { Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ListFilter } from './ask.ts';
import type { RecordRef } from './view.ts';

/** A record as a row names it. */
export interface NamedRecord extends RecordRef {
  name: string;
  sub?: string | undefined;
  /** At its end: a short word, such as a stage, and a figure. */
  tag?: string | undefined;
  figure?: string | undefined;
}

export interface RecordList {
  type: string;
  /** What the type's records are called. */
  plural: string;
  /** The first of them; `total` counts all that match. */
  rows: NamedRecord[];
  total: number;
  /** What they add up to, where they have amounts. */
  sum?: number;
  /** What the list was narrowed to, in words. */
  chips: string[];
}
type InQuery<Sent> = { [Key in keyof Sent]?: Sent[Key] | '' | undefined };
export const startList: Route<
  { type: string } & InQuery<Omit<ListFilter, 'buyers' | 'sellers'>> & { buyers?: '1' | undefined; sellers?: '1' | undefined },
  { ok: true } & RecordList
> = route('GET', '/api/start/list');

/** A home as those who sell it see it at a glance. */
export interface HomeSummary {
  addr: string;
  town: string;
  zip: string;
  status: string;
  /** As it is shown. */
  price: string;
  /** As it is stored. */
  priceRaw: string | number;
  beds: string | number;
  /** The address of a small picture. */
  thumb?: string;
}
export interface ListingRow extends HomeSummary, RecordRef {
  typeLabel: string;
}
/** What a text asks of homes; what it doesn't say is absent. */
export interface ListingFilter {
  min?: number;
  max?: number;
  /** At least. */
  beds?: number;
  status?: string;
  /** The user's own. */
  mine?: true;
  zip?: string;
  town?: string;
}
export interface Listings {
  rows: ListingRow[];
  total: number;
  chips: string[];
  f: ListingFilter;
}
/** The homes on the market that fit a typed text. */
export const startListings: Route<{ q: string }, { ok: true } & Listings> = route('GET', '/api/start/listings');

/** A field that can be updated by typing. */
export interface FieldRow {
  key: string;
  label: string;
  /** `text`, `date`, `currency`, `pill`, or another kind that the type's definition names. */
  kind: string;
  value: string;
  display: string;
  /** The values that it can take. */
  options?: string[];
}
export interface RecordFields extends RecordRef {
  name: string;
  /** What one record of the type is called. */
  label: string;
  fields: FieldRow[];
  /** Which field a word such as "price" means here. */
  hints: { [word: string]: string };
}
/** `field` is the word that a request used: where another record of the same thing has it, that one answers. */
export const startFields: Route<{ type: Table; id: string; field?: string | undefined }, { ok: true } & RecordFields> = route(
  'GET',
  '/api/start/fields',
);

export interface PlannedChange {
  label: string;
  from: unknown;
  /** The value to write. */
  to: unknown;
}
/** What an update would do; it is carried out a field at a time. */
export interface UpdatePlan extends RecordRef {
  changes: { [field: string]: PlannedChange };
  /** The values typed are those that the record has. */
  nothing?: boolean;
  /** Whom the change concerns, and a ready notice to them. */
  notify?: { emails: string[]; subject: string; body: string };
}
export const planUpdate: Route<{ type: Table; id: string; changes: { [field: string]: string } }, { ok: true } & UpdatePlan> = route(
  'POST',
  '/api/start/plan-update',
);
/** Told once the planned fields are written; a home's new price becomes part of its history. */
export const afterUpdate: Route<{ type: Table; id: string; changes: { [field: string]: PlannedChange } }, { ok: true; history: boolean }> =
  route('POST', '/api/start/after-update');

/** Something that was done on a record, or comes next. */
export interface RecordStep {
  /** A day or a time. */
  when: string;
  kind: string;
  title: string;
  ref?: RecordRef;
}
export interface RecordAction {
  key:
    | 'update'
    | 'open'
    | 'note'
    | 'email'
    | 'showing_day'
    | 'matches'
    | 'seller_page'
    | 'buyers'
    | 'zone'
    | 'open_house'
    | 'qa'
    | 'feedback'
    | 'likes'
    | 'texts'
    | 'listings';
  label: string;
  why: string;
}
/** What a buyer, or the agent who brought them, said of a home that was shown. */
export interface HomeFeedback {
  who: string;
  home: string;
  ref?: RecordRef;
  when: string;
  agent: string;
  chips: { q: string; v: string }[];
  note: string;
  loved: boolean;
}
export interface LinkedGroup {
  type: string;
  label: string;
  items: { id: string; name: string; sub: string }[];
}
/** Where a record stands, what can be done next and what was done. */
export interface RecordSummary extends RecordRef {
  name: string;
  label: string;
  email: string;
  companyId: string;
  address: string;
  /** Of a buyer: their zone, when they have one. */
  buyer?: { zone?: { id: string } };
  stands?: { text: string; source: string };
  actions: RecordAction[];
  done: RecordStep[];
  next: RecordStep[];
  linked: LinkedGroup[];
  /** What the record's people are to it, by their ids. */
  roles: { [contactId: string]: string };
  feedback: HomeFeedback[];
}
export const recordSummary: Route<{ type: Table; id: string }, { ok: true } & RecordSummary> = route('GET', '/api/start/record');
