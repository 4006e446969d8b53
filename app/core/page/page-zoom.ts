/** How much larger than laid out the page is shown, by the user's font size. The window and its pointer are not zoomed. */
export function _zvBodyZoom(): number {
  return document.body.currentCSSZoom;
}

/** A length as the screen has it, such as where the pointer is, in the pixels of the page's styles. */
export function _zvZfix(px: number): number {
  return px / _zvBodyZoom();
}
