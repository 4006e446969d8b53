import { ask } from '#core/page/ask.ts';
import { changedById } from '#core/page/changed-fields.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, field, select, textArea } from '#core/page/kit.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { textOf, type Note } from '../../shared/note.ts';
import { editNote, undoNoteEdit } from '../../shared/note-routes.ts';
import { _noteTs } from '../../shared/row.ts';
import { noteTypes } from '../window/composer.ts';
import { _ceNotesCache, updateCached } from './cache.ts';
import { redrawDetail } from './detail.ts';

/**
 * What was typed over a note and is not saved yet, by note, and what the note said before: whoever leaves the record finds it
 * when they edit again.
 */
const unsaved = new Map<string, { typed: string; over: string }>();

export function _zvNoteEditOpen(id: string): void {
  const note = _ceNotesCache[id];
  const place = document.getElementById(`ntdet_${id}`);
  if (!note || !place) return;
  const text = textOf(note);
  place.innerHTML = html`
    ${textArea({ label: 'Text', bare: true, value: text, rows: Math.min(16, Math.max(4, text.split('\n').length + 1)), more: { id: `ntEditTxt_${id}` } })}
    ${select({ label: 'Type', value: note.noteType ?? 'note', choices: noteTypes(), more: { id: `ntEditType_${id}` } })}
    ${field({ label: 'Date', type: 'date', value: _noteTs(note) ? localDay(new Date(_noteTs(note))) : '', more: { id: `ntEditDate_${id}` } })}
    <div class="note-ways">
      ${checkbox({ label: 'Transcript', checked: note.isTranscript === true, more: { id: `ntEditTr_${id}` } })}
      <span class="grow" id="ntEditMsg_${id}" role="status"></span>
      ${button({ label: 'Cancel', small: true, press: call('_zvNoteEditCancel', id) })}
      ${button({ label: 'Save', small: true, kind: 'primary', press: call('_zvNoteEditSave', id, element) })}
    </div>`.text;
  place.classList.add('editing');
  const box = document.getElementById(`ntEditTxt_${id}`) as HTMLTextAreaElement;
  box.addEventListener('input', () => unsaved.set(id, { typed: box.value, over: unsaved.get(id)?.over ?? text }));
  const typed = unsaved.get(id)?.typed;
  if (typed !== undefined && typed !== text) {
    box.value = typed;
    document.getElementById(`ntEditMsg_${id}`)!.textContent = 'Your change is not saved yet.';
  }
  box.focus();
  box.setSelectionRange(box.value.length, box.value.length);
}

/** Shows the note as it is read; what changed in the history meanwhile follows. */
export function _zvNoteEditCancel(id: string): void {
  leaveForm(id);
  void on._zvCardRefresh(['notes']);
}

function leaveForm(id: string): void {
  unsaved.delete(id);
  const note = _ceNotesCache[id];
  if (note) redrawDetail(note);
  document.querySelector<HTMLElement>(`[aria-controls="${CSS.escape(`ntdet_${id}`)}"]`)?.focus({ preventScroll: true });
}

function say(id: string, wrong: string): void {
  const line = document.getElementById(`ntEditMsg_${id}`);
  if (line) line.innerHTML = html`<span class="late">${wrong}</span>`.text;
}

/** So much of what somebody else wrote is shown beside the buttons. */
const mostTold = 300;

export async function _zvNoteEditSave(id: string, save: HTMLButtonElement): Promise<void> {
  const [box, transcript] = ['Txt', 'Tr'].map((part) => document.getElementById(`ntEdit${part}_${id}`) as HTMLInputElement);
  if (!box?.value.trim() || !transcript) return say(id, 'A note cannot be emptied — use Delete.');
  const edit = {
    ...changedById({ noteType: `ntEditType_${id}`, date: `ntEditDate_${id}` }),
    ...(box.value !== box.defaultValue && { text: box.value }),
    ...(transcript.checked !== transcript.defaultChecked && { isTranscript: transcript.checked }),
  };
  save.disabled = true;
  save.textContent = 'Saving…';
  const answer = await ask(editNote, { id, ...edit, was: unsaved.get(id)?.over ?? box.defaultValue });
  if (!answer.ok) {
    save.disabled = false;
    save.textContent = 'Save';
    if (!('text' in answer)) return say(id, answer.error || 'Could not save');
    unsaved.set(id, { typed: box.value, over: answer.text });
    const now = answer.text.length > mostTold ? `${answer.text.slice(0, mostTold)}…` : answer.text;
    return say(id, `${answer.error} It says now: “${now}” Save again to put yours in its place.`);
  }
  const { canUndo, date, editedAt, noteType } = answer.note;
  const changed = {
    ...withText(id, answer.note.text),
    noteType,
    isTranscript: answer.note.isTranscript || undefined,
    ...(date && { date }),
    editedAt,
  };
  updateCached(id, changed as Partial<Note>);
  const msg = canUndo ? 'The previous wording is kept — Undo edit is on the note.' : undefined;
  on.showToast({ kind: 'success', title: 'Note updated', msg });
  if (edit.text !== undefined) void on._shareCorrected(id);
  leaveForm(id);
  await on._zvCardRefresh(['notes']);
}

/** Some notes keep their text under an older name too. */
function withText(id: string, text = ''): Partial<Note> {
  return { text, ...(_ceNotesCache[id]?.content !== undefined && { content: text }) };
}

export async function _zvNoteEditUndo(id: string): Promise<void> {
  const answer = await ask(undoNoteEdit, { id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not undo', msg: answer.error });
  updateCached(id, { ...withText(id, answer.note.text), previousText: undefined } as object);
  on.showToast({ kind: 'success', title: 'Previous wording restored' });
  void on._shareCorrected(id);
  await on._zvCardRefresh(['notes']);
}
