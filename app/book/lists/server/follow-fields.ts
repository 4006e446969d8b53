import type { App } from '#core/server/app.ts';
import { type NewNames, newNameOf, withNewKeys } from '#book/records/shared/new-names.ts';
import type { List } from '../shared/list.ts';
import { lists } from './door.ts';

/**
 * Lists whose rules or filters look at records of this type go on when its fields get other names. Each install does so by
 * itself: as a change of one's own it would win over what a colleague has written in the list since.
 */
export async function followFieldNames({ store, use }: App, type: string, names: NewNames): Promise<void> {
  for (const table of use(lists)._listTypes())
    for (const { id, entityType, colFilters, rules } of store.getAll(table) as List[]) {
      const conditions = rules?.conditions?.map((one) => ({ ...one, field: newNameOf(names, one.field ?? '') }));
      const change: Partial<List> = {
        ...(entityType === type && colFilters && { colFilters: withNewKeys(names, colFilters) }),
        ...(rules?.entityType === type && conditions && { rules: { ...rules, conditions } }),
      };
      if (Object.keys(change).length) await store.patch(table, id, change, { actor: 'sync' });
    }
}
