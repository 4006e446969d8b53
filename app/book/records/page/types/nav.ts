import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { _navIconKey } from '#core/page/icons/stored.ts';
import { panelOf } from '#core/page/panels.ts';
import { _navNormLabel } from '#frame/navigation/shared/page-label.ts';
import { typeList } from '../../shared/type-routes.ts';
import { syncTypePanels } from '../lists/panels.ts';
import { _edtDef, listLabel, wordFor } from '../types.ts';

const idOf = (type: string): string => `custom:${type}`;

/** Above the types that came later, so that a line of work with a dozen of them leaves the app's own pages where they were. */
const lineId = 'line-types';

/** New types stand at the end of the left bar, in a group of their own. Those of a line of work are no part of the personal side. */
function addEntry(type: string): void {
  const id = idOf(type);
  const ofWork = Boolean(_edtDef(type)?.vertical) && { hiddenLife: true };
  if (!on._navItems.some((item) => item.id === lineId)) on._navItems.push({ id: lineId, type: 'divider', bar: 'left' });
  const label = panelOf(id)?.label ?? id;
  on._navItems.push({ id, label, typeLabel: label, icon: panelOf(id)?.icon ?? 'grid', bar: 'left', ...ofWork });
}

/** Where a new type is found: one that is called as a page of the app stays out of the menus, where nobody could tell the two apart. */
export function whereNewTypeIs(label: string): string {
  return isTaken(label) ? 'It is not in your sidebar, for a page of the app has that name.' : 'Added to your sidebar.';
}
const isTaken = (label: string): boolean => on._navReservedLabels().has(_navNormLabel(label));

/** Takes away the entries of types that are gone; tells whether there was any. */
function dropEntries(): boolean {
  const gone = on._navItems.filter(({ id }) => id.startsWith('custom:') && !panelOf(id));
  for (const item of gone) on._navItems.splice(on._navItems.indexOf(item), 1);
  const pages = gone.map(({ id }) => id);
  if (pages.length) on._pruneRecentlyViewed('panel', pages);
  return gone.length > 0;
}

/** The help of a type's page calls it what its definition calls it, and says what its maker wrote of it. */
function introduce(type: string, label: string): void {
  const copy = on._INTRO_COPY;
  const { b = '', p = [] } = copy[idOf(type)] ?? {};
  copy[idOf(type)] = { t: label, b: _edtDef(type)?.description || b, p };
}

/** Calls a type what its definition calls it now, wherever the user gave it no name of their own. */
function rename(type: string): boolean {
  const page = panelOf(idOf(type));
  if (!page) return false;
  const now = { label: listLabel(type), icon: _navIconKey({ id: '', icon: _edtDef(type)?.icon }) };
  const before = page.label;
  Object.assign(page, now);
  introduce(type, now.label);
  const head = document.querySelector(`#panel-${CSS.escape(page.key)} > .head`);
  for (const [part, words] of Object.entries({ h1: now.label, '.btn.new': `New ${wordFor(type, 1)}` })) {
    const shown = head?.querySelector(part);
    if (shown && shown.textContent !== words) shown.textContent = words;
  }
  const entry = on._navItems.find(({ id }) => id === page.key);
  // The type may have been renamed while no window was open. An entry may also still go by the type's key.
  if (!entry || (entry.label && ![entry.typeLabel, before, type].includes(entry.label))) return false;
  if (entry.label === now.label && entry.typeLabel === now.label && entry.icon === now.icon) return false;
  Object.assign(entry, now, { typeLabel: now.label });
  return true;
}

/** Gives every record type that users, packs or imports brought its entry in the menus, and takes away those of types that are gone. */
export async function _loadCustomEntityNav(): Promise<void> {
  const answer = await ask(typeList, {});
  if (!answer.ok) return;
  const hasNewPage = await syncTypePanels();
  const types = Object.keys(answer.types);
  const renamed = types.filter(rename);
  const missing = types.filter((type) => !on._navItems.some(({ id }) => id === idOf(type)) && !isTaken(listLabel(type)));
  missing.forEach(addEntry);
  const isChanged = dropEntries() || missing.length + renamed.length > 0;
  if (isChanged || hasNewPage) on.applyNav();
  if (isChanged) await on.saveNavItems();
}

/** The open record is drawn by its type's definition, which another window may have changed. */
async function followTypes(): Promise<void> {
  const drawnBy = (): string | undefined => JSON.stringify(_edtDef(on._entityDetailState?.type ?? ''));
  const before = drawnBy();
  await _loadCustomEntityNav();
  if (drawnBy() !== before && !on._zvDataBusy()) await on._entityDetailRefresh();
}

wrap('_zvDataApply', 'record types', (before) => (changed) => {
  before(changed);
  if (changed.has('entity_def') || changed.has('*')) void followTypes();
});
