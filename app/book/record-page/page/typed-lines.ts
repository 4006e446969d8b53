type Line = HTMLInputElement | HTMLTextAreaElement;

const lines = '.card[data-edkey] :is(input:not([type=checkbox], [type=radio], [type=file]), textarea)';

/** Every line that can be typed in, by its card, what it is called, and its place among those of that name. */
function linesIn(page: Element): Map<string, Line> {
  const found = new Map<string, Line>();
  for (const line of page.querySelectorAll<Line>(lines)) {
    const name = `${line.closest<HTMLElement>('[data-edkey]')?.dataset['edkey']} ${line.id || line.name || line.ariaLabel || line.placeholder}`;
    let at = 0;
    while (found.has(`${name} ${at}`)) at += 1;
    found.set(`${name} ${at}`, line);
  }
  return found;
}

/** Notes what stands in a record's cards and is stored nowhere, such as half a search; the result puts it back after a redraw. */
export function rememberTyped(page: Element): () => void {
  const typed = [...linesIn(page)].flatMap(([key, { value, defaultValue }]) =>
    value === defaultValue ? [] : [{ key, value, defaultValue }],
  );
  return function typeAgain() {
    const now = typed.length ? linesIn(page) : undefined;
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
