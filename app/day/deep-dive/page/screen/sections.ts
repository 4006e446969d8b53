/** The second column, and the loader that fills the third with the section that is chosen there. */
import { noServer } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, icon, iconButton, openMenu, placeNote, tryAgain, waitingRows, wayOf } from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';
import { SECTION_REGISTRY } from '#core/page/sections.ts';
import { _ddState } from '../state.ts';
import { _ddIsCardSection, _ddLoadCardSection, hostRecord } from './card-door.ts';
import { _ddBriefWide, widenForZone } from './columns.ts';
import { native } from './native.ts';
import { drawContent, fill, mayLeave } from './place.ts';
import { type DeepDiveSection, markPicked, type Subject } from './section.ts';
import { _ddWorkspace } from './workspace.ts';

/** A line of the second column; `card` marks a card that the user added. */
export interface ListedSection {
  key: string;
  label: string;
  card?: 1;
}

export const _DD_SECTIONS: readonly ListedSection[] = native.map(({ key, label }) => ({ key, label }));

const orderKey = 'zovira_dd_sectionOrder';
const addedKey = 'zovira_dd_addedCards';

function keptKeys(key: string): string[] {
  try {
    const list: unknown = JSON.parse(kept(key) ?? '[]');
    return Array.isArray(list) ? list.map(String) : [];
  } catch {
    return [];
  }
}

const byLabel = (a: ListedSection, b: ListedSection): number => (a.label.toLowerCase() < b.label.toLowerCase() ? -1 : 1);

/** The cards that the user added, as far as this kind of record has them. */
function _ddCardSections(): ListedSection[] {
  return keptKeys(addedKey).flatMap((key): ListedSection[] => {
    const card = _ddIsCardSection(key) ? SECTION_REGISTRY[key] : undefined;
    return card && on._cardIsOffered(card, _ddState.entityType) ? [{ key, label: card.label || key, card: 1 }] : [];
  });
}

export function _ddSectionsFor(): ListedSection[] {
  const isCompany = _ddState.entityType === 'company';
  const own = native.filter(({ companiesOnly }) => isCompany || !companiesOnly).map(({ key, label }) => ({ key, label }));
  return [...own, ..._ddCardSections()];
}

/** The sections in the user's order; those that came since follow by their names. */
export function _ddOrderedSections(): ListedSection[] {
  const sections = _ddSectionsFor();
  const stored = [...new Set(keptKeys(orderKey))].flatMap((key) => sections.find((one) => one.key === key) ?? []);
  return [...stored, ...sections.filter((one) => !stored.includes(one)).toSorted(byLabel)];
}

/** The cards that may become sections: those that can be drawn here and that no section shows already. */
export function _ddOfferableSections(): ListedSection[] {
  const taken = new Set([...native.flatMap(({ key, cards = [] }) => [key, ...cards]), ...keptKeys(addedKey), 'group', 'doc_viewer']);
  const cards = Object.values(SECTION_REGISTRY).filter(({ type, renderEntity }) => renderEntity && !taken.has(type));
  const fitting = cards.filter((card) => on._cardIsOffered(card, _ddState.entityType));
  return fitting.map(({ type, label }): ListedSection => ({ key: type, label: label || type, card: 1 })).toSorted(byLabel);
}

/** The section whose line is being dragged. */
export let _ddSecDragKey = '';

export function _ddSecDrag(key: string): void {
  _ddSecDragKey = key;
}

/** What only other kinds of records have keeps its place in the order. */
function storeOrder(keys: string[]): void {
  const [before, moved] = [[...new Set(keptKeys(orderKey))], [...keys]];
  const order = before.map((key) => (keys.includes(key) ? moved.shift()! : key));
  keep(orderKey, JSON.stringify([...order, ...moved]));
  drawSections();
}

/** Puts the dragged section before the one on which it was dropped. */
export function _ddSecDrop(drop: Event, targetKey: string): void {
  const dragged = _ddSecDragKey;
  if (!dragged) return;
  drop.preventDefault();
  _ddSecDragKey = '';
  if (dragged === targetKey) return;
  const keys = _ddOrderedSections().flatMap(({ key }) => (key === dragged ? [] : key));
  const at = keys.indexOf(targetKey);
  storeOrder(at < 0 ? [...keys, dragged] : keys.toSpliced(at, 0, dragged));
}

/** Alt with an arrow moves a section by one line. */
export function _ddSecKey(press: KeyboardEvent, key: string): void {
  const step = wayOf(press);
  if (!step) return;
  press.preventDefault();
  const keys = _ddOrderedSections().map((one) => one.key);
  const [from, to] = [keys.indexOf(key), keys.indexOf(key) + step];
  if (to < 0 || to >= keys.length) return;
  storeOrder(keys.toSpliced(from, 1).toSpliced(to, 0, key));
  document.querySelector<HTMLElement>(`#ddCol2 [data-section="${CSS.escape(key)}"] > button`)?.focus();
}

