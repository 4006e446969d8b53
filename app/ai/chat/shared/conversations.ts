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
  /** When it reached this install; not set on what was written here. */
  arrivedAt?: string;
}
/** What this install remembers of a conversation; its id is the room's. */
export interface ChatMark extends BaseRecord {
  readAt?: string;
  /** Out of the list until the other side writes again. */
  closedAt?: string;
  /** The last message of which the user was reminded. */
  remindedAt?: string;
  recipient?: RecipientTexting;
}
export const textServices = ['auto', 'imessage', 'sms', 'rcs'] as const;
/** Whether what the user writes in a conversation is texted to the other side too. */
export interface RecipientTexting {
  enabled: boolean;
  phone: string;
  service: (typeof textServices)[number];
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Reminds the user of unread messages by e-mail, and by a text to this phone. */
    chatNotifyEmail: boolean;
    chatNotifyPhone: string;
    /** The Messages account that texts leave from; the first when empty. */
    chatNotifyAccount: string;
  }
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
export interface Thread {
  ok: true;
  title: string;
  messages: ChatMessage[];
  me: Me;
  recipient?: RecipientTexting | undefined;
}
export const chatThread: Route<{ roomId: string }, Thread> = route('GET', '/api/chat/thread');
export const readChat: Route<{ roomId: string }, { ok: true }> = route('POST', '/api/chat/read');
export const closeChat: Route<{ roomId: string }, { ok: true }> = route('POST', '/api/chat/close');

/** What is not sent stays as it is. */
export const notifyRecipient: Route<{ roomId: string } & Partial<RecipientTexting>, { ok: true; recipient: RecipientTexting }> = route(
  'POST',
  '/api/chat/notify-recipient',
);

export interface Addressee {
  name: string;
  email: string;
  company: string;
}
/** Whom the user may write to: teammates first, then the contacts that the words find. */
export const chatPeople: Route<{ q: string }, { ok: true; people: Addressee[] }> = route('GET', '/api/chat/people');
export interface DirectRoom {
  ok: true;
  roomId: string;
  /** They were asked to connect; messages wait until they accept. */
  invited: boolean;
}
export const startDirect: Route<{ email: string; name: string }, DirectRoom> = route('POST', '/api/chat/dm-start');

/** Writes to everyone in a room; sharing carries the message. It is tried again for those in `failed`. */
export const sendToRoom: Route<
  { roomId: string; text: string; mentions?: object[]; shared?: unknown[] },
  { ok: true; notifiedRecipient?: boolean; failed?: string[] }
> = route('POST', '/api/shared/room/chat');

/** The user's own message: written on this install, or from the own address elsewhere. */
export function isMine({ authorInstallId, authorEmail }: Pick<ChatMessage, 'authorInstallId' | 'authorEmail'>, me: Me): boolean {
  if (authorInstallId && authorInstallId === me.installId) return true;
  return Boolean(me.email) && authorEmail?.toLowerCase() === me.email.toLowerCase();
}

/** By this install's clock: what somebody wrote offline comes hours later, and is as new as any other message. */
export const cameAt = ({ arrivedAt, createdAt = '' }: Pick<ChatMessage, 'arrivedAt' | 'createdAt'>): string => arrivedAt ?? createdAt;

export function inTurn(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.toSorted((a, b) => cameAt(a).localeCompare(cameAt(b)));
}
