import { ask } from '#core/page/ask.ts';
import { meantFor } from '#core/page/meant-for.ts';
import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { closesDeal, isClosing, OPP_STAGES, staysClosed } from '#book/deals/shared/stages.ts';
import { isTableName } from '#core/shared/records.ts';
import { labelOf } from '../../shared/columns.ts';
import { saveField } from '../../shared/record-routes.ts';
import { isRefType } from '../../shared/ref-routes.ts';
import { rawText } from '../cells/cell.ts';
import { emptyMark } from '../cells/marks.ts';
import { _entityRenderOpts, _entityRows, idOf } from '../grid/state.ts';
import { viewOf } from '../grid/views.ts';
import { _fmChoicesOf } from '../fields/declared.ts';
import { _fmLabelInput } from '../fields/labels.ts';
import { _edtDef } from '../types.ts';
import { contactStatuses } from './contact-status.ts';
import { _updateLocalRecord, showLocally } from './local-record.ts';

/** The one cell of the page that is being edited, and what it was before. */
export interface CellEdit {
  cell: HTMLElement;
  type: string;
  entityId: string;
  field: string;
  html: string;
  raw: string;
}
export let _activeCellEdit: CellEdit | null = null;

/** The words that a field chooses from. */
export function choicesOf({ type, field }: Pick<CellEdit, 'type' | 'field'>): readonly string[] | undefined {
  if (type === 'contact' && field === 'status') return contactStatuses;
  return type === 'opportunity' && field === 'stage' ? OPP_STAGES : _fmChoicesOf(type, field);
}

/** A word that the list doesn't know stays a choice, so that looking at it changes nothing. */
function choiceEditor(field: string, raw: string, known: readonly string[]): Html {
  const choices = known.includes(raw) ? known : [raw, ...known];
  return html`<select class="cell-edit" aria-label="${labelOf(field)}">${choices.map((value) => html`<option${attributes({ value, selected: value === raw })}>${value || '(none)'}</option>`)}</select>`;
}

function textEditor({ type, field, raw }: CellEdit): Html {
  const own = { class: 'cell-edit', 'aria-label': labelOf(field), autocomplete: 'off' };
  // An input would drop the breaks of a text, and save it so when it is left.
  return raw.includes('\n')
    ? html`<textarea${attributes(own)}>${raw}</textarea>`
    : html`<input${attributes({ ...own, ..._fmLabelInput(type, field), value: raw })} />`;
}

/** The keys of an open editor are its own: no shortcut of the grid hears them. */
function watch(editor: HTMLElement, edit: CellEdit): void {
  const choice = editor instanceof HTMLSelectElement;
  const backToRows = (): void => edit.cell.closest<HTMLElement>('[role=grid]')?.focus({ preventScroll: true });
  editor.addEventListener('keydown', (press: KeyboardEvent) => {
    press.stopPropagation();
    // In the open list Enter chooses, and the choice is saved as it changes.
    const isNewLine = press.shiftKey && press.target instanceof HTMLTextAreaElement;
    const commits =
      !(press.target instanceof HTMLOptionElement) && ((press.key === 'Enter' && !isNewLine) || (press.key === 'Tab' && !choice));
    if (press.key === 'Escape') _cancelCellEdit();
    else if (commits) void _commitCellEdit();
    else return;
    press.preventDefault();
    backToRows();
  });
  for (const kind of ['click', 'mousedown', 'pointerdown'] as const) editor.addEventListener(kind, (press) => press.stopPropagation());
  if (choice) {
    editor.addEventListener('change', () => {
      void _commitCellEdit();
      backToRows();
    });
  } else editor.addEventListener('blur', () => void (_activeCellEdit === edit && _commitCellEdit()));
}

/** Opens the editor in a cell, or the search for the record that it names; an editor that is open elsewhere is saved first. */
export function editCell(cell: HTMLElement, type: string, entityId: string, field: string = cell.dataset['field'] ?? ''): void {
  if (_activeCellEdit?.cell === cell) return;
  void _commitCellEdit(true);
  const raw = cell.dataset['raw'] ?? cell.textContent.trim();
  const kind = _edtDef(type)?.fieldTypes?.[field];
  if (kind && isRefType(kind)) return on._refPick(type, entityId, field, kind, raw);
  if (type === 'opportunity' && field === 'stage' && isClosing(raw))
    return void showToast({ kind: 'info', title: 'Locked', msg: staysClosed({ stage: raw }) });
  const edit: CellEdit = { cell, type, entityId, field, html: cell.innerHTML, raw };
  _activeCellEdit = edit;
  cell.classList.add('is-edit');
  const choices = choicesOf(edit);
  cell.innerHTML = (choices ? choiceEditor(field, raw, choices) : textEditor(edit)).text;
  const editor = cell.querySelector<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>('.cell-edit');
  if (!editor) return;
  watch(editor, edit);
  editor.focus({ preventScroll: true });
  if (!(editor instanceof HTMLSelectElement)) editor.select();
  else if (navigator.userActivation.isActive) editor.showPicker();
}

