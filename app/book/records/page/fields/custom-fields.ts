import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { saveTypeFields, typeList } from '../../shared/type-routes.ts';
import { fieldRow } from './built-in-fields.ts';
import { fieldCard } from './card.ts';

/** The types that users, packs and imports brought, as the screen shows them. */
export let _fmCustomDefs: { [type: string]: TypeDefinition } = {};

/** The fields that can go: a record keeps its name. */
function removable(type: string): string[] {
  return (_fmCustomDefs[type]?.fields ?? []).filter((field) => field.toLowerCase() !== 'name');
}

function typeCard([type, { label = type }]: [string, TypeDefinition]): Html {
  const remove = (at: number): Html =>
    iconButton({ label: 'Remove', icon: 'trash', small: true, press: call('_fmCustomRemove', type, at) });
  const rows = removable(type).map((field, at) => fieldRow(field, remove(at)));
  return fieldCard({
    title: label,
    rows: html`${rows.length ? rows : html`<p class="fact-row muted">No fields but the name</p>`}`,
    inputId: `fmCE_${type}`,
    add: call('_fmCustomAdd', type),
  });
}

/** Reads the types anew and draws their fields. */
export async function _fmLoadCustomTypes(): Promise<void> {
  const place = document.getElementById('fmCustom');
  const answer = await ask(typeList, {});
  if (!place || !answer.ok) return;
  _fmCustomDefs = answer.types;
  const all = Object.entries(answer.types);
  place.innerHTML = html`${all.length ? all.map(typeCard) : html`<p class="hint">No types of your own yet.</p>`}`.text;
}

/** Stores a type's list of fields. Throws why that failed. */
export async function _fmCustomSave(type: string, fields: string[]): Promise<void> {
  const answer = await ask(saveTypeFields, { type: tableName(type), fields, hiddenFields: _fmCustomDefs[type]?.hiddenFields ?? [] });
  if (!answer.ok) throw new Error(answer.error || 'save failed');
}

/** Changes the fields as they are stored: an import or another window may have added some since they were drawn. */
async function change(type: string, edit: (fields: string[]) => string[], failed: string): Promise<boolean> {
  try {
    const now = await ask(typeList, {});
    if (!now.ok) throw new Error(now.error);
    _fmCustomDefs = now.types;
    await _fmCustomSave(type, edit(now.types[type]?.fields ?? []));
  } catch (error) {
    showToast({ kind: 'error', title: failed, msg: (error as Error).message });
    return false;
  }
  await _fmLoadCustomTypes();
  return true;
}

export async function _fmCustomAdd(type: string): Promise<void> {
  const input = document.getElementById(`fmCE_${type}`) as HTMLInputElement | null;
  const field = input?.value.trim();
  if (!field) return input?.focus();
  const fields = _fmCustomDefs[type]?.fields ?? [];
  if (fields.some((known) => known.toLowerCase() === field.toLowerCase())) {
    return void showToast({ kind: 'error', title: `"${field}" already exists on ${type}` });
  }
  if (!(await change(type, (stored) => [...stored, field], 'Could not add field'))) return;
  showToast({ kind: 'success', title: 'Field added', msg: `${field} → ${type}` });
  document.getElementById(`fmCE_${type}`)?.focus();
}

export async function _fmCustomRemove(type: string, index: number): Promise<void> {
  const field = removable(type)[index];
  if (field === undefined) return;
  const question = `Remove "${field}" from ${type}? Values already on records stay in the data; the field just stops rendering.`;
  if (!(await agree(question, 'Remove'))) return;
  await change(type, (stored) => stored.filter((one) => one !== field), 'Could not remove field');
}
