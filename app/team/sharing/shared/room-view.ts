import { route, type Route } from '#core/shared/route.ts';

/** Something that was shared into a view; `payload` is the record as it was sent. */
export interface SharedNode {
  id?: string;
  /** What both sides work on, what came along for reference, or what became the recipient's own. */
  share?: 'shared' | 'context' | 'provisioned';
  /** The record it was taken from, on the computer that shared it. */
  originRef?: { installId?: string; type?: string; id?: string };
  /** What other items point at, and the item that this one hangs under. */
  sharedId?: string;
  parentSharedId?: string;
  /** The card that it was shared from. */
  kind?: string;
  /** The address of whoever shared it, and when it was last changed. */
  sharedBy?: string;
  sharedAt?: string;
  /** Of a document: its file is on this computer, and goes to whoever joins. Never taken from another install. */
  hasFile?: boolean;
  entityType?: string;
  label?: string;
  payload?: { readonly [field: string]: unknown };
}
export interface Collaborator {
  name?: string;
  email?: string;
  company?: string;
  partnerRef?: string;
  status?: string;
  contactId?: string;
}
/** Somebody who works on the account, on either side. */
export interface TeamMember extends Collaborator {
  id?: string;
  role?: string;
  phone?: string;
  city?: string;
  state?: string;
  isRecipient?: boolean;
  /** Asked for; they see nothing until the owner approves. */
  pending?: boolean;
}
/** What a card knows while it is drawn in a shared view. */
export interface RoomView {
  room: { id: string; title?: string; mine?: boolean; collaborators?: readonly Collaborator[] };
  shared: readonly SharedNode[];
}

/** The shared view that a card is drawn in; undefined on a record's own page. */
export function roomOf(context: object): RoomView | undefined {
  const { room, shared = [] } = context as Partial<RoomView>;
  return room && { room, shared };
}

/** Takes an item out of a view for everybody; its owner may, and whoever shared the item. */
export const removeRoomItem: Route<{ roomId: string; nodeId: string }, { ok: true }> = route('POST', '/api/shared/room/remove-item');
