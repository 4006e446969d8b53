import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { _dmRoomTitle } from '#team/sharing/shared/dm-title.ts';
import {
  chatInbox,
  chatThread,
  closeChat,
  conversations,
  type Inbox,
  isMine,
  type Me,
  type MessageLine,
  readChat,
  titleOf,
} from '../shared/conversations.ts';

const lineFields = ['roomId', 'text', 'authorInstallId', 'authorEmail', 'authorName', 'createdAt'] as const;
const room = { roomId: z.string().min(1) };
const inboxes = new WeakMap<App, { version: string; inbox: Inbox }>();

function meOf(app: App): Me {
  const { installId = '', userEmail = '' } = app.loadConfig();
  return { installId, email: userEmail };
}

function directTitles(app: App): (roomId: string) => string {
  const { emails } = _ownMailIdentity(app.loadConfig());
  return (roomId) => _dmRoomTitle(app.store.get('shared_room', roomId), emails);
}

/** Every window asks again and again; only a message or a mark makes a new answer. */
function inboxOf(app: App): Inbox {
  const { store } = app;
  const me = meOf(app);
  const version = JSON.stringify([store.tableVersion('room_chat'), store.tableVersion('chat_mark'), store.tableVersion('shared_room'), me]);
  const known = inboxes.get(app);
  if (known?.version === version) return known.inbox;
  const all = conversations(store.findLite('room_chat', lineFields) as unknown as MessageLine[], store.getAll('chat_mark'), me);
  const titleFor = directTitles(app);
  const threads = all.map((thread) => ({ ...thread, title: titleFor(thread.roomId) || thread.title }));
  const inbox: Inbox = { ok: true, threads, unread: threads.reduce((sum, { unread }) => sum + unread, 0), me };
  inboxes.set(app, { version, inbox });
  return inbox;
}

/** A mark stands at the last message: the clocks of two people never agree. */
async function mark(app: App, id: string, field: 'readAt' | 'closedAt'): Promise<{ ok: true }> {
  const at = inboxOf(app).threads.find(({ roomId }) => roomId === id)?.lastAt ?? new Date(app.now()).toISOString();
  const known = app.store.get('chat_mark', id);
  if (known?.[field] !== at) await app.store.put('chat_mark', { ...known, [field]: at, id });
  return { ok: true };
}

export const answerConversations: Answered[] = [
  answer(chatInbox, { fresh: z.coerce.number().pipe(z.literal(1)).optional() }, (_, app) => inboxOf(app)),
  answer(chatThread, room, async ({ roomId }, app) => {
    const me = meOf(app);
    const found = await app.store.find('room_chat', { roomId });
    const messages = found.toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''));
    const title = titleOf(
      messages.filter((message) => !isMine(message, me)).map(({ authorName, authorEmail }) => authorName || authorEmail),
    );
    return { ok: true, title: directTitles(app)(roomId) || title, messages, me };
  }),
  answer(readChat, room, ({ roomId }, app) => mark(app, roomId, 'readAt')),
  answer(closeChat, room, ({ roomId }, app) => mark(app, roomId, 'closedAt')),
];
