import { ask } from '#core/page/ask.ts';
import { call, checked, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import { isBuiltIn } from '../../shared/built-in-types.ts';
import { CUSTOM_LISTS } from '../../shared/column-registry.ts';
import { labelOf } from '../../shared/columns.ts';
import { fieldKey, plainField } from '../../shared/field-key.ts';
import { addTypeField, saveTypeFields } from '../../shared/type-routes.ts';
import { _fmRegister, type FieldType } from '../fields/registered.ts';
import { _edtDefByType, listLabel } from '../types.ts';

interface CardFields {
  type: string;
  fields: string[];
  hidden: Set<string>;
  /** Those that only the open record has, and its type doesn't. */
  recordOnly: string[];
}
export let _ceFieldsState: CardFields = { type: '', fields: [], hidden: new Set(), recordOnly: [] };

function fieldHtml(key: string): Html {
  const visible = !_ceFieldsState.hidden.has(key);
  return html`<li><label class="tick grow"><input type="checkbox" class="chk" ${visible && 'checked'} onchange="${call('_ceFieldsShow', key, checked)}" /><span class="cut">${labelOf(key)}</span></label></li>`;
}

/** Draws the fields of the open dialog anew. */
export function _ceFieldsRender(): void {
  const list = document.getElementById('ceFieldsList');
  if (list) list.innerHTML = html`${[..._ceFieldsState.fields, ..._ceFieldsState.recordOnly].map(fieldHtml)}`.text;
}

/** Lets the user add fields to a record type and choose those that its records' cards show. */
export function _ceDvManageFields(state: CardFields): void {
  _ceFieldsState = state;
  const add = button({ label: 'Add', small: true, press: call('_ceFieldsAdd') });
  openDialog({
    id: 'ceFieldsModal',
    title: `Fields of ${listLabel(state.type)}`,
    width: 420,
    body: html`${field({ label: 'New field', bare: true, end: add, more: { id: 'ceFieldsNew', placeholder: 'New field', onkeydown: call('_ceFieldsKey', event) } })}
      <ul id="ceFieldsList" class="column-list" aria-label="Fields that the card shows"></ul>`,
    actions: button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
  });
  _ceFieldsRender();
}

/** Enter adds the field; the dialog, a form itself, stays open. */
export function _ceFieldsKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  void _ceFieldsAdd();
}

export async function _ceFieldsShow(field: string, visible: boolean): Promise<void> {
  if (visible) _ceFieldsState.hidden.delete(field);
  else _ceFieldsState.hidden.add(field);
  await _ceFieldsSave();
}

/** Adds one field alone, for another window or an import may have added some since the dialog was opened; gives why that fails. */
async function register(type: string, field: string): Promise<string> {
  if (Object.hasOwn(CUSTOM_LISTS, type)) return _fmRegister(type as FieldType, field);
  const answer = await ask(addTypeField, { type, field });
  return answer.ok ? '' : answer.error || 'unknown';
}

export async function _ceFieldsAdd(): Promise<void> {
  const input = document.querySelector<HTMLInputElement>('#ceFieldsNew');
  const name = fieldKey(input?.value ?? '');
  if (!input || !name) return;
  const { type, fields, recordOnly } = _ceFieldsState;
  const same = [...fields, ...recordOnly].find((field) => plainField(field) === plainField(name));
  if (same)
    return void showToast({
      kind: 'info',
      title: 'That field is already here',
      msg: `It is listed as ${labelOf(same)}. Make it Visible in this list to show it.`,
    });
  const failed = await register(type, name);
  if (failed) return void showToast({ kind: 'error', title: `Save failed: ${failed}` });
  fields.push(name);
  input.value = '';
  _ceFieldsRender();
  await _ceFieldsSave();
}

/** What the cards of built-in types leave out is kept in the configuration, by type; a failure costs that alone. */
async function saveHidden(type: string, hidden: string[]): Promise<void> {
  const config = await ask(readConfig, {});
  if ('ok' in config) return;
  const hiddenCardFields = { ...config.hiddenCardFields, [type]: hidden };
  await ask(writeConfig, { hiddenCardFields });
  on._hiddenCardFields = { ...on._hiddenCardFields, [type]: hidden };
}

/** Saves what the dialog shows in both places that cards read. */
export async function _ceFieldsSave(): Promise<void> {
  const { type, hidden } = _ceFieldsState;
  await saveHidden(type, [...hidden]);
  // These have no definition that could be changed.
  if (isBuiltIn(type)) return void (await on._entityDetailRefresh());
  const answer = await ask(saveTypeFields, { type, hiddenFields: [...hidden] });
  if (!answer.ok) return void showToast({ kind: 'error', title: `Save failed: ${answer.error || 'unknown'}` });
  _edtDefByType[type] = answer.typeDef;
  await on._entityDetailRefresh();
}
