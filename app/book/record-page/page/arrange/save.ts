import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { baseScope } from '../layout/scope.ts';

type SaveState = '' | 'saving' | 'saved' | 'failed';
let state: SaveState = '';
let clearing: ReturnType<typeof setTimeout> | undefined;
let saves = 0;

/** The last edit is on screen alone. */
export function isUnsaved(): boolean {
  return state === 'failed';
}

/** What became of the last edit of the layout, beside the page's title row. */
export function saveNote(): Html {
  if (state === 'saving') return html`<span class="muted">Saving…</span>`;
  if (state === 'saved') return html`✓ Saved`;
  return state === 'failed'
    ? button({ label: 'Save failed — retry', kind: 'danger', small: true, press: call('_edSaveLayoutNow') })
    : html``;
}

function note(next: SaveState): void {
  clearTimeout(clearing);
  state = next;
  const badge = document.getElementById('edEditState');
  if (badge) badge.innerHTML = saveNote().text;
  if (next === 'saved') clearing = setTimeout(() => note(''), 4000);
}

/**
 * Saves the layout of the open page as it is now; true when it is stored. Never fails: the page's badge tells how the last save
 * went, of a `quiet` one only that it failed.
 */
export async function _edSaveLayoutNow(quiet = false): Promise<boolean> {
  const page = on._entityDetailState;
  if (!page?.layout) return false;
  clearTimeout(on._edLayoutSaveTimer);
  on._edLayoutSaveTimer = undefined;
  on._edLayoutDirty = false;
  // It speaks for an edit that is still on its way.
  const done = quiet && state !== 'saving' ? '' : 'saved';
  note(done && 'saving');
  const own = (saves += 1);
  const tell = (how: SaveState): void => void (own === saves && note(how));
  try {
    await on.saveEntityLayout(page.type, page.layout, page.scope || baseScope);
    tell(done);
    return true;
  } catch (error) {
    console.warn('[layout] not saved:', error);
    tell('failed');
    return false;
  }
}

/** Stores the first cells that cards got while the page was drawn, so that they stay there. That is no doing of the user's. */
export function _edPersistPlacementIfDirty(): void {
  if (on._edLayoutDirty && on._entityDetailState?.layout) void on._edSaveLayoutNow(true);
}
