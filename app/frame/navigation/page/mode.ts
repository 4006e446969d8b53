import { on, wrap } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { panelOf, shownPanel } from '#core/page/panels.ts';
import { _navResolvePanelId } from '../shared/default-items.ts';
import { hideFlag, type Mode } from '../shared/nav-item.ts';

const storedUnder = 'zovira_mode';

/** Pages that only one of the two modes has. */
export const _ZV_WORK_HIDE: ReadonlySet<string> = new Set(['home', 'bills', 'places']);
export const _ZV_LIFE_HIDE: ReadonlySet<string> = new Set([
  'summary',
  'companies',
  'opportunities',
  'pipeline',
  'realdeals',
  'sequences',
  'scheduled',
  'followup-library',
  'lighthouse',
  'reports',
  'custom:lead',
  'custom:partner',
  'custom:product',
  'agents',
  'qvl',
  'auto-drafts',
  'shared-accounts',
  're-zones',
  'matches',
  'market',
  'website',
  'warroom',
  'deepdive',
]);

interface Flags {
  /** Raised while a record page is put into its host page: that is no navigation, so no mode hides the host. */
  _zvPanelHostSwitch: boolean | number;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Flags {}
}
Object.assign(window, { _zvPanelHostSwitch: 0 } satisfies Flags);

export function _zvUiMode(): Mode {
  return kept(storedUnder) === 'life' ? 'life' : 'work';
}

/** The server keeps from colleagues what is made in life mode. */
wrap('fetch', 'mode of writes', (before) => (input, init) => {
  if ((init?.method ?? 'GET') === 'GET' || _zvUiMode() !== 'life') return before(input, init);
  const headers = new Headers(init?.headers);
  headers.set('x-zv-mode', 'life');
  return before(input, { ...init, headers });
});

/** Every window follows: the others hear of it from the storage. */
export function _zvModeSet(next: Mode): void {
  if (next === _zvUiMode()) return;
  keep(storedUnder, next);
  on._zvModeApply(next);
}

export function _zvModeToggle(): void {
  _zvModeSet(_zvUiMode() === 'life' ? 'work' : 'life');
}

/** The part of an address that limits a list to the current mode's side. */
export function _zvModeQ(first?: boolean): string {
  return `${first ? '?' : '&'}mode=${_zvUiMode()}`;
}

/** Whether a mode, the current one unless it is named, has a page of this name. */
export function hasPage(name: string, mode: Mode = _zvUiMode()): boolean {
  return !(mode === 'life' ? _ZV_LIFE_HIDE : _ZV_WORK_HIDE).has(name);
}

/** The page to show in place of one that the current mode doesn't have. */
export function _zvModeGatePanel(name: string): string {
  if (on._zvPanelHostSwitch || hasPage(name)) return name;
  return _zvUiMode() === 'life' ? 'home' : 'summary';
}

function attempt(step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.warn('[nav]', error);
  }
}

/** Repaints what depends on the mode, and leaves a page that it doesn't have. */
export function _zvModeApply(next: Mode): void {
  attempt(_zvModePaint);
  attempt(() => on.applyNav());
  const shown = shownPanel();
  if (shown === 'inbox') attempt(() => on.loadInboxPage());
  // A pane beside the page keeps its record.
  if (on._zvSplitFrame) return;
  // A record belongs to the list of its kind. What the menus of a mode leave out, such as the lists of a line of work, is no page of it.
  const places = [shown, panelOf(shown)?.within?.() ?? ''];
  const isLeftOut = on._navItems.some((item) => item[hideFlag(next)] && places.includes(_navResolvePanelId(item.id)));
  const isOn = (pages: ReadonlySet<string>): boolean => isLeftOut || places.some((place) => pages.has(place));
  if (next === 'life' && shown !== 'home' && isOn(_ZV_LIFE_HIDE)) attempt(() => on.goPanel('home'));
  // A window beside the main one was opened for its page, and has no menu that leads back there.
  if (next === 'work' && isOn(_ZV_WORK_HIDE)) attempt(() => (on._zvWinFrame && on._navGoBack()) || on.goPanel('summary'));
  // A page of both modes shows the other side's records now, once nobody is typing in it.
  if (shown === shownPanel() && shown !== 'inbox') attempt(() => on._zvDataChanged({ '*': 1 }));
}

export function _zvModePaint(): void {
  const toggle = document.getElementById('zvModeToggle');
  if (!toggle) return;
  const life = _zvUiMode() === 'life';
  toggle.title = life ? 'Personal mode — click for Quorvel.' : 'Work mode — click for zovira';
  for (const word of toggle.children) word.classList.toggle('on', (word as HTMLElement).dataset['mode'] === _zvUiMode());
}

export function followOtherWindows(): void {
  addEventListener('storage', (change) => {
    if (change.key === storedUnder) on._zvModeApply(_zvUiMode());
  });
}
