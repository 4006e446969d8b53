import { on } from '#core/page/handlers.ts';

/** Gives the chat a window of its own. */
export function _zvChatPopOut(): void {
  if (on._zvPopWindow('/?zvwin=chat&dock=1', 'zvChatWindow', 'The chat')) on._zvChatClose();
}

/** Makes this window the chat alone, when it was opened for that. */
export function _zvDockOnlyBoot(): void {
  if (!on.__zvDockOnly) return;
  document.title = 'zovira — chat';
  on._zvChatOpen();
}
