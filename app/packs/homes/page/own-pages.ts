import { on } from '#core/page/handlers.ts';
import { panel, panelOf, removePanel, shownPanel, type Panel } from '#core/page/panels.ts';

/**
 * Gives the app a page of this line of work, with its place in the top menu, or takes both away. Call it from
 * `on._edtFollow`, so that the page comes and goes with the record type that it is about:
 *
 *   on._edtFollow(() => ensurePage(page, on._edtDef('buyer_need') !== undefined));
 */
export function ensurePage(page: Panel, isOn: boolean): void {
  const { key, label, icon } = page;
  if (isOn === (panelOf(key) !== undefined)) return;
  const { _navItems } = on;
  if (isOn) {
    panel(page);
    if (!_navItems.some(({ id }) => id === key)) _navItems.push({ id: key, label, icon, hidden: false, bar: 'top' });
  } else {
    if (shownPanel() === key) void on.goPanel('summary');
    removePanel(key);
    for (let at = _navItems.length - 1; at >= 0; at--) if (_navItems[at]?.id === key) _navItems.splice(at, 1);
  }
  on.applyNav();
}
