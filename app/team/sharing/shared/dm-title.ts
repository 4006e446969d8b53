import type { SharedRoom } from './share-routes.ts';

/** The other person of a direct conversation; empty for any other. `own` are the user's addresses, the primary one first. */
export function _dmRoomTitle(room: SharedRoom | null, own: readonly string[]): string {
  if (!room?.isDm && room?.rootType !== 'dm') return '';
  const mine = own.flatMap((address) => address.toLowerCase() || []);
  const otherThan = (addresses: string[]): string => {
    const other = room.collaborators?.find(({ email }) => !addresses.includes(email?.toLowerCase() ?? ''));
    return other?.name?.trim() || other?.email || '';
  };
  // A conversation with another of the user's own addresses is named after that one.
  const named = otherThan(mine) || otherThan(mine.slice(0, 1)) || room.title?.trim();
  return named || (room.dmPeers?.find((address) => address.toLowerCase() !== mine[0]) ?? '');
}
