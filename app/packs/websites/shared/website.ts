import type { BaseRecord } from '#core/shared/records.ts';

/** The record type that holds the user's websites. */
export const TABLE = 'website';

export const networks = {
  instagram: 'Instagram',
  facebook: 'Facebook',
  youtube: 'YouTube',
  tiktok: 'TikTok',
  strava: 'Strava',
  x: 'X',
  linkedin: 'LinkedIn',
} as const;
export type Network = keyof typeof networks;

export const fonts = {
  modern: 'Modern (Inter)',
  classic: 'Classic (serif headings)',
  rounded: 'Friendly (Nunito)',
  system: 'System',
} as const;
export type Font = keyof typeof fonts;
/** The look that a site has until the user picks one. */
export const usualAccent = '#2563eb';

/** One entry of a list that a block holds, such as a photo with its caption. */
export interface Item {
  [field: string]: string | number | boolean;
}
export type Value = string | number | boolean | Item[];
export interface Block {
  id: string;
  kind: string;
  /** The id of the block's section, for links that point at it. */
  anchor?: string;
  [field: string]: Value | undefined;
}
export interface Page {
  id: string;
  /** Empty for the home page, which is the first. */
  slug: string;
  title: string;
  /** Whether the page stands in the site's menu. */
  nav: boolean;
  description: string;
  blocks: Block[];
  /** Where the page was online before; these addresses lead on to it. */
  formerSlugs?: string[];
}
export interface Post {
  id: string;
  slug: string;
  title: string;
  /** `YYYY-MM-DD`. */
  date: string;
  image: string;
  summary: string;
  body: string;
  published: boolean;
}

/** What the builder sets. */
export interface Target {
  firebaseSite?: string;
  project?: string;
  autoPublish?: boolean;
}
/** What only the server writes. */
export interface Published {
  lastAt?: string;
  lastUrl?: string;
  lastVersion?: string;
  lastFiles?: number;
  lastHash?: string;
  lastBy?: string;
  lastError?: string;
  lastErrorAt?: string;
  /** The fingerprint of each file by its path. */
  lastPages?: { [path: string]: string };
  lastTitles?: { [path: string]: string };
}

export interface Website extends BaseRecord {
  /** When the builder last saved it, an ISO time; the publish history is written without it. */
  editedAt?: string;
  name: string;
  tagline: string;
  theme: { accent: string; font: Font };
  contact: { email: string; phone: string; address: string };
  social: { [network in Network]?: string };
  /** The site's own address; empty while it lives only at its free one. */
  domain: string;
  pages: Page[];
  posts: Post[];
  publish: Target & Published;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    website: Website;
  }
}

interface FieldBase {
  key: string;
  label: string;
}
/** A value, or a value with the words for it. */
export type Option = string | readonly [value: string, label: string];
export type PlainField = FieldBase &
  (
    | { type: 'text' | 'longtext'; max?: number }
    | { type: 'number'; min?: number; max?: number }
    | { type: 'select'; options: readonly Option[] }
    | { type: 'toggle' | 'image' | 'link' }
  );
export type Field = PlainField | (FieldBase & { type: 'items'; max?: number; item: readonly PlainField[] });

/** How many entries a block's list may hold. */
export const mostOf = (field: Field | undefined): number => (field?.type === 'items' && field.max) || 40;

/** A kind of block, as the builder offers it. */
export interface CatalogEntry {
  kind: string;
  label: string;
  desc: string;
  group: string;
  hint: string;
  /** The kind of form that it holds; empty for other blocks. */
  form: FormKind | '';
  fields: readonly Field[];
  defaults: { readonly [field: string]: Value };
  needs: readonly string[];
  /** Whether this install has the record types that it needs. */
  available: boolean;
}

export type FormKind = 'contact' | 'club_join' | 'home_valuation' | 'listing_question' | 'brand_inquiry';

export type StarterKind = 'club' | 'real_estate' | 'creator' | 'simple';
export interface Starter {
  kind: StarterKind;
  label: string;
  desc: string;
}
