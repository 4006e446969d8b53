import type { CardContext } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { RoomView, SharedNode } from '../../shared/room-view.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';

/** What the cards of a shared view are drawn from. Loaders of the user's own record add their keys to it. */
export interface RoomContext extends RoomView {
  room: SharedRoom;
  nodes: readonly SharedNode[];
  prov: readonly SharedNode[];
  /** The user's own record of the same account. */
  ownedId?: string;
  [loaded: string]: unknown;
}

export function contextOf(room: SharedRoom): RoomContext {
  const { nodes = [] } = room;
  const { shared = [], provisioned: prov = [] } = Object.groupBy(nodes, ({ share = 'context' }) => share);
  return { room, nodes, shared, prov };
}

function rootOf({ room, shared }: RoomContext): SharedNode | undefined {
  const { rootType = 'company', rootOriginId } = room;
  return (
    shared.find(({ entityType }) => entityType === rootType) ??
    shared.find(({ originRef }) => originRef?.id && originRef.id === rootOriginId)
  );
}

/** The context that a record's own cards know. Every value is as it was shared; only the id is that of the user's own record. */
export function _roomEntityCtx(context: RoomContext): CardContext {
  const { room, nodes, shared, prov, ownedId } = context;
  const root = rootOf(context);
  const type = room.rootType || 'company';
  const id = ownedId ?? room.rootOriginId ?? '';
  const payload = { ...root?.payload };
  const named = { ...payload, id: firstText(payload, 'id') || id, name: firstText(payload, 'name') || root?.label || room.title || '' };
  const record = ownedId ? { ...named, id: ownedId, companyId: ownedId } : named;
  const none = { docs: [], contacts: [], seqContacts: [], sequences: [], oneoffContacts: [] };
  return { mode: 'room', scope: type, type, id, record, room, nodes, shared, prov, ...none } as unknown as CardContext;
}

/** What a card is given in a shared view: the same, and what the loaders brought. */
export function cardContext(context: RoomContext): CardContext {
  return { ..._roomEntityCtx(context), ...context } as unknown as CardContext;
}
