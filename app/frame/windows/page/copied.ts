/** Has what is copied from the app leave its theme behind, for it goes into documents of other programs. */
export function copyPlainly({ target }: ClipboardEvent): void {
  if (target instanceof Element && target.matches('input, textarea')) return;
  const { classList } = document.documentElement;
  classList.add('copying');
  // The browser writes it down once this event is over, and before it draws the window again.
  requestAnimationFrame(() => classList.remove('copying'));
}
