// What was typed and not sent yet outlives a reload: a phone loads a page anew once it was out of sight for a while.
import { inTab, zone } from './state.ts';

type Box = HTMLInputElement | HTMLTextAreaElement;
const inputs = 'input:not([type="checkbox"], [type="file"], [type="hidden"], [type="password"], [name="code"])';
const kept = `zv_typed_${zone.TOKEN}`;
/** By place. Some of these boxes may stand on a page of the zone that is not in view. */
const typed = new Map<string, string>();

const boxes = (): NodeListOf<Box> => document.querySelectorAll<Box>(`#zone form :is(${inputs}, textarea)`);
const placeOf = (box: Box): string =>
  JSON.stringify([
    ...['data-pane', 'data-key', 'data-qid'].map((name) => box.closest(`[${name}]`)?.getAttribute(name)),
    box.closest('.zp-card')?.getAttribute('data-key'),
    box.form?.id,
    box.name,
  ]);

/** What a form that stays open holds once it was sent. */
const sent = new WeakMap<Box, string>();

export function noteSent(form: HTMLFormElement): void {
  for (const box of form.querySelectorAll<Box>(`${inputs}, textarea`)) sent.set(box, box.value);
}

/** Notes what stands in the boxes, and forgets what was sent. */
export function noteTyped(): void {
  for (const box of boxes()) {
    if (box.value === box.defaultValue || box.value === sent.get(box)) typed.delete(placeOf(box));
    else typed.set(placeOf(box), box.value);
  }
}

export function giveBackTyped(): void {
  for (const box of typed.size ? boxes() : []) {
    const text = typed.get(placeOf(box));
    // A box that nobody typed into follows the page.
    if (text && box.value === box.defaultValue) box.value = text;
  }
}

function keepTyped(): void {
  noteTyped();
  inTab.set(kept, typed.size ? JSON.stringify([...typed]) : '');
}

export function watchTyping(): void {
  if (zone.PREVIEW) return;
  for (const [place, text] of JSON.parse(inTab.get(kept) || '[]') as [string, string][]) typed.set(place, text);
  document.addEventListener('visibilitychange', keepTyped);
  addEventListener('pagehide', keepTyped);
}
