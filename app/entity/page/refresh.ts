import { on } from '#core/page/handlers.ts';

/** Draws the open record page anew from what this window holds; every card loads again. */
export async function _entityDetailRefresh(): Promise<void> {
  const state = on._entityDetailState;
  if (!state?.mountEl) return;
  on._edInternalRerender = true;
  await on.renderEntityDetail(state.type, state.id, state.record, state.mountEl);
}
export { _entityDetailRefresh as _edReRender };
