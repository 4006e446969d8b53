import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { afterReview } from '#book/records/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import type { List, ListRules } from '../shared/list.ts';
import { _evalListRules } from '../shared/list-rules.ts';
import { lists } from './door.ts';

interface Growing {
  id: string;
  rules: ListRules;
}

/** Puts a record on the lists that take new matches by themselves, when a write makes it match their rules. */
export function makeGrow({ store, use }: App): (write: Write) => Promise<void> {
  let known: { of: string; byType: Map<string, Growing[]> } = { of: '', byType: new Map() };

  function listsFor(type: string): readonly Growing[] {
    const listTypes = use(lists)._listTypes().map(tableName);
    const of = listTypes.map((table) => `${table}${store.tableVersion(table)}`).join('.');
    if (known.of !== of) {
      const growing = listTypes
        .flatMap((table) => store.getAll(table))
        .flatMap(({ id, rules }: List): Growing[] => (rules?.autoGrow ? [{ id, rules }] : []));
      known = { of, byType: Map.groupBy(growing, ({ rules }) => rules.entityType ?? '') };
    }
    return known.byType.get(type) ?? [];
  }
  return async (write) => {
    const { action, table, record, previous } = afterReview(write) ?? {};
    if (!table || !record || action === 'delete') return;
    const matches = (rules: ListRules, one: AnyRecord | undefined): boolean => one !== undefined && _evalListRules(rules, [one]).length > 0;
    // Who matched before is no new match: somebody who was taken off the list stays off.
    const found = listsFor(table).filter(({ rules }) => matches(rules, record) && !matches(rules, previous));
    // Mail to many goes to lists, and never to the dentist.
    if (!found.length || (await use(wall).errands())(record)) return;
    for (const { id } of found) await store.link(id, record.id);
  };
}
