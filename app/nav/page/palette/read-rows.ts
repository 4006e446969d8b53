import { makePause, readLongList } from '#core/page/long-list.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** Works through a long list in steps that never hold up a key. */
export async function inSteps<Item>(items: readonly Item[], size: number, work: (some: Item[]) => void): Promise<void> {
  const pause = makePause();
  for (let at = 0; at < items.length; at += size) {
    work(items.slice(at, at + size));
    await pause();
  }
}

const known = new Map<string, { tag: string; rows: AnyRecord[] }>();

/** The list under `key` of an answer: the same one as before while nothing in it changed, an empty one when it can't be had. */
export async function readRows<Row = AnyRecord>(address: string, key: string): Promise<Row[]> {
  const before = known.get(address);
  try {
    const answered = await fetch(address, before && { headers: { 'if-none-match': before.tag } });
    if (before && answered.status === 304) return before.rows as Row[];
    if (!answered.ok) return [];
    const rows: AnyRecord[] = [];
    await readLongList<AnyRecord, object>(answered, key, (some) => {
      for (const row of some) rows.push(row);
    });
    const tag = answered.headers.get('etag');
    if (tag) known.set(address, { tag, rows });
    return rows as Row[];
  } catch (error) {
    console.warn(`[palette] ${address}`, error);
    return [];
  }
}
