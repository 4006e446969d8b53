// The life of a shared account: made, sent, accepted, stopped and allowed again.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { installIdentity } from '#frame/security/server/door.ts';
import { _roomOwnedByMe, hasDeclined, isAccountShare, isConversation, isStopped } from '../../shared/room-rules.ts';
import { removeRoomItem, type SharedNode } from '../../shared/room-view.ts';
import {
  acceptRoom,
  createRoom,
  previewShare,
  pushRoomItem,
  restoreRoom,
  saveShareSettings,
  sendRoom,
  stopRoom,
  updateRoot,
  type Delivery,
  type NewShare,
  type PreviewSections,
  type SharedRoom,
} from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { shareStamps } from '../door.ts';
import { _clearShareAlert } from '../received/feed.ts';
import { liveRoom, myAddress, needTransport, nowText, othersIn, ownRoom, sendFiles, tellEnded, tellOwner } from './delivery.ts';
import { _senderIdentity, buildShareGraph } from './graph.ts';
import { invite, isAwaited } from './invitation.ts';
import { changeRoot, joinDocument, pushItem, removeItem, shareFields } from './items.ts';
import { copyToOwn, nothingCopied } from './own-copy.ts';
import { changeAndSend, withRecipients } from './people.ts';
import { makeRoomNotes } from './room-notes.ts';

/**
 * The room that the user has of an account already. A draft is private, and a partner's room that partner's alone: neither is
 * joined to another.
 */
async function roomToJoin(
  { store, loadConfig }: App,
  { rootId: rootOriginId, rootType, draft, partnerCompanyId }: NewShare,
): Promise<SharedRoom | undefined> {
  const joins = (room: SharedRoom): boolean =>
    _roomOwnedByMe(room, loadConfig()) &&
    !isStopped(room) &&
    Boolean(room.draft) === draft &&
    (room.partnerCompanyId ?? null) === (partnerCompanyId ?? null);
  return (await store.find('shared_room', { rootOriginId, rootType })).findLast(joins);
}

/** The items that a room does not hold yet. */
function newTo({ nodes: held = [] }: SharedRoom, nodes: readonly SharedNode[]): SharedNode[] {
  return nodes.filter((node) => !held.some((one) => one.entityType === node.entityType && one.originRef?.id === node.originRef?.id));
}

async function create(app: App, request: NewShare): Promise<Delivery & { roomId: string; mailErrors: string[]; unreachable: string[] }> {
  const { rootType, rootId: rootOriginId, message, draft, partnerRef, partnerCompanyId } = request;
  if (!draft) needTransport(app);
  await app.use(installIdentity)._ensureInstallId();
  const { nodes, recipients, unreachable, warnings } = await buildShareGraph(app, request);
  if (!recipients.length && !draft) throw new Refusal(warnings[0] ?? 'No recipient is chosen yet.');

  const existing = await roomToJoin(app, request);
  const me = _senderIdentity(app.loadConfig());
  const { id: roomId } =
    existing ??
    (await app.store.put('shared_room', {
      id: newId('room_', 12),
      title: nodes[0].label,
      rootLabel: nodes[0].label,
      rootType,
      rootOriginId,
      ...(rootType === 'org' && { portal: true }),
      ownerInstallId: me.installId,
      ownerEmail: myAddress(app),
      ownerName: me.name,
      ownerCompany: me.company,
      ...(partnerRef && { partnerRef }),
      ...(partnerCompanyId && { partnerCompanyId }),
      ...(draft ? { draft } : { sentAt: nowText(app) }),
      nodes,
    }));

  const room = liveRoom(app, roomId);
  const held = room.nodes ?? [];
  const added = newTo(room, nodes).map((node) =>
    node.parentSharedId === nodes[0].sharedId ? { ...node, parentSharedId: held[0]?.sharedId } : node,
  );
  // Who is on the share already got words of their own.
  const before = room.messages ?? Object.fromEntries(othersIn(app, room).map((email) => [email, room.message ?? '']));
  const written = Object.fromEntries(recipients.flatMap(({ email = '' }) => (message ? [[email, message]] : [])));
  const delivery = await changeAndSend(app, room, {
    ...withRecipients(room, recipients),
    nodes: [...held, ...added],
    messages: { ...before, ...written },
    ...(message && { message }),
  });
  if (existing && !draft) await sendFiles(app, room, added);

  const marked = new Set(request.recipientMeta.filter((meta) => meta.invite).map(({ email }) => plainAddress(email)));
  // Nor does anybody on file hear of it who has no zovira yet.
  const needsMail = (email: string): boolean => marked.has(email) || [...delivery.waiting, ...delivery.failed].includes(email);
  const addresses = new Set(draft ? [] : recipients.map(({ email = '' }) => email));
  // Whoever has not answered yet may have got no mail the first time.
  const invited = [...addresses].filter((email) => needsMail(email) && isAwaited(room, email));
  const unsure = delivery.failed.filter((email) => !marked.has(email));
  const mailErrors = await invite(app, invited, room, message, unsure);
  const whoDeclined = new Set(existing?.collaborators?.filter(hasDeclined).map(({ email }) => plainAddress(email)));
  const declined = recipients
    .filter(({ email = '' }) => whoDeclined.has(email))
    .map(({ name, email }) => `${name || email} declined it, and alone can take it up again, among the shares in their own zovira.`);
  return { ...delivery, roomId, mailErrors, unreachable: [...unreachable, ...declined] };
}

