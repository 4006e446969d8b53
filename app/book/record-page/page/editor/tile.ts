import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { figure } from '#core/page/kit/marks.ts';
import { _lmPos, _lmRect } from '../../shared/grid.ts';
import { cardKey, type LayoutEntry } from '../../shared/layout.ts';
import { titleOf } from '../layout/labels.ts';
import { _lmAlsoControl, _lmChromeRow, _lmMovePageSelect } from './tile-controls.ts';

const sizes: readonly (readonly [act: string, label: string, icon: IconKey])[] = [
  ['wdec', 'Narrower', 'minus'],
  ['winc', 'Wider', 'plus'],
  ['hdec', 'Lower', 'up'],
  ['hinc', 'Taller', 'down'],
];

function act(key: string, name: string, label: string, icon: IconKey): Html {
  return iconButton({ label, icon, small: true, press: call('_lmAct', event, element), more: { 'data-key': key, 'data-act': name } });
}

function handle(key: string, dir: 'w' | 'h'): Html {
  return html`<i${attributes({ class: 'lm-handle', 'data-dir': dir, onpointerdown: call('_lmPull', event, key) })}></i>`;
}

/** A card on the editor's small grid. Its controls unfold while it has the focus. */
export function tile(entry: LayoutEntry, pageId: string): Html {
  const key = cardKey(entry);
  const { w, h } = _lmRect(entry, pageId);
  const { x, y } = _lmPos(entry, pageId);
  const own = {
    class: 'lm-tile',
    tabindex: 0,
    'data-key': key,
    'data-type': entry.type,
    'aria-label': titleOf(entry),
    draggable: 'true',
    style: `grid-column:${x}/span ${w};grid-row:${y}/span ${h}`,
    ondragstart: call('_lmDragStart', event, key),
  };
  return html`<div${attributes(own)}>
    <div class="lm-title"><b class="cut">${titleOf(entry)}</b>${figure(`${w}×${h}`, 'muted')}<span class="grow"></span>${act(key, 'off', 'Take off this page', 'close')}</div>
    <div class="lm-more">
      <div class="lm-size">${sizes.map(([name, label, icon]) => act(key, name, label, icon))}${_lmMovePageSelect(key, entry.page ?? '')}</div>
      ${_lmChromeRow(entry, key)}${_lmAlsoControl(key, entry)}
    </div>
    ${handle(key, 'w')}${handle(key, 'h')}
  </div>`;
}
