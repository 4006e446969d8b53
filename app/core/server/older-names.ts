import type { AnyRecord } from '#core/shared/records.ts';

/** For a field, the older names that still bring its value, in the order they are tried. */
export type OlderNames = Readonly<Record<string, readonly string[]>>;

/**
 * Moves to each field what came under an older name, on the record or in its `extra`. What this write changed wins over
 * what merely stood there: a field emptied now isn't filled again, and takes the older copies of its value with it.
 */
export function takeOlderNames(record: AnyRecord, previous: AnyRecord | undefined, older: OlderNames): void {
  const changed = (field: string): boolean =>
    record[field] !== previous?.[field] && field in record && textOf(record[field]) !== textOf(previous?.[field]);
  for (const [field, names] of Object.entries(older)) {
    if (previous && changed(field)) {
      if (isPresent(record[field])) continue;
      record[field] = '';
      for (const name of names) if (isCopy(previous, field, name) && !changed(name)) record[name] = '';
      continue;
    }
    const sent = previous && names.find((name) => changed(name) && (isPresent(record[name]) || isCopy(previous, field, name)));
    if (sent) record[field] = record[sent];
    else if (!isPresent(record[field]) && !(previous && field in record)) fill(record, field, names);
  }
}

export function isPresent(value: unknown): boolean {
  return textOf(value) !== '';
}

function textOf(value: unknown): string {
  return value === undefined || value === null ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value);
}

function isCopy(previous: AnyRecord, field: string, name: string): boolean {
  return isPresent(previous[name]) && textOf(previous[name]) === textOf(previous[field]);
}

function fill(record: AnyRecord, field: string, names: readonly string[]): void {
  const { extra } = record;
  const places = extra && typeof extra === 'object' ? [record, extra as Record<string, unknown>] : [record];
  for (const name of names) {
    const place = places.find((one) => isPresent(one[name]));
    if (place) {
      record[field] = place[name];
      return;
    }
  }
}
