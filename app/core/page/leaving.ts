let isAtOnce = false;

/** While something is typed, the window asks before it closes or loads anew. Gives the way to end that. */
export function asksBeforeLeaving(isTyped: () => boolean): () => void {
  const keep = (event: Event): void => {
    if (!isAtOnce && isTyped()) event.preventDefault();
  };
  addEventListener('beforeunload', keep);
  return () => removeEventListener('beforeunload', keep);
}

/** Whether something is typed in this window that is lost when it is loaded anew. */
export const holdsTyped = (): boolean => !dispatchEvent(new Event('beforeunload', { cancelable: true }));

/** Loads the page anew whatever is typed: nothing may keep a locked app in sight. */
export function reloadAtOnce(): void {
  isAtOnce = true;
  // A page in a frame would ask for itself.
  for (const frame of document.querySelectorAll('iframe')) frame.remove();
  location.reload();
}
