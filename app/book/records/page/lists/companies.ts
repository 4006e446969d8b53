import { call } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _invalidateColumnCache } from '../grid/column-config.ts';
import { _entityRenderOpts } from '../grid/state.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, drawList, loadList } from './list.ts';
import { holdsSearched, searchBox } from './search.ts';

/** Those in whose name or address the searched words stand. */
function wanted(): (row: AnyRecord) => boolean {
  const holds = holdsSearched('companySearch');
  return (row) => !holds || holds(`${row['name'] ?? ''}\n${row['url'] ?? ''}`);
}

export function addCompanies(): void {
  addList({
    type: 'company',
    containerId: 'companyList',
    loadingMessage: 'Loading companies…',
    keeps: wanted,
    complete(row) {
      row['companyId'] = row.id;
      row['name'] = row['companyName'] || row['name'] || '';
      row['url'] = row['companyUrl'] || row['url'] || '';
    },
    usual: { valueOf: (row) => row['contactsCount'], descending: true, isCounted: true },
    tools: searchBox({ id: 'companySearch', label: 'Search companies', draw: call('filterCompanyList') }),
    empty: firstStep('company'),
    noMatch: noMatch('company'),
  });
}

/** Reads the companies again, their columns too, and draws the list. */
export async function loadContacts(): Promise<void> {
  _invalidateColumnCache('company');
  await loadList('company', true);
}

export { loadContacts as loadCompanyList };

/** Draws the list with the filters as they are now. */
export async function filterCompanyList(_fromTheTop?: boolean): Promise<void> {
  await drawList('company');
}

/** Leaves the customers or the prospects, as their chips do; an empty text leaves all. */
export function _companyTypeFilter(accountType: string): void {
  _entityRenderOpts['company']?.onColFilterChange?.('accountType', accountType ? { op: 'eq', val: accountType } : null);
}
