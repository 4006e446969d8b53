import { call, checked, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { card, pageHead } from '#core/page/kit/card.ts';
import { select, toggle } from '#core/page/kit/field.ts';
import { chip } from '#core/page/kit/marks.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { type Section, sectionOf } from '../../shared/board.ts';
import { _navFixedTop, type Bar, barOf, type Mode, type NavItem } from '../../shared/nav-item.ts';
import { isOfMode, leads } from '../bars.ts';
import { _navIconsOnly, _navItems, _navPlacement } from '../items.ts';
import { _zvUiMode } from '../mode.ts';
import { itemLabel } from '../names.ts';
import { _recentViewedMax } from '../recent.ts';
import { _BAR_ORDER, _nmCard, _nmRowBase, _PLACE_NAMES } from './card.ts';
import { watchDrags } from './drag.ts';
import { _nmMode, _nmSetMode } from './state.ts';
import './board.css';

interface Placed {
  item: NavItem;
  index: number;
}

/** A heading of a section in small capitals, with a line about it below and more beside it. */
export function _nmSecHdr(title: string, sub?: Html, extra?: Html): Html {
  return html`<header class="nm-head"><h2>${title}</h2>${extra}${sub && html`<p>${sub}</p>`}</header>`;
}

/** A place to drop a card at the end of a section. */
export function _nmZone(section: Section, classes: string, hint: string, content?: Html | Html[]): Html {
  return html`<div${attributes({ class: `nm-zone ${classes}`, title: hint, 'data-nm-sec': section })}>${content}</div>`;
}

/** The items of each section. What the header shows itself and pages that aren't there, or not in the board's mode, have no card. */
export function placed(): Map<Section, Placed[]> {
  const shown = _navItems
    .map((item, index) => ({ item, index }))
    .filter(({ item }) => item.type === 'divider' || (!_navFixedTop(item.id) && leads(item) && isOfMode(item, _nmMode)));
  return Map.groupBy(shown, ({ item }) => sectionOf(item, _nmMode));
}

const modeNames: Record<Mode, string> = { work: 'Quorvel.', life: 'zovira' };

function chipTip(item: NavItem): string {
  const put = item.packHidden
    ? 'Your setup put this away because the work you do does not use it. Click to bring it back for good.\n\n'
    : '';
  const where = item.topbar ? ' (top-bar icon)' : ` — ${_PLACE_NAMES[barOf(item)]}`;
  return `${put}Show “${itemLabel(item)}” in ${modeNames[_nmMode]}${where}`;
}

function trayChip({ item, index }: Placed): Html {
  const own = { ..._nmRowBase('hidden', index, 'chip nm-chip'), type: 'button', title: chipTip(item), onclick: call('_showIn', index) };
  return html`<button${attributes(own)}>${itemLabel(item)}${item.topbar && ' (icon)'} +</button>`;
}

function settings(): Html {
  const places = _BAR_ORDER.map((bar) => ({ value: bar, label: _PLACE_NAMES[bar] }));
  const counts = [3, 5, 7, 10, 15, 20].map(String);
  return html`<div class="nm-settings">
    ${select({ label: 'Move all to', value: _navPlacement, choices: places, change: call('saveNavPlacement', value) })}
    ${select({ label: 'Recent visits', value: _recentViewedMax, choices: counts, change: call('saveRecentViewedCount'), more: { id: 'cfgRecentCount' } })}
    ${toggle({ label: 'Icons without words', checked: _navIconsOnly, change: call('saveNavIconsOnly', checked) })}
  </div>`;
}

/** Draws the board into `navManager`, where that is on the page. */
export function renderNavManager(): void {
  const root = document.getElementById('navManager');
  if (!root) return;
  const sections = placed();
  const cards = (section: Section, compact = false): Html[] =>
    (sections.get(section) ?? []).map(({ item, index }) => _nmCard(section, index, item, compact));
  const column = (bar: Bar): Html => {
    const hint = `Drop here for the end of the ${_PLACE_NAMES[bar].toLowerCase()}`;
    return html`<section>${_nmSecHdr(_PLACE_NAMES[bar])}${_nmZone(`menu:${bar}`, 'column', hint, cards(`menu:${bar}`))}</section>`;
  };
  const mode = (key: Mode, label: string): Html => chip({ label, on: _nmMode === key, press: call('_nmSetMode', key) });
  const tray = sections.get('hidden')?.map(trayChip) ?? html`<p class="muted">Nothing is hidden. Drag an item here to put it away.</p>`;
  const board = html`${pageHead({ title: 'Menu manager', actions: [mode('work', 'Work'), mode('life', 'Life')] })}
    <div class="nm-board">
      ${settings()}
      <section>${_nmSecHdr('Header icons')}${_nmZone('icons', 'strip', 'Drop here to pin to the header', cards('icons', true))}</section>
      <div class="nm-bars">${_BAR_ORDER.map(column)}</div>
      <section>${_nmSecHdr('Hidden')}${_nmZone('hidden', 'tray', 'Drop here to hide', tray)}</section>
    </div>`;
  rewrite(root, board);
  watchDrags(root);
}

/** The board as a page of its own. It begins with the menus that the user has around it. */
export function openBoard(place: HTMLElement): void {
  rewrite(place, html`<div id="navManager"></div>`);
  _nmSetMode(_zvUiMode());
}

/** The way to the board from the settings. */
export function openCard(place: HTMLElement): void {
  place.innerHTML = card({
    title: 'Menus',
    body: html`<p class="muted">Which pages the menus show, where, and in which order.</p>
      <div class="acts">${button({ label: 'Menu manager', icon: 'menu', kind: 'line', press: call('goPanel', 'menus') })}</div>`,
  }).text;
}
