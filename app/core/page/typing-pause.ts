export interface TypedSearch {
  /** Searches for a text once the typing pauses; a newer text takes the place of one that waits. */
  search(text: string): void;
  /** Gives up what waits or is on its way. */
  cancel(): void;
  /** Whether what is shown was found for this text: Enter must not take what answers an earlier one. */
  answers(text: string): boolean;
}

/** Finds while somebody types. An answer that a newer text has overtaken is never shown. */
export function typedSearch<Found>(
  pause: number,
  find: (text: string) => Promise<Found>,
  show: (found: Found, text: string) => void,
): TypedSearch {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  let latest = 0;
  let shown: string | undefined;
  const cancel = (): void => {
    clearTimeout(waiting);
    latest++;
  };
  return {
    cancel,
    answers: (text) => text === shown,
    search(text) {
      cancel();
      const turn = latest;
      waiting = setTimeout(async () => {
        const found = await find(text);
        if (turn !== latest) return;
        shown = text;
        show(found, text);
      }, pause);
    },
  };
}
