import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { topmost } from '#core/page/kit/float.ts';
import { closeOrAsk } from '#core/page/questions.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _mentionClear } from '../mentions/lists.ts';
import { areSuggestionsOpen, hideSuggestions } from '../mentions/suggestions.ts';
import { _entitySaveNote, composer, type NoteTarget } from './composer.ts';
import { askWhere, drawFiling } from './filing.ts';

/** The user's own record that is on screen. */
function openRecord(): NoteTarget | null {
  const { type, id, record } = on._edOwnedTarget() ?? {};
  if (!type || !id || !record || !document.querySelector('#viewEntityDetail')?.checkVisibility()) return null;
  const label = displayName(type, record) || id;
  return { type, id, label, record };
}

/** Opens the note window from any page. Without a target the note goes on the record that is open, else the window asks. */
export function openNoteWindow(target?: Partial<NoteTarget>, noteType = 'note'): void {
  if (document.getElementById('zvNoteOv')) return void document.getElementById('entityNoteText')?.focus();
  const { type, id, label = id, record = {} } = target ?? {};
  on._zvNoteTgt = type && id ? { type, id, label: label ?? id, record } : openRecord();
  _mentionClear('entityNoteText');
  const opened = openDialog({
    id: 'zvNoteOv',
    title: noteType === 'call' ? 'Log a call' : 'New note',
    width: 560,
    body: [html`<div id="zvNoteFiling"></div>`, composer(noteType)],
    actions: [
      button({ label: 'Cancel', press: call('_zvNoteClose') }),
      button({ label: 'Save note', kind: 'primary', press: call('_zvNoteSave', element), more: { type: 'submit' } }),
    ],
    closed: () => document.removeEventListener('keydown', _zvNoteEsc, { capture: true }),
  });
  // Only a note that was saved closes the window.
  opened.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  drawFiling();
  document.getElementById('entityNoteText')?.focus();
  document.addEventListener('keydown', _zvNoteEsc, { capture: true });
}

export function _zvNoteClose(): void {
  document.querySelector<HTMLDialogElement>('#zvNoteOv')?.close();
}

/** Escape closes the window, and asks first when a note is written; while records to tag are offered it only puts those away. */
export function _zvNoteEsc(press: KeyboardEvent): void {
  if (press.key !== 'Escape' || topmost().id !== 'zvNoteOv' || document.querySelector('select:open')) return;
  press.preventDefault();
  press.stopPropagation();
  if (areSuggestionsOpen()) return hideSuggestions();
  const isWritten = Boolean(document.querySelector<HTMLTextAreaElement>('#entityNoteText')?.value.trim());
  void closeOrAsk(topmost() as HTMLDialogElement, isWritten);
}

export async function _zvNoteSave(save: HTMLButtonElement): Promise<void> {
  const box = document.getElementById('entityNoteText') as HTMLTextAreaElement | null;
  const target = on._zvNoteTgt;
  if (!box?.value.trim()) return box?.focus();
  if (!target) return askWhere();
  save.disabled = true;
  save.textContent = 'Saving…';
  try {
    await _entitySaveNote(target);
    _zvNoteClose();
    // Whoever is tagged on a deal joins it.
    const joined = target.type === 'opportunity' ? ['contacts', 'deal_people'] : [];
    if (on._entityDetailState) await on._zvCardRefresh(['notes', 'activities', ...joined]);
  } catch (error) {
    on.showToast({ kind: 'error', title: 'Could not save note', msg: (error as Error).message });
    save.disabled = false;
    save.textContent = 'Save note';
  }
}
