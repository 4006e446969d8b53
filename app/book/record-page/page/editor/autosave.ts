import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { baseScope } from '../layout/scope.ts';
import { _layoutMgrState, type EditorState } from './state.ts';

const notes = {
  saving: html`<span class="muted">Saving…</span>`,
  saved: html`<span class="ok">✓ Saved</span>`,
};
let timer: ReturnType<typeof setTimeout> | undefined;

function note(content: Html): void {
  const badge = document.getElementById('lmSaveState');
  if (badge) badge.innerHTML = content.text;
}

/** Stores the editor's layout as it is now; false when it could not be, which the badge says. */
export async function saveEdited(state: EditorState | null = _layoutMgrState): Promise<boolean> {
  clearTimeout(timer);
  timer = undefined;
  if (!state) return true;
  note(notes.saving);
  try {
    await on.saveEntityLayout(state.type, state.layout, state.scope || baseScope);
    state.unsaved = timer !== undefined;
    note(notes.saved);
    return true;
  } catch (error) {
    console.warn('[layout] not saved:', error);
    note(button({ label: 'Save failed — retry', kind: 'danger', small: true, press: call('_lmAutoSave') }));
    return false;
  }
}

/** Stores the editor's layout once its changes pause. */
export function _lmAutoSave(): void {
  if (!_layoutMgrState) return;
  clearTimeout(timer);
  _layoutMgrState.unsaved = true;
  note(notes.saving);
  timer = setTimeout(() => void saveEdited(), 350);
}
