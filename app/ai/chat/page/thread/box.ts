import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit/button.ts';

/** The one chat of a window: its messages over its box. The home page keeps it, the dock borrows both parts. */
export function _dashChatHtml(): Html {
  const more = { id: 'dashQuickBtn', 'aria-haspopup': 'menu' };
  return html`<div id="dashThread" hidden>${iconButton({ label: 'Close the conversation', icon: 'close', small: true, press: call('_dashLeaveThread') })}<div id="dashMessages" role="log" aria-label="Conversation" tabindex="0"></div></div>
    <div id="dashInputArea">
      <div id="dashInputBox">
        ${iconButton({ label: 'Quick actions', icon: 'zap', press: call('_qaMenu'), more })}
        <textarea id="dashInput" rows="1" aria-label="Ask zovira" onkeydown="${call('_dashInputKeydown', event)}" oninput="${call('_dashInputChanged')}"></textarea>
        ${iconButton({ label: 'Send', icon: 'send', press: call('_dashSend') })}
      </div>
      <div id="dashChips" role="group" aria-label="Conversations"></div>
    </div>`;
}

export function _dashInputKeydown(press: KeyboardEvent): void {
  if (press.key !== 'Enter' || press.shiftKey || press.isComposing) return;
  press.preventDefault();
  void on._dashSend();
}

/** Features that look over the user's shoulder, such as the mentions, wrap this. */
export function _dashInputChanged(): void {}

/** Notes are written in a window of their own, from every page alike. */
export function _dashShowNoteInput(): void {
  on._zvNoteOpen();
}

/** Takes what is in the box, which is empty afterwards. */
export function takeText(): string {
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  const text = box?.value.trim() ?? '';
  if (box) box.value = '';
  return text;
}
