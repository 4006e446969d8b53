export const focusable = 'a, button, input, select, textarea, [tabindex]';

/** What an element does, by which it is known again in a new drawing. */
export function deedOf(one: Element): string {
  // A field that has no id of its own is numbered anew each time.
  if (one.id && !/^field-\d+$/.test(one.id)) return one.id;
  const label = one instanceof HTMLInputElement || one instanceof HTMLTextAreaElement ? one.labels?.[0]?.textContent : '';
  return [...['onclick', 'onchange', 'oninput', 'aria-label'].map((name) => one.getAttribute(name)), label].join(' ');
}

export function waysIn(part: ParentNode | null): HTMLElement[] {
  return [...(part?.querySelectorAll<HTMLElement>(focusable) ?? [])].filter((one) => one.checkVisibility());
}

function cardOf(root: ParentNode, key: string): Element | null {
  return root.querySelector(`.card[data-edkey="${CSS.escape(key)}"]`);
}

/** Where the caret stands, in what is typed on. */
function caretIn(one: Element): number | null {
  return one instanceof HTMLInputElement || one instanceof HTMLTextAreaElement ? one.selectionEnd : null;
}

/** Has the focus only because what had it is gone. */
let standIn: Element | undefined;

/** Gives the focus to what is next to where it was. */
export function goOnAt(one: HTMLElement): void {
  standIn = one;
  one.focus();
}

/** Nobody chose the place where the focus is now: what comes back may take it. */
export function isAdrift(): boolean {
  return document.activeElement === document.body || document.activeElement === standIn;
}

/** Remembers what has the focus; the answer finds it again once it was drawn anew. On a card, what stands in its place now will do. */
export function rememberFocus(): (root: ParentNode) => void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || focused === document.body) return () => {};
  const card = focused.closest<HTMLElement>('.card[data-edkey]');
  const at = waysIn(card).indexOf(focused);
  const [deed, caret] = [deedOf(focused), caretIn(focused)];
  // "Hide" comes back as "Show".
  const switched = /^.+,(?=(?:true|false)\)$)/.exec(focused.getAttribute('onclick') ?? '')?.[0];
  const sameIn = (ways: HTMLElement[]): HTMLElement | undefined =>
    (deed.trim() ? ways.find((one) => deedOf(one) === deed) : undefined) ??
    (switched ? ways.find((one) => one.getAttribute('onclick')?.startsWith(switched)) : undefined);
  return (root) => {
    if (focused === document.activeElement) return;
    const ways = focused.isConnected ? [] : waysIn(card ? cardOf(root, card.dataset['edkey'] ?? '') : root);
    const inPlace = card ? (ways[at] ?? ways.at(-1)) : undefined;
    const again = focused.isConnected ? focused : inPlace && deedOf(inPlace) === deed ? inPlace : (sameIn(ways) ?? inPlace);
    if (again && again === inPlace) standIn = again;
    again?.focus({ preventScroll: true });
    if (!(again instanceof HTMLInputElement || again instanceof HTMLTextAreaElement) || again === focused) return;
    if (caret !== null && caretIn(again) !== null) again.setSelectionRange(caret, caret);
    else if (again.type === 'email') {
      // Its caret can't be set, but stands at the end of what is written anew.
      const { value } = again;
      again.value = '';
      again.value = value;
    }
  };
}
