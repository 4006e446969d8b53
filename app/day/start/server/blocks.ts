/** The dashboard's slots, filled with pieces of the start page; the widgets from before are kept. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { type SlotMap, slotsId } from '#insight/dashboards/shared/slots.ts';
import { type Blocks, readBlocks, setBlocks, type StartBlock } from '../shared/blocks.ts';
import type { BasicsTile } from '../shared/home.ts';
import { packOf } from './pack.ts';

interface SlotsRecord extends AnyRecord {
  slots?: SlotMap;
  startBlocks?: 'on' | 'off';
  slotsBeforeStart?: SlotMap;
}
const recordOf = ({ store }: App): SlotsRecord => (store.get('entity_def', slotsId) as SlotsRecord | null) ?? { id: slotsId };

/** The first four tiles on the left, the others and what was opened last on the right, the day over the chat. */
export function blocksFor(basics: readonly BasicsTile[]): { [index: string]: StartBlock } {
  const items = basics.map(({ k }): StartBlock => ({ type: 'start', part: 'item', list: 'basics', k }));
  const right = [...items.slice(4), { type: 'start', part: 'recent' } as StartBlock].slice(0, 4);
  const placed = [...items.slice(0, 4).entries(), ...right.map((block, at): [number, StartBlock] => [at + 4, block])];
  return Object.fromEntries([...placed, [8, { type: 'start', part: 'day' }], [9, { type: 'start', part: 'agenda' }]]) as {
    [index: string]: StartBlock;
  };
}

function shown({ slots = {}, startBlocks, slotsBeforeStart }: SlotsRecord): { ok: true } & Blocks {
  return { ok: true, slots, startBlocks: startBlocks ?? '', canRestore: slotsBeforeStart !== undefined };
}

/** Nothing is awaited between the reading and the writing. */
async function change(app: App, restore: boolean): Promise<SlotsRecord> {
  const record = recordOf(app);
  const { slots = {}, slotsBeforeStart } = record;
  if (restore) {
    Object.assign(record, { startBlocks: 'off', ...(slotsBeforeStart && { slots: slotsBeforeStart }) });
    app.log('[start] blocks: the old dashboard blocks are back');
  } else {
    const widgets = Object.values(slots).flatMap((widget) => widget || []);
    const isOurs = widgets.some(({ type }) => type === 'start');
    // Whoever went back to their own widgets may have arranged them anew since.
    const isKept = !isOurs && (widgets.length > 0 || !slotsBeforeStart);
    const filled = blocksFor(packOf(app).basics);
    Object.assign(record, { slots: filled, startBlocks: 'on', ...(isKept && { slotsBeforeStart: slots }) });
    app.log(`[start] blocks: Start in the dashboard blocks (${Object.keys(filled).length} blocks; the old ones kept)`);
  }
  return (await app.store.put('entity_def', record)) as SlotsRecord;
}

export const blockRoutes: Answered[] = [
  answer(readBlocks, {}, (_, app) => shown(recordOf(app))),
  answer(setBlocks, { apply: z.boolean().optional(), restore: z.boolean().optional() }, async ({ apply, restore }, app) =>
    shown(apply || restore ? await change(app, restore === true) : recordOf(app)),
  ),
];
