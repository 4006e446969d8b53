// Who is on a room: its recipients, and the team of each side.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import {
  _mergeReceiverTeam,
  _roomOwnedByMe,
  hasAccepted,
  hasDeclined,
  isConversation,
  mostMembers,
  takesPart,
} from '../../shared/room-rules.ts';
import type { Collaborator, TeamMember } from '../../shared/room-view.ts';
import {
  addPeople,
  changeCollaborator,
  changeTeam,
  lastSeen,
  type Delivery,
  type SharedRoom,
  type TeamChange,
} from '../../shared/share-routes.ts';
import { plainAddress, typedAddress } from '../../shared/transport.ts';
import { shareKeys } from '../door.ts';
import { liveRoom, othersIn, ownRoom, sendWhole, tellEnded, tellOwner } from './delivery.ts';
import { asCollaborator, whyUnreachable } from './graph.ts';
import { member } from './inbound.ts';
import { invite } from './invitation.ts';

const isSame = (a: Collaborator, b: Collaborator): boolean => Boolean(a.email) && plainAddress(a.email) === plainAddress(b.email);

/** The people of a room once the owner has let these in. */
export function withRecipients(room: SharedRoom, people: readonly Collaborator[]): Pick<SharedRoom, 'collaborators' | 'receiverTeam'> {
  const collaborators = [...(room.collaborators ?? [])];
  for (const person of people)
    if (!collaborators.some((known) => isSame(known, person)))
      collaborators.push({ ...person, email: plainAddress(person.email), status: 'pending' });
  const roster = room.receiverTeam?.map((row) => (people.some((person) => isSame(person, row)) ? { ...row, pending: false } : row));
  return { collaborators, receiverTeam: _mergeReceiverTeam(roster, people) };
}

/** Changes one of the user's own rooms. Whoever gains access gets all of it, and whoever loses it is told. */
export async function changeAndSend(app: App, before: SharedRoom, fields: Partial<SharedRoom>): Promise<Delivery> {
  const had = othersIn(app, before);
  const have = othersIn(app, { ...before, ...fields });
  await app.store.patch('shared_room', before.id, fields);
  await tellEnded(
    app,
    before.id,
    had.filter((address) => !have.includes(address)),
  );
  return sendWhole(
    app,
    before.id,
    have.filter((address) => !had.includes(address)),
  );
}

/** Who has no zovira yet hears of it by mail, unless it is still a draft. */
async function letAllIn(app: App, room: SharedRoom, people: Collaborator[]): Promise<Delivery & { mailErrors: string[] }> {
  const delivery = await changeAndSend(app, room, withRecipients(room, people));
  const { waiting, failed } = delivery;
  const invited = [...waiting, ...failed].filter((email) => !room.draft && people.some((person) => isSame(person, { email })));
  return { ...delivery, mailErrors: await invite(app, invited, room, room.message, failed) };
}

function letIn(app: App, room: SharedRoom, person: Collaborator | undefined): ReturnType<typeof letAllIn> {
  const why = person ? whyUnreachable(app, person) : 'That person is not on file any more.';
  if (why || !person) throw new Refusal(why);
  return letAllIn(app, room, [person]);
}

function teamAfter(team: TeamMember[], { op, member: given = {}, memberId }: TeamChange, pending: boolean): TeamMember[] {
  if (op === 'remove') return team.filter(({ id }) => id !== memberId);
  const email = typedAddress(given.email ?? '');
  if (!given.name?.trim() && !email) throw new Refusal('Give a name or an email address.');
  if (email && !isFullAddress(email)) throw new Refusal(`${email} is no email address.`);
  if (team.some((row) => isSame(row, { email }))) throw new Refusal(`${email} is on this team already.`);
  if (team.length >= mostMembers) throw new Refusal(`A team holds at most ${mostMembers} people.`);
  return [...team, { ...given, id: newId('tm_'), email, pending }];
}

