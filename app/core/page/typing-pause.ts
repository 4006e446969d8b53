export interface TypedSearch {
  /** Searches for a text once the typing pauses; a newer text takes the place of one that waits. */
  search(text: string): void;
  /** Gives up what waits or is on its way. */
  cancel(): void;
}

/** Finds while somebody types. An answer that a newer text has overtaken is never shown. */
export function typedSearch<Found>(
  pause: number,
  find: (text: string) => Promise<Found>,
  show: (found: Found, text: string) => void,
): TypedSearch {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  let latest = 0;
  const cancel = (): void => {
    clearTimeout(waiting);
    latest++;
  };
  return {
    cancel,
    search(text) {
      cancel();
      const turn = latest;
      waiting = setTimeout(() => void find(text).then((found) => turn === latest && show(found, text)), pause);
    },
  };
}
