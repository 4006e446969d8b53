import type { Done } from '#book/records/shared/record-routes.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ConsoleLinks } from './firebase.ts';
import type { CatalogEntry, Starter, StarterKind, Website } from './website.ts';

export interface SiteStatus {
  forms: { on: boolean; canMint: boolean };
  firebase: { hasKey: false } | { hasKey: true; clientEmail: string; projectId: string };
  /** The name to propose for the site on its hosting. */
  suggestSite: string;
  project: string;
  links: ConsoleLinks;
  contactEmail: string;
}
type WithStatus = Done & { site: Website; status: SiteStatus };

export interface PageChange {
  path: string;
  title: string;
}
/** How a build differs from what was last published. */
export interface Changes {
  changed: PageChange[];
  added: PageChange[];
  removed: PageChange[];
  /** New or changed files that are no pages. */
  files: number;
  total: number;
  /** Of pages. */
  count: number;
}
export type SiteChanges =
  | { published: false }
  | { published: true; known: false; lastAt: string; live: string }
  | ({ published: true; known: true; lastAt: string; live: string; autoPublish: boolean } & Changes);

export interface Published {
  ok: true;
  version: string;
  release: string;
  uploaded: number;
  total: number;
  /** The free address. */
  url: string;
  /** Photos that were left out. */
  missing: string[];
  pages: number;
  /** Where visitors find the site. */
  live: string;
}

export type Reason = 'site_name' | 'no_site' | 'no_role' | 'api_off' | 'bad_key';
export type Tested =
  | { ok: true; site: string; url: string; lastRelease?: { at: string; message: string; by: string } }
  | { ok: false; status: number; reason?: Reason; error: string };

/** `other` and `slow` may pass by themselves while a new release spreads. */
export type AddressState = 'live' | 'other' | 'slow' | 'away' | 'none';
export interface CheckedAddress {
  ok: boolean;
  url: string;
  state: AddressState;
  words: string;
}

export const websiteCatalog: Route<object, Done & { blocks: CatalogEntry[]; groups: readonly string[]; starters: Starter[] }> = route(
  'GET',
  '/api/website/catalog',
);
export const websiteList: Route<object, Done & { sites: Website[] }> = route('GET', '/api/website/sites');
export const oneWebsite: Route<{ id: string }, WithStatus> = route('GET', '/api/website/site');
export const createWebsite: Route<{ kind?: StarterKind; name?: string }, WithStatus> = route('POST', '/api/website/create');
export const saveWebsite: Route<{ site: unknown }, Done & { site: Website }> = route('POST', '/api/website/save');
export const deleteWebsite: Route<{ id: string }, Done> = route('POST', '/api/website/delete');
export const websiteImage: Route<{ siteId: string; dataB64: string; mime: string }, Done & { src: string }> = route(
  'POST',
  '/api/website/image',
);
export const exportWebsite: Route<{ id: string }, unknown> = route('GET', '/api/website/export');

export const hostingKey: Route<object, Done & { hasKey: boolean; clientEmail?: string; projectId?: string }> = route(
  'GET',
  '/api/website/firebase',
);
/** Saves the key file's text, or with `clear` lets the saved key go. */
export const saveHostingKey: Route<{ json?: unknown; clear?: boolean }, Done & { clientEmail?: string; projectId?: string }> = route(
  'POST',
  '/api/website/firebase-key',
);
export const testHosting: Route<{ siteId: string; firebaseSite?: string }, Tested> = route('POST', '/api/website/firebase-test');
export const publishWebsite: Route<{ id: string }, Published> = route('POST', '/api/website/publish');
export const turnFormsOn: Route<object, Done> = route('POST', '/api/website/forms-on');
export const websiteChanges: Route<{ id: string }, Done & SiteChanges> = route('GET', '/api/website/changes');
/** `url` is `free` for the free address; anything else checks the site's own. */
export const checkAddress: Route<{ id: string; url: string }, CheckedAddress> = route('POST', '/api/website/check-address');
