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
