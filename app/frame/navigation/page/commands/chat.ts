import { on } from '#core/page/handlers.ts';

/** Asks the assistant on the home page, whatever its chat shows; the page gets a moment to be built. */
export function askChat(text: string, afterMs: number): void {
  void on.goPanel('summary');
  setTimeout(() => {
    // The personal side has no dashboard: the chat comes to its page.
    if (!document.getElementById('dashInput')?.checkVisibility()) on._zvChatOpen();
    document.getElementById('dashInput')?.focus();
    void on._dashQuick(text);
  }, afterMs);
}

export function cmdChip(text: string): void {
  askChat(text, 80);
}

export function clearCmdChat(): void {
  on._dashClearChat();
}
