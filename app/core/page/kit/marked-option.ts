let made = 0;

/** Tells a screen reader which option of a list is marked, while the box that it serves keeps the focus; none once the list is gone. */
export function tellMarked(box: Element | null, list: Element | null): void {
  const marked = list?.querySelector('[role=option][aria-selected=true]');
  if (!list || !marked) return box?.removeAttribute('aria-activedescendant');
  list.id ||= `options-${++made}`;
  marked.id ||= `option-${++made}`;
  box?.setAttribute('aria-controls', list.id);
  box?.setAttribute('aria-activedescendant', marked.id);
}
