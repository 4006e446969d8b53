import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _invalidateColumnCache } from '../grid/column-config.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, drawList, loadList } from './list.ts';

/** A company without a side of its own belongs to work. */
function onThisSide(): (row: AnyRecord) => boolean {
  const mode = on._zvUiMode();
  return (row) => (row['space'] || 'work') === mode;
}

export function addCompanies(): void {
  addList({
    type: 'company',
    containerId: 'companyList',
    loadingMessage: 'Loading companies…',
    keeps: onThisSide,
    complete(row) {
      row['companyId'] = row.id;
      row['name'] = row['companyName'] || row['name'] || '';
      row['url'] = row['companyUrl'] || row['url'] || '';
    },
    usual: { valueOf: (row) => row['contactsCount'], descending: true },
    empty: firstStep('company'),
    noMatch: noMatch('company'),
  });
}

/** Reads the companies again, their columns too, and draws the list. */
export async function loadContacts(): Promise<void> {
  _invalidateColumnCache('company');
  await loadList('company');
}

export { loadContacts as loadCompanyList };

/** Draws the list with the filters as they are now. */
export async function filterCompanyList(_fromTheTop?: boolean): Promise<void> {
  await drawList('company');
}
