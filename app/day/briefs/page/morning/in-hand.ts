const holders = '[data-deal], [data-zvbsec], #briefTodayRows';

function placeOf(one: Element): string {
  const holder = one.parentElement?.closest<HTMLElement>(holders);
  return `${holder?.dataset['deal'] ?? holder?.dataset['zvbsec'] ?? holder?.id} ${one.className}`;
}

const fields = '.zvStallPanel:not([hidden]) input';

/** What the user has unfolded or typed on the page outlasts a new drawing; the answer puts it back. */
export function holdInHand(page: HTMLElement): () => void {
  const open = new Set([...page.querySelectorAll('details[open]')].map(placeOf));
  const changed = [...page.querySelectorAll<HTMLInputElement>(fields)].filter(({ value, defaultValue }) => value !== defaultValue);
  const typed = new Map(changed.map((input) => [placeOf(input), input.value]));
  return () => {
    for (const part of page.querySelectorAll('details')) part.open ||= open.has(placeOf(part));
    for (const input of page.querySelectorAll<HTMLInputElement>(fields)) input.value = typed.get(placeOf(input)) ?? input.value;
  };
}
