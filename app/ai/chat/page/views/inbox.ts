import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { chip } from '#core/page/kit/marks.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { waitingCount } from '#outreach/automations/shared/routes.ts';
import { chatInbox } from '../../shared/conversations.ts';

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

/** Over the assistant's box stand the conversations in which something is unread. */
export function _zvChatRenderStrip(): void {
  const strip = document.getElementById('zvChatStrip');
  const threads = (on._ZV_DOCK.view ?? 'chat') === 'chat' ? (on._zvChatInbox?.threads ?? []) : [];
  const chips = threads
    .filter(({ unread }) => unread)
    .slice(0, 3)
    .map(({ roomId, title, unread }) => chip({ label: title, figure: unread, icon: 'message', press: call('_zvChatOpenThread', roomId) }));
  if (strip) rewrite(strip, html`${chips}`);
}

/** Reads the conversations with people and the approvals that wait, and shows their numbers wherever they are counted. */
export async function _zvChatInboxLoad({ fresh }: { fresh?: boolean } = {}): Promise<void> {
  const answer = await ask(chatInbox, fresh ? { fresh: 1 } : {});
  if (!answer.ok) return;
  const before = on._zvChatInbox?.unread ?? answer.unread;
  on._zvChatInbox = answer;
  on._ZV_CHAT.msgUnread = answer.unread;
  on._zvChatBadgeRender();
  on._footerLogoSignal();
  on._chatBadgeRefresh();
  // The messages are counted already: the launcher only rings.
  if (answer.unread > before) on._zvChatNotify(0);
  if (on._ZV_DOCK.view === 'messages' && !on._zvChatThread) on._zvDockRenderMessages();
  on._zvChatRenderStrip();
  _zvDockBadges();

  const waiting = await ask(waitingCount, {});
  if (waiting.ok) on._ZV_DOCK.autoPending = waiting.pending;
  _zvDockBadges();
}
