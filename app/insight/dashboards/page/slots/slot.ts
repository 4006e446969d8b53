import { call, element, on } from '#core/page/handlers.ts';
import { html, trusted, type Call, type Html } from '#core/page/html.ts';
import { button, card, empty, iconButton, type IconKey } from '#core/page/kit.ts';
import { touches } from '#core/page/panels.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import type { SlotWidget } from '../../shared/slots.ts';
import { kinds } from './kinds.ts';
import { _dashSlots, fillSlot, indexes } from './map.ts';

type Renderer = (index: number, widget: SlotWidget, slot: HTMLElement, style: string, clear: string, edit: string) => unknown;
/** The kinds that other features draw. */
const others = (): { [type: string]: Renderer } => (window as { _dashSlotTypes?: { [type: string]: Renderer } })._dashSlotTypes ?? {};

/** Nothing that could end the declaration or load something. */
const plainValue = /^[\w\s#.,%()-]+$/;
const aligned: Readonly<Record<string, string>> = { middle: 'center', bottom: 'end', top: 'start' };

function styleOf(widget: SlotWidget): string {
  const { fontSize, fontWeight, fontFamily, textAlign, verticalAlign, textColor, bgColor } = widget;
  const given = {
    'font-size': /^\d+(\.\d+)?$/.test(fontSize ?? '') ? `${fontSize}px` : fontSize,
    'font-weight': fontWeight,
    'font-family': fontFamily,
    'text-align': textAlign,
    'align-content': verticalAlign && aligned[verticalAlign],
    color: textColor,
    background: bgColor,
    // The words on it are as dark or light as it asks for, whatever the theme.
    '--ground': bgColor !== 'transparent' && bgColor,
  };
  return Object.entries(given)
    .flatMap(([name, value]) => (value && plainValue.test(value) ? `${name}:${value}` : []))
    .join(';');
}

/** What each slot was drawn from: a widget that has not changed only reads its figures anew. */
const drawnFrom = new WeakMap<HTMLElement, string>();

/** Done when the widget shows what it read. */
export async function _dashRenderSlot(index: number): Promise<void> {
  const slot = document.getElementById(`dashSlot${index}`);
  if (!slot) return;
  const widget = _dashSlots[index] || undefined;
  slot.classList.toggle('free', !widget);
  if (!widget) {
    drawnFrom.delete(slot);
    rewrite(slot, button({ label: 'Add a widget', icon: 'plus', small: true, press: call('_dashSlotClick', index, element) }));
    return;
  }
  const kind = Object.hasOwn(kinds, widget.type) ? kinds[widget.type] : undefined;
  const [other, from] = [others()[widget.type], JSON.stringify(widget)];
  if (!kind && !other) return drawFrame(slot, index, widget, empty({ text: 'The feature behind this widget is not in use.' }));
  if (drawnFrom.get(slot) !== from || !slot.childElementCount) {
    if (kind) drawFrame(slot, index, widget, kind.body(index, widget), kind.title);
    drawnFrom.set(slot, from);
  }
  const failed = (error: unknown): void => console.warn(`[home] slot ${index}:`, error);
  const fill = async (): Promise<unknown> =>
    kind ? kind.fill?.(index, widget) : other!(index, widget, slot, styleOf(widget), clearButton(index).text, editButton(index).text);
  await fill().catch(failed);
}

/** Has the widgets that show something of these tables read it again. */
export function refreshSlots(changed: Set<string>): void {
  for (const [index, widget] of Object.entries(_dashSlots)) {
    const { follows = [] } = (widget && kinds[widget.type]) || {};
    if (follows.length && touches(changed, follows)) void _dashRenderSlot(Number(index));
  }
}

const slotTool = (label: string, icon: IconKey, press: Call, title: string): Html =>
  iconButton({ label, icon, small: true, press, more: { 'aria-label': title ? `${label}: ${title}` : label } });
const clearButton = (index: number, title = ''): Html => slotTool('Empty this slot', 'close', call('_dashSlotClear', index), title);
const editButton = (index: number, title = ''): Html => slotTool('Edit this widget', 'pencil', call('_dashSlotEdit', index), title);

const nameOf = ({ label, title }: SlotWidget): string => label || String(title ?? '');

function drawFrame(slot: HTMLElement, index: number, widget: SlotWidget, body: Html, usual = ''): void {
  const kind = kinds[widget.type];
  const page = widget.clickPanel || kind?.panel?.(widget);
  const title = nameOf(widget) || usual;
  const head = page ? html`<button type="button" class="slot-open" onclick="${call('goPanel', page)}">${title || 'Open'}</button>` : title;
  slot.innerHTML = card({
    title: kind?.isCaption ? '' : head,
    actions: [editButton(index, title), clearButton(index, title)],
    body: html`<div class="slot-body" style="${trusted(styleOf(widget))}">${body}</div>`,
  }).text;
  const inside = slot.querySelector<HTMLElement>('.slot-body')!;
  if (!page) return;
  // By keyboard the title leads there.
  inside.dataset['leads'] = '';
  inside.onclick = ({ target }) => void ((target as Element).closest('button, a, input') ?? on.goPanel(page));
}

function offerBack(title: string, index: number, widget: SlotWidget): void {
  const undo = { actionLabel: 'Undo', onclickJs: call('_dashSlotPutBack', index, widget), duration: 9000 };
  showToast({ kind: 'info', id: `slot-emptied-${index}`, title, ...undo });
}

/** A note or pasted HTML goes with its widget, so one press brings it back. */
export async function _dashSlotClear(index: number): Promise<void> {
  const widget = _dashSlots[index];
  if ((await fillSlot(index, null)) && widget)
    offerBack(`${nameOf(widget) || kinds[widget.type]?.title || 'The widget'} was removed`, index, widget);
}

/** Into the slot that it was in, or into another where that one was filled since. */
export async function _dashSlotPutBack(index: number, widget: SlotWidget): Promise<void> {
  const free = [index, ...indexes].find((one) => !_dashSlots[one]);
  if (free === undefined) offerBack('Every slot is taken: empty one first', index, widget);
  else await fillSlot(free, widget);
}
