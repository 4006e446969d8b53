const nameOf = (fold: Element): string => (fold.querySelector('summary')?.textContent ?? '').replace(/\d+/g, '');

/** Remembers which folds the user has opened; the answer opens them again once the place was drawn anew. */
export function rememberFolds(place: ParentNode | null): () => void {
  const open = new Set([...(place?.querySelectorAll('details[open]') ?? [])].map(nameOf));
  return () => {
    for (const fold of place?.querySelectorAll('details') ?? []) fold.open ||= open.has(nameOf(fold));
  };
}
