/** Every fold of a place by what it is called, without the numbers that change, and by its turn among those of that name. */
function foldsIn(place: ParentNode | null): Map<string, HTMLDetailsElement> {
  const folds = new Map<string, HTMLDetailsElement>();
  for (const fold of place?.querySelectorAll('details') ?? []) {
    const name = (fold.querySelector('summary')?.textContent ?? '').replace(/\d+/g, '');
    let at = 0;
    while (folds.has(`${name} ${at}`)) at += 1;
    folds.set(`${name} ${at}`, fold);
  }
  return folds;
}

/** Remembers which folds the user has opened; the answer opens them again once the place, or another in its stead, was drawn anew. */
export function rememberFolds(place: ParentNode | null): (now?: ParentNode | null) => void {
  const open = [...foldsIn(place)].flatMap(([name, fold]) => (fold.open ? name : []));
  return (now = place) => {
    const folds = open.length ? foldsIn(now) : undefined;
    for (const name of open) folds?.get(name)?.setAttribute('open', '');
  };
}
