// Shared accounts, Sales Rooms and direct chats go on at the computer that replaces a lost one of the same person.
import type { App } from '#core/server/app.ts';
import { packed, unpacked, type HandOver, type Taken } from '#team/policy/server/door.ts';
import { _roomOwnedByMe, isConversation, isStopped, takesPart } from '../../shared/room-rules.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { _connUpsert } from '../connections.ts';
import { adopt } from '../received/adopt.ts';
import { myAddress, tellOwner } from './delivery.ts';

/** What a computer may leave is limited, and other features leave things too. */
const mostLeft = 300_000;

/** What somebody else owns they send again, and the members' cards come with their next numbers. */
function asLeft(app: App, room: SharedRoom): SharedRoom {
  const { scoreboard: _, shareSettings: _1, copies: _2, copyId: _3, ...left } = room;
  return _roomOwnedByMe(room, app.loadConfig()) ? left : { ...left, nodes: [], removedNodeIds: [] };
}

async function keep(app: App): Promise<string[]> {
  const rooms = (await app.store.find('shared_room')).filter((room) => !isStopped(room) && !room.guestRoom);
  const kept: string[] = [];
  let length = 0;
  for (const room of rooms.toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''))) {
    const text = await packed(asLeft(app, room));
    if (length + text.length > mostLeft) continue;
    length += text.length;
    kept.push(text);
  }
  return kept;
}

async function take(app: App, given: string, from: string): Promise<Taken> {
  const { store, loadConfig } = app;
  const room = await unpacked<SharedRoom>(given);
  // A colleague who carries on is no party to what the other shared.
  if (store.get('shared_room', room.id) || !takesPart(room, myAddress(app))) return 'have';
  const { installId = '' } = loadConfig();
  const now = (install?: string): string | undefined => (install === from ? installId : install);
  const nodes = room.nodes?.map(({ originRef, ...node }) => ({
    ...node,
    hasFile: false,
    ...(originRef && { originRef: { ...originRef, installId: now(originRef.installId) } }),
  }));
  const own = { ownerInstallId: now(room.ownerInstallId), managerInstallId: now(room.managerInstallId) };
  await store.put('shared_room', { ...room, ...own, nodes } as SharedRoom);
  const other = room.collaborators?.find(({ email }) => email && email !== myAddress(app));
  if (isConversation(room))
    await _connUpsert(app, { withEmail: other?.email, withName: other?.name ?? '', status: 'accepted', roomId: room.id });
  else if (!_roomOwnedByMe(room, loadConfig())) await tellOwner(app, room, { news: 'restored' });
  return 'took';
}

export const handOver: HandOver = { kind: 'shared account', keep, take: (app, kept, { from }) => take(app, kept, from) };

interface LeftZone {
  /** With whom it was shared: it opens for nobody else. */
  email: string;
  sharedBy: string;
  zone: { [field: string]: string | undefined };
}

/** The zones that teammates shared with the user. */
export const zonesHandOver: HandOver = {
  kind: 'shared zone',
  async keep(app) {
    const zones = await app.store.find('prospect_room', { teamZone: true });
    return zones.map(({ sharedBy = '', roomToken, url, title, entityName, entityType, variant }) =>
      JSON.stringify({
        email: myAddress(app),
        sharedBy,
        zone: { roomToken, url, title, entityName, entityType, variant },
      } satisfies LeftZone),
    );
  },
  async take(app, kept) {
    const { email, sharedBy, zone } = JSON.parse(kept) as LeftZone;
    return email === myAddress(app) && (await adopt(app, 'zone', zone, sharedBy)).createdNew ? 'took' : 'have';
  },
};
