/** What a control does tells it from all others of its canvas. */
const deedOf = (control: Element): string => ['oninput', 'onclick', 'onchange'].map((name) => control.getAttribute(name)).join(' ');

/** A cover or a file may come while somebody types elsewhere: the drawing that shows it gives them the caret back. */
export function keepCaret(canvas: HTMLElement): () => void {
  const focused = document.activeElement;
  if (!focused || !canvas.contains(focused) || !deedOf(focused).trim()) return () => {};
  const deed = deedOf(focused);
  const typed = focused as Partial<HTMLInputElement>;
  const caret = [typed.selectionStart, typed.selectionEnd] as const;
  return () => {
    const same = [...canvas.querySelectorAll<HTMLInputElement>('input, textarea, select, button, [tabindex]')].find(
      (one) => deedOf(one) === deed,
    );
    same?.focus({ preventScroll: true });
    if (typeof caret[0] === 'number') same?.setSelectionRange?.(caret[0], caret[1] ?? caret[0]);
  };
}