export function _cellEdit(press: Event, type: string, entityId: string, field: string): void {
  press.stopPropagation();
  const cell = (press.currentTarget ?? press.target) as HTMLElement;
  editCell(cell.closest('td') ?? cell, type, entityId, field);
}

function end({ cell }: CellEdit): void {
  _activeCellEdit = null;
  cell.classList.remove('is-edit');
}

/** The cell as it stands now: a press on another row draws the rows anew, while this one is being saved. */
function cellNow({ cell, type, entityId, field }: CellEdit): HTMLElement {
  const place = `.body-row[data-id="${CSS.escape(entityId)}"] td[data-field="${CSS.escape(field)}"]`;
  return (!cell.isConnected && viewOf(type)?.container.querySelector<HTMLElement>(place)) || cell;
}

/** The cell as its column writes what the list holds of it now. */
function writtenNow({ type, entityId, field }: CellEdit): Pick<CellEdit, 'html' | 'raw'> | undefined {
  const column = viewOf(type)?.columns.find(({ key }) => key === field);
  const row = _entityRows[type]?.find((one) => idOf(one, _entityRenderOpts[type]?.idField) === entityId);
  return column && row && { html: html`${column.write(row)}`.text, raw: rawText(row, field) };
}

function restore(edit: CellEdit): void {
  const now = writtenNow(edit);
  // Somebody else may have changed the value while the editor stood open.
  const { html: before, raw } = now && now.raw !== edit.raw ? now : edit;
  const cell = cellNow(edit);
  // Opened again meanwhile, it goes back once that edit is cancelled.
  if (_activeCellEdit?.cell === cell) return void Object.assign(_activeCellEdit, { html: before, raw });
  cell.innerHTML = before;
  cell.dataset['raw'] = raw;
}

/** Plays once more where it still runs. */
function flash(cell: HTMLElement, kind: 'saved' | 'failed', ms: number): void {
  cell.classList.remove('saved', 'failed');
  void cell.offsetWidth;
  cell.classList.add(kind);
  setTimeout(() => cell.classList.remove(kind), ms);
}

async function save({ type, entityId, field }: CellEdit, value: string): Promise<{ error: string } | { id: string; stored: unknown }> {
  if (!isTableName(type)) return { error: 'Save failed' };
  const target = await meantFor(type, entityId, { [field]: value });
  if ('error' in target) return target;
  const { id } = target;
  const answer = await ask(saveField, { entityType: type, entityId: id, field, value });
  return answer.ok ? { id, stored: answer.value ?? value } : { error: answer.error || 'Save failed' };
}

/** Writes a saved cell as its column writes all of them: `12.5k` has become $12,500. */
function writeStored(edit: CellEdit, stored: unknown): void {
  const { type, entityId, field } = edit;
  const cell = cellNow(edit);
  _updateLocalRecord(type, entityId, field, stored);
  const now = writtenNow(edit);
  // An emptied cell keeps the mark that says so.
  if (!now || stored === '' || _activeCellEdit?.cell === cell) return;
  cell.innerHTML = now.html;
  cell.dataset['raw'] = now.raw;
}

/** Closes the open editor and saves what changed; the cell shows it at once, and goes back where it can't be saved. */
export async function _commitCellEdit(silent = false): Promise<void> {
  const edit = _activeCellEdit;
  if (!edit) return;
  const { cell, raw, type, entityId, field } = edit;
  const value = cell.querySelector<HTMLInputElement | HTMLSelectElement>('.cell-edit')?.value ?? raw;
  end(edit);
  if (value === raw) return restore(edit);
  if (closesDeal(type, field, raw, value)) {
    restore(edit);
    if (await on._oppMove(entityId, value)) writeStored(edit, value);
    return;
  }
  cell.innerHTML = value ? html`${value}`.text : emptyMark.text;
  cell.dataset['raw'] = value;
  const takeBack = showLocally(type, entityId, field, value);
  const saved = await save(edit, value);
  if ('id' in saved && saved.id === entityId) {
    writeStored(edit, saved.stored);
    return flash(cellNow(edit), 'saved', 800);
  }
  takeBack();
  restore(edit);
  if ('id' in saved) return void (await on._openEntityPage(type, saved.id));
  flash(cellNow(edit), 'failed', 1000);
  if (!silent) showToast({ kind: 'error', title: `Save failed: ${saved.error}` });
}

export function _cancelCellEdit(): void {
  const edit = _activeCellEdit;
  if (!edit) return;
  end(edit);
  restore(edit);
}

/** The rows of a list are drawn anew as it scrolls: what is typed in one is saved before. */
export function commitBeforeScroll(scrolled: Event): void {
  if (_activeCellEdit && (scrolled.target as Element).contains(_activeCellEdit.cell) && scrolled.target !== _activeCellEdit.cell) {
    if (!(scrolled.target as Element).matches('.cell-edit')) void _commitCellEdit();
  }
}
