import type { Board } from '../shared/sales-room.ts';
import type { Connection, Connections } from '#team/sharing/shared/connections.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';

export const noConnections: Connections = {
  ok: true,
  accepted: [],
  pendingIn: [],
  pendingOut: [],
  me: { email: '', name: '', installId: '' },
};

/** What the list at the left of the Chat page shows, as last read. */
export let _chatLeftState: { rooms: SharedRoom[]; conn: Connections } = { rooms: [], conn: noConnections };
/** The conversation that is open there; it outlives a visit to another page. */
export let _chatPageActiveRoom = '';

/** The Sales Rooms listed on their page, the one that is open there, and its last answer. */
export let _wrPageRooms: SharedRoom[] = [];
export let _wrPageActive = '';
export let _wrPageData: Board | undefined;
/** A room that was asked for before the page opened. */
export let _wrPendingRoom = '';
/** The Sales Room within the page of chats, and the tab that each room last showed there. */
export let _warRoomActive = '';
export let _warRoomData: Board | undefined;
export const _warRoomTabSel: Record<string, 'board' | 'chat'> = {};
/** Who can be taken into a new room. */
export let _wrCreateCand: Connection[] = [];

export const _chatKeep = {
  left: (state: typeof _chatLeftState): void => void (_chatLeftState = state),
  room: (id: string): void => void (_chatPageActiveRoom = id),
  salesRooms: (rooms: SharedRoom[]): void => void (_wrPageRooms = rooms),
  salesRoom: (id: string, board?: Board): void => void ([_wrPageActive, _wrPageData] = [id, board]),
  pending: (id: string): void => void (_wrPendingRoom = id),
  paneRoom: (id: string, board?: Board): void => void ([_warRoomActive, _warRoomData] = [id, board]),
  candidates: (people: Connection[]): void => void (_wrCreateCand = people),
};
