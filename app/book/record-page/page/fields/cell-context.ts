import { on } from '#core/page/handlers.ts';
import '../design/state.ts';

/** The record that a card's controls may change. */
export interface CellContext {
  t: string;
  i: string;
}

/** The record on screen, while it is the one being drawn: a copy of its card elsewhere offers nothing to change. */
export function _detCellCtx(): CellContext | null {
  const { _edtRefCtx: drawn, _entityDetailState: page } = on;
  if (on._clS || !page?.type || !page.id || !drawn?._type || !drawn['id']) return null;
  const isOwn = drawn._type === page.type && String(drawn['id']) === String(page.id);
  return isOwn && page.scope !== 'room' ? { t: page.type, i: page.id } : null;
}