async function stop(app: App, roomId: string): Promise<void> {
  const room = liveRoom(app, roomId);
  await app.store.patch('shared_room', roomId, { deleted: true, deletedAt: nowText(app), nodes: [], shareSettings: undefined });
  await _clearShareAlert(app, roomId);
  for (const { entityType = '', originRef } of room.nodes ?? [])
    await app.use(shareStamps)._shareStampOrigin(entityType, originRef?.id ?? '', roomId, false);
  if (isConversation(room)) return;
  if (_roomOwnedByMe(room, app.loadConfig())) await tellEnded(app, roomId, othersIn(app, room));
  else if (isAccountShare(room) && !room.accepted) await tellOwner(app, room, { news: 'declined' });
}

/** The sender is asked to push it again; where that is the user, it starts anew from their record. */
async function restore(app: App, roomId: string): Promise<Partial<Delivery>> {
  const room = app.store.get('shared_room', roomId);
  if (!room) throw new Refusal('That share is not here any more.');
  if (!isStopped(room)) return {};
  const allowed = { deleted: undefined, deletedAt: undefined };
  if (!_roomOwnedByMe(room, app.loadConfig())) {
    await app.store.patch('shared_room', roomId, allowed);
    await tellOwner(app, room, { news: 'restored' });
    return {};
  }
  const { rootType = 'company', rootOriginId: rootId = '' } = room;
  const { nodes } = await buildShareGraph(app, {
    rootType,
    rootId,
    includeContactIds: [],
    recipientContactIds: [],
    recipientMeta: [],
    message: '',
  });
  const collaborators = room.collaborators?.map((one) => ({ ...one, status: 'pending' }));
  const named = room.title === room.rootLabel && { title: nodes[0].label, rootLabel: nodes[0].label };
  // Nothing of it was left with them, so all get its files again.
  return changeAndSend(
    app,
    { ...room, collaborators: [], receiverTeam: [] },
    { ...allowed, ...named, allowedAt: nowText(app), nodes, sharedFields: undefined, collaborators },
  );
}

/** A file of 8 MB, as text and with what is said of it. */
const largestItem = 12 * 1024 * 1024;
const roomId = z.string();
const ids = z.array(z.string()).default([]);
const anyText = z.string().default('');
const shareRequest = {
  rootType: z.string().default('company'),
  rootId: z.string(),
  includeContactIds: ids,
  recipientContactIds: ids,
  recipientMeta: z
    .array(z.object({ id: anyText, label: anyText, email: anyText, name: anyText, invite: z.boolean().default(false) }))
    .default([]),
  message: anyText,
  partnerCompanyId: z.string().nullish(),
  partnerRef: z.string().nullish(),
};
const flag = z.boolean().optional();
const shareSettings = z.object({ accountWide: flag, cards: z.record(z.string(), z.boolean()).optional() }).optional();
const done = { ok: true } as const;

