import type { Store } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import type { Viewer } from '../shared/payload.ts';

const people = ['contact', 'lead', 'partner', 'company'].map(tableName);

/** Whether a page's reader was a contact who has been deleted: nothing more goes to them by itself. Others have no record to lose. */
export function wasDeleted({ get }: Pick<Store, 'get'>, { id = '' }: Viewer = {}): boolean {
  return /^[a-z]+-\w{6,}$/i.test(id) && !people.some((table) => get(table, id));
}
