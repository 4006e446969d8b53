// Who takes part in a room, who owns it, and what another install may change of it.
import { newId } from '#core/shared/records.ts';
import type { Collaborator, SharedNode, TeamMember } from './room-view.ts';
import type { Participant, SharedRoom } from './share-routes.ts';
import { plainAddress } from './transport.ts';

export const mostMembers = 50;

export interface Identity {
  installId?: string | undefined;
  userEmail?: string | undefined;
}

export function isConversation({ id, isDm, kind, rootType }: SharedRoom): boolean {
  return isDm === true || kind === 'dm' || rootType === 'dm' || id.startsWith('dm_');
}

/** Neither a conversation nor the room of a team. */
export function isAccountShare(room: SharedRoom): boolean {
  return !isConversation(room) && room.rootType !== 'team';
}

export function isStopped({ deleted, deletedAt }: SharedRoom): boolean {
  return Boolean(deleted || deletedAt);
}

export const removedChat = 'This chat was removed. Write them a new message to connect again.';

export function hasAccepted({ status }: Collaborator): boolean {
  return status === 'accepted' || status === 'active';
}

export function hasDeclined({ status }: Collaborator): boolean {
  return status === 'declined';
}

/** Nobody has accepted it yet, and somebody still may. Nobody can accept a draft. */
export function isAwaited({ draft, collaborators = [] }: SharedRoom): boolean {
  return !draft && !collaborators.some(hasAccepted) && !(collaborators.length && collaborators.every(hasDeclined));
}

/** Whether the user shares items of this kind without being asked each time. */
export function sharesUnasked({ shareSettings: rule }: SharedRoom, kind: string): boolean {
  return Boolean(rule?.accountWide || rule?.cards?.[kind]);
}

/** The item that holds the account itself. */
export function rootNodeOf({ nodes = [], rootType = 'company', rootOriginId }: SharedRoom): SharedNode | undefined {
  const shared = nodes.filter(({ share }) => share === 'shared');
  return (
    shared.find(({ entityType }) => entityType === rootType) ??
    shared.find(({ originRef }) => originRef?.id && originRef.id === rootOriginId)
  );
}

/** Everybody with access, the owner first. Who was only asked for is not among them. */
export function _roomChatParticipants(room: SharedRoom): Participant[] {
  const { ownerEmail, ownerName, collaborators = [], senderTeam = [], receiverTeam = [] } = room;
  const all = [
    { email: ownerEmail, name: ownerName },
    ...collaborators.map(({ email, name, company }) => ({ email, name: name || company })),
    ...[...senderTeam, ...receiverTeam].filter(({ pending }) => !pending),
  ];
  const found = new Map<string, Participant>();
  for (const person of all) {
    const email = plainAddress(person.email);
    if (email && !found.has(email)) found.set(email, { email, name: person.name?.trim() || email });
  }
  return [...found.values()];
}

export function takesPart(room: SharedRoom, address: string): boolean {
  return _roomChatParticipants(room).some(({ email }) => email === address);
}

/** The one test behind every decision on access. */
export function _roomOwnedByMe(room: SharedRoom | null | undefined, { installId, userEmail }: Identity): boolean {
  if (!room) return false;
  const address = plainAddress(userEmail);
  return (Boolean(installId) && room.ownerInstallId === installId) || (address !== '' && plainAddress(room.ownerEmail) === address);
}

/** The address from which the whole room may come. */
export function authorityOf({ rootType, managerEmail, ownerEmail }: SharedRoom): string {
  return plainAddress((rootType === 'team' && managerEmail) || ownerEmail);
}

/** Puts the recipients on the roster of their side; the owner chose them, so none is pending. */
export function _mergeReceiverTeam(roster: readonly TeamMember[] = [], collaborators: readonly Collaborator[] = []): TeamMember[] {
  const rows = [...roster];
  for (const { contactId, name = '', email = '', company = '' } of collaborators) {
    const address = plainAddress(email);
    if (address && rows.some((row) => plainAddress(row.email) === address)) continue;
    rows.push({
      id: `recip_${contactId || address || newId('', 3)}`,
      name: name.slice(0, 120),
      email: email.slice(0, 160),
      role: '',
      phone: '',
      city: '',
      state: '',
      company: company.slice(0, 120),
      isRecipient: true,
      pending: false,
    });
  }
  return rows.slice(0, mostMembers);
}

/** The access boundary: on a room of the user's own, the other side can ask for access and grant none. */
export function _roomMergeInbound(local: SharedRoom | null, incoming: SharedRoom, me: Identity): SharedRoom {
  if (!local) return incoming;
  const [ours = '', theirs = ''] = [local.chatUpdatedAt, incoming.chatUpdatedAt];
  if (!_roomOwnedByMe(local, me)) {
    const { createdAt, accepted } = local;
    return { ...local, ...incoming, ...(ours > theirs && { chatUpdatedAt: ours }), ...(createdAt && { createdAt }), accepted };
  }
  const approved = (local.receiverTeam ?? []).filter(({ email, pending }) => email && !pending);
  const receiverTeam = incoming.receiverTeam
    ?.slice(0, mostMembers)
    .map((row) => approved.find(({ email }) => plainAddress(email) === plainAddress(row.email)) ?? { ...row, pending: true });
  return { ...local, ...(receiverTeam && { receiverTeam }), ...(ours && theirs > ours && { chatUpdatedAt: theirs }) };
}