async function changeOwnSide(app: App, change: TeamChange): Promise<void> {
  const room = liveRoom(app, change.roomId);
  const isOwner = _roomOwnedByMe(room, app.loadConfig());
  if (isOwner && change.side === 'sender')
    return void (await changeAndSend(app, room, { senderTeam: teamAfter(room.senderTeam ?? [], change, false) }));
  // The owner may turn down who was asked for.
  if (isOwner && change.op === 'remove')
    return void (await changeAndSend(app, room, { receiverTeam: teamAfter(room.receiverTeam ?? [], change, false) }));
  if (isOwner || change.side === 'sender') throw new Refusal('Each side keeps its own team.');
  const receiverTeam = teamAfter(room.receiverTeam ?? [], change, true);
  await app.store.patch('shared_room', room.id, { receiverTeam });
  await tellOwner(app, room, { room: { id: room.id, receiverTeam } });
}

const side = z
  .enum(['sender', 'receiver', 'senderTeam', 'receiverTeam'])
  .transform((name) => (name.startsWith('sender') ? 'sender' : 'receiver'));

export const answerPeople: Answered[] = [
  answer(lastSeen, { roomId: z.string() }, async ({ roomId }, app) => {
    const { collaborators = [] } = ownRoom(app, roomId, 'see who has looked at it');
    const awaited = collaborators.flatMap((one) => (one.email && !hasAccepted(one) && !hasDeclined(one) ? one.email : []));
    const keys = app.use(shareKeys);
    const seen = await Promise.all(awaited.map(async (email) => ({ email, ago: (await keys._e2eLastPullAt(email)).ago })));
    return { ok: true, seen: seen.filter(({ ago }) => ago) };
  }),
  answer(
    changeCollaborator,
    { roomId: z.string(), action: z.enum(['add', 'remove']), contactId: z.string().optional(), email: z.string().optional() },
    async ({ roomId, action, contactId = '', email }, app) => {
      const room = ownRoom(app, roomId, 'change who it is shared with');
      if (action === 'add') return { ok: true, ...(await letIn(app, room, asCollaborator(app, contactId))) };
      const gone = room.collaborators?.find((one) => (contactId && one.contactId === contactId) || isSame(one, { email }));
      if (!gone) throw new Refusal('That person is not on this shared account.');
      const stays = (one: Collaborator): boolean => one !== gone && !isSame(one, gone);
      const left = { collaborators: room.collaborators?.filter(stays), receiverTeam: room.receiverTeam?.filter(stays) };
      return { ok: true, ...(await changeAndSend(app, room, left)) };
    },
  ),
  answer(addPeople, { roomId: z.string(), people: z.array(member).max(mostMembers) }, async ({ roomId, people }, app) => {
    const room = ownRoom(app, roomId, 'add people');
    if (isConversation(room)) throw new Refusal('A direct chat is between two people. Share an account to talk with more.');
    const judged = people.map((person) => {
      const isIn = takesPart(room, plainAddress(person.email));
      return {
        person,
        reason: whyUnreachable(app, person) || (isIn ? `${person.name || person.email} is in the conversation already.` : ''),
      };
    });
    const added = judged.flatMap(({ person, reason }) => (reason ? [] : [person]));
    const { mailErrors = [] } = added.length ? await letAllIn(app, room, added) : {};
    return { ok: true, mailErrors, added, skipped: judged.flatMap(({ person, reason }) => (reason ? [{ ...person, reason }] : [])) };
  }),
  answer(
    changeTeam,
    { roomId: z.string(), side, op: z.enum(['add', 'approve', 'remove']), member: member.optional(), memberId: z.string().optional() },
    async (change, app) => {
      if (change.op === 'approve') {
        const room = ownRoom(app, change.roomId, 'grant access');
        const asked = room.receiverTeam?.find(({ id }) => id === change.memberId);
        await letIn(app, room, asked && { name: asked.name, email: asked.email, company: asked.company });
      } else await changeOwnSide(app, change);
      return { ok: true };
    },
  ),
];
