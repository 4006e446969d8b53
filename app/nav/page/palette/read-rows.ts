import type { AnyRecord } from '#core/shared/records.ts';

/** How long the page works on a list before keys and drawing get their turn. */
const sliceMs = 6;

/** Works through a long list in steps that never hold up a key. */
export async function inSteps<Item>(items: readonly Item[], size: number, work: (some: Item[]) => void): Promise<void> {
  let since = performance.now();
  for (let at = 0; at < items.length; at += size) {
    work(items.slice(at, at + size));
    if (performance.now() - since < sliceMs) continue;
    await new Promise((next) => setTimeout(next));
    since = performance.now();
  }
}

const known = new Map<string, { tag: string; rows: AnyRecord[] }>();

/** The server writes a long list in lines of a row or more; any other form is taken whole. */
async function rowsOf(text: string, key: string): Promise<AnyRecord[]> {
  const rows: AnyRecord[] = [];
  const lines = text.split('\n');
  if (lines.length === 1) return JSON.parse(text)[key] ?? [];
  await inSteps(lines.slice(1, -1), 100, (some) => {
    for (const row of JSON.parse(`[${some.join('').replace(/,$/, '')}]`)) rows.push(row);
  });
  return rows;
}

/** The list under `key` of an answer: the same one as before while nothing in it changed, an empty one when it can't be had. */
export async function readRows<Row = AnyRecord>(address: string, key: string): Promise<Row[]> {
  const before = known.get(address);
  try {
    const answered = await fetch(address, before && { headers: { 'if-none-match': before.tag } });
    if (before && answered.status === 304) return before.rows as Row[];
    if (!answered.ok) return [];
    const rows = await rowsOf(await answered.text(), key);
    const tag = answered.headers.get('etag');
    if (tag) known.set(address, { tag, rows });
    return rows as Row[];
  } catch (error) {
    console.warn(`[palette] ${address}`, error);
    return [];
  }
}
