import { on } from '#core/page/handlers.ts';
import { panelOf, panels, showPanel, shownPanel } from '#core/page/panels.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import { _navResolvePanelId, defaultItems } from '../shared/default-items.ts';
import { _navNormLabel } from '../shared/page-label.ts';
import { _navTrack } from './history.ts';
import { _navItems } from './items.ts';
import { _zvModeGatePanel } from './mode.ts';
import { pageLabel } from './names.ts';
import { _trackPanelView } from './recent.ts';

/** The page that a name leads to in the current mode, when there is one. */
function destination(name: string): string | undefined {
  const wanted = _navResolvePanelId(name);
  return [_zvModeGatePanel(wanted), wanted].find((key) => panelOf(key));
}

/** Shows a page at once, remembers the way there, and marks it in the menus; resolves when it is drawn, false when there is none. */
export async function switchPanel(name: string, _button?: Element | null): Promise<boolean> {
  const key = destination(name);
  if (!key) return false;
  const drawn = showPanel(key);
  _navTrack({ kind: 'panel', panel: key });
  if (!on._zvPanelHostSwitch) _trackPanelView(key);
  markPage();
  return drawn;
}

export function goPanel(name: string): Promise<boolean> {
  return switchPanel(name);
}

/** Marks the page that shows on every bar. */
export function markPage(): void {
  const shown = panelOf(shownPanel())?.within?.() ?? shownPanel();
  for (const button of document.querySelectorAll<HTMLElement>('.nav-item[data-panel]')) {
    const here = button.dataset['panel'] === shown;
    button.classList.toggle('on', here);
    button.ariaCurrent = here ? 'page' : null;
  }
}

export interface Target {
  id: string;
  label: string;
  icon: string;
}

/** Stands in where no page has been added yet. */
export const _QA_PANELS: [id: string, label: string][] = defaultItems.flatMap(({ id, label }) => (label ? [[id, label]] : []));

/** Whether a record type's list is the same as a built-in page, by its name and by what it shows. */
function hasOwnPage(key: string): boolean {
  const type = key.startsWith('custom:') ? key.slice('custom:'.length) : '';
  const name = _navNormLabel(pageLabel(key));
  return type !== '' && panels().some((one) => one.key !== key && one.tables?.includes(type) && _navNormLabel(pageLabel(one.key)) === name);
}

/** The pages that a screen may offer to go to. */
export function _navAvailableTargets(): Target[] {
  const known = panels()
    .filter(({ key }) => !hasOwnPage(key))
    .map(({ key }): [string, string] => [key, pageLabel(key)]);
  return (known.length ? known : _QA_PANELS).map(([id, label]) => ({
    id,
    label,
    icon: _navIconKey(_navItems.find((item) => item.id === id) ?? { id }),
  }));
}

/** The names of the built-in pages on the menus: a record type of the same name stays out of them. */
export function _navReservedLabels(): Set<string> {
  const own = panels().filter(({ key }) => !key.startsWith('custom:'));
  return new Set(own.map(({ key }) => _navNormLabel(pageLabel(key))).filter(Boolean));
}
