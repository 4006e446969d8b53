import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { chatInbox } from '../../shared/conversations.ts';
import { neighbours } from '../neighbours.ts';

function paintBadge(id: string, count: number): void {
  const badge = document.getElementById(id);
  if (!badge) return;
  badge.hidden = count <= 0;
  badge.textContent = count > 9 ? '9+' : String(count);
}

/** Writes the numbers of what waits onto the pills. */
export function _zvDockBadges(): void {
  paintBadge('zvPillMsgN', on._zvChatInbox?.unread ?? 0);
  paintBadge('zvPillAutoN', on._ZV_DOCK.autoPending ?? 0);
}

/** Reads the conversations with people, and shows what is unread wherever it is counted. */
export async function _zvChatInboxLoad({ fresh }: { fresh?: boolean } = {}): Promise<void> {
  const answer = await ask(chatInbox, fresh ? { fresh: 1 } : {});
  if (!answer.ok) return;
  on._zvChatInbox = answer;
  on._ZV_CHAT.msgUnread = answer.unread;
  on._zvChatBadgeRender();
  on._footerLogoSignal();
  neighbours._chatBadgeRefresh?.();
  if (on._ZV_DOCK.view === 'messages' && !on._zvChatThread) on._zvDockRenderMessages();
  _zvDockBadges();
}
