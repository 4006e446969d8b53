import { fillRows } from '#core/page/late-rows.ts';

/** What tells the ids of one card's controls from those of another. */
export const suffixOf = (scope: string): string => scope.replaceAll(/[^\w-]/g, '');

/** The tick boxes within a scope, also of rows that nobody has scrolled to yet. */
export function boxesIn(scope: string, name: string): HTMLInputElement[] {
  const place = document.querySelector(scope);
  if (!place) return [];
  fillRows(place);
  return [...place.querySelectorAll<HTMLInputElement>(`input.${name}`)];
}

const keyOf = ({ dataset }: HTMLInputElement): string => dataset['cid'] ?? dataset['lid'] ?? '';
/** What is ticked in each scope, and on which record's list. */
const kept = new Map<string, { about: string; keys: ReadonlySet<string> }>();

/** The ticks that a list is drawn with: the market changes while somebody still ticks, and the card is drawn anew. */
export function ticksFor(scope: string, about: string, rows: readonly string[]): ReadonlySet<string> {
  const before = kept.get(scope);
  const keys = new Set(about && before?.about === about ? rows.filter((key) => key && before.keys.has(key)) : []);
  kept.set(scope, { about, keys });
  return keys;
}
export const countTicks = (scope: string): number => kept.get(scope)?.keys.size ?? 0;

/** Shows in the bar above the boxes how many are ticked. */
export function showTicked(
  scope: string,
  boxes: readonly HTMLInputElement[],
  allId: string,
  countId: string,
  say: (count: number) => string,
): number {
  const ticked = boxes.filter(({ checked }) => checked);
  kept.set(scope, { about: kept.get(scope)?.about ?? '', keys: new Set(ticked.map(keyOf)) });
  const count = ticked.length;
  const all = document.getElementById(allId) as HTMLInputElement | null;
  const label = document.getElementById(countId);
  if (all) all.checked = count > 0 && count === boxes.length;
  if (label) label.textContent = count ? say(count) : 'All';
  return count;
}
