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

/** Shows in the bar above the boxes how many are ticked. */
export function showTicked(boxes: readonly HTMLInputElement[], allId: string, countId: string, say: (count: number) => string): number {
  const count = boxes.filter(({ checked }) => checked).length;
  const all = document.getElementById(allId) as HTMLInputElement | null;
  const label = document.getElementById(countId);
  if (all) all.checked = count > 0 && count === boxes.length;
  if (label) label.textContent = count ? say(count) : 'All';
  return count;
}
