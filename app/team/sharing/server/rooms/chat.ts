// Every room is also the conversation of its participants.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { inTurn, sendToRoom, type ChatMessage } from '#ai/chat/shared/conversations.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { _roomChatParticipants } from '../../shared/room-rules.ts';
import { roomChat } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { transport, type TransportKind } from '../door.ts';
import { _fanoutRoomChange, liveRoom, myAddress, needTransport, nowText } from './delivery.ts';
import { inRoom, roomOfSender } from './inbound.ts';

const said = {
  text: z.string().trim().default(''),
  mentions: z.array(z.object({ type: z.string().optional(), id: z.string(), label: z.string().optional() })).optional(),
  shared: z.array(z.record(z.string(), z.unknown())).optional(),
};

async function keep(app: App, message: ChatMessage): Promise<void> {
  await app.store.put('room_chat', message);
  await app.store.patch('shared_room', message.roomId, { chatUpdatedAt: nowText(app) });
}

/** Texts the message too, where the user asked for that in this conversation. */
async function textRecipient(app: App, { roomId, text }: ChatMessage): Promise<boolean> {
  const { enabled, phone, service } = app.store.get('chat_mark', roomId)?.recipient ?? {};
  return Boolean(enabled && phone && text && (await app.use(messages)._imsgSendText(phone, text, service)));
}

/** A message whose room is not here stays on the hub: it comes once the user has accepted the connection. */
export const chatKind: TransportKind = inRoom({
  async take(record, app) {
    const room = roomOfSender(app, record);
    const message = z.object({ ...said, createdAt: z.iso.datetime() }).safeParse(record['msg']).data;
    if (!room || !message) return;
    const author = { authorEmail: plainAddress(record.fromEmail), authorName: String(record.fromName ?? '') };
    await keep(app, { ...message, ...author, id: record.id, roomId: room.id, arrivedAt: nowText(app) });
  },
});

export const answerChat: Answered[] = [
  answer(roomChat, { roomId: z.string() }, async ({ roomId }, app) => {
    // What is here is shown also while the hub can't be reached.
    await app
      .use(transport)
      .takeIn()
      .catch(() => {});
    const participants = _roomChatParticipants(liveRoom(app, roomId));
    const thread = inTurn(await app.store.find('room_chat', { roomId }));
    return { ok: true, messages: thread, participants, me: { email: myAddress(app), installId: app.loadConfig().installId ?? '' } };
  }),
  answer(sendToRoom, z.object({ roomId: z.string(), ...said }), async (sent, app) => {
    const room = liveRoom(app, sent.roomId);
    if (!sent.text && !sent.mentions?.length && !sent.shared?.length) throw new Refusal('Write a message first.');
    if (room.draft) throw new Refusal('This shared account has not been sent yet, so nobody would read it.');
    needTransport(app);
    const { installId: authorInstallId, userName: authorName } = app.loadConfig();
    const msg = { ...sent, id: newId('msg_', 12), authorInstallId, authorName, authorEmail: myAddress(app), createdAt: nowText(app) };
    await keep(app, msg);
    const { failed } = await _fanoutRoomChange(app, room, { kind: 'room_chat', id: msg.id, msg });
    return { ok: true, notifiedRecipient: await textRecipient(app, msg), ...(failed.length && { failed }) };
  }),
];
