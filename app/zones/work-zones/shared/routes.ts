import { route, type Route } from '#core/shared/route.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Lens, Notify, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { PageReader, ResolvedAccount } from './rules.ts';

type Done<More = object> = { ok: true } & More;
type OfZone<More = object> = { id: string } & More;

/** Who a page is for. */
export interface Person {
  email: string;
  name?: string | undefined;
  title?: string | undefined;
  role?: string | undefined;
  org?: string | undefined;
  outside?: boolean | undefined;
}
/** An absent `lens` keeps the one that the zone has; an empty one lets the role pick. */
export interface NewPerson extends Person {
  lens?: string | undefined;
  demo?: string | undefined;
  windowDays?: number | undefined;
  includeInternal?: boolean | undefined;
}
export interface ShareRequest {
  person: Person;
  accountId?: string | undefined;
  accountName?: string | undefined;
  tell?: string | undefined;
  forYou?: string | undefined;
  by?: string | undefined;
  lens?: string | undefined;
  demo?: string | undefined;
}
export interface SetupRequest {
  person: Person & { lens?: string | undefined };
  accounts: { cid?: string | undefined; id?: string | undefined; tell?: string | undefined }[];
  excluded?: string[] | undefined;
  notify?: string | undefined;
  by?: string | undefined;
}
export interface Published {
  /** Nothing was sent, for the page would be the same. */
  unchanged: boolean;
  accounts: number;
  blocks: number;
  url: string;
  roomId: string;
}
export interface Swept {
  looked: number;
  refreshed: number;
  mailed?: number;
  zones: { id: string; email: string; unchanged?: boolean; accounts?: number; error?: string }[];
  /** Another sweep is running, and this one did nothing. */
  busy?: boolean;
}

export type ShownAccount = Pick<ResolvedAccount, 'cid' | 'name' | 'source' | 'tell'>;
export interface ZoneListRow {
  id: string;
  email: string;
  name: string;
  /** Of the page; the reader's own title is `jobTitle`. */
  title: string;
  jobTitle: string;
  role: string;
  lens: Lens;
  partnerId: string;
  partnerName: string;
  readers: PageReader[];
  url: string;
  roomId: string;
  publishedAt: string;
  expiresAt: string;
  unpublishedAt: string;
  notify: Notify;
  updatesMailedAt: string;
  /** How many the record holds. */
  updates: number;
  accounts: ShownAccount[];
}
export const listWorkZones: Route<object, Done<{ zones: ZoneListRow[] }>> = route('GET', '/api/work-zone/list');

export interface OpenZone {
  ok: true;
  zone: WorkZone & { pageTitle: string };
  accounts: ShownAccount[];
  url: string;
  previewKey: string;
  live: boolean;
  /** Taken down, but its reader may still see it: why the service has not confirmed it. */
  stillOpen?: string;
  content: ZonePayload;
}
/**
 * With `brief`, the content tells its readers and its build alone: a page may be megabytes. With `asRead`, it is the page as it
 * stands, to which a manager's other reps add theirs.
 */
export const getWorkZone: Route<OfZone<{ brief?: string; asRead?: string }>, OpenZone> = route('GET', '/api/work-zone/get');

interface Named {
  id: string;
  name: string;
}
/** Somebody on an account team, and the page that they have. */
export interface Candidate {
  email: string;
  name: string;
  title: string;
  accounts: Named[];
  zoneId?: string;
  live?: boolean;
  role?: string;
  notify?: Notify;
  onPage?: (Named & { source: ResolvedAccount['source'] })[];
}
export const workZonePeople: Route<object, Done<{ people: Candidate[] }>> = route('GET', '/api/work-zone/people');
export const findAccounts: Route<{ q: string }, Done<{ companies: (Named & { domain: string })[] }>> = route(
  'GET',
  '/api/work-zone/companies',
);

export interface MadePage extends Published {
  id: string;
  email: string;
  name: string;
  title: string;
  /** The reader's own: at `url` nobody knows who they are. */
  link: string;
}
type Made = Done<MadePage>;
export const shareWorkZone: Route<ShareRequest, Made> = route('POST', '/api/work-zone/share');
export const setUpWorkZone: Route<SetupRequest, Made> = route('POST', '/api/work-zone/setup');
/** With `building`, a big page goes up by itself after the answer. */
export const publishWorkZone: Route<
  OfZone,
  Done<{ accounts: number; blocks?: number; unchanged?: boolean; building?: true; url?: string }>
> = route('POST', '/api/work-zone/publish');
export const removeFromWorkZone: Route<OfZone<{ accountId: string }>, Done> = route('POST', '/api/work-zone/remove');
export const unpublishWorkZone: Route<OfZone, Done> = route('POST', '/api/work-zone/unpublish');
export const notifyReader: Route<OfZone<{ notify: string }>, Done<{ notify: Notify }>> = route('POST', '/api/work-zone/notify');
/** The user's own Slack profile, which all their pages show. */
export const slackLink: Route<object, Done<{ url: string }>> = route('GET', '/api/work-zone/slack');
export const saveSlackLink: Route<{ url: string }, Done<{ url: string }>> = route('POST', '/api/work-zone/slack');
export const saveDrop: Route<OfZone<{ h: string; accountId: string }>, Done<{ filename: string }>> = route(
  'POST',
  '/api/work-zone/drop-save',
);
/** Its bytes, to be looked at. */
export const droppedFile: Route<OfZone<{ h: string }>, unknown> = route('GET', '/api/work-zone/drop');
export const refreshWorkZones: Route<{ why?: string }, Done<Swept>> = route('POST', '/api/work-zone/refresh');