/** Offers the cards that can be added. */
export function _ddAddSectionMenu(anchor: Element): void {
  const entries = _ddOfferableSections().map(({ key, label }) => ({ label, run: () => _ddAddSection(key) }));
  openMenu(anchor, entries.length ? entries : [{ heading: 'Every card is here already' }]);
}

export function _ddAddSection(key: string): void {
  keep(addedKey, JSON.stringify([...keptKeys(addedKey), key]));
  void _ddSelectSection(key);
}

export function _ddRemoveSection(key: string): void {
  keep(addedKey, JSON.stringify(keptKeys(addedKey).filter((one) => one !== key)));
  const next = _ddState.entityType === 'company' ? 'brief' : 'details';
  if (_ddState.section === key) _ddState.section = next;
  drawSections();
  if (_ddState.section === next) void _ddSelectSection(next);
}

function line({ key, label, card }: ListedSection, at: number, { length }: readonly ListedSection[]): Html {
  const isOpen = key === _ddState.section;
  const own = {
    class: isOpen ? 'dd-section on' : 'dd-section',
    draggable: 'true',
    'data-section': key,
    ondragstart: call('_ddSecDrag', key),
    ondragover: call('_ddSecOver', event),
    ondrop: call('_ddSecDrop', event, key),
  };
  const remove = card && iconButton({ label: `Remove ${label}`, icon: 'close', small: true, press: call('_ddRemoveSection', key) });
  const press = attributes({
    type: 'button',
    'aria-current': isOpen && 'true',
    'aria-description': placeNote(at, length),
    onclick: call('_ddSelectSection', key),
    onkeydown: call('_ddSecKey', event, key),
  });
  return html`<div${attributes(own)}><button${press}><span class="cut">${label}</span></button>${remove}</div>`;
}

/** Lets a section be dropped here. */
export function _ddSecOver(over: Event): void {
  if (_ddSecDragKey) over.preventDefault();
}

export function drawSections(): void {
  const column = document.getElementById('ddCol2');
  if (!column) return;
  // What is dropped below the last section becomes the last.
  const drop = { ondragover: call('_ddSecOver', event), ondrop: call('_ddSecDrop', event, '') };
  const add = { type: 'button', class: 'dd-add', onclick: call('_ddAddSectionMenu', element), ...drop };
  column.innerHTML = html`${_ddOrderedSections().map(line)}<button${attributes(add)}>${icon('plus', 's')}Add a card</button>`.text;
}

const nativeOf = (key: string): DeepDiveSection | undefined => native.find((section) => section.key === key);

/** The buttons above a section's content; empty for one without any. */
export function _ddToolbar(key: string): Html {
  const tools = nativeOf(key)?.tools?.() ?? [];
  return tools.length ? html`<div class="dd-tools">${tools}</div>` : html``;
}

/** Opens a section of the chosen record. */
export async function _ddSelectSection(key: string): Promise<void> {
  if (await mayLeave()) await openSection(key);
}

/** Clears the columns for a section, so that nothing of what stood there can be written on. */
export function awaitSection(key: string): void {
  Object.assign(_ddState, { section: key, item: undefined });
  drawSections();
  fill('ddCol3', html`${_ddToolbar(key)}${waitingRows({ title: 'Loading…', rows: 6 })}`);
  fill('ddCol4', empty({ text: 'Select an item, or run an action.' }));
  widenForZone(false);
  _ddWorkspace();
}

async function openSection(key: string): Promise<void> {
  awaitSection(key);
  await _ddLoadSection(key);
}

/** Counts the loads: what comes after another was begun is dropped. */
let loads = 0;

/** Reads a section and draws it; other features call it to show what they changed in the one that is open. */
export async function _ddLoadSection(key: string): Promise<void> {
  const { entityType: type, companyId: id, record = {} } = _ddState;
  const own = ++loads;
  const isOpen = (): boolean => own === loads && _ddState.companyId === id && _ddState.section === key;
  _ddBriefWide(key === 'brief');
  if (!id) return void fill('ddCol3', empty({ text: 'Pick a record on the left.' }));
  const [section, subject] = [nativeOf(key), { type, id, record } satisfies Subject];
  if (!section?.load) return _ddLoadCardSection(key, section?.isCard ? section.cards?.[0] : key, isOpen);
  hostRecord(subject);
  try {
    const draw = await section.load(subject);
    if (!isOpen()) return;
    const content = draw();
    if (content) drawContent(key, content);
  } catch (error) {
    if (!isOpen()) return;
    const text = error instanceof Error ? error.message : noServer;
    drawContent(key, empty({ text, alert: true, action: tryAgain(call('_ddLoadSection', key)) }));
  }
}

/** Shows a picked item of the open section in the fourth column. */
export async function _ddPick(key: string, index: number): Promise<void> {
  const item = _ddState.items[index];
  if (!item || !(await mayLeave()) || _ddState.items[index] !== item) return;
  _ddState.item = index;
  markPicked();
  nativeOf(key)?.pick?.(item, index);
}
