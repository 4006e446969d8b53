import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';

/** The one chat of a window: its messages over its box. The home page keeps it, the dock borrows both parts. */
export function _dashChatHtml(): Html {
  const quick = { id: 'dashQuickBtn', 'aria-haspopup': 'menu' };
  const web = { id: 'dashWebSearchToggle', 'aria-pressed': 'false' };
  return html`<div id="dashThread" hidden>
      <div class="acts">
        ${button({ label: '↔ wide', small: true, kind: 'quiet', press: call('_dashToggleWide'), more: { id: 'dashWideBtn' } })}
        ${iconButton({ label: 'Close the conversation', icon: 'close', small: true, press: call('_dashLeaveThread') })}
      </div>
      <div id="dashMessages" role="log" aria-label="Conversation" tabindex="0"></div>
    </div>
    <div id="dashInputArea" data-stays>
      <div id="dashCardRow"></div>
      <div id="zvChatStrip"></div>
      <div id="dashInputBox">
        ${iconButton({ label: 'Quick actions', icon: 'zap', press: call('_qaMenu'), more: quick })}
        <textarea id="dashInput" rows="1" aria-label="Ask zovira" onkeydown="${call('_dashInputKeydown', event)}" oninput="${call('_dashInputChanged')}" onblur="${call('_dashHideMention')}"></textarea>
        ${iconButton({ label: 'Search the web too', icon: 'globe', press: call('_dashToggleWebSearch', element), more: web })}
        ${iconButton({ label: 'Send', icon: 'send', press: call('_dashSend') })}
      </div>
      <div id="dashChips" role="group" aria-label="Conversations"></div>
    </div>`;
}

export function chatBox(): HTMLTextAreaElement | null {
  return document.querySelector('#dashInput');
}

/** What was begun for each receiver and is not sent. The one box writes to many: words for one of them never stand in it for another. */
const begun = new Map<string, string>();
let receiver = '';
/** Receives what is typed among the conversations, before one of them is chosen. */
export const nobodyYet = 'nobody yet';

asksBeforeLeaving(() => {
  const elsewhere = [...begun].flatMap(([to, text]) => (to === receiver ? [] : text));
  return [chatBox()?.value, ...elsewhere].some((text) => text?.trim());
});

/** Readies the box for a person, by the id of their conversation; without one for the app itself, in all its other views. */
export function _dashWriteTo(next = ''): void {
  const box = chatBox();
  if (!box || next === receiver) return;
  const isChosen = receiver === nobodyYet && !begun.get(next);
  if (isChosen) begun.set(next, box.value);
  begun.set(receiver, isChosen ? '' : box.value);
  box.value = begun.get(next) ?? '';
  receiver = next;
}

/**
 * Gives back a text that did not reach its receiver, before what was begun for them since. One that is still in view, as a
 * question to the assistant is, gives way to that.
 */
export function _dashGiveBack(to: string, text: string, isInView = false): void {
  const box = chatBox();
  const withBegun = (since = ''): string => (!since ? text : isInView ? since : `${text}\n${since}`);
  if (to !== receiver) begun.set(to, withBegun(begun.get(to)));
  else if (box) box.value = withBegun(box.value);
}

export function _dashInputKeydown(press: KeyboardEvent): void {
  if (on._dashMentionItems.length && on._dashMentionKey(press)) return press.preventDefault();
  if (press.key !== 'Enter' || press.shiftKey) return;
  press.preventDefault();
  void on._dashSend();
}

export function isWebSearchOn(): boolean {
  return document.getElementById('dashWebSearchToggle')?.ariaPressed === 'true';
}

export function _dashToggleWebSearch(control: HTMLElement): void {
  control.ariaPressed = String(control.classList.toggle('on'));
}
