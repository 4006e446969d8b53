import { route, type Route } from '#core/shared/route.ts';

/** `one` document for all pages that were read, or one for `each`. */
export type WebMode = 'one' | 'each';

/** The characters of one document that a zone answers from. */
export const PER_DOC = 40_000;

export interface WebSource {
  /** The first page. */
  url: string;
  title: string;
  pages: { url: string }[];
  mode: WebMode;
  /** A fingerprint of the pages' texts. */
  stamp: string;
  readAt: string;
  /** When a refresh last found the text unchanged. */
  checkedAt?: string;
}

export interface WebLink {
  url: string;
  title: string;
  /** By the site's robots rules. */
  blocked: boolean;
  /** It is on the shelf already. */
  have: boolean;
}
export interface Looked {
  ok: true;
  page: { url: string; title: string; chars: number; have: boolean };
  /** Only links within these are offered. */
  host: string;
  prefix: string;
  links: WebLink[];
  /** The links beyond the offered ones. */
  more: number;
  /** How many links one filing can add. */
  maxPages: number;
  /** The characters of one document that a zone answers from. */
  perDoc: number;
}
export interface WebResource {
  id: string;
  filename: string;
  url: string;
  pages: number;
  chars: number;
}
export interface Unread {
  url: string;
  error: string;
}
export type Refreshed = { ok: true; id: string; filename: string } & (
  | { changed: false; checkedAt: string }
  | { changed: true; chars: number; was: number }
);
export interface AllRefreshed {
  ok: true;
  changed: number;
  same: number;
  failed: number;
}

export const lookAtPage: Route<{ url: string; links?: boolean }, Looked> = route('POST', '/api/org-resources/web/look');
export const addPages: Route<
  { url: string; pages?: string[]; mode?: WebMode },
  { ok: true; added: (WebResource & { isNew: boolean })[]; failed: Unread[]; perDoc: number }
> = route('POST', '/api/org-resources/web/add');
export const listPages: Route<object, { ok: true; docs: (WebResource & { readAt: string; checkedAt: string })[] }> = route(
  'GET',
  '/api/org-resources/web/list',
);
export const refreshPages: Route<{ id?: string; all?: boolean }, Refreshed | AllRefreshed> = route(
  'POST',
  '/api/org-resources/web/refresh',
);
