// Who the user is, and on which side of a room.
import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import { identity } from '#frame/settings/shared/identity.ts';
import { _roomOwnedByMe, type Identity } from '../../shared/room-rules.ts';
import { otherParty } from '../../shared/room-words.ts';
import type { SharedRoom } from '../../shared/share-routes.ts';
import { siteBeacon } from '../../shared/view-routes.ts';

type Me = Identity & { userName?: string };
export let _myIdentity: Me | undefined;
/** Whether visits to the user's website are counted. */
export let _siteBeacon = false;

/** From now on they are: the user has just made the snippet. */
export function _siteBeaconMade(): void {
  _siteBeacon = true;
}

export async function _ensureMyIdentity(): Promise<Me> {
  if (_myIdentity) return _myIdentity;
  const answer = await ask(identity, {});
  _myIdentity = 'installId' in answer ? answer : {};
  void ask(siteBeacon, {}).then((beacon) => (_siteBeacon = beacon.ok && Boolean(beacon.key)));
  return _myIdentity;
}

/** What an item that the user writes now says of its origin. */
export async function signed(): Promise<{ author: string; authorEmail: string; createdAt: string }> {
  const { userName, userEmail = '' } = await _ensureMyIdentity();
  return { author: userName || userEmail || 'You', authorEmail: userEmail, createdAt: new Date().toISOString() };
}

const isOwner = (room: SharedRoom): boolean => !(room.ownerInstallId || room.ownerEmail) || _roomOwnedByMe(room, _myIdentity ?? {});

export function _roomIsMine(room?: SharedRoom | null): boolean {
  return room ? !room.guestRoom && isOwner(room) : false;
}

export function isSender(room: SharedRoom): boolean {
  return (_myIdentity?.installId ?? _myIdentity?.userEmail) === undefined || isOwner(room);
}

export function _roomDirectionBadge(room: SharedRoom): Html {
  const sent = isSender(room);
  const name = otherParty(room, sent);
  return html`<span class="room-way">${sent ? 'Shared to' : 'Shared by'}</span><span class="room-party cut" title="${name}">${name}</span>`;
}
