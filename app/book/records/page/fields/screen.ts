import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, partHead, tryAgain } from '#core/page/kit.ts';
import { displayName } from '../../shared/record-name.ts';
import { pluralLabel } from '../../shared/type-label.ts';
import { _fmCap, drawBuiltIn } from './built-in-fields.ts';
import { addByEnter, fieldCard } from './card.ts';
import { _fmLoadCustomTypes } from './custom-fields.ts';
import { renderHiddenFieldsList } from './hidden-fields.ts';
import { type FieldType, FM_TYPES, readRegistered } from './registered.ts';

function typeCard(type: FieldType): Html {
  const id = _fmCap(type);
  const deleted = html`<div id="${id}DeletedWrap" hidden><div id="${id}DeletedList"></div></div>`;
  return fieldCard({
    title: pluralLabel(type),
    rows: html`<div id="${id}List"></div>`,
    inputId: `${id}New`,
    add: call('fmAddField', type),
    below: deleted,
  });
}

/** The company or contact that was opened last, which may hide fields of its own. */
function hiddenOn(): string {
  const { type = '', record } = on._entityDetailState ?? {};
  return record && (type === 'company' || type === 'contact') ? displayName(type, record) : '';
}

function write(): Html {
  const actions = html`<span class="ok" id="fmSaveStatus" role="status" hidden>✓ Saved</span>
    <span class="muted" id="fmUnsaved" role="status" hidden>Not saved yet</span>
    ${button({ label: 'Show deleted', small: true, press: call('_fmToggleDeleted'), more: { id: 'fmShowDeletedBtn', hidden: true } })}
    ${button({ label: 'Save fields', small: true, kind: 'primary', press: call('fmSave') })}`;
  return html`${partHead({ title: 'Built-in types', actions })}
    <div class="field-cards" id="fmBuiltIn">${FM_TYPES.map(typeCard)}</div>
    ${partHead({ title: 'Your types' })}
    <div class="field-cards" id="fmCustom"></div>
    ${hiddenOn() && html`${partHead({ title: `Hidden on ${hiddenOn()}` })}<div class="chips" id="hiddenFieldsList"></div>`}`;
}

/** Shows which fields users added to every record type. */
export async function openFields(place: HTMLElement): Promise<void> {
  place.innerHTML = '<div id="fieldManager"></div>';
  place.querySelector<HTMLElement>('#fieldManager')?.addEventListener('keydown', addByEnter);
  await loadFieldManager();
}

/** Reads the fields anew; what was not saved yet stays. Lists that can't be read are not shown as empty: saving them would lose the stored ones. */
export async function loadFieldManager(): Promise<void> {
  const place = document.getElementById('fieldManager');
  if (!place) return;
  const failed = await readRegistered();
  const again = tryAgain(call('loadFieldManager'));
  place.innerHTML = (failed ? empty({ text: `The fields could not be read. ${failed}`, action: again, alert: true }) : write()).text;
  drawBuiltIn();
  renderHiddenFieldsList();
  await _fmLoadCustomTypes();
}
