import { call, event } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { type Side, sides } from './panes.ts';

function zoneOf(side: Side): HTMLElement | null {
  return document.getElementById(`zvSplitZone_${side}`);
}

/** Shows where a page can be dropped to be read beside the one that is open. */
export function _zvSplitZonesShow(): void {
  for (const side of sides) {
    if (zoneOf(side)) continue;
    const own = {
      id: `zvSplitZone_${side}`,
      class: `split-zone ${side}`,
      ondragover: call('_zvSplitZoneOver', event, side, true),
      ondragleave: call('_zvSplitZoneOver', event, side, false),
      ondrop: call('_zvSplitZoneDrop', side),
    };
    document.body.insertAdjacentHTML('beforeend', html`<div${attributes(own)}><b>⧉</b>Open on the ${side}</div>`.text);
  }
}

export function _zvSplitZonesHide(): void {
  for (const side of sides) zoneOf(side)?.remove();
}

export function _zvSplitZoneOver(event: DragEvent, side: Side, isOver: boolean): void {
  event.preventDefault();
  zoneOf(side)?.classList.toggle('over', isOver);
}
