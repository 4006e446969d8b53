import type { Act } from './acts.ts';
import type { Block, BlockRow } from './blocks.ts';
import type { Zone } from './zone.ts';

/** Steps are ticked as on the page: as a reader last said, unless the seller has ticked or opened the step since. */
export function withReadersTicks(blocks: readonly Block[], { activity = [], content }: Pick<Zone, 'activity' | 'content'>): Block[] {
  const said = new Map<string | undefined, Act>();
  for (const act of activity) if (act.kind === 'task' && act.at > (said.get(act.taskId)?.at ?? '')) said.set(act.taskId, act);
  const steps = [...(content?.tasks ?? []), ...(content?.blocks ?? []).flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : []))];
  const published = new Map(steps.map(({ id, doneAt }) => [id, doneAt]));
  const asShown = (stored: BlockRow): BlockRow => {
    const { saidDone: _, ...row } = stored;
    const { at = '', done } = (row.id && !row['agreed'] && said.get(row.id)) || {};
    const isLatest = at > (row.doneAt ?? '') && at > (published.get(row.id) ?? '');
    return isLatest ? { ...row, done: Boolean(done), saidDone: Boolean(done) } : row;
  };
  return blocks.map((block) => (block.kind === 'tasks' ? { ...block, rows: block.rows?.map(asShown) ?? [] } : block));
}
