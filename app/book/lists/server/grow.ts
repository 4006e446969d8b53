import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { tableName } from '#core/shared/records.ts';
import type { List, ListRules } from '../shared/list.ts';
import { _evalListRules } from '../shared/list-rules.ts';
import { lists } from './door.ts';

interface Growing {
  id: string;
  rules: ListRules;
}

/** Puts a record on the lists that take new matches by themselves, when it is written and their rules match it. */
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
  return async ({ action, table, record }) => {
    if (action === 'delete') return;
    for (const { id, rules } of listsFor(table)) if (_evalListRules(rules, [record]).length) await store.link(id, record.id);
  };
}
