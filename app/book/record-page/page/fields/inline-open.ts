import { isAdrift } from '#core/page/focus-again.ts';
import { on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { _edtIsMulti } from '#book/records/shared/long-text.ts';
import { isRefType } from '#book/records/shared/ref-routes.ts';
import { fieldLabel } from '../core/core-types.ts';
import { choicesOf } from '../../shared/field-choices.ts';
import { controlIn, type InlineEdit, refusedText } from './inline-edit.ts';
import { asStored } from './stored.ts';

const isOwner = (field: string): boolean => /^(account)?owner$/i.test(field);
const yesNo: { readonly [value: string]: string } = { true: 'Yes', false: 'No' };

function control({ type, field, raw }: InlineEdit, drawnAs: string): Html {
  const value = String(raw ?? '');
  const label = fieldLabel(type, field);
  const own = { class: 'inline-edit', 'aria-label': label };
  const isYesNo = typeof on._entityDetailState?.record[field] === 'boolean';
  const choices = isYesNo ? ['true', 'false'] : choicesOf(type, field, value, on._fmChoicesOf(type, field));
  if (choices)
    return html`<select${attributes(own)}>${choices.map((one) => html`<option${attributes({ value: one, selected: one === value })}>${isYesNo ? yesNo[one] : one || 'None'}</option>`)}</select>`;
  if (_edtIsMulti(field, value)) return html`<textarea${attributes({ ...own, rows: 5 })}>${value}</textarea>`;
  const isDay = drawnAs === 'date' && /^(\d{4}-\d\d-\d\d)?$/.test(value);
  const typed = { ...own, value, placeholder: label, type: isDay ? 'date' : 'text', autocomplete: 'off' };
  if (isOwner(field)) return html`<input${attributes({ ...typed, list: 'ownerNames' })} /><datalist id="ownerNames"></datalist>`;
  return html`<input${attributes({ ...typed, ...on._fmLabelInput(type, field) })} />`;
}

/** Puts what was typed in the form in which its field is stored; an untouched value stays as it is. */
function tidy({ cell, raw, type, field }: InlineEdit, drawnAs: string): void {
  const typed = controlIn(cell);
  if (typed && !typed.validity.badInput && typed.value !== String(raw ?? ''))
    typed.value = String(asStored(type, field, drawnAs, typed.value));
}

/** Who changed a field by the keyboard stands on its pencil again, unless they have gone on meanwhile. */
function focusPencil({ cell, field }: InlineEdit): void {
  const now = cell.isConnected ? cell : document.querySelector(`.card dd[data-fk="${CSS.escape(field)}"]`);
  if (isAdrift() || now?.contains(document.activeElement)) now?.querySelector<HTMLElement>('.tools > :last-child')?.focus();
}

/** The keys of an open editor are its own: no shortcut of the page hears them. */
function watch(edit: InlineEdit, drawnAs: string): void {
  const typed = controlIn(edit.cell);
  const finish = (back = false): void => {
    if (on._zvInlineActive !== edit) return;
    tidy(edit, drawnAs);
    void on._zvInlineCommit().then(() => back && focusPencil(edit));
  };
  typed?.addEventListener('keydown', (press) => {
    const { key, ctrlKey, metaKey } = press as KeyboardEvent;
    press.stopPropagation();
    if (key === 'Escape') typed.value = String(edit.raw ?? '');
    else if (key !== 'Enter' || (typed instanceof HTMLTextAreaElement && !ctrlKey && !metaKey)) return;
    press.preventDefault();
    // Of a day that is half typed the browser says what is missing.
    if (typed.reportValidity()) finish(true);
  });
  if (typed instanceof HTMLSelectElement) typed.addEventListener('change', () => finish(true));
  // A redraw of the page takes the focus for a moment and gives it back.
  typed?.addEventListener('blur', () => queueMicrotask(() => document.activeElement !== typed && finish()));
}

/** Opens the field whose value was pressed, to be changed where it stands. Links in it still lead where they lead. */
export function _zvInlineOpen(press: Event): void {
  const cell = press.currentTarget as HTMLElement;
  const state = on._entityDetailState;
  const { fk: field = '', ftype: drawnAs = '', fraw: raw = '' } = cell.dataset;
  const pressedOther = (press.target as Element).closest('a, input, select, textarea, [data-own]');
  if (!state || pressedOther || !getSelection()?.isCollapsed) return;
  void on._zvInlineCommit();
  if (isRefType(drawnAs)) return on._refPick(state.type, state.id, field, drawnAs, raw);
  const edit: InlineEdit = { cell, raw, html: cell.innerHTML, type: state.type, id: state.id, field };
  on._zvInlineActive = edit;
  cell.innerHTML = control(edit, drawnAs).text;
  watch(edit, drawnAs);
  if (isOwner(field)) void on._fillOwnerDatalist();
  const typed = controlIn(cell);
  if (typed && !(typed instanceof HTMLSelectElement)) typed.value = refusedText(edit) ?? typed.value;
  typed?.focus();
  if (typed instanceof HTMLInputElement && typed.type === 'text') typed.select();
}
