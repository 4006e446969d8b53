import { ask } from '#core/page/ask.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Done } from '../../shared/record-routes.ts';
import { saveType, typeList } from '../../shared/type-routes.ts';
import { _edtDef, readTypes } from '../types.ts';
import { _etRenderList } from './list.ts';
import { _loadCustomEntityNav } from './nav.ts';
import { _ET_PRESETS, type Preset } from '../../shared/type-presets.ts';

function enable({
  type,
  label,
  labelSingular,
  icon,
  description,
  fields,
  fieldTypes,
  capabilities = ['ai_insights', 'notes', 'documents'],
}: Preset): Promise<Done | Refused> {
  return ask(saveType, { type: tableName(type), label, labelSingular, icon, description, fields: [...fields], fieldTypes, capabilities });
}

/** Switches a type on that the menu offers and nobody has used yet, so that its records have fields. */
export async function readyPreset(type: string): Promise<void> {
  const preset = _ET_PRESETS.find((one) => one.type === type);
  if (preset && !_edtDef(type) && (await enable(preset)).ok) await readTypes();
}

export async function _etEnablePreset(type: string, pressed?: HTMLButtonElement): Promise<void> {
  const preset = _ET_PRESETS.find((one) => one.type === type);
  if (!preset) return;
  const control = pressed ?? document.querySelector<HTMLButtonElement>(`[data-preset="${CSS.escape(type)}"]`);
  const show = (text: string, disabled: boolean): void => void (control && Object.assign(control, { textContent: text, disabled }));
  show('Enabling…', true);
  const answer = await enable(preset);
  if (!answer.ok) {
    show('+ Enable', false);
    return void showToast({ kind: 'error', title: 'Could not enable', msg: answer.error || 'unknown error' });
  }
  showToast({ kind: 'success', title: `Enabled “${preset.label}”`, msg: 'Added to your sidebar.' });
  await Promise.all([_etRenderList(), _loadCustomEntityNav()]);
}

/** A pack that was installed stays so, whatever becomes of the types it would like beside its own. */
export async function _etEnablePackPresets(keys?: readonly string[] | null): Promise<string[]> {
  if (!keys?.length) return [];
  const answer = await ask(typeList, {});
  const registered = answer.ok ? answer.types : {};
  const added: string[] = [];
  for (const key of keys) {
    const preset = _ET_PRESETS.find(({ type }) => type === key);
    if (preset && !Object.hasOwn(registered, key) && (await enable(preset)).ok) added.push(preset.label || key);
  }
  return added;
}
