type Line = HTMLInputElement | HTMLTextAreaElement;

/** A card that keeps what is typed by itself says so: it knows when that was sent. */
const lines = ':is(input:not([type=checkbox], [type=radio], [type=file], [type=password]), textarea):not([data-kept])';

/** Those that choose rows for a press to come; one with a handler of its own has done its work. */
const choices = 'input[type=checkbox][value]:not([onchange])';

const cardOf = (element: Element): string | undefined => element.closest<HTMLElement>('[data-edkey]')?.dataset['edkey'];

/** What a line is called. An id that was only numbered is another one in the next drawing. */
function nameOf({ id, name, ariaLabel, labels, placeholder }: Line): string {
  return (/^field-\d+$/.test(id) ? '' : id) || name || ariaLabel || labels?.[0]?.textContent || placeholder;
}

/** Every line that can be typed in, by its card, what it is called, and its place among those of that name. */
function linesIn(page: Element): Map<string, Line> {
  const found = new Map<string, Line>();
  for (const line of page.querySelectorAll<Line>(lines)) {
    const name = `${cardOf(line)} ${nameOf(line)}`;
    let at = 0;
    while (found.has(`${name} ${at}`)) at += 1;
    found.set(`${name} ${at}`, line);
  }
  return found;
}

/** The ticks that stand otherwise than they were drawn. */
function chosenIn(page: Element): Set<string> {
  const boxes = [...page.querySelectorAll<HTMLInputElement>(choices)];
  return new Set(boxes.flatMap((box) => (box.checked === box.defaultChecked ? [] : choiceOf(box))));
}
const choiceOf = (box: HTMLInputElement): string => `${cardOf(box)} ${box.className} ${box.defaultChecked} ${box.value}`;

/** What a card wrote into its lines while it was drawn was not typed by anybody. */
export function countAsDrawn(page: Element): void {
  for (const line of page.querySelectorAll<Line>(lines)) if (line.value !== line.defaultValue) line.defaultValue = line.value;
}

/**
 * Notes what stands in the lines of a page and is stored nowhere, such as half a search, and which rows are ticked; the result
 * puts it back after a redraw.
 */
export function rememberTyped(page: Element): (redrawn?: Element) => void {
  const typed = [...linesIn(page)].flatMap(([key, { value, defaultValue }]) =>
    value === defaultValue ? [] : [{ key, value, defaultValue }],
  );
  const chosen = chosenIn(page);
  return function typeAgain(redrawn = page) {
    for (const box of chosen.size ? redrawn.querySelectorAll<HTMLInputElement>(choices) : [])
      if (chosen.has(choiceOf(box))) box.checked = !box.defaultChecked;
    const now = typed.length ? linesIn(redrawn) : undefined;
    for (const { key, value, defaultValue } of typed) {
      const line = now?.get(key);
      // Where another value is stored now, that is what was typed, as it was read.
      if (line?.value !== defaultValue || line.defaultValue !== defaultValue) continue;
      line.value = value;
      // What a search had found stood beside it.
      line.dispatchEvent(new Event('input', { bubbles: true }));
    }
  };
}
