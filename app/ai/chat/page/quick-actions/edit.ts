import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type IconKey, isIcon } from '#core/page/icons/icon.ts';
import { _navIconKeys } from '#core/page/icons/stored.ts';
import { button } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field, select } from '#core/page/kit/field.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { commands, type QuickAction } from '../../shared/quick-action.ts';
import { workOf } from './run.ts';
import { changeSaved } from './saved.ts';

type Kind = QuickAction['type'];

/** The icon of each command word. */
export const _QA_ACTION_ICONS: Record<string, string> = Object.fromEntries(
  Object.entries(commands).map(([word, { icon: key }]) => [word, key]),
);

const kinds: { value: Kind; label: string }[] = [
  { value: 'chat', label: 'Ask the chat' },
  { value: 'navigate', label: 'Go to a page' },
  { value: 'url', label: 'Open an address' },
  { value: 'action', label: 'Run a command' },
];
const valueLabels: Record<Kind, string> = { chat: 'Question', navigate: 'Page', url: 'Address', action: 'Command' };

/** The icon that the user chose; empty as long as the action picks its own. */
let chosenIcon = '';
/** The kind that shows, and what was typed for each: a look at another kind costs no word. */
let shownKind: Kind = 'chat';
const written = new Map<Kind, string>();

function valueControl(type: Kind, current: string): Html {
  const more = { id: 'qaValInput' };
  const shared = { label: valueLabels[type], name: 'value', value: current, over: true };
  if (type === 'navigate')
    return select({ ...shared, more, choices: on._navAvailableTargets().map(({ id, label }) => ({ value: id, label })) });
  const usable = Object.entries(commands).filter(([word]) => workOf(word));
  const words = usable.map(([word, { label }]) => html`<option value="${word}">${label}</option>`);
  const known = type === 'action' && html`<datalist id="qaCommands">${words}</datalist>`;
  return html`${field({ ...shared, more: known ? { ...more, list: 'qaCommands' } : more })}${known}`;
}

function swatch(key: IconKey): Html {
  return html`<button type="button" class="swatch-icon" aria-label="${key}" aria-pressed="${String(key === chosenIcon)}" data-key="${key}" onclick="${call('_qaIcon', key)}">${icon(key, 13)}</button>`;
}

export function _qaIcon(key: string): void {
  chosenIcon = key;
  for (const one of document.querySelectorAll<HTMLElement>('#qaIcons [data-key]')) one.ariaPressed = String(one.dataset['key'] === key);
}

/** Shows the control that fits the kind of action. */
export function _qaKind(type: string): void {
  const place = document.getElementById('qaValue');
  if (!place) return;
  written.set(shownKind, place.querySelector<HTMLInputElement | HTMLSelectElement>('#qaValInput')?.value ?? '');
  shownKind = type as Kind;
  place.innerHTML = valueControl(shownKind, written.get(shownKind) ?? '').text;
}

/** What an action does tells its icon. */
function iconFor(type: Kind, wanted: string): string {
  if (type === 'action') return _QA_ACTION_ICONS[wanted] ?? 'zap';
  if (type === 'navigate') return on._navAvailableTargets().find(({ id }) => id === wanted)?.icon ?? 'grid';
  return type === 'url' ? 'bookmark' : 'sparkle';
}

/** A refused save asks again, with what was typed. */
async function save(form: FormData, action: QuickAction | null, index: number): Promise<void> {
  const type = String(form.get('type')) as Kind;
  const wanted = String(form.get('value') ?? '').trim();
  const label = String(form.get('label') ?? '').trim() || 'Action';
  const made = { id: action?.id ?? `qa${Date.now()}`, icon: chosenIcon || iconFor(type, wanted), label, type, value: wanted };
  const isSaved = await changeSaved((list) => {
    const at = list.findIndex(({ id }) => id === made.id);
    return at < 0 ? [...list, made] : list.with(at, made);
  });
  if (isSaved) on.renderQuickActions();
  else _qaEdit(made, index);
}

/** Opens the editor of a quick action; an index below 0 makes a new one. */
export function _qaEdit(action: QuickAction | null, index: number): void {
  const { type = 'chat', label = '', value: current = '' } = action ?? {};
  shownKind = type;
  written.clear();
  chosenIcon = action && isIcon(action.icon) && action.icon !== iconFor(type, current) ? action.icon : '';
  const remover = index >= 0 && button({ label: 'Delete', kind: 'danger', more: { type: 'submit', value: 'delete' } });
  const dialog = openDialog({
    title: action ? 'Quick action' : 'New quick action',
    body: html`${field({ label: 'Name', name: 'label', value: label, over: true, more: { autofocus: true } })}
      ${select({ label: 'What it does', name: 'type', value: type, over: true, choices: kinds, change: call('_qaKind', value) })}
      <div id="qaValue">${valueControl(type, current)}</div>
      <div class="over">Icon</div><div id="qaIcons">${_navIconKeys().map(swatch)}</div>`,
    actions: html`${remover}<span class="grow"></span>${button({ label: 'Cancel', more: { type: 'submit', value: '' } })}
      ${button({ label: 'Save', kind: 'primary', more: { type: 'submit', value: 'save' } })}`,
    closed(answer) {
      const form = dialog.querySelector('form');
      if (answer === 'save' && form) void save(new FormData(form), action, index);
      if (answer === 'delete') void changeSaved((list) => list.filter(({ id }) => id !== action?.id));
    },
  });
  keepsTyped(dialog);
}
