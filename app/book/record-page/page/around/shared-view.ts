import { on } from '#core/page/handlers.ts';
import type { PageState } from '../page-state.ts';
import { markArranging } from '../refresh.ts';
import { drawSharedView } from './draw-view.ts';

/** The open page, when it is this shared view. */
function openView(roomId: string): PageState | undefined {
  const state = on._entityDetailState;
  return state?.scope === 'room' && String(state.roomId || state.id) === String(roomId) ? state : undefined;
}

/** Draws a shared view in its place, as it is arranged now. */
async function redraw(roomId: string): Promise<void> {
  on._roomEdRerender = true;
  await drawSharedView(roomId, on._roomMountFor(roomId) ?? undefined);
}

/** Switches Arrange mode for one shared view. A save that still waits is done first, for the view reads its layout back. */
export async function _roomToggleArrange(roomId: string): Promise<void> {
  on._edInlineEdit = !on._edInlineEdit;
  if (!on._edInlineEdit && openView(roomId) && on._edLayoutSaveTimer !== undefined) await on._edSaveLayoutNow();
  markArranging();
  await redraw(roomId);
}

/** Opens the editor on the layout that the shared views of this type have, never on that of the record's own page. */
export async function _roomOpenLayoutMgr(roomId: string): Promise<void> {
  if (!openView(roomId)) await redraw(roomId).catch((error: unknown) => console.warn('[room] not drawn:', error));
  await on.openLayoutManager(on._entityDetailState?.type || 'company', () => redraw(roomId), 'room');
}
