/** Says on a button what it does for now, and keeps it from being pressed again. The function given back undoes that. */
export function atWork(button: HTMLButtonElement | null | undefined, words: string): () => void {
  if (!button) return () => {};
  const content = [...button.childNodes];
  Object.assign(button, { disabled: true, textContent: words });
  return () => {
    button.replaceChildren(...content);
    button.disabled = false;
  };
}

const ownContent = new WeakMap<Element, ChildNode[]>();

/** Says on a button for a moment that it is done. One that is pressed again meanwhile still gets its own words back. */
export function sayDone(button: Element, words: string, forMs = 1400): void {
  const content = ownContent.get(button) ?? [...button.childNodes];
  ownContent.set(button, content);
  button.textContent = words;
  setTimeout(() => {
    button.replaceChildren(...content);
    ownContent.delete(button);
  }, forMs);
}
