import { on } from '#core/page/handlers.ts';
import { drawSharedView } from './around/draw-view.ts';
import type { PageState } from './page-state.ts';

/** A shared view is drawn by its own feature: here it would paint an owned record into the view's place. */
async function redraw(state: PageState): Promise<void> {
  if (state.scope === 'room') {
    on._roomEdRerender = true;
    await drawSharedView(state.roomId || state.id, state.mountEl);
    return;
  }
  on._edInternalRerender = true;
  await on.renderEntityDetail(state.type, state.id, state.record, state.mountEl);
}

/** Draws the open record page anew from what this window holds; every card loads again. */
export async function _entityDetailRefresh(): Promise<void> {
  const state = on._entityDetailState;
  if (!state) return;
  await redraw(state);
  setTimeout(() => on._cardDrawerResync(), 30);
}
export { _entityDetailRefresh as _edReRender };

/** Shows on its button whether the mode is on; around a shared view the page's head stays as it is. */
export function markArranging(): void {
  const button = document.getElementById('edInline');
  button?.classList.toggle('on', on._edInlineEdit);
  button?.setAttribute('aria-pressed', String(on._edInlineEdit));
}

/** Switches Arrange mode. A save that still waits is done first, for the page reads the layout back. */
export async function _edToggleInline(): Promise<void> {
  on._edInlineEdit = !on._edInlineEdit;
  const state = on._entityDetailState;
  if (!state) return;
  if (!on._edInlineEdit && on._edLayoutSaveTimer !== undefined) await on._edSaveLayoutNow();
  markArranging();
  await redraw(state);
}

/** The mode belongs to the record on which it was switched on. A save that still waits is done first. */
export function endArranging(): void {
  if (on._edInlineEdit && on._edLayoutSaveTimer !== undefined) void on._edSaveLayoutNow();
  on._edInlineEdit = false;
}

/** Escape ends Arrange mode, unless it has something nearer to end: a drag, a menu, a dialog, a field. */
export function leaveArrangingByKey(press: KeyboardEvent): void {
  if (press.key !== 'Escape' || press.defaultPrevented || !on._edInlineEdit || !on._entityDetailState?.mountEl?.checkVisibility()) return;
  const nearer = 'dialog:modal, [popover=auto]:popover-open, .card:is(.held, .sizing), :is(input, textarea, select):focus';
  if (!document.querySelector(nearer)) void _edToggleInline();
}

/** A record that stands for a shared view, not one of the user's own. */
function _edIsRoomRecord(record: PageState['record'] | undefined): boolean {
  return !record || record['rootType'] !== undefined || record['collaborators'] !== undefined;
}

function isOwned(state: PageState | null): state is PageState {
  return Boolean(state?.type) && !_edIsRoomRecord(state?.record);
}

/** The user's own record behind the open page, also while a shared view shows. */
export function _edOwnedTarget(): (Pick<PageState, 'type' | 'id' | 'record'> & { mountEl: HTMLElement | null }) | null {
  const open = on._entityDetailState;
  const owned = open?.scope !== 'room' && isOwned(open) ? open : on._edOwnedReturn;
  if (!isOwned(owned)) return null;
  const { type, id, record, mountEl = null } = owned;
  return { type, id, record, mountEl };
}
