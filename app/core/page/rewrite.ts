import type { Html } from './html.ts';

/** A content as it is compared with a later one: a field that has no id of its own is numbered anew each time. */
export function withoutNumbers(text: string): string {
  return text.replace(/ (?:id|for)="field-\d+"/g, '');
}

const written = new WeakMap<Element, { text: string; first: Node | null }>();

/**
 * Writes an element's content unless it stands there already: then the focus, a press in progress, what was typed and what
 * was drawn into it since all stay. Whether it was written.
 */
export function rewrite(place: Element, { text }: Html): boolean {
  const known = withoutNumbers(text);
  const before = written.get(place);
  // Something else may have been written in its place meanwhile, such as what went wrong.
  if (before && before.text === known && before.first === place.firstChild && before.first) return false;
  place.innerHTML = text;
  written.set(place, { text: known, first: place.firstChild });
  return true;
}

/** Something within was drawn, ticked or taken away by other means: the next `rewrite` writes the element's content in any case. */
export function wasTouched(place: Element | null | undefined): void {
  if (place) written.delete(place);
}
