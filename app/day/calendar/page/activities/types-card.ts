/** The Settings card of the kinds of activity. The first change makes the built-in list the user's own. */
import { spelled } from '#core/shared/spelled.ts';
import { ask } from '#core/page/ask.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { isIcon } from '#core/page/icons/icon.ts';
import { button, card, field, icon, iconButton, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { type ActivityType, typesFrom } from '../../shared/activity-types.ts';
import { readActivityTypes } from './own-types.ts';

const icons =
  'phone chat monitor video building users user calendar clock mail send list flask search briefcase reply target flag star pencil link globe zap lightbulb'.split(
    ' ',
  );

const mark = (name = ''): Html => icon(isIcon(name) ? name : 'list', 's');
const focusName = (): void => document.getElementById('atAddName')?.focus();

export async function openActivityTypes(place: HTMLElement): Promise<void> {
  const add = button({ label: 'Add a type', icon: 'plus', small: true, press: call('addActivityType') });
  place.innerHTML = card({
    title: 'Activity types',
    body: html`<div id="activityTypesList"></div><div class="card-foot">${add}</div>`,
  }).text;
  await readActivityTypes();
  renderActivityTypesList();
}

export function renderActivityTypesList(): void {
  const types = typesFrom(on._activityTypes);
  const rows = types.map(({ key, label, icon: name }) => {
    const remove = iconButton({
      label: `Remove ${label}`,
      icon: 'trash',
      small: true,
      disabled: types.length < 2,
      press: call('_atRemove', key),
    });
    return html`<div class="activity-type">${mark(name)}<span class="cut grow">${label}</span>${remove}</div>`;
  });
  // A name that is being typed below stays while the list is drawn anew.
  if (!document.getElementById('atAddSlot')) drawInto('activityTypesList', html`<div id="atRows"></div><div id="atAddSlot"></div>`);
  drawInto('atRows', html`${rows}`);
}

/** Tells whether they were stored; the page's list changes only then. */
export async function saveActivityTypes(types: readonly ActivityType[] = on._activityTypes): Promise<boolean> {
  const answer = await ask(writeConfig, { activityTypes: [...types] });
  if (answer.ok) on._activityTypes = types;
  else showToast({ kind: 'error', title: 'The activity types were not saved', msg: answer.error });
  return answer.ok;
}

/** Activities of the type keep it. Another window may have changed the list since it was drawn. */
export async function _atRemove(key: string): Promise<void> {
  await readActivityTypes();
  if (await saveActivityTypes(typesFrom(on._activityTypes).filter((type) => type.key !== key))) renderActivityTypesList();
}

export function addActivityType(): void {
  if (!document.getElementById('atAddSlot')) renderActivityTypesList();
  if (document.getElementById('atAddName')) return focusName();
  const name = field({
    label: 'Name',
    bare: true,
    more: { id: 'atAddName', placeholder: 'New activity type…', onkeydown: call('_atAddKey', event) },
  });
  const picker = select({
    label: 'Icon',
    bare: true,
    choices: icons,
    change: call('_atAddPreview'),
    more: { id: 'atAddIcon', title: 'Icon (standard set)' },
  });
  drawInto(
    'atAddSlot',
    html`<div class="activity-type"><span id="atAddPreview">${mark('phone')}</span>${name}${picker}
      ${button({ label: 'Add', small: true, kind: 'line', press: call('_atAddCommit') })}${button({ label: 'Cancel', small: true, press: call('_atAddCancel') })}</div>`,
  );
  focusName();
}

export function _atAddPreview(): void {
  drawInto('atAddPreview', mark(typed('atAddIcon')));
}

export function _atAddCancel(): void {
  drawInto('atAddSlot', html``);
}

export function _atAddKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter' && press.key !== 'Escape') return;
  press.preventDefault();
  press.stopPropagation();
  if (press.key === 'Enter') void _atAddCommit();
  else _atAddCancel();
}

export async function _atAddCommit(): Promise<void> {
  const label = typed('atAddName');
  if (!label) return focusName();
  await readActivityTypes();
  const [key, types] = [spelled(label).replace(/[^a-z\d]+/g, '_'), typesFrom(on._activityTypes)];
  if (types.some((type) => type.key === key)) {
    showToast({ kind: 'error', title: `"${label}" already exists` });
    return focusName();
  }
  if (!(await saveActivityTypes([...types, { key, label, icon: typed('atAddIcon') || 'list' }]))) return;
  renderActivityTypesList();
  _atAddCancel();
  showToast({ kind: 'success', title: 'Activity type added', msg: label });
}
