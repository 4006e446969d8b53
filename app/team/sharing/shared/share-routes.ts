import type { BaseRecord } from '#core/shared/records.ts';
import type { ChatMessage, Me } from '#ai/chat/shared/conversations.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Scorecard } from '#team/dashboard/shared/scorecard.ts';
import type { Collaborator, SharedNode, TeamMember } from './room-view.ts';

/** What goes into a room without a question: everything of the account, or the items of some cards. */
export interface ShareSettings {
  accountWide?: boolean;
  cards?: Record<string, boolean>;
}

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
  /** The owner's own: what they wrote to whom. Each gets theirs as the message. */
  messages?: Record<string, string>;
  senderTeam?: TeamMember[];
  receiverTeam?: TeamMember[];
  nodes?: SharedNode[];
  /** The items that were taken out, so that a late delivery doesn't bring them back. */
  removedNodeIds?: string[];
  /** The fields of the root record that travel; the usual ones when absent. */
  sharedFields?: string[];
  entityName?: string;
  chatUpdatedAt?: string;
  /** This install's own, which never travel: its acceptance, its standing rule, and its records of the items, by item. */
  accepted?: boolean;
  shareSettings?: ShareSettings;
  copies?: Record<string, string>;
  /** Its record of the account itself. */
  copyId?: string;
  /** The user stopped it: it is empty, and takes nothing until it is allowed again. */
  deleted?: boolean;
  deletedAt?: string;
  /** When its owner last allowed it again after having stopped it. */
  allowedAt?: string;
  /** Who shared it; none on views from before that was noted. */
  ownerInstallId?: string;
  ownerEmail?: string;
  ownerName?: string;
  ownerCompany?: string;
  sharedByCompany?: string;
  /** Who decides on a team's room. */
  managerEmail?: string;
  managerInstallId?: string;
  /** Of a Sales Room: the latest scorecard of each member, and when its fiscal year begins. */
  scoreboard?: { [member: string]: Scorecard };
  fiscalStartMonth?: number;
  fiscalStartDay?: number;
  /** This install only visits it. */
  guestRoom?: boolean;
  /** False for one that somebody else shared; worked out when it is read. */
  mine?: boolean;
  /** The account as the partner's own page, and the partner that it is for. */
  portal?: boolean;
  partnerRef?: string;
  partnerCompanyId?: string;
  productInfo?: string;
  /** Nobody else sees it until it is sent. */
  draft?: boolean;
  sentAt?: string;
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
/** The zones that were shared with the people of a record, or with the person that it is; without a record, all. */
export const zoneShares: Route<{ forEntity?: string }, { ok: true; shares: ZoneShare[] }> = route('GET', '/api/room/shares');

export interface Recipient {
  /** A contact's id, or `invite:` and an address. */
  id: string;
  label: string;
  email: string;
  name: string;
  /** They get a mail with the message. */
  invite: boolean;
}
export interface ShareRequest {
  rootType: string;
  rootId: string;
  includeContactIds: string[];
  recipientContactIds: string[];
  recipientMeta: Recipient[];
  message: string;
  partnerCompanyId?: string | null;
  partnerRef?: string | null;
}
export interface NewShare extends ShareRequest {
  draft: boolean;
}
/** What became of sending: whom it reached, who has no key yet, and for whom it is tried again. */
export interface Delivery {
  sentTo: number;
  waiting: string[];
  failed: string[];
}
type Done = { ok: true };
type Sent = Done & Delivery;
type OfRoom = { roomId: string };

/** Shares a record in a new account, or adds the recipients to the one that the user has of it. */
export const createRoom: Route<
  NewShare,
  Sent & { roomId: string; room: { id: string }; id: string; mailErrors: string[]; unreachable: string[] }
> = route('POST', '/api/shared/room/create');
export type PreviewSections = Record<'context' | 'shared' | 'provisioned', { entityType: string; label: string }[]>;
export const previewShare: Route<ShareRequest, Done & { sections: PreviewSections; warnings: string[] }> = route(
  'POST',
  '/api/shared/preview',
);
/** Sends a draft to its recipients; who has no zovira yet gets an invitation by mail. */
export const sendRoom: Route<OfRoom, Sent & { mailErrors: string[] }> = route('POST', '/api/shared/room/send');
/** When the computers of those who have not answered yet last looked for their shares; who can't be asked about is missing. */
export const lastSeen: Route<OfRoom, Done & { seen: { email: string; ago: string }[] }> = route('GET', '/api/shared/room/last-seen');
export const readRoom: Route<OfRoom, Done & { room: SharedRoom; nodes: SharedNode[] }> = route('GET', '/api/shared/room');

export const stoppedRooms: Route<object, Done & { rooms: SharedRoom[] }> = route('GET', '/api/shared/rooms/stopped');
export const stopRoom: Route<OfRoom, Done> = route('POST', '/api/shared/room/delete');
/** One that the user shared goes out again at once; what somebody else shared comes with their next push. */
export const restoreRoom: Route<OfRoom, Done & Partial<Delivery>> = route('POST', '/api/shared/room/restore');

export interface AcceptResult {
  accountsCreated: number;
  accountsMerged: number;
  accountsExisting: number;
  contacts: number;
}
/** May be asked again: the copy makes no record twice. */
export const acceptRoom: Route<OfRoom & { copyToOwn?: boolean; merge?: boolean }, Done & { result: AcceptResult }> = route(
  'POST',
  '/api/shared/room/accept',
);
export const saveShareSettings: Route<OfRoom & { shareSettings?: ShareSettings; sharedFields?: string[] }, Done> = route(
  'POST',
  '/api/shared/room/share-settings',
);

export interface NewItem extends OfRoom {
  entityType: string;
  kind?: string;
  record: Fields;
  share?: string;
}
/** The same record pushed again takes the place of its item. */
export const pushRoomItem: Route<NewItem, Sent> = route('POST', '/api/shared/room/push-item');
/** Changes these fields of the shared account itself, for everybody. */
export const updateRoot: Route<OfRoom & { fields: Record<string, string> }, Done> = route('POST', '/api/shared/room/update-root');

/** Who has no contact is removed by their address. */
export const changeCollaborator: Route<
  OfRoom & { action: 'add' | 'remove'; contactId?: string; email?: string },
  Sent & { mailErrors?: string[] }
> = route('POST', '/api/shared/room/collaborator');
export const addPeople: Route<
  OfRoom & { people: Collaborator[] },
  Done & { added: Collaborator[]; skipped: (Collaborator & { reason: string })[]; mailErrors?: string[] }
> = route('POST', '/api/room/add-people');
export interface TeamChange extends OfRoom {
  side: 'sender' | 'receiver';
  op: 'add' | 'approve' | 'remove';
  member?: TeamMember;
  memberId?: string;
}
export const changeTeam: Route<TeamChange, Done> = route('POST', '/api/shared/room/team');

export interface Participant {
  email: string;
  name: string;
}
export const roomChat: Route<OfRoom, Done & { messages: ChatMessage[]; me: Me; participants: Participant[] }> = route(
  'GET',
  '/api/shared/room/chat',
);
