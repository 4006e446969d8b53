const pageCount = 64;

/** Spreads keys evenly over so many places, a power of two; also those that begin or end alike, as ids and addresses do. */
export function placeOf(key: string, places: number): number {
  let sum = 0;
  for (let at = 0; at < key.length; at += 1) sum = (sum * 31 + key.charCodeAt(at)) | 0;
  return (sum ^ (sum >>> 16)) & (places - 1);
}

/**
 * A map with a key for each record of a large book. A plain one that is full sorts all its keys anew, which holds the
 * server for 20 ms at a hundred thousand; this one has many pages, and sorts one at a time. It keeps no order.
 */
export class LargeMap<Value> {
  private readonly pages = Array.from({ length: pageCount }, () => new Map<string, Value>());

  has(key: string): boolean {
    return this.page(key).has(key);
  }
  get(key: string): Value | undefined {
    return this.page(key).get(key);
  }
  set(key: string, value: Value): void {
    this.page(key).set(key, value);
  }
  delete(key: string): void {
    this.page(key).delete(key);
  }
  *[Symbol.iterator](): Generator<[string, Value]> {
    for (const page of this.pages) yield* page;
  }
  *values(): Generator<Value> {
    for (const page of this.pages) yield* page.values();
  }
  private page(key: string): Map<string, Value> {
    return this.pages[placeOf(key, pageCount)] as Map<string, Value>;
  }
}
