import { on } from '#core/page/handlers.ts';

/** Asks the chat on the home page, as if the text had been typed there; the page gets a moment to be built. */
export function askChat(text: string, afterMs: number): void {
  void on.goPanel('summary');
  setTimeout(() => {
    // The personal side has no dashboard: the chat comes to its page.
    if (!document.getElementById('dashInput')?.checkVisibility()) on._zvChatOpen();
    const chat = document.querySelector<HTMLInputElement>('#dashInput');
    if (!chat) return;
    chat.value = text;
    on._dashInputChanged();
    chat.focus();
    on._dashSend();
  }, afterMs);
}

export function cmdChip(text: string): void {
  askChat(text, 80);
}

export function clearCmdChat(): void {
  on._dashClearChat();
}
