import { on } from '#core/page/handlers.ts';
import { _zvChatCtxChipText, _zvChatCtxLine, _zvChatCtxOn, _zvChatCtxSet, _zvChatPageCtx, _zvChatTypeLabel } from './page-context.ts';

function emptyLine(): string {
  if (!_zvChatCtxOn()) return 'Page context is off, so ask by name.';
  const { label, type, name, help } = _zvChatPageCtx();
  if (name) return `You’re on ${_zvChatTypeLabel(type) || label}, with ${name} open — "this account" means them.`;
  return `You’re on ${label}.${help ? ' "How do I…" is answered from this page’s help.' : ''}`;
}

/** The dock says where the user is as long as nothing was said in it. */
export function _zvChatEmptyRender(): void {
  const box = document.getElementById('zvChatEmpty');
  if (!box) return;
  box.hidden = Boolean(document.getElementById('dashMessages')?.childElementCount);
  const line = document.getElementById('zvChatEmptyWhere');
  if (line && !box.hidden) line.textContent = emptyLine();
}

/** Paints what the dock says of the page: its empty state, then the chip. */
export function _zvChatCtxRender(): void {
  on._zvChatEmptyRender();
  const chip = document.getElementById('zvChatCtxChip');
  if (!chip) return;
  // Nothing of it goes to a person.
  chip.hidden = on._zvChatThread !== null;
  const isOn = _zvChatCtxOn();
  chip.classList.toggle('off', !isOn);
  chip.ariaPressed = String(isOn);
  chip.textContent = isOn ? `◉ ${_zvChatCtxChipText()}` : '○ Page context off';
  const sent = `Sent with your question: ${_zvChatCtxLine()}\n\nClick to stop sending it.`;
  chip.title = isOn ? sent : 'Nothing about the page you are on is sent. Click to send it again.';
}

export function _zvChatCtxToggle(): void {
  _zvChatCtxSet(!_zvChatCtxOn());
}
