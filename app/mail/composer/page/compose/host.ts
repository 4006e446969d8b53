/** Where the composer is drawn: in the element that its caller names, in the inbox's compose column, or in a drawer. */
import { on } from '#core/page/handlers.ts';
import { byId } from '../editor/dom.ts';
import { composer, drawerId, type Writing } from '../state.ts';

const column = 'inbComposeCol';

/** The element that was named, else a compose column on screen. */
export function hostFor(mountId: string): HTMLElement | undefined {
  const columns = [...document.querySelectorAll<HTMLElement>(`#${column}`)];
  const inDrawer = columns.find((one) => one.closest(`#${drawerId}`));
  return (mountId && byId(mountId)) || inDrawer || columns.find((one) => one.parentElement?.checkVisibility());
}

/** The drawer at the right edge, or all of the composer's own window; gives the column inside it. */
export function _mailEnsureModalHost(title: string): HTMLElement {
  byId(drawerId)?.remove();
  const drawer = Object.assign(document.createElement('aside'), { id: drawerId, ariaLabel: title });
  const host = Object.assign(document.createElement('div'), { id: column });
  drawer.append(host);
  document.body.append(drawer);
  return host;
}

/** Shows a mail that must not go unseen, in the drawer when its own host is out of sight. */
export function bringForward(writing: Writing): void {
  on._composeRestore();
  if (writing.view.checkVisibility()) return;
  writing.host.hidden = true;
  writing.host = _mailEnsureModalHost(writing.view.ariaLabel ?? '');
  writing.host.replaceChildren(writing.view);
}

/** What fails in a caller's callback is not the composer's failure. */
export function tellCaller(callback: () => unknown): void {
  void (async () => callback())().catch((error) => console.error('[composer]', error));
}

/** Ends a mail's time in the composer, and gives back the room that it took. */
export function leaveHost(writing: Writing, { keepHost }: { keepHost?: boolean } = {}): void {
  const { context, host, view } = writing;
  clearTimeout(writing.pause);
  composer.writing = null;
  on._mailCtx = null;
  on._zvDockRemove('compose-live');
  on._msgvBoxes(true);
  _inbComposeSqueeze(false);
  view.remove();
  if (keepHost) return;
  const drawer = host.closest(`#${drawerId}`);
  drawer?.remove();
  if (context.onClose) return tellCaller(context.onClose);
  if (drawer) return;
  host.hidden = true;
  if (host.id !== column) return;
  for (const divider of document.querySelectorAll<HTMLElement>('#inbComposeDivider, #inbConvDivider')) divider.hidden = true;
  on._inboxFitHeight();
}

const squeezed = { inbThrListCol: { flex: '0 0 168px', minWidth: '140px' }, inbWorkColWrap: { flex: '0 1 186px', minWidth: '160px' } };
const widthsBefore = new WeakMap<HTMLElement, { flex: string; minWidth: string }>();

/** While a reply is written in the inbox, the columns beside it give up room. */
export function _inbComposeSqueeze(isOn: boolean): void {
  for (const [id, narrow] of Object.entries(squeezed)) {
    const side = byId(id);
    if (!side) continue;
    const before = widthsBefore.get(side) ?? { flex: side.style.flex, minWidth: side.style.minWidth };
    Object.assign(side.style, { transition: 'flex-basis 0.18s' }, isOn ? narrow : before);
    if (isOn) widthsBefore.set(side, before);
    else widthsBefore.delete(side);
  }
}
