import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { Agreement, Author, Chain, Heads, Log, LogCheck, SignedChange } from './change.ts';

export interface Person {
  /** By which the zone knows them: what they signed bears it, also after they got another one. */
  email: string;
  /** The address that they read now, where it is another. */
  reachedAt?: string;
  name: string;
  /** Their computer and its public key, once known. */
  installId?: string;
  pub?: string;
}

export interface Member extends Person {
  status: 'invited' | 'accepted' | 'declined' | 'allowed' | 'removed' | 'left';
  allowedAt?: string;
  /** When they were removed. */
  at?: string;
  /** The build of the last page that went to them, and the hashes of the pictures they have. */
  sentPub?: string;
  pics?: Record<string, 1>;
}

/** A change that was refused. */
export interface Problem {
  at: string;
  why: string;
  opId?: string;
  author?: Author;
}

/** A zone that is kept between the installs of its owner and named partners; each holds one of these. */
export interface NetZone extends BaseRecord {
  title: string;
  role: 'owner' | 'member';
  status: 'invited' | 'accepted' | 'declined' | 'live' | 'removed' | 'left';
  /** The owner's zone record that the page is built from. */
  srcRecId?: string;
  company?: string;
  owner: Person;
  /** All who were invited; on a partner's install, the roster that the owner sent. */
  members: Member[];
  /** On a partner's install: who was on the zone before, and signed a part of its history. */
  former?: Person[];

  payload?: ZonePayload;
  publishedAt?: string;
  pictures?: { embedded: number; left: number };

  log: Log;
  /** When each change was made, and what the page lists of it; both by `opId`, and only the newest. */
  ops: Record<string, string>;
  activity: Record<string, Act>;
  taskState: Record<string, { done: boolean; at: string; name: string }>;
  quoteState?: { fields: Record<string, string>; name: string; at: string; requested: boolean };
  chain?: Chain;
  /** Changes that wait for their author's key. */
  pending: { at: string; fromEmail: string; fromInstallId: string; op: SignedChange }[];
  problems: Problem[];

  /** What the owner held at the last page. */
  heads?: Heads;
  askedAt?: string;
  /** The restored backup after which the others were asked for what it lacks. */
  caughtUpWith?: number;
  answeredAt?: string;
  removedAt?: string;
}

/** Kept apart from its zone, which is read at every poll. Its id is the zone's, a colon and the hash of its bytes. */
interface NetZonePicture extends BaseRecord {
  data: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    net_zone: NetZone;
    net_zone_picture: NetZonePicture;
  }
}

export interface MemberSummary extends Pick<Member, 'email' | 'name' | 'status'> {
  /** The end of their install's id. */
  computer: string;
  code?: string;
  /** Their invite waits until they have set up zovira. */
  held?: boolean;
}

export interface Summary extends Pick<
  NetZone,
  'id' | 'title' | 'role' | 'status' | 'srcRecId' | 'company' | 'publishedAt' | 'updatedAt' | 'createdAt' | 'pictures'
> {
  owner: Pick<Person, 'email' | 'name'>;
  members: MemberSummary[];
  /** This user's address, and their reader key on the page. */
  me: string;
  myRef: string;
  /** Agreements that wait on this user. */
  waiting: number;
  problems: number;
  count: number;
  lastAt: string;
  /** The newest that somebody else did there. */
  news?: Pick<Act, 'kind' | 'at' | 'name' | 'text' | 'done'>;
  /** The safety code of a partner's zone. */
  code?: string;
}

export interface Detail {
  ok: true;
  id: string;
  me: string;
  names: Record<string, string>;
  everyone: string[];
  agreements: Agreement[];
  check: LogCheck;
  problems: Problem[];
  waitingChanges: number;
}

export type AgreementStep =
  | { action: 'new'; title?: string; text?: string; need?: string[]; fromPricing?: boolean }
  | { action: 'edit'; agreeId: string; title?: string; text?: string }
  | { action: 'sign'; agreeId: string; hash: string };

export interface Connection {
  srcRecId: string;
  partners: { email: string; name?: string }[];
}

export type Changed<More = object> = { ok: true; zone: Summary } & More;

export const listNetZones: Route<object, { ok: true; zones: Summary[] }> = route('GET', '/api/netzone/list');
export const netZoneDetail: Route<{ id: string }, Detail> = route('GET', '/api/netzone/detail');
/** `notSent` names those whose invite did not go out. */
export const connectZone: Route<Connection, Changed<{ notSent: string[] }>> = route('POST', '/api/netzone/connect');
export const acceptZone: Route<{ id: string }, Changed> = route('POST', '/api/netzone/accept');
export const declineZone: Route<{ id: string }, Changed> = route('POST', '/api/netzone/decline');
export const allowPartner: Route<{ id: string; email: string }, Changed<{ sent: boolean }>> = route('POST', '/api/netzone/allow');
export const updatePage: Route<{ id: string }, Changed<{ sentTo: number }>> = route('POST', '/api/netzone/update');
/** The owner removes one partner or, without `email`, all; a partner leaves. */
export const disconnectZone: Route<{ id: string; email?: string }, Changed> = route('POST', '/api/netzone/disconnect');
export const agreeOnZone: Route<{ id: string } & AgreementStep, { ok: true; agreeId: string }> = route('POST', '/api/netzone/agree');

/** The zone's page, and what that page asks in the place of the rooms service. */
export const netZonePage: Route<{ id: string; p?: string }, never> = route('GET', '/netzone/:id');
export const netZoneFn: Route<{ zoneId: string; [field: string]: unknown }, { ok: boolean; [field: string]: unknown }> = route(
  'POST',
  '/api/netzone/fn/:zoneId',
);
export const frameSandbox = 'allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-downloads';
