import { ask } from '#core/page/ask.ts';
import { savedViews, type SavedView } from '../../shared/saved-view.ts';
import { singularLabel } from '../../shared/type-label.ts';
import { _edtDef, listLabel } from '../types.ts';

const keptFor = 30_000;
export let _svCache: SavedView[] = [];
export let _svLoadedAt = 0;

/** The saved views of every type; those of before when they can't be read. */
export async function _svLoad(force = false): Promise<SavedView[]> {
  if (!force && _svLoadedAt && Date.now() - _svLoadedAt < keptFor) return _svCache;
  const answer = await ask(savedViews, {});
  if (answer.ok) [_svCache, _svLoadedAt] = [answer.views, Date.now()];
  return _svCache;
}

/** The name that a grid goes by. */
export function _svTypeLabel(type: string): string {
  if (!type) return 'Records';
  return _edtDef(type) || ['company', 'contact', 'opportunity', 'lead'].includes(type) ? listLabel(type) : singularLabel(type);
}
