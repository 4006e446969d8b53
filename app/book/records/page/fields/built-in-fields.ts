import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { capital } from '#core/shared/capital.ts';
import { COMPANY_CORE_FIELDS } from '#book/companies/shared/core-fields.ts';
import { CONTACT_CORE_FIELDS } from '#book/contacts/shared/core-fields.ts';
import { customColumns, saveCustomColumns } from '../../shared/column-routes.ts';
import { labelOf, SHOWN_AT_FIRST } from '../../shared/columns.ts';
import { plainField } from '../../shared/field-key.ts';
import { _fmDeleted, _fmFields, type FieldType, FM_TYPES, hasUnsaved, isProtected, readRegistered, withNews } from './registered.ts';

export let _fmShowDeleted = false;

/** The part of an element's id that names the type. */
export function _fmCap(type: string): string {
  return `fm${capital(type)}`;
}

function find(type: string, part: string): HTMLElement | null {
  return document.getElementById(_fmCap(type) + part);
}

export function fieldRow(field: string, action: Html, classes = ''): Html {
  return html`<div class="fact-row ${classes}"><span class="cut grow" title="${field}">${labelOf(field)}</span>${action}</div>`;
}

export function _renderFmList(type: FieldType): void {
  const place = find(type, 'List');
  const rows = (_fmFields[type] ?? []).map((field, at) =>
    fieldRow(field, iconButton({ label: 'Delete', icon: 'trash', small: true, press: call('fmRemove', type, at) })),
  );
  if (place) place.innerHTML = html`${rows.length ? rows : html`<p class="fact-row muted">No custom fields yet</p>`}`.text;
}

export function _renderFmDeletedList(type: FieldType): void {
  const [place, wrap] = [find(type, 'DeletedList'), find(type, 'DeletedWrap')];
  const deleted = _fmDeleted[type] ?? [];
  const restore = (at: number): Html =>
    button({ label: 'Restore', small: true, press: call('fmRestore', type, at), more: { title: 'Restore field' } });
  if (place) place.innerHTML = html`${deleted.map((field, at) => fieldRow(field, restore(at), 'gone'))}`.text;
  if (wrap) wrap.hidden = !_fmShowDeleted || !deleted.length;
}

/** The button that shows removed fields is there as long as there are any; beside it stands whether anything waits to be saved. */
function drawDeleted(): void {
  FM_TYPES.forEach(_renderFmDeletedList);
  const unsaved = document.getElementById('fmUnsaved');
  if (unsaved) unsaved.hidden = !hasUnsaved();
  const toggle = document.getElementById('fmShowDeletedBtn');
  if (!toggle) return;
  toggle.hidden = !FM_TYPES.some((type) => _fmDeleted[type]?.length);
  toggle.textContent = _fmShowDeleted ? 'Hide deleted' : 'Show deleted';
}

export function drawBuiltIn(): void {
  FM_TYPES.forEach(_renderFmList);
  drawDeleted();
}

export function _fmToggleDeleted(): void {
  _fmShowDeleted = !_fmShowDeleted;
  drawDeleted();
}

function move(field: string, from: string[] = [], to: string[] = []): [from: string[], to: string[]] {
  return [from.filter((one) => one !== field), [...new Set([...to, field])]];
}

export async function fmRemove(type: FieldType, index: number): Promise<void> {
  const field = _fmFields[type]?.[index];
  if (field === undefined) return;
  const lines = [`Are you 100% sure you want to delete "${field}"?`, 'It will be moved to the deleted list where you can restore it.'];
  if (!(await showConfirm('Wait... Really?', lines, 'Yes, delete it'))) return;
  [_fmFields[type], _fmDeleted[type]] = move(field, _fmFields[type], _fmDeleted[type]);
  _fmShowDeleted = true;
  _renderFmList(type);
  drawDeleted();
}

export function fmRestore(type: FieldType, index: number): void {
  const field = _fmDeleted[type]?.[index];
  if (field === undefined) return;
  [_fmDeleted[type], _fmFields[type]] = move(field, _fmDeleted[type], _fmFields[type]);
  _renderFmList(type);
  drawDeleted();
}

const ownFields: { readonly [Type in FieldType]?: readonly { key: string; label: string }[] } = {
  company: COMPANY_CORE_FIELDS,
  contact: CONTACT_CORE_FIELDS,
};

/** Whether people see a field of this name on every record of the type: a second one would stand empty beside it. */
function isOwnField(type: FieldType, name: string): boolean {
  const fields = ownFields[type] ?? (SHOWN_AT_FIRST[type] ?? []).map((key) => ({ key, label: labelOf(key) }));
  return fields.some(({ key, label }) => [key, label].some((one) => plainField(one) === plainField(name)));
}

export function fmAddField(type: FieldType): void {
  const input = find(type, 'New') as HTMLInputElement | null;
  const typed = input?.value.trim();
  if (!input || !typed) return;
  if (isProtected(typed)) return alert(`"${typed}" is a system ID field and cannot be added as a custom field.`);
  // Records are read without regard to case: "hat" and "Hat" would show the same values.
  const known = [...(_fmFields[type] ?? []), ...(_fmDeleted[type] ?? [])];
  const same = known.find((one) => one.toLowerCase() === typed.toLowerCase());
  if (!same && isOwnField(type, typed)) return void showToast({ kind: 'error', title: `"${typed}" already exists on ${type}` });
  const field = same ?? typed;
  [_fmDeleted[type], _fmFields[type]] = move(field, _fmDeleted[type], _fmFields[type]);
  _renderFmList(type);
  drawDeleted();
  input.value = '';
}

/** Stores the lists of all built-in types, after asking. */
export async function fmSave(): Promise<void> {
  const lines = [
    'This will update the available custom fields for all entity types.',
    "Deleted fields won't appear in edit mode but data is preserved.",
  ];
  if (!(await showConfirm('Save field changes?', lines, 'Save fields'))) return;
  const now = await ask(customColumns, {});
  const answer = now.ok ? await ask(saveCustomColumns, { replace: true, ...withNews(now) }) : now;
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save the fields', msg: answer.error });
  await readRegistered();
  drawBuiltIn();
  const mark = document.getElementById('fmSaveStatus');
  if (!mark) return;
  mark.hidden = false;
  setTimeout(() => (mark.hidden = true), 2000);
}
