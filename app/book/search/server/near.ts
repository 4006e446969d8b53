import type { App } from '#core/server/app.ts';
import { isTableName } from '#core/shared/records.ts';
import { _recLite } from '#book/lists/shared/list-rules.ts';
import { anyRecords, type AnyFound } from '#book/records/server/door.ts';

export interface Near extends AnyFound {
  /** The name of the record through which this one is near. */
  via: string;
}

const mostLinked = 200;
const mostAround = 400;

/** What is linked to a record, given as its type and id with a colon between, and then what is linked to that. */
export function nearTo({ store, use }: App, scope: string): Near[] {
  const [, type = '', id = ''] = /^([^:]+):(.+)$/.exec(scope) ?? [];
  const record = isTableName(type) ? use(anyRecords).find([id]).get(id) : undefined;
  if (!record) return [];
  const linked = [...use(anyRecords).find(store.getLinked(id).slice(0, mostLinked)).values()];
  const known = new Set([id, ...linked.map((one) => one.record.id)]);
  const through = new Map<string, string>();
  for (const one of linked) {
    for (const other of store.getLinked(one.record.id))
      if (!known.has(other) && !through.has(other) && through.size < mostAround) through.set(other, nameOf(one));
  }
  const around = [
    ...use(anyRecords)
      .find([...through.keys()])
      .values(),
  ];
  return [
    ...linked.map((one) => ({ ...one, via: nameOf(record) })),
    ...around.map((one) => ({ ...one, via: through.get(one.record.id) ?? '' })),
  ];
}

function nameOf({ type, record }: AnyFound): string {
  return _recLite(record, type).name;
}
