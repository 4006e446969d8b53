import { ask } from '#core/page/ask.ts';
import { expose, on } from '#core/page/handlers.ts';
import { followPages, panel, panelOf, panels, shownPanel } from '#core/page/panels.ts';
import { settingsCard } from '#core/page/settings-cards.ts';
import { completePage } from '#core/page/whole-page.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { _navResolvePanelId } from '../shared/default-items.ts';
import { watchBars } from './bar-overflow.ts';
import { applyNav, watchRoom } from './bars.ts';
import { watchBrowser } from './browser-history.ts';
import * as handlers from './handlers.ts';
import { drawHeader } from './header.ts';
import { _navCur, _navGoBack, _navGoFwd, open } from './history.ts';
import { _navItems, takeItems } from './items.ts';
import { watchKeys } from './keys.ts';
import { _zvModePaint, followOtherWindows } from './mode.ts';
import { loadPalette } from './open-palette.ts';
import { takeCount } from './recent.ts';
import { watchSwipes } from './swipe.ts';
import { tellPage } from './tell-page.ts';
import { goPanel, markPage } from './travel.ts';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {
    /** The key of the page that shows. */
    readonly _activePanel: string;
  }
}
expose(handlers);
Object.defineProperty(window, '_activePanel', { get: shownPanel });
settingsCard({ tab: 'look', label: 'Menus', icon: 'menu', open: async (place) => (await import('./board/index.ts')).openCard(place) });
panel({ key: 'menus', label: 'Menu manager', icon: 'menu', open: async (place) => (await import('./board/index.ts')).openBoard(place) });

/** The dashboard, else the first page on the menus that is there. */
function firstPage(): string {
  return (
    ['summary', ..._navItems.map(({ id }) => id), ...panels().map(({ key }) => key)].find((id) => panelOf(_navResolvePanelId(id))) ?? ''
  );
}

/** What opens at a key or a press is there before it is asked for, and what it offers by name can be called from anywhere. */
async function loadRest(): Promise<void> {
  await completePage();
  await loadPalette();
  await Promise.all([import('./commands/index.ts'), import('./board/index.ts'), import('./follow.ts')]);
}

/** Draws the menus and opens the first page, once every feature has added its own. */
async function start(): Promise<void> {
  watchKeys();
  watchSwipes();
  watchBrowser({ back: _navGoBack, forward: _navGoFwd, open });
  followOtherWindows();
  const answer = await ask(readConfig, {});
  const config = 'ok' in answer ? undefined : answer;
  takeItems(config);
  takeCount(config?.recentViewedMax);
  drawHeader(config ?? {});
  _zvModePaint();
  applyNav();
  watchBars();
  watchRoom();
  // Some pages come into view without a way through the menus.
  followPages(markPage);
  followPages(tellPage);
  // A window beside the main one shows its page already.
  tellPage();
  requestIdleCallback(() => void loadRest(), { timeout: 2000 });
  // A record may be on its way already, and nobody sees a page behind the composer of a window of its own.
  if (!shownPanel() && !_navCur && !on._zvComposeFrame) await goPanel(firstPage());
}
void start();
