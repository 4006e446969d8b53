import { type HeldList, makePause, readAgain } from '#core/page/long-list.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** Works through a long list in steps that never hold up a key. */
export async function inSteps<Item>(items: readonly Item[], size: number, work: (some: Item[]) => void): Promise<void> {
  const pause = makePause();
  for (let at = 0; at < items.length; at += size) {
    work(items.slice(at, at + size));
    await pause();
  }
}

const known = new Map<string, HeldList<AnyRecord>>();

/** The list under `key` of an answer: the same one as before while nothing in it changed, an empty one when it can't be had. */
export async function readRows<Row = AnyRecord>(address: string, key: string): Promise<Row[]> {
  try {
    const read = await readAgain<AnyRecord, object, AnyRecord>(address, key, (row) => row, known.get(address));
    if (read.tag) known.set(address, read);
    return read.rows as Row[];
  } catch (error) {
    console.warn(`[palette] ${address}`, error);
    return [];
  }
}
