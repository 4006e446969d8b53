import { bridge } from '#core/page/shell-bridge.ts';
import { call, on } from '#core/page/handlers.ts';
import { keep, kept } from '#core/page/kept.ts';
import { button } from '#core/page/kit/button.ts';
import { isCovered } from '#core/page/kit/dialog.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { followPages, panelAdded, panelOf, shownPanel } from '#core/page/panels.ts';
import { completePage } from '#core/page/whole-page.ts';
import { announce, joinBus } from './bus.ts';
import { drawPageChips } from './page-chips.ts';
import { _zvBusOpen, _zvWinArm, comeForward, sendOpensAway } from './open-here.ts';
import { _zvWinFrame, here, recordName } from './opened-as.ts';

/** The panel in which the window was opened on its record; any other is one that the user went to since. */
const recordsPanel = 'companies';

/** Where the main window keeps the page that shows. It lasts for a reload; a new start of the app begins with the first page. */
const shownUnder = 'zovira_active_panel';
/** The record whose page shows, if one does. */
const recordUnder = 'zovira_active_record';

function rememberPage(): void {
  const key = shownPanel();
  if (key && !panelOf(key)?.within) keep(shownUnder, key, 'sessionStorage');
}

function rememberRecord(): void {
  const { type = '', id = '' } = on._entityDetailState ?? {};
  keep(recordUnder, shownPanel() === 'record' ? `${type}:${id}` : '', 'sessionStorage');
}

const longestWait = 5000;

/** Opens a page, one of a pack or of an own record type too, which is not there at once. */
async function openPage(key: string): Promise<void> {
  if (await on.goPanel(key)) return;
  on._navTrack({ kind: 'panel', panel: key });
  void completePage();
  await Promise.race([panelAdded(key), new Promise((passed) => setTimeout(passed, longestWait))]);
  if (!shownPanel() && !(await on.goPanel(key))) await on.goPanel('summary');
}

async function openFirst(): Promise<void> {
  const { panel = kept(shownUnder, 'sessionStorage'), record, composer, split } = here;
  if (composer) return openComposer(composer);
  const before = here.role === 'main' ? recordName(kept(recordUnder, 'sessionStorage')) : undefined;
  const first = split ?? before ?? (panel === recordsPanel ? record : undefined);
  if (!first) return void (panel && (await openPage(panel)));
  if (before && panel) on._navTrack({ kind: 'panel', panel });
  // The record's page may have to be loaded; the window is on its way there already.
  on._navTrack({ kind: 'entity', type: first.type, id: first.id });
  await completePage();
  // Somebody went elsewhere meanwhile.
  if (shownPanel()) return;
  await on._openEntityPage(first.type, first.id);
}

async function openComposer(given: { to: string; reply: string }): Promise<void> {
  document.title = 'New email — zovira';
  try {
    const [{ composerOptions }] = await Promise.all([import('./composer/window.ts'), completePage(), on._zvCfgEnsure()]);
    const options = composerOptions(given);
    await on._mailCompose(options);
    if (options.title && !isCovered()) document.title = `${options.title} — zovira`;
  } catch (error) {
    console.error('[composer]', error);
    const close = button({ label: 'Close this window', small: true, press: call('_zvWinClose') });
    const failed = empty({ text: 'The composer could not be opened.', action: close, alert: true });
    document.querySelector('.app')?.insertAdjacentHTML('afterend', failed.text);
  }
}

export function _zvWinClose(): void {
  window.close();
}

/** The shell brings a window back on the page it showed last. A record's page belongs to the list it came from. */
function reportPage(): void {
  const key = shownPanel();
  if (key && !panelOf(key)?.within) void bridge.zvWinPanel?.(key);
}

/** A reload, and the next start of the app, bring back the record that shows now, or none: the user and others went on since. */
function nameRecord(): void {
  const stop = on._navCur;
  if (!stop) return;
  const address = new URL(location.href);
  if (stop.kind === 'entity') address.searchParams.set('zvopen', `${stop.type}:${stop.id}`);
  else address.searchParams.delete('zvopen');
  history.replaceState(history.state, '', address);
}

/** The system's list of windows tells them apart by what they show. The main one is the app itself. */
export function _zvWinTitle(page: string): void {
  if (page && frameName() === 'beside') document.title = `${page} — zovira`;
}

/** The style sheet gives each kind of window its own frame. */
function frameName(): string {
  if (here.composer) return 'composer';
  if (here.dock) return 'chat';
  if (here.split) return 'split';
  return _zvWinFrame ? 'beside' : 'main';
}

/** Joins this window to the others and opens what it was opened for. */
export function startWindow(): void {
  document.documentElement.dataset['window'] = frameName();
  if (!here.split) {
    joinBus({ open: (msg) => void _zvBusOpen(msg), comeForward, peersChanged: () => on._zvWinBarRender() });
    followPages(announce);
    if (!here.composer) followPages(drawPageChips);
  }
  if (here.role === 'main') {
    _zvWinArm();
    followPages(rememberPage);
    addEventListener('pagehide', rememberRecord);
  }
  if (_zvWinFrame) {
    sendOpensAway();
    followPages(reportPage);
    followPages(on._zvWinBarRender);
    if (here.role === 'records') followPages(nameRecord);
  }
  on._zvWinBarRender();
  void openFirst();
}
