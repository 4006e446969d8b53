import { route, type Route } from '#core/shared/route.ts';

export const MLR_KINDS = ['market', 'just_sold', 'just_listed'] as const;
export type CardKind = (typeof MLR_KINDS)[number];

export interface Audience {
  /** An area of the patch, a zip of a county, or the homes around a listing. */
  mode: string;
  key: string;
  source: string;
  zip: string;
  listingId: string;
  feet: number;
}
export const whoGets = ['everyone', 'live-there', 'away'] as const;
export interface Filters {
  homesOnly: boolean;
  who: (typeof whoGets)[number];
  skipCompanies: boolean;
}
/** What a mailing is to be. */
export interface MailingSpec {
  kind: CardKind;
  listingId: string;
  audience: Audience;
  filters: Filters;
  message: string;
  headline: string;
  license: string;
  orResident: boolean;
  addressed: boolean;
}
/** As a window sends it; the filters stand beside the rest there. */
export type MailingRequest = Partial<Omit<MailingSpec, 'audience' | 'filters' | 'kind'> & Filters> & {
  kind?: string;
  who?: string;
  audience?: Partial<Audience>;
  filters?: Partial<Filters>;
};

/** The print files that were made. */
export interface Mailing {
  id: string;
  at: string;
  /** The folder that holds them. */
  dir: string;
  kind: CardKind;
  /** What it is about. */
  label: string;
  cards: number;
  /** Whether the cards carry the addresses. */
  addressed: boolean;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The newest first. */
    mailers: Mailing[];
    /** The agent's licence, as their cards print it. */
    mailerLicense: string;
  }
}

/** Who the cards would reach. */
export interface AudienceSummary {
  /** Mailboxes. */
  cards: number;
  homes: number;
  /** Owners whose post goes elsewhere, and owners who live there. */
  away: number;
  liveThere: number;
  companies: number;
  /** Homes that get no card, by the reason. */
  left: { public: number; unnamed: number; abroad: number; incomplete: number; filtered: number };
  /** The county has more homes there than one mailing reads. */
  more: boolean;
  words: string;
}

export interface MailerOptions {
  areas: { key: string; label: string; kind: string; county: string; source: string; canMarket: boolean }[];
  sources: { id: string; name: string; ownerOnly: boolean; canMarket: boolean }[];
  listings: { id: string; label: string; status: string; suggest: 'just_sold' | 'just_listed'; updatedAt: string }[];
  feet: { feet: number; words: string }[];
  agent: { name: string; firm: string; phone: string; email: string; photo: boolean };
  license: string;
  recent: Mailing[];
  readMax: number;
  addressedMax: number;
}
export interface MailerPreview {
  /** The card as a page, with guides and one back. */
  html: string;
  audience: AudienceSummary;
  content: { kind: CardKind; label: string; priceKnown: boolean; hasPhoto: boolean; status: string };
  defaults: { message: string; headline: string };
}

type Done<More = object> = { ok: true } & More;
export const mailerOptions: Route<object, Done<MailerOptions>> = route('GET', '/api/mailer/options');
export const previewMailer: Route<MailingRequest, Done<MailerPreview>> = route('POST', '/api/mailer/preview');
export const buildMailer: Route<MailingRequest, Done<{ mailer: Mailing }>> = route('POST', '/api/mailer/build');
export const revealMailer: Route<{ id: string }, Done<{ pdf: string }>> = route('POST', '/api/mailer/reveal');
