import { route, type Route } from '#core/shared/route.ts';
import type { ZoneShare } from '#team/sharing/shared/share-routes.ts';
import type { SeriesMail } from '#zones/campaigns/shared/campaign.ts';
import type { Kind } from './kinds.ts';

export type NeedType = 'question' | 'pricing' | 'note' | 'mention' | 'form' | 'request' | 'file' | 'task' | 'ping';

/** Something on a zone that waits for its owner. */
export interface Need {
  type: NeedType;
  roomId: string;
  roomName: string;
  entityId: string;
  entityType: string;
  url: string;
  at: string;
  name: string;
  text: string;
  label: string;
  /** What they did on a Work Zone, in words. */
  did: string;
  variant: string;
}

export interface HomeRow {
  id: string;
  name: string;
  kind: Kind;
  kindLabel: string;
  entityType: string;
  entityId: string;
  variant: string;
  url: string;
  live: boolean;
  /** Its day has passed: readers are told so in its place. */
  expired: boolean;
  archived: boolean;
  needs: number;
  unanswered: number;
  views: number;
  lastActivityAt: string;
  lastActivityName: string;
  lastViewName: string;
  updatedAt: string;
  look: string;
  lookKey: string;
  lookPicked: boolean;
  /** Its layout decides its look, or it is a teammate's. */
  lookFixed: boolean;
  people: number;
  syncError: string;
  /** Taken down, but its readers may still see it: why the service has not confirmed it. */
  stillOpen: string;
}

export interface Summary {
  live: number;
  /** Without the archived. */
  total: number;
  archived: number;
  needs: number;
  lastUpdate: string;
  kinds: { [Key in Kind]?: number };
  people: number;
}

export interface ZonesHome {
  ok: true;
  needs: Need[];
  rows: HomeRow[];
  summary: Summary;
  looks: { key: string; label: string }[];
}
export const zonesHome: Route<{ sync?: string }, ZonesHome> = route('GET', '/api/zones-home');

export const bulkOps = ['update', 'archive', 'unarchive', 'look'] as const;
export type BulkOp = (typeof bulkOps)[number];
export interface BulkReport {
  ok: true;
  done: number;
  skipped: number;
  failed: number;
  results: { id: string; ok: boolean; skipped?: true; error?: string }[];
}
export const changeZones: Route<{ op: BulkOp; ids: string[]; look?: string }, BulkReport> = route('POST', '/api/zones-home/bulk');

/** Somebody with a personal link, and what they made of it. */
export interface Reader {
  ref: string;
  name: string;
  email: string;
  /** The owner themself. */
  own: boolean;
  /** Of the owner's side, as the owner is: their visits are in no figure. */
  ownSide: boolean;
  link: string;
  invitedAt: string;
  reminders: number;
  /** Why they get no reminder and no other mail that goes by itself. */
  noMail?: string;
  visits: number;
  lastAt: string;
  minutes: number;
  /** The longest read first. */
  sections: string[];
  /** When a browser took their link; the next one is asked for the password. */
  takenAt: string;
}
export const boardZone: Route<{ id: string }, { ok: true; sections: string[]; people: Reader[] }> = route('GET', '/api/zones-board/zone');
/** By zone, the company whose logo stands for it. */
export const boardCompanies: Route<object, { ok: true; by: Record<string, string> }> = route('GET', '/api/zones-board/companies');

export interface Usage {
  ok: true;
  title: string;
  url: string;
  /** The name that the user gave the link. */
  linkName: string;
  live: boolean;
  /** False for a zone that a teammate shared. */
  mine: boolean;
  passwordSet: boolean;
  remindersOff: boolean;
  readers: Reader[];
  /** Those who came by the plain link. */
  others: Pick<Reader, 'name' | 'visits' | 'lastAt'>[];
  shares: ZoneShare[];
  /** The mails that its own series sent. */
  series: SeriesMail[];
}
export const zoneUsage: Route<{ id: string }, Usage> = route('GET', '/api/room/usage');
/** `waiting` tells of a share that waits for the teammate's key, `mailError` of a mail that did not go. */
export const shareZone: Route<{ id: string; toEmail: string; notify?: boolean }, { ok: true; waiting: boolean; mailError?: string }> =
  route('POST', '/api/room/share');
/** The stop holds here also where the service did not confirm it; `error` says why not. */
export const unshareZone: Route<{ shareId: string; id: string; toEmail: string }, { ok: true; revoked: boolean; error?: string }> = route(
  'POST',
  '/api/room/unshare',
);
