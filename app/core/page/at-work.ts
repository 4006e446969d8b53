import { on } from './handlers.ts';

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

/** A button that says how far its work has come. */
export interface LongWork {
  say(words: string): void;
  done(): void;
}

/**
 * The same for work that stores things on its way, so that the page of its record is drawn anew meanwhile: there, too, the
 * button can't be pressed again. On another record's page it is another button.
 */
export function longWork(button: HTMLButtonElement | null, words: string): LongWork {
  const [deed, recordId] = [button?.getAttribute('onclick'), on._entityDetailState?.id];
  let [shown, said, rest] = [button, words, atWork(button, words)];
  const redrawn = new MutationObserver(() => {
    if (!deed || shown?.isConnected || on._entityDetailState?.id !== recordId) return;
    const now = [...document.querySelectorAll<HTMLButtonElement>('button[onclick]')].find((one) => one.getAttribute('onclick') === deed);
    if (now) [shown, rest] = [now, atWork(now, said)];
  });
  redrawn.observe(document.documentElement, { childList: true, subtree: true });
  return {
    say(next) {
      said = next;
      if (shown) shown.textContent = next;
    },
    done() {
      redrawn.disconnect();
      rest();
    },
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
