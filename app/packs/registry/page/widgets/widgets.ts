/** The page on which widgets are switched on and set up. */
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, field, openDialog, pageHead, pill, row, select, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import {
  saveWidgetConfig as saveConfig,
  toggleWidget as toggle,
  widgetList,
  type Widget,
  type WidgetSetting,
} from '../../shared/widgets.ts';
import { _widgetsData, invalidateWidgetCache, keepWidgets, widgetConfig } from './enabled.ts';

/** The widget whose settings are open. */
export let _widgetConfigEditId: string | undefined;

const states = { stable: 'Stable', beta: 'Beta', 'coming-soon': 'Coming soon' };
const list = (): HTMLElement | null => document.getElementById('widgetsList');

export async function openWidgets(place: HTMLElement): Promise<void> {
  const draw = call('renderWidgetsList');
  const choices = [{ value: '', label: 'Any status' }, ...Object.entries(states).map(([value, label]) => ({ value, label }))];
  const page = html`${pageHead({ title: 'Widgets' })}
    <div class="tools">
      ${select({ label: 'Category', bare: true, choices: [{ value: '', label: 'All categories' }], change: draw, more: { id: 'widgetCategoryFilter' } })}
      ${select({ label: 'Status', bare: true, choices, change: draw, more: { id: 'widgetStatusFilter' } })}
    </div>
    ${card({ title: 'What the app can show more of', body: html`<div id="widgetsList"></div>` })}`;
  rewrite(place, page);
  await loadWidgets();
}

export async function loadWidgets(): Promise<void> {
  if (!list()?.childElementCount) drawInto('widgetsList', html`<div class="empty">Loading widgets…</div>`);
  const answer = await ask(widgetList, {});
  if (!answer.ok)
    return drawInto(
      'widgetsList',
      empty({ text: `Could not load widgets: ${answer.error}`, alert: true, action: tryAgain(call('loadWidgets')) }),
    );
  keepWidgets(answer);
  _populateWidgetCategoryFilter(answer);
  _wireWidgetsList();
  renderWidgetsList();
}

interface Named {
  id?: string;
  key?: string;
  label?: string;
  name?: string;
}
const idOf = (category: string | Named): string => (typeof category === 'string' ? category : (category.id ?? category.key ?? ''));

/** Categories come as texts, as objects, or as one object from id to label. */
export function _widgetCategoryLabel(category: string): string {
  const known = _widgetsData?.categories;
  const found = Array.isArray(known)
    ? (known as (string | Named)[]).find((one) => idOf(one) === category)
    : (known as { [id: string]: string } | undefined)?.[category];
  if (typeof found === 'string') return found;
  if (found) return found.label || found.name || category;
  return category ? category.charAt(0).toUpperCase() + category.slice(1) : 'Other';
}

export function _populateWidgetCategoryFilter({ widgets, categories }: { widgets: readonly Widget[]; categories: unknown }): void {
  const listed = Array.isArray(categories) ? (categories as (string | Named)[]).map(idOf) : Object.keys(categories ?? {});
  const chosen = typed('widgetCategoryFilter');
  const all = ['', ...new Set([...listed, ...widgets.map(({ category }) => category)])];
  const options = all.map((value) => {
    const label = value ? _widgetCategoryLabel(value) : 'All categories';
    return html`<option${attributes({ value, selected: value === chosen })}>${label}</option>`;
  });
  drawInto('widgetCategoryFilter', html`${options}`);
}

export function _widgetStatusBadge(status: string = 'stable'): Html {
  const label = Object.hasOwn(states, status) ? states[status as keyof typeof states] : status;
  return pill(label, status === 'stable' ? 'green' : status === 'beta' ? 'amber' : 'muted');
}

function widgetRow({ id, name, description, category, status, enabled }: Widget): Html {
  const own = (action: string): object => ({ 'data-action': action, 'data-id': id });
  return row({
    title: html`${name} ${_widgetStatusBadge(status)}`,
    detail: `${_widgetCategoryLabel(category)} · ${description}`,
    actions: html`${button({ label: 'Settings', small: true, more: { ...own('config') } })}
      ${button({ label: enabled ? 'Turn off' : 'Turn on', small: true, kind: 'line', more: { ...own('toggle') } })}`,
  });
}

