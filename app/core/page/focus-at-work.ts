/**
 * A button that is at work can't be pressed again, and browsers take the focus from what is disabled. It gets it back with
 * the end of its work, unless the user went on elsewhere: so the next key means it, and a dialog that then opens knows where
 * to lead back to. A line whose words were sent doesn't: a list is not drawn anew around somebody who types.
 */
let atWork: Element | null = null;

const follow = ({ target }: MutationRecord): void => {
  if (!(target instanceof HTMLButtonElement)) return;
  if (target.matches(':disabled')) {
    // Browsers take it away with the next drawing, so it still tells who had it.
    if (target === document.activeElement) atWork = target;
  } else if (target === atWork) {
    atWork = null;
    if (document.activeElement === document.body) target.focus({ preventScroll: true });
  }
};
new MutationObserver((changes) => changes.forEach(follow)).observe(document, { subtree: true, attributeFilter: ['disabled'] });
