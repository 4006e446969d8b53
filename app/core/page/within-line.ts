/** Whether words stand before the caret in its line: the browser would join a block's first line to them. */
export function isWithinLine({ startContainer: at, startOffset: offset }: Range): boolean {
  if (at instanceof Text && at.data.slice(0, offset).trim()) return true;
  const before = at instanceof Text ? at.previousSibling : at.childNodes[offset - 1];
  const endsLine = before instanceof Element && (before.matches('br') || getComputedStyle(before).display !== 'inline');
  return !endsLine && Boolean(before?.textContent?.trim());
}
