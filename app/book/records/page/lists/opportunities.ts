import { firstStep, noMatch } from './head.ts';
import { addList, drawList, loadList } from './list.ts';

export function addOpportunities(): void {
  addList({
    type: 'opportunity',
    containerId: 'oppListBody',
    loadingMessage: 'Loading opportunities…',
    empty: firstStep('opportunity'),
    noMatch: noMatch('opportunity'),
  });
}

export async function loadOpportunities(): Promise<void> {
  await loadList('opportunity');
}

/** Draws the list with the filters as they are now. */
export async function filterOppList(): Promise<void> {
  await drawList('opportunity');
}
