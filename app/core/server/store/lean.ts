import type { AnyRecord } from '#core/shared/records.ts';
import type { View } from './kept.ts';
import { parseRecord } from './tables.ts';
import { copyOf } from './views.ts';

/** Of every copy that is made of heavy records, a few fields of them too: the whole text is read for it. */
export const patience = 4;
const separator = '\u001f';
const storedOrder: unique symbol = Symbol('the names of all fields, heavy ones too');
const rowId = Symbol('the id of the stored row');
/** A record without its heavy fields; the order is absent when it has none. */
type LeanRecord = AnyRecord & { [storedOrder]?: string[] };

/**
 * Records whose heavy fields, such as the bodies of mails, stay on disk until somebody reads one. A reader sees whole
 * records: the first look at a heavy field loads all of them, and one that was written before is left as written.
 */
export function leanView(heavy: readonly string[], load: (id: string) => AnyRecord | null): View<LeanRecord> {
  const isHeavy = new Set(heavy);
  const orders = new Map<string, string[] | undefined>();
  const lazy = new Map(heavy.map((field) => [field, lazyField(field)]));

  function lazyField(field: string): PropertyDescriptor & ThisType<AnyRecord> {
    return {
      enumerable: true,
      configurable: true,
      get() {
        const stored = load(this[rowId as unknown as string] as string);
        for (const name of heavy) if (Object.getOwnPropertyDescriptor(this, name)?.get) settle(this, name, stored?.[name]);
        return this[field];
      },
      set(value: unknown) {
        settle(this, field, value);
      },
    };
  }
  function orderOf(names: string): string[] | undefined {
    if (!orders.has(names)) {
      const stored = names.split(separator);
      orders.set(names, stored.some((name) => isHeavy.has(name)) ? ['id', ...stored.filter((name) => name !== 'id')] : undefined);
    }
    return orders.get(names);
  }
  return {
    key: 'lean',
    columns: `json_remove(data, ${heavy.map((field) => `'$.${field}'`).join(', ')}), (SELECT group_concat(key, char(31)) FROM json_each(data))`,
    where: `json_valid(data) AND json_type(data) = 'object'`,
    patience,
    turn(id, [data, names]) {
      const light: LeanRecord | null = parseRecord(id, data as string);
      const order = orderOf(names as string);
      if (light && order) light[storedOrder] = order;
      return light;
    },
    copy(light) {
      const order = light[storedOrder];
      if (!order) return copyOf(light);
      const copy = {} as AnyRecord;
      for (const field of order) {
        const waiting = lazy.get(field);
        if (waiting) Object.defineProperty(copy, field, waiting);
        else copy[field] = copyOf(light[field]);
      }
      return Object.defineProperty(copy, rowId, { value: light.id });
    },
  };
}

function settle(record: AnyRecord, field: string, value: unknown): void {
  Object.defineProperty(record, field, { value, enumerable: true, configurable: true, writable: true });
}
