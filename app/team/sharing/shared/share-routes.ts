import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Collaborator, SharedNode } from './room-view.ts';

/** A view of an account that is shared with others. */
export interface SharedRoom extends BaseRecord {
  title?: string;
  /** The name of the account at its root, and the id of that record. */
  rootLabel?: string;
  rootType?: string;
  rootOriginId?: string;
  collaborators?: Collaborator[];
  /** What the owner wrote with the invitation, and who works on the account on each side. */
  message?: string;
  senderTeam?: Collaborator[];
  receiverTeam?: Collaborator[];
  nodes?: SharedNode[];
  /** Who shared it; none on views from before that was noted. */
  ownerInstallId?: string;
  ownerEmail?: string;
  ownerName?: string;
  ownerCompany?: string;
  /** This install only visits it. */
  guestRoom?: boolean;
  /** False for one that somebody else shared; worked out when it is read. */
  mine?: boolean;
  /** The account as the partner's own page, and the partner that it is for. */
  portal?: boolean;
  partnerRef?: string;
  partnerCompanyId?: string;
  draft?: boolean;
  /** A conversation with one person, which is stored among them. */
  isDm?: boolean;
  dmPeers?: string[];
  kind?: string;
}
/** A zone that was shared with a person. */
export interface ZoneShare extends BaseRecord {
  zoneId: string;
  title?: string;
  toEmail: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    shared_room: SharedRoom;
    zone_share: ZoneShare;
  }
}

/** Every shared view, without what was shared into it. */
export const sharedRooms: Route<object, { ok: true; rooms: SharedRoom[] }> = route('GET', '/api/shared/rooms');
/** The user's own record of the account that a view shows; none when they have none. */
export const ownedRecord: Route<{ roomId: string }, { ok: true; owned: { id: string; name: string; type: string } | null }> = route(
  'GET',
  '/api/shared/room/owned',
);
/** The zones that were shared with the people of a record, or with the person that it is. */
export const zoneShares: Route<{ forEntity: string }, { ok: true; shares: ZoneShare[] }> = route('GET', '/api/room/shares');

export interface NewShare {
  rootType: string;
  rootId: string;
  includeContactIds: string[];
  recipientContactIds: string[];
  /** Those marked `invite` get a mail with the message. */
  recipientMeta: { id: string; label: string; email: string; name: string; invite: boolean }[];
  message: string;
  draft: boolean;
}
/** Shares a record in a new account, or adds the recipients to the one that the user has of it. */
export const createRoom: Route<NewShare, { ok: true; roomId?: string; room?: { id: string }; id?: string }> = route(
  'POST',
  '/api/shared/room/create',
);
