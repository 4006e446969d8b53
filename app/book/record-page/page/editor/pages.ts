import { on } from '#core/page/handlers.ts';
import { _lmEnsurePages, cardsOf } from '../../shared/layout.ts';
import { _lmAutoSave } from './autosave.ts';
import { _layoutMgrRender } from './manager.ts';
import { _layoutMgrState } from './state.ts';

function changed(): void {
  _layoutMgrRender();
  _lmAutoSave();
}

export function _lmShowPage(pageId: string): void {
  if (_layoutMgrState) _layoutMgrState.activePage = pageId;
  _layoutMgrRender();
}

export async function _lmAddPage(): Promise<void> {
  const label = (await on._zvAskP('New page', '', { placeholder: 'What its tab says', ok: 'Add', required: true }))?.trim();
  const state = _layoutMgrState;
  if (!label || !state) return;
  const id = `pg_${Date.now().toString(36)}`;
  _lmEnsurePages(state.layout).push({ id, label });
  state.activePage = id;
  changed();
}

export async function _lmRenamePage(): Promise<void> {
  const state = _layoutMgrState;
  const page = state && _lmEnsurePages(state.layout).find(({ id }) => id === state.activePage);
  if (!page) return;
  const label = (await on._zvAskP('Rename page', page.label, { ok: 'Rename', required: true }))?.trim();
  if (!label) return;
  page.label = label;
  changed();
}

/** Removes the page that shows; its cards move below those of the first one. */
export function _lmRemovePage(): void {
  const state = _layoutMgrState;
  if (!state) return;
  const pages = _lmEnsurePages(state.layout);
  const at = pages.findIndex(({ id }) => id === state.activePage);
  if (pages.length < 2 || at < 0) return;
  pages.splice(at, 1);
  const home = pages[0]?.id ?? '';
  for (const card of cardsOf(state.layout)) {
    card.alsoPages = card.alsoPages?.filter((id) => id !== state.activePage);
    if (card.page === state.activePage) Object.assign(card, { page: home, x: 0, y: 0 });
  }
  state.activePage = home;
  changed();
}
