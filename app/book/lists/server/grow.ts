import type { App } from '#core/server/app.ts';
import type { LinkChange, Write } from '#core/server/store.ts';
import { tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { sequenceName } from '#book/contacts/shared/outreach-words.ts';
import { afterReview } from '#book/records/server/door.ts';
import { DERIVED, fieldsOf } from '#book/records/shared/columns.ts';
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
    const nameOf = (id: string): string | undefined => store.get('sequence', id)?.name;
    const listed = (one: AnyRecord): AnyRecord => (table === 'contact' ? { ...one, currentSequence: sequenceName(one, nameOf) } : one);
    const matches = (rules: ListRules, one: AnyRecord | undefined): boolean =>
      one !== undefined && _evalListRules(rules, [listed(one)]).length > 0;
    // Who matched before is no new match: somebody who was taken off the list stays off.
    const found = listsFor(table).filter(({ rules }) => matches(rules, record) && !matches(rules, previous));
    // Mail to many goes to lists, and never to the dentist.
    if (!found.length || (await use(wall).errands())(record)) return;
    for (const { id } of found) await store.link(id, record.id);
  };
}

/** What is counted changes without a write of the record, so lists that grow by it look at all records now and then. */
export function growsByCounts({ rules }: List): boolean {
  const counted = fieldsOf(DERIVED, rules?.entityType?.trim() ?? '') ?? [];
  return rules?.autoGrow === true && rules.conditions?.some(({ field = '' }) => counted.includes(field)) === true;
}

const noteAfterMs = 200;

/** Notes on such a list who was taken off it, for the next look would put them back. Many who go at once are noted together. */
export function makeTakenOff(app: App): (change: LinkChange) => void {
  const { store, use } = app;
  const waiting = new Map<string, { table: TableName; ids: Set<string> }>();

  async function note(): Promise<void> {
    const lists = [...waiting];
    waiting.clear();
    for (const [id, { table, ids }] of lists) {
      const list = store.get(table, id) as List | null;
      if (list) await store.patch(table, id, { _takenOff: [...new Set([...(list._takenOff ?? []), ...ids])] });
    }
  }
  return ({ action, a, b }) => {
    if (action !== 'unlink') return;
    for (const [id, other] of [[a, b] as const, [b, a] as const]) {
      const table = use(lists)
        ._listTypes()
        .map(tableName)
        .find((type) => growsByCounts((store.get(type, id) as List | null) ?? { id }));
      if (!table) continue;
      if (!waiting.size) app.after('who was taken off a list', noteAfterMs, note);
      waiting.set(id, { table, ids: (waiting.get(id)?.ids ?? new Set()).add(other) });
    }
  };
}
