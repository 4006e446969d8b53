import { call } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, drawList, loadList } from './list.ts';
import { holdsSearched, searchBox } from './search.ts';

/** The deals in whose name or account the searched words stand. */
function wanted(): (row: AnyRecord) => boolean {
  const holds = holdsSearched('oppListSearch');
  return (row) => !holds || holds(`${row['name'] ?? ''}\n${row['company'] ?? ''}`);
}

export function addOpportunities(): void {
  addList({
    type: 'opportunity',
    containerId: 'oppListBody',
    loadingMessage: 'Loading opportunities…',
    keeps: wanted,
    complete(row) {
      // A deal may close on another day than the one it was forecast for.
      row['closeDate'] = listedCloseDay(row as Opportunity);
      // Who buys may be a partner.
      row['company'] ||= row['partnerName'];
    },
    tools: searchBox({ id: 'oppListSearch', label: 'Search opportunities', draw: call('filterOppList') }),
    empty: firstStep('opportunity'),
    noMatch: noMatch('opportunity'),
  });
}

export async function loadOpportunities(): Promise<void> {
  await loadList('opportunity');
}
export { loadOpportunities as loadOppList };

/** Draws the list with the search and the filters as they are now. */
export async function filterOppList(): Promise<void> {
  await drawList('opportunity');
}
