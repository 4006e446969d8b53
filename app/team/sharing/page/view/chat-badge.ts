// The number of rooms in which somebody wrote since the user looked.
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { type Conversation, readChat } from '#ai/chat/shared/conversations.ts';
import { isStopped } from '../../shared/room-rules.ts';
import { sharedRooms, type SharedRoom } from '../../shared/share-routes.ts';

export const seenKey = (roomId: string): string => `zovira_roomChatSeen_${roomId}`;
export let _chatBadgeRooms: SharedRoom[] = [];
let timer: ReturnType<typeof setInterval> | undefined;
let shown = 0;

export function markSeen(roomId: string): void {
  keep(seenKey(roomId), String(Date.now()));
  // It is read in the dock too, and nobody is reminded of it.
  void ask(readChat, { roomId });
  _chatBadgeRefresh();
}

/** The rooms with something new. A conversation that was read in the dock, or in which only the user wrote, is none of them. */
export function unreadRooms(rooms: readonly SharedRoom[], threads: readonly Conversation[] = on._zvChatInbox?.threads ?? []): SharedRoom[] {
  const read = new Set(threads.filter(({ unread }) => !unread).map(({ roomId }) => roomId));
  const isNew = ({ id, chatUpdatedAt = '' }: SharedRoom): boolean => !read.has(id) && Date.parse(chatUpdatedAt) > Number(kept(seenKey(id)));
  return rooms.filter((room) => !isStopped(room) && isNew(room));
}

export function _chatUnreadRoomCount(): number {
  return unreadRooms(_chatBadgeRooms).length;
}

export function _chatBadgeRefresh(): void {
  on._footerLogoSignal();
  on._heroLogoSignal();
  const count = _chatUnreadRoomCount();
  if (count !== shown) on.renderHomeNav();
  shown = count;
}

async function poll(): Promise<void> {
  const answer = on._shareHasAny === false ? undefined : await ask(sharedRooms, {});
  if (!answer?.ok) return;
  _chatBadgeRooms = answer.rooms ?? [];
  _chatBadgeRefresh();
}

export function _chatBadgeStart(): void {
  if (on._shareHasAny === false) return;
  clearInterval(timer);
  timer = setInterval(poll, 25_000);
  void poll();
}
