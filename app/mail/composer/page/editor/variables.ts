/** The ways in which a template editor offers merge tokens. */
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey, type MenuEntry } from '#core/page/kit.ts';
import { _EMAIL_VAR_CATALOG, type VariableGroup } from '../../shared/variables.ts';
import { _evtInsertMenuOpen } from '../insert/menu.ts';
import { _rteInsertVar } from './commands.ts';
import { byId, closePopover, currentRange, focusAt, openOneMenu } from './dom.ts';
import { _rteInsertLink } from './links.ts';

export const _RTE_VAR_GROUP_ICON: { [group: string]: IconKey } = {
  Contact: 'user',
  Account: 'building',
  AI: 'sparkle',
  Email: 'mail',
  'Lighthouse / PSI': 'gauge',
  'Buyer matches': 'home',
};
/** The selection at the last right-click in a template's body. */
export let _rteVarSavedRange: Range | null = null;

export function _emailVarGroups(): VariableGroup[] {
  // The real-estate pack is on once its record types are installed.
  const sellsHomes = on._edtDef('buyer_need') !== undefined;
  return _EMAIL_VAR_CATALOG.filter(({ re }) => !re || sellsHomes);
}

export function _emailVarDropdownHtml(editorId: string, textareaId: string): Html {
  const options = ({ label, vars }: VariableGroup): Html =>
    html`<optgroup label="${label}">${vars.map((one) => html`<option value="${one.value}">${one.label}</option>`)}</optgroup>`;
  const pick = call('_emailVarPicked', element, editorId, textareaId);
  return html`<select class="rte-select" title="Insert variable" aria-label="Insert variable" onchange="${pick}">
    <option value="">{{ }} Variable</option>${_emailVarGroups().map(options)}
  </select>`;
}

export function _emailVarPicked(picker: HTMLSelectElement, editorId: string, textareaId: string): void {
  const token = picker.value;
  picker.value = '';
  _rteInsertVar(editorId, textareaId, token);
}

export function _rteVarMenuShow(x: number, y: number, editorId: string, textareaId: string): void {
  const groups = _emailVarGroups();
  const entries = groups.flatMap(({ label, vars }): MenuEntry[] => [
    { heading: label },
    ...vars.map((one) => ({ label: one.label, run: () => _rteVarMenuPick(editorId, textareaId, one.value) })),
  ]);
  const menu = openOneMenu('zvRteVarMenu', { clientX: x, clientY: y }, 'Insert variable', [{ heading: 'Insert variable' }, ...entries]);
  for (const heading of menu.querySelectorAll('h3:not(:first-child)'))
    heading.insertAdjacentHTML('afterbegin', icon(_RTE_VAR_GROUP_ICON[heading.textContent] ?? 'tag', 'xs').text);
}

export function _rteVarMenuPick(editorId: string, textareaId: string, token: string): void {
  closePopover('zvRteVarMenu');
  const editor = byId(editorId);
  if (editor) focusAt(editor, _rteVarSavedRange);
  _rteInsertVar(editorId, textareaId, token);
}

const shortcuts = {
  'First name': '{{FirstName}}',
  'Last name': '{{LastName}}',
  Company: '{{Company}}',
  Email: '{{Email}}',
  Signature: '{{signature}}',
};

/** The right-click menu of the editors that write to many. */
export function _rteCtxMenu(press: MouseEvent | null, editorId: string, textareaId: string): void {
  press?.preventDefault();
  press?.stopPropagation();
  _rteVarSavedRange = currentRange();
  const inEditor = (act: () => unknown) => (): void => {
    const editor = byId(editorId);
    if (editor) focusAt(editor, _rteVarSavedRange);
    void act();
  };
  openOneMenu('zvRteCtx', press ?? { clientX: 300, clientY: 300 }, 'Insert', [
    { label: 'Insert link', icon: 'link', run: inEditor(() => _rteInsertLink(editorId)) },
    { label: 'Insert event', icon: 'calendar', run: inEditor(() => _evtInsertMenuOpen(press, editorId, true)) },
    'line',
    ...Object.entries(shortcuts).map(([label, token]) => ({ label, run: () => _rteVarMenuPick(editorId, textareaId, token) })),
  ]);
}

/** A right-click in the body of a library template offers every variable. */
export function _rteVarMenuAt(press: MouseEvent, editorId: string, textareaId: string): void {
  press.preventDefault();
  _rteVarSavedRange = currentRange();
  _rteVarMenuShow(press.clientX, press.clientY, editorId, textareaId);
}
