/** So long it takes to see that another row came under the pointer. */
const seenMs = 400;

/** New rows push others on, and a press that was meant for one would take another: for a moment, none in this place counts. */
export function ignorePresses(place: HTMLElement): void {
  const over = new AbortController();
  const ignore = (press: MouseEvent): void => {
    // The keyboard's go where its focus is.
    if (!press.detail) return;
    press.preventDefault();
    press.stopPropagation();
  };
  place.addEventListener('click', ignore, { capture: true, signal: over.signal });
  setTimeout(() => over.abort(), seenMs);
}
