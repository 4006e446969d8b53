import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { watchTables } from '#core/server/perf/table-watch.ts';
import { refuse } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _dmRoomTitle } from '#team/sharing/shared/dm-title.ts';
import { isStopped, removedChat } from '#team/sharing/shared/room-rules.ts';
import {
  cameAt,
  chatInbox,
  chatThread,
  closeChat,
  inTurn,
  isMine,
  notifyRecipient,
  readChat,
  textServices,
  type ChatMark,
  type ChatMessage,
  type Conversation,
  type Inbox,
  type Me,
} from '../shared/conversations.ts';

export interface Conversations {
  inbox(): Promise<Inbox>;
  noteWrite(write: Write): void;
}
export const conversations: Service<Conversations> = service('conversations with people');

function meOf(app: App): Me {
  const { installId = '', userEmail = '' } = app.loadConfig();
  return { installId, email: userEmail };
}

async function messagesIn({ store }: App, roomId: string): Promise<ChatMessage[]> {
  return inTurn(await store.find('room_chat', { roomId }));
}

/** A room without a title of its own goes by the other people who wrote in it. */
function titleFor({ store, loadConfig }: App, roomId: string, messages: readonly ChatMessage[], me: Me): string {
  const room = store.get('shared_room', roomId);
  const writers = messages.flatMap((message) => (!isMine(message, me) && (message.authorName || message.authorEmail)) || []);
  return _dmRoomTitle(room, _ownMailIdentity(loadConfig()).emails) || room?.title?.trim() || [...new Set(writers)].join(', ') || 'Chat';
}

function isRemoved({ store }: App, roomId: string): boolean {
  const room = store.get('shared_room', roomId);
  return room !== null && isStopped(room);
}

/** Nothing for a room without messages, one that takes none any more, or one that was closed after the other side last wrote. */
async function conversationIn(app: App, roomId: string, me: Me): Promise<Conversation | undefined> {
  const messages = await messagesIn(app, roomId);
  const { readAt = '', closedAt = '' } = app.store.get('chat_mark', roomId) ?? {};
  const theirsAfter = (at: string): number => messages.filter((message) => !isMine(message, me) && cameAt(message) > at).length;
  const last = messages.at(-1);
  // What the user answered at another computer was read there.
  const answeredAt = messages.findLast((message) => message.arrivedAt && isMine(message, me))?.arrivedAt ?? '';
  if (!last || isRemoved(app, roomId) || (closedAt && !theirsAfter(closedAt))) return undefined;
  const title = titleFor(app, roomId, messages, me);
  return { roomId, title, lastText: last.text, lastAt: cameAt(last), unread: theirsAfter(readAt > answeredAt ? readAt : answeredAt) };
}

/** Keeps the inbox by conversation: a write has only its own room read again. */
export function makeConversations(app: App): Conversations {
  const rooms = new Map<string, Promise<Conversation | undefined>>();
  const stale = new Set<string>();
  const watch = watchTables(app.store, ['room_chat', 'chat_mark', 'shared_room'], ({ table, record }) => {
    stale.add(table === 'room_chat' ? String(record['roomId']) : record.id);
    return false;
  });
  let listed: { version: string; done: Promise<void> } | undefined;

  async function listRooms(): Promise<void> {
    rooms.clear();
    await eachInSteps(await app.store.findLiteSoon('room_chat', ['roomId']), ({ roomId }) => stale.add(String(roomId)));
  }

  return {
    noteWrite: watch.noteWrite,
    async inbox() {
      const me = meOf(app);
      const version = JSON.stringify([watch.version(), me]);
      if (listed?.version !== version) listed = { version, done: listRooms() };
      await listed.done;
      for (const roomId of stale) {
        stale.delete(roomId);
        const reading = conversationIn(app, roomId, me);
        rooms.set(roomId, reading);
        await reading;
      }
      const open = (await Promise.all(rooms.values())).filter((one) => one !== undefined);
      const threads = open.toSorted((a, b) => b.lastAt.localeCompare(a.lastAt));
      return { ok: true, threads, unread: threads.reduce((sum, { unread }) => sum + unread, 0), me };
    },
  };
}

export async function setMark({ store }: App, id: string, fields: Partial<ChatMark>): Promise<{ ok: true }> {
  await store.put('chat_mark', { ...store.get('chat_mark', id), ...fields, id }, { onlyChanges: true });
  return { ok: true };
}

/** A mark stands at the last message, and not at the moment of the press: what came in between is still new. */
async function markEnd(app: App, roomId: string, field: 'readAt' | 'closedAt'): Promise<{ ok: true }> {
  const last = (await messagesIn(app, roomId)).at(-1);
  return last ? setMark(app, roomId, { [field]: cameAt(last) }) : { ok: true };
}

const room = { roomId: z.string().min(1) };

export const answerConversations: Answered[] = [
  answer(chatInbox, { fresh: z.coerce.number().pipe(z.literal(1)).optional() }, (_, app) => app.use(conversations).inbox()),
  answer(chatThread, room, async ({ roomId }, app) => {
    if (isRemoved(app, roomId)) return refuse(410, removedChat);
    const [me, messages] = [meOf(app), await messagesIn(app, roomId)];
    return { ok: true, title: titleFor(app, roomId, messages, me), messages, me, recipient: app.store.get('chat_mark', roomId)?.recipient };
  }),
  answer(readChat, room, ({ roomId }, app) => markEnd(app, roomId, 'readAt')),
  answer(closeChat, room, ({ roomId }, app) => markEnd(app, roomId, 'closedAt')),
  answer(
    notifyRecipient,
    { ...room, enabled: z.boolean().optional(), phone: z.string().trim().optional(), service: z.enum(textServices).optional() },
    async ({ roomId, ...sent }, app) => {
      const stored = app.store.get('chat_mark', roomId)?.recipient;
      const { enabled, phone, service: by } = { enabled: false, phone: '', service: 'auto' as const, ...stored, ...sent };
      if (phone && phone.replace(/\D/g, '').length < 7) return refuse(400, 'That is no phone number.');
      const recipient = { enabled: enabled && Boolean(phone), phone, service: by };
      await setMark(app, roomId, { recipient });
      return { ok: true, recipient };
    },
  ),
];
