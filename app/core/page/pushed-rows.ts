/** So long it takes to see that another row came under the pointer. */
const seenMs = 400;

/**
 * Another row has come under the pointer, and a press that was meant for the one before would take it: for a moment, none in this
 * place counts. Where the user `tookOff` a row, the next one is there to be pressed, but not by the second half of a double click.
 */
export function ignorePresses(place: HTMLElement, tookOff: boolean): void {
  const over = new AbortController();
  const ignore = (press: MouseEvent): void => {
    // The keyboard's, which count 0, go where its focus is.
    if (press.detail <= Number(tookOff)) return;
    press.preventDefault();
    press.stopPropagation();
  };
  place.addEventListener('click', ignore, { capture: true, signal: over.signal });
  setTimeout(() => over.abort(), seenMs);
}
