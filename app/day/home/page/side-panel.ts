import { followDrag } from '#core/page/follow-drag.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { _dashPanelApplyWidth, _dashPanelLoadWidths, type Side } from './side-widths.ts';

function resize(side: Side, panel: HTMLElement, press: PointerEvent): void {
  const start = panel.offsetWidth;
  const outward = side === 'left' ? 1 : -1;
  followDrag(press, {
    move: (x) => _dashPanelApplyWidth(side, Math.max(160, Math.min(440, start + _zvZfix(x) * outward))),
    end: () => _dashPanelApplyWidth(side, panel.offsetWidth),
  });
}

function resizeByKey(side: Side, panel: HTMLElement, press: KeyboardEvent): void {
  const step = { ArrowLeft: -20, ArrowRight: 20 }[press.key];
  if (!step) return;
  press.preventDefault();
  const width = panel.offsetWidth + (side === 'left' ? step : -step);
  _dashPanelApplyWidth(side, Math.max(160, Math.min(440, width)));
}

const parts = {
  left: { id: 'dashPanelLeft', handle: 'dashPanelLeftResize', label: 'Left panel' },
  right: { id: 'dashPanelRight', handle: 'dashPanelRightResize', label: 'Right panel' },
};

/** Writes one side panel of the home page: its head, its cards, the edge that resizes it and the strip it collapses to. */
export function sidePanel(side: Side, head: Html, cards: Html): Html {
  const { id, handle, label } = parts[side];
  const toggle = call('_dpToggleCollapse', side);
  return html`<aside id="${id}" class="dash-panel ${side}" aria-label="${label}">
    <header>${head}</header>
    <div class="dash-cards">${cards}</div>
    <div id="${handle}" class="dash-resize" role="separator" aria-orientation="vertical" aria-label="Resize" aria-valuenow="220" tabindex="0"></div>
    <button type="button" class="dash-strip" aria-label="Show this panel" title="Show this panel" onclick="${toggle}">${icon(side === 'left' ? 'right' : 'left', 's')}</button>
  </aside>`;
}

/** Gives both panels their stored widths and makes their edges resize them; called once they stand in the page. */
export function openSidePanels(): void {
  _dashPanelLoadWidths();
  for (const side of ['left', 'right'] as const) {
    const panel = document.getElementById(parts[side].id);
    const handle = document.getElementById(parts[side].handle);
    if (!panel || !handle) continue;
    handle.onpointerdown = (press) => resize(side, panel, press);
    handle.onkeydown = (press) => resizeByKey(side, panel, press);
  }
}
