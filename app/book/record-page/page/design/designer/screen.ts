import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { keepsTyped } from '#core/page/questions.ts';
import type { CardGroup } from '#book/records/shared/card-design.ts';
import { fieldLabel } from '../../core/core-types.ts';
import { _clSel } from '../select.ts';
import { type Designing, dialogId } from '../state.ts';
import { themes } from '../themes.ts';
import { preview } from './preview.ts';

type Choices = readonly (readonly [value: string, label: string])[];
const looks: { readonly [Setting in 'density' | 'groupStyle' | 'band' | 'headMap']: readonly [label: string, choices: Choices] } = {
  density: [
    'Lines',
    [
      ['comfortable', 'Comfortable'],
      ['compact', 'Compact'],
    ],
  ],
  groupStyle: [
    'Groups',
    [
      ['ruled', 'Ruled'],
      ['boxed', 'Boxed'],
      ['plain', 'Plain'],
    ],
  ],
  band: [
    'Record’s head',
    [
      ['full', 'Large'],
      ['slim', 'Slim'],
      ['card', 'In the card'],
    ],
  ],
  headMap: [
    'Map',
    [
      ['on', 'Shown'],
      ['off', 'Hidden'],
    ],
  ],
};
const usualAccent = '#6366f1';

function setting(label: string, control: Html): Html {
  return html`<label class="cl-set"><span>${label}</span>${control}</label>`;
}

function settings({ L }: Designing): Html {
  const begin = Object.entries(themes).map(([theme, { label }]) => [theme, label] as const);
  const colour = { type: 'color', value: L.accent || usualAccent, onchange: call('_clSet', 'accent', value) };
  const rows = (Object.keys(looks) as (keyof typeof looks)[]).map((key) =>
    setting(looks[key][0], _clSel(looks[key][1], call('_clSet', key, value), L[key])),
  );
  return html`<div class="cl-settings">${setting('Begin from', _clSel(begin, call('_clTheme', value), L.theme, Object.hasOwn(themes, L.theme) ? '' : 'Own'))}${rows}
    ${setting('Accent', html`<input${attributes(colour)} />`)}${L.accent && iconButton({ label: 'The theme’s own accent', icon: 'close', small: true, press: call('_clSet', 'accent', '') })}</div>`;
}

interface Tile {
  key: string;
  at: number;
  /** Columns of twelve; absent where a field has no width. */
  span?: number;
  onTop?: boolean;
}

function tile({ key, at, span, onTop = false }: Tile): Html {
  const label = fieldLabel(on._clS?.type ?? '', key);
  const inGroup = span !== undefined;
  const menu = inGroup ? call('_clFieldMenu', element, key) : call('_clPlaceMenu', element, key);
  const own = {
    class: 'lm-tile',
    'data-key': key,
    'data-at': at,
    draggable: 'true',
    style: inGroup && `grid-column:span ${span}`,
    ondragstart: call('_clDrag', event, key, onTop),
    ...(inGroup && { tabindex: 0, role: 'group', 'aria-label': label, onkeydown: call('_clFieldKey', event, key) }),
  };
  const pull = inGroup && html`<i${attributes({ class: 'lm-handle', 'data-dir': 'w', onpointerdown: call('_clPull', event, key) })}></i>`;
  return html`<div${attributes(own)}><div class="lm-title"><b class="cut" title="${label}">${label}</b><span class="grow"></span>${iconButton({ label: `Place ${label}`, icon: 'more', small: true, press: menu, more: { 'aria-haspopup': 'menu' } })}</div>${pull}</div>`;
}

/** A place that fields can be dropped into. */
function zone(group: number | 'top' | 'rest', tiles: Html[], hint: string): Html {
  const own = {
    class: typeof group === 'number' ? 'cl-fields' : 'cl-fields loose',
    ondragover: call('_clDragOver', event),
    ondrop: call('_clDrop', event, group),
  };
  return html`<div${attributes(own)}>${tiles.length ? tiles : html`<p class="muted">${hint}</p>`}</div>`;
}

