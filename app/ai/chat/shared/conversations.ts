import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A message between people, in the conversation of the room that they share. */
export interface ChatMessage extends BaseRecord {
  roomId: string;
  text: string;
  authorInstallId?: string;
  authorEmail?: string;
  authorName?: string;
  /** Records that came with it. */
  shared?: unknown[];
}
/** What this install remembers of a conversation; its id is the room's. */
export interface ChatMark extends BaseRecord {
  readAt?: string;
  /** Out of the list until the other side writes again. */
  closedAt?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    room_chat: ChatMessage;
    chat_mark: ChatMark;
  }
}

export interface Me {
  email: string;
  installId: string;
}
export interface Conversation {
  roomId: string;
  /** The other people in it. */
  title: string;
  lastText: string;
  lastAt: string;
  unread: number;
}
export interface Inbox {
  ok: true;
  threads: Conversation[];
  unread: number;
  me: Me;
}

export const chatInbox: Route<{ fresh?: 1 }, Inbox> = route('GET', '/api/chat/inbox');
export const chatThread: Route<{ roomId: string }, { ok: true; title: string; messages: ChatMessage[]; me: Me }> = route(
  'GET',
  '/api/chat/thread',
);
export const readChat: Route<{ roomId: string }, { ok: true }> = route('POST', '/api/chat/read');
export const closeChat: Route<{ roomId: string }, { ok: true }> = route('POST', '/api/chat/close');

/** Writes to everyone in a room; sharing carries the message. */
export const sendToRoom: Route<{ roomId: string; text: string }, { ok: true; notifiedRecipient?: boolean }> = route(
  'POST',
  '/api/shared/room/chat',
);

/** The user's own message: written on this install, or from the own address elsewhere. */
export function isMine({ authorInstallId, authorEmail }: Pick<ChatMessage, 'authorInstallId' | 'authorEmail'>, me: Me): boolean {
  if (authorInstallId && authorInstallId === me.installId) return true;
  return Boolean(me.email) && authorEmail?.toLowerCase() === me.email.toLowerCase();
}

/** What the list of conversations needs of a message. */
export type MessageLine = Pick<ChatMessage, 'roomId' | 'text' | 'authorInstallId' | 'authorEmail' | 'authorName' | 'createdAt'>;

/** The other people of a conversation, as they call themselves. */
export function titleOf(names: Iterable<string | undefined>): string {
  return [...new Set(names)].filter(Boolean).join(', ') || 'Chat';
}

interface Room extends Conversation {
  names: Set<string>;
  lastFromOthers: string;
}

/** The conversations that the messages make up, the latest first; a closed one stays out until the other side writes. */
export function conversations(messages: Iterable<MessageLine>, marks: ChatMark[], me: Me): Conversation[] {
  const markOf = new Map(marks.map((mark) => [mark.id, mark]));
  const rooms = new Map<string, Room>();
  for (const message of messages) {
    const { roomId, text, authorName, authorEmail = '', createdAt: at = '' } = message;
    let room = rooms.get(roomId);
    if (!room) rooms.set(roomId, (room = { roomId, title: '', lastText: '', lastAt: '', unread: 0, names: new Set(), lastFromOthers: '' }));
    if (at >= room.lastAt) Object.assign(room, { lastText: text, lastAt: at });
    if (isMine(message, me)) continue;
    room.names.add(authorName || authorEmail);
    if (at > room.lastFromOthers) room.lastFromOthers = at;
    if (at > (markOf.get(roomId)?.readAt ?? '')) room.unread++;
  }
  return [...rooms.values()]
    .filter(({ roomId, lastFromOthers }) => lastFromOthers > (markOf.get(roomId)?.closedAt ?? '') || !markOf.get(roomId)?.closedAt)
    .map(({ roomId, names, lastText, lastAt, unread }) => ({ roomId, title: titleOf(names), lastText, lastAt, unread }))
    .toSorted((a, b) => b.lastAt.localeCompare(a.lastAt));
}
