import { phrase } from '#core/shared/phrase.ts';
import type { CardContract } from '#ai/models/server/door.ts';
import type { Collaborator } from '../shared/room-view.ts';
import type { SharedRoom } from '../shared/share-routes.ts';

const team = (members: readonly Collaborator[] = []): string =>
  members.map(({ name, email, company }) => `${name || email || ''}${phrase(' (', company, ')')}`).join('; ');

function linesOf({ collaborators = [], ownerEmail, message, senderTeam, receiverTeam }: SharedRoom): string[] {
  const people = collaborators.flatMap(({ name, email, company }) => name || email || company || []);
  return [
    `This account IS SHARED${phrase(' with: ', people.join(', '))}.`,
    phrase('Shared by: ', ownerEmail, '.'),
    phrase('Share message: "', message, '"'),
    phrase('Your team on this account: ', team(senderTeam), '.'),
    phrase('Their team: ', team(receiverTeam), '.'),
  ].filter(Boolean);
}

export const sharingCard: CardContract = {
  async aiContext(rootType, rootOriginId, { store }) {
    const rooms = await store.find('shared_room', { rootOriginId, rootType });
    return phrase('=== SHARING ===\n', rooms.flatMap(linesOf).join('\n'));
  },
};
