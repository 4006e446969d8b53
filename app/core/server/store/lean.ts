import type { AnyRecord } from '#core/shared/records.ts';
import type { View } from './kept.ts';
import { parseRecord } from './tables.ts';
import { copyOf } from './views.ts';

/** Of every copy that is made of heavy records, a few fields of them too: the whole text is read for it. */
export const patience = 4;
const rowId = Symbol('the id of the stored row');

/**
 * Records whose heavy fields, such as the bodies of mails, stay on disk until somebody reads one. A reader sees whole
 * records: the first look at a heavy field loads all of them, and one that was written before is left as written.
 */
export function leanView(heavy: readonly string[], load: (id: string) => AnyRecord | null): View<AnyRecord> {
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
  function give(light: AnyRecord): AnyRecord {
    const waiting = [...lazy].filter(([field]) => field in light);
    for (const [field, property] of waiting) Object.defineProperty(light, field, property);
    return waiting.length ? Object.defineProperty(light, rowId, { value: light.id }) : light;
  }
  return {
    key: 'lean',
    // A 0 stands where each heavy field is.
    columns: `json_replace(data, ${heavy.map((field) => `'$.${field}', 0`).join(', ')})`,
    where: `json_valid(data) AND json_type(data) = 'object'`,
    patience,
    turn: (id, [data]) => parseRecord(id, data as string),
    give,
    copy: (light) => give(copyOf(light)),
  };
}

function settle(record: AnyRecord, field: string, value: unknown): void {
  Object.defineProperty(record, field, { value, enumerable: true, configurable: true, writable: true });
}
