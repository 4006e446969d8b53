const focusable = 'a, button, input, select, textarea, [tabindex]';

/** What an element does, by which it is known again in a new drawing. */
function deedOf(one: Element): string {
  return one.id || ['onclick', 'onchange', 'aria-label'].map((name) => one.getAttribute(name)).join(' ');
}

function waysIn(card: Element | null): HTMLElement[] {
  return [...(card?.querySelectorAll<HTMLElement>(focusable) ?? [])].filter((one) => one.checkVisibility());
}

function cardOf(root: ParentNode, key: string): Element | null {
  return root.querySelector(`.card[data-edkey="${CSS.escape(key)}"]`);
}

/** Remembers what has the focus; the answer finds it again once its card was drawn anew, else what stands in its place now. */
export function rememberFocus(): (root: ParentNode) => void {
  const focused = document.activeElement;
  const card = focused?.closest<HTMLElement>('.card[data-edkey]');
  if (!(focused instanceof HTMLElement) || !card) return () => {};
  const at = waysIn(card).indexOf(focused);
  const deed = deedOf(focused);
  return (root) => {
    if (focused === document.activeElement) return;
    const now = waysIn(cardOf(root, card.dataset['edkey'] ?? ''));
    const inPlace = now[at] ?? now.at(-1);
    const again = focused.isConnected ? focused : inPlace && deedOf(inPlace) === deed ? inPlace : (now.find((one) => deedOf(one) === deed) ?? inPlace);
    again?.focus({ preventScroll: true });
  };
}
