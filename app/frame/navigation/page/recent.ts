import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml, _navIconKey, _navIconSvg } from '#core/page/icons/stored.ts';
import { kept } from '#core/page/kept.ts';
import { avatar } from '#core/page/kit/portrait.ts';
import { row } from '#core/page/kit/rows.ts';
import { panelOf } from '#core/page/panels.ts';
import { _navResolvePanelId } from '../shared/default-items.ts';
import { _RV_NOT_PAGES, mostKept, pageName, pruned, type RecentEntry, visited, withoutGhosts } from '../shared/recent.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { isWalled, showsIn } from '#mail/filing/shared/sides.ts';
import { companyMark } from './company-mark.ts';
import { _navItems } from './items.ts';
import { _zvUiMode, hasPage } from './mode.ts';
import { knownLabel } from './names.ts';
import { tellPage } from './tell-page.ts';

const listKey = 'zovira_recent';
const countKey = 'zovira_recent_max';
const usualCount = 7;

/** What was visited last, newest first. */
export let _recentlyViewed: RecentEntry[] = read(listKey, []).slice(0, mostKept);
/** How many the user wants to see. */
export let _recentViewedMax: number = read(countKey, usualCount);

/** A blocked or full storage leaves the list in memory. */
function read<Value>(key: string, otherwise: Value): Value {
  try {
    const found = JSON.parse(kept(key) ?? 'null');
    return Array.isArray(found) === Array.isArray(otherwise) && found ? found : otherwise;
  } catch {
    return otherwise;
  }
}

function store(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch {}
}

/** The number set on any computer of the user's wins over what this window kept. The list may stand there already. */
export function takeCount(set: number | undefined): void {
  if (!set || set === _recentViewedMax) return;
  _recentViewedMax = set;
  renderRecentlyViewed();
}

function keep(list: RecentEntry[]): void {
  if (list === _recentlyViewed) return;
  _recentlyViewed = list;
  store(listKey, list);
  renderRecentlyViewed();
}

// All windows share the list, and each writes it whole.
addEventListener('storage', ({ key }) => {
  if (key !== listKey) return;
  _recentlyViewed = read(listKey, _recentlyViewed);
  renderRecentlyViewed();
});

export function trackRecentView(entry: RecentEntry): void {
  const side = isWalled(entry.type) ? _zvUiMode() : undefined;
  keep(visited(_recentlyViewed, { ...entry, side }, Date.now()));
  // Of a record that took long to read, the name is known only now.
  tellPage();
}

export function _trackPanelView(id: string): void {
  // What such a page shows is among the visits by its own name. Nobody sees the page behind a window that is the chat alone.
  if (!id || _RV_NOT_PAGES.has(id) || panelOf(id)?.within || on.__zvDockOnly) return;
  const item = _navItems.find((other) => _navResolvePanelId(other.id) === id);
  const icon = item ? (item.icon ?? '') : id.startsWith('custom:') ? on._edtDef(id.slice(7))?.icon : undefined;
  trackRecentView({ type: 'panel', id, label: knownLabel(id) ?? pageName(id), icon });
}

/** Drops records that no longer exist, so that none is reopened as a ghost. */
export function _pruneRecentlyViewed(type: string, ids: string | string[]): void {
  const left = pruned(_recentlyViewed, type, ids);
  if (left.length < _recentlyViewed.length) keep(left);
  on._navForget(type, [ids].flat());
}

export function _rvCleanGhosts(): void {
  const clean = withoutGhosts(_recentlyViewed, (type) => on._edtDef(type));
  if (JSON.stringify(clean) === JSON.stringify(_recentlyViewed)) return;
  _recentlyViewed = clean;
  store(listKey, clean);
}

function markOf({ type, id, label, icon }: RecentEntry): Html {
  if (type === 'contact') return avatar({ name: label });
  if (type === 'company') return companyMark(id, label);
  const page = type === 'panel' ? id : type === 'opportunity' ? 'opportunities' : `custom:${type}`;
  return html`<span class="mark">${type !== 'panel' && icon ? _entityIconHtml(icon, 16) : _navIconSvg(_navIconKey({ id: page, icon }))}</span>`;
}

/** The row of one visit; a press opens the record or page. */
export function _rvItem(entry: RecentEntry, _index?: number): Element {
  const holder = document.createElement('template');
  const { type, id, label, sub, entityLabel } = entry;
  holder.innerHTML = row({
    title: label,
    detail: sub || entityLabel || (type === 'panel' ? 'Page' : ''),
    mark: markOf(entry),
    press: call('_rvOpen', type, id),
  }).text;
  return holder.content.firstElementChild as Element;
}

export function _rvOpen(type: string, id: string): void {
  if (type === 'panel') void on.goPanel(id);
  else on._openEntityPage(type, id);
}

/** A record of a type that is not parted belongs to the modes that have the page on which it is listed. */
function isOfMode({ type, id, side }: RecentEntry): boolean {
  if (isWalled(type)) return showsIn(side ?? '', _zvUiMode());
  return hasPage(type === 'panel' ? id : type === 'work_zone' ? 'shared-accounts' : `custom:${type}`);
}

/** The visits without the pages and records of the other mode. */
export function _rvOfMode(): RecentEntry[] {
  return _recentlyViewed.filter(isOfMode);
}

/** The newest of them, as many as the user wants to see. */
export function _rvShown(): RecentEntry[] {
  return _rvOfMode().slice(0, _recentViewedMax || usualCount);
}

export function renderRecentlyViewed(): void {
  try {
    _rvCleanGhosts();
  } catch (error) {
    console.warn('[recent]', error);
  }
  const shown = _rvShown();
  const card = document.getElementById('recentlyViewedCard');
  if (card) card.hidden = !shown.length;
  document.getElementById('recentlyViewedList')?.replaceChildren(...shown.map(_rvItem));
  for (const live of document.querySelectorAll('.dash-rv-live')) {
    live.replaceChildren(...(shown.length ? shown.map(_rvItem) : ['No recent items yet']));
  }
}

/** Takes the number chosen in the settings. */
export async function saveRecentViewedCount(): Promise<void> {
  const select = document.querySelector<HTMLSelectElement>('#cfgRecentCount');
  const count = Number(select?.value);
  if (!select || !count) return;
  _recentViewedMax = count;
  store(countKey, count);
  renderRecentlyViewed();
  await ask(writeConfig, { recentViewedMax: count });
  const tick = Object.assign(document.createElement('span'), { textContent: '✓', role: 'status' });
  select.after(tick);
  setTimeout(() => tick.remove(), 1500);
}