export const answerRooms: Answered[] = [
  answer(previewShare, shareRequest, async (request, app) => {
    const { nodes, warnings } = await buildShareGraph(app, request);
    const room = await roomToJoin(app, { ...request, draft: false });
    const sections: PreviewSections = { context: [], shared: [], provisioned: [] };
    for (const { share = 'context', entityType = '', label = '' } of room ? [...(room.nodes ?? []), ...newTo(room, nodes)] : nodes)
      sections[share].push({ entityType, label });
    return { ok: true, sections, warnings };
  }),
  answer(createRoom, { ...shareRequest, draft: z.boolean().default(false) }, async (request, app) => {
    const made = await create(app, request);
    return { ok: true, ...made, id: made.roomId, room: { id: made.roomId } };
  }),
  answer(sendRoom, { roomId }, async (sent, app) => {
    needTransport(app);
    const room = ownRoom(app, sent.roomId, 'send it');
    if (!room.collaborators?.length) throw new Refusal('Add a recipient first.');
    const change = { draft: undefined, sentAt: room.sentAt ?? nowText(app), ownerEmail: myAddress(app) };
    const delivery = await changeAndSend(app, room, change);
    // Who has no zovira yet would not hear of it otherwise.
    const invited = room.draft ? [...delivery.waiting, ...delivery.failed] : [];
    const mailErrors = await invite(app, invited, room, room.message, delivery.failed);
    return { ok: true, ...delivery, mailErrors };
  }),
  answer(acceptRoom, { roomId, copyToOwn: flag, merge: flag }, async (sent, app) => {
    const room = liveRoom(app, sent.roomId);
    if (_roomOwnedByMe(room, app.loadConfig())) throw new Refusal('You shared this account yourself, so it needs no accepting.');
    const result = sent.copyToOwn ? await inUsualMode(() => copyToOwn(app, room, sent.merge === true)) : nothingCopied();
    const accepted = await app.store.patch('shared_room', room.id, { accepted: true });
    for (const item of accepted?.nodes ?? []) {
      await makeRoomNotes(app).file(accepted, item);
      await joinDocument(app, accepted, item);
    }
    await _clearShareAlert(app, room.id);
    if (!room.accepted) await tellOwner(app, room, { news: 'accepted' });
    return { ok: true, result };
  }),
  answer(stopRoom, { roomId }, (sent, app) => stop(app, sent.roomId).then(() => done)),
  answer(restoreRoom, { roomId }, async (sent, app) => ({ ok: true, ...(await restore(app, sent.roomId)) })),
  answer(saveShareSettings, { roomId, shareSettings, sharedFields: z.array(z.string()).optional() }, async (sent, app) => {
    if (sent.sharedFields) await shareFields(app, sent.roomId, sent.sharedFields);
    if (sent.shareSettings) await app.store.patch('shared_room', liveRoom(app, sent.roomId).id, { shareSettings: sent.shareSettings });
    return done;
  }),
  answer(
    pushRoomItem,
    {
      roomId,
      entityType: z.string().min(1),
      kind: z.string().optional(),
      record: z.record(z.string(), z.unknown()),
      share: z.string().optional(),
    },
    async (sent, app) => ({ ok: true, ...(await pushItem(app, sent.roomId, sent.entityType, sent.kind ?? '', sent.record)) }),
    { maxBytes: largestItem },
  ),
  answer(removeRoomItem, { roomId, nodeId: z.string() }, (sent, app) => removeItem(app, sent.roomId, sent.nodeId).then(() => done)),
  answer(updateRoot, { roomId, fields: z.record(z.string(), z.string()) }, (sent, app) =>
    changeRoot(app, sent.roomId, sent.fields).then(() => done),
  ),
];