function group({ label, fields }: CardGroup, at: number): Html {
  const name = {
    value: label,
    placeholder: 'No heading',
    'aria-label': 'Heading',
    maxlength: 60,
    oninput: call('_clGroupName', at, value),
  };
  return html`<section class="cl-group"><header><input${attributes(name)} />
    ${at > 0 && iconButton({ label: 'Move this group up', icon: 'arrowup', small: true, press: call('_clGroupAct', 'up', at) })}
    ${iconButton({ label: 'Remove this group', icon: 'close', small: true, press: call('_clGroupAct', 'remove', at) })}</header>
    ${zone(
      at,
      fields.map(([key, span], place) => tile({ key, at: place, span })),
      'Drop fields here.',
    )}</section>`;
}

function board({ L, core }: Designing): Html {
  const rest = on._clUnplaced();
  return html`<section><h3>At the top</h3>${zone(
    'top',
    L.hero.map((key, at) => tile({ key, at, onTop: true })),
    'Up to four fields stand large under the record’s name. Drop them here.',
  )}</section>
    ${L.groups.map(group)}
    ${button({ label: 'Add a group', icon: 'plus', small: true, press: call('_clGroupAct', 'add') })}
    <section><h3>${core ? 'In the card’s own order' : 'After the groups'}</h3>${zone(
      'rest',
      rest.map((key, at) => tile({ key, at })),
      'Every field has its place.',
    )}</section>`;
}

function place(name: string): HTMLElement | null {
  return document.querySelector<HTMLElement>(`#${dialogId} ${name}`);
}

export function redrawPreview(): void {
  const card = place('.cl-preview');
  if (card && on._clS) card.innerHTML = preview(on._clS).text;
}

/** Draws the designer anew; the tile of `key`, or else the one that had it, has the focus. */
export function redraw(key?: string): void {
  const [top, main] = [place('.cl-top'), place('.cl-board')];
  if (!top || !main || !on._clS) return;
  const focused = key ?? document.activeElement?.closest<HTMLElement>('.lm-tile')?.dataset['key'];
  top.innerHTML = settings(on._clS).text;
  main.innerHTML = board(on._clS).text;
  redrawPreview();
  if (!focused) return;
  const again = [...main.querySelectorAll<HTMLElement>(`.lm-tile[data-key="${CSS.escape(focused)}"]`)];
  const tiled = again.find((one) => one.tabIndex === 0);
  (tiled ?? again[0]?.querySelector('button'))?.focus();
}

export function openDesigner(designing: Designing): void {
  const title = `Arrange the ${designing.label} card`;
  const dialog = openDialog({ id: dialogId, title, body: html``, width: 1080, closed: () => on._clS === designing && (on._clS = null) });
  dialog.classList.add('lm-dialog');
  // Its headings are typed in place, where Enter must not close it.
  const frame = document.createElement('div');
  frame.className = 'lm-frame';
  frame.innerHTML =
    html`<div class="lm-head"><h2>${title}</h2><span class="muted">for every ${designing.label.toLowerCase()}</span><span class="grow"></span>
    ${button({ label: 'Reset', press: call('_clReset') })}${button({ label: 'Cancel', press: call('_clClose') })}${button({ label: 'Save', kind: 'primary', press: call('_clSave') })}</div>
    <div class="cl-top"></div><div class="lm-both"><div class="lm-board cl-board"></div><aside class="lm-palette cl-preview" aria-label="Preview" inert></aside></div>`.text;
  dialog.querySelector('form')?.replaceWith(frame);
  const begun = JSON.stringify(designing.L);
  keepsTyped(dialog, () => JSON.stringify(designing.L) !== begun);
  redraw();
  dialog.querySelector<HTMLElement>('.cl-board .lm-tile[tabindex]')?.focus();
}