export function renderWidgetsList(): void {
  const [category, status] = [typed('widgetCategoryFilter'), typed('widgetStatusFilter')];
  const shown = (_widgetsData?.widgets ?? []).filter(
    (widget) => (!category || widget.category === category) && (!status || (widget.status ?? 'stable') === status),
  );
  drawInto('widgetsList', shown.length ? html`${shown.map(widgetRow)}` : empty({ text: 'No widgets match these filters.' }));
}

export function _wireWidgetsList(): void {
  const place = list();
  if (!place) return;
  place.onclick = ({ target }) => {
    const { action, id = '' } = (target as Element).closest<HTMLElement>('[data-action]')?.dataset ?? {};
    if (action === 'toggle') void toggleWidget(id, !_widgetsData?.widgets.find((one) => one.id === id)?.enabled);
    if (action === 'config') openWidgetConfig(id);
  };
}

export async function toggleWidget(id: string, enabled: boolean): Promise<void> {
  const answer = await ask(toggle, { id, enabled });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not update widget', msg: answer.error });
  invalidateWidgetCache();
  await loadWidgets();
  showToast({ kind: 'success', title: `${enabled ? 'Enabled' : 'Disabled'} widget` });
}

export function openWidgetConfig(id: string): void {
  const widget = _widgetsData?.widgets.find((one) => one.id === id);
  if (!widget) return;
  _widgetConfigEditId = id;
  const config = widgetConfig(id);
  const schema = widget.configSchema?.length
    ? widget.configSchema
    : Object.entries(config).map(([key, value]): WidgetSetting => ({
        key,
        label: key,
        type: typeof value === 'boolean' ? 'boolean' : 'text',
      }));
  const fields = schema.map((one) => _widgetCfgField(one.key, one.label || one.key, one, config[one.key] ?? one.default ?? ''));
  openDialog({
    id: 'widgetConfigModal',
    titleId: 'widgetConfigName',
    title: widget.name || id,
    body: html`<p id="widgetConfigDesc" class="muted">${widget.description}</p>
      <div id="widgetConfigBody">${fields.length ? fields : 'This widget has no configurable options.'}</div>`,
    actions: html`${button({ label: 'Cancel', press: call('closeWidgetConfig') })}${button({ label: 'Save', kind: 'primary', press: call('saveWidgetConfig') })}`,
  });
}

/** One setting; its control says how it is saved. */
export function _widgetCfgField(
  key: string,
  label: string,
  { type, options }: Pick<WidgetSetting, 'type' | 'options'>,
  value: unknown,
): Html {
  const more = { id: `wcfg_${key}`, 'data-key': key, 'data-kind': type };
  if (type === 'boolean') return checkbox({ label, checked: Boolean(value), more });
  const shown = { label, value: String(value) };
  if (type !== 'select' || !Array.isArray(options)) return field({ ...shown, type: type === 'number' ? 'number' : 'text', more });
  const choices = (options as (string | { value?: string; label?: string })[]).map((option) =>
    typeof option === 'object' ? { value: String(option.value ?? ''), label: option.label ?? String(option.value ?? '') } : String(option),
  );
  return select({ ...shown, choices, more });
}

function settingOf({ dataset, value, checked }: HTMLInputElement): unknown {
  if (dataset['kind'] === 'boolean') return checked;
  if (dataset['kind'] === 'number') return value === '' ? null : Number(value);
  return value;
}

export async function saveWidgetConfig(): Promise<void> {
  const id = _widgetConfigEditId;
  if (!id) return closeWidgetConfig();
  const controls = [...document.querySelectorAll<HTMLInputElement>('#widgetConfigBody [data-key]')];
  const config = Object.fromEntries(controls.map((control) => [control.dataset['key'] ?? '', settingOf(control)]));
  const answer = await ask(saveConfig, { id, config });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not save config', msg: answer.error });
  invalidateWidgetCache();
  closeWidgetConfig();
  await loadWidgets();
  showToast({ kind: 'success', title: 'Saved widget config' });
}

export function closeWidgetConfig(): void {
  _widgetConfigEditId = undefined;
  document.querySelector<HTMLDialogElement>('#widgetConfigModal')?.close();
}
