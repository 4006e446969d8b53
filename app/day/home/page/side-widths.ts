import { icon } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';

export type Side = 'left' | 'right';

const widest = 440;
const strip = '20px';

function panelOf(side: Side): HTMLElement | null {
  return document.getElementById(side === 'left' ? 'dashPanelLeft' : 'dashPanelRight');
}

function setTrack(side: Side, width: string): void {
  document.getElementById('dashCenter')?.style.setProperty(`--${side}-panel-width`, width);
}

/** The stored width, when it is a whole number that is wide enough. */
function storedWidth(side: Side, least: number): number | undefined {
  const text = kept(`zovira_panel_${side}_w`) ?? '';
  const width = /^\d+$/.test(text) ? Number(text) : 0;
  return width >= least && width <= widest ? width : undefined;
}

/** Sets and stores the width of one of the home page's side panels. */
export function _dashPanelApplyWidth(side: Side, width: number): void {
  if (!document.getElementById('dashCenter')) return;
  const fitting = Math.round(Math.max(40, Math.min(widest, width)));
  setTrack(side, `${fitting}px`);
  panelOf(side)?.querySelector('.dash-resize')?.setAttribute('aria-valuenow', String(fitting));
  keep(`zovira_panel_${side}_w`, String(fitting));
}

/** Narrows a panel to its strip, or gives it back the width it had. */
export function _dashPanelCollapseWidth(side: Side, collapsed: boolean): void {
  setTrack(side, collapsed ? strip : `${storedWidth(side, 40) ?? 220}px`);
}

export function _dashPanelLoadWidths(): void {
  for (const side of ['left', 'right'] as const) {
    const width = storedWidth(side, 140);
    if (width) _dashPanelApplyWidth(side, width);
    showLock(side, kept(`zovira_panel_${side}_locked`) === '1');
    if (kept(`zovira_panel_${side}_collapsed`) !== '1') continue;
    panelOf(side)?.setAttribute('data-collapsed', '1');
    _dashPanelCollapseWidth(side, true);
  }
}

export function _dpToggleCollapse(side: Side): void {
  const panel = panelOf(side);
  const collapsed = panel?.dataset['collapsed'] !== '1';
  panel?.setAttribute('data-collapsed', collapsed ? '1' : '0');
  keep(`zovira_panel_${side}_collapsed`, collapsed ? '1' : '0');
  _dashPanelCollapseWidth(side, collapsed);
}

function showLock(side: Side, isLocked: boolean): void {
  panelOf(side)?.setAttribute('data-locked', isLocked ? '1' : '0');
  const control = panelOf(side)?.querySelector('[data-lock]');
  if (!control) return;
  control.innerHTML = icon(isLocked ? 'lock' : 'unlock', 14).text;
  control.ariaPressed = String(isLocked);
}

/** A locked panel offers neither to add a card nor to remove one. */
export function _dpToggleLock(side: Side): void {
  const isLocked = panelOf(side)?.dataset['locked'] !== '1';
  showLock(side, isLocked);
  keep(`zovira_panel_${side}_locked`, isLocked ? '1' : '0');
}
