import type { Html } from './html.ts';

const written = new WeakMap<Element, string>();

/** Writes an element's content unless it stands there already: the focus and a press in progress stay. */
export function rewrite(place: Element, { text }: Html): void {
  if (place.hasChildNodes() && written.get(place) === text) return;
  written.set(place, text);
  place.innerHTML = text;
}
