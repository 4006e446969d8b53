import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { saveLayout } from '../../shared/layout-routes.ts';
import type { LayoutEntry } from '../../shared/layout.ts';
import type { Moved } from '../../shared/placing.ts';
import { titleOf } from './labels.ts';
import { _zvLayoutScope } from './scope.ts';

function tellMoved(moves: Moved[], layout: readonly LayoutEntry[]): void {
  const titles = moves.map(({ type }) => titleOf(layout.find((entry) => entry.type === type) ?? { type })).join(', ');
  const [s, it] = moves.length === 1 ? ['', 'it was'] : ['s', 'they were'];
  console.warn(`[layout] moved ${moves.length} overlapping card(s) down: ${JSON.stringify(moves)}`);
  on.showToast({
    kind: 'info',
    title: `Moved ${moves.length} overlapping card${s}`,
    msg: `${titles} would have been hidden underneath another card, so ${it} moved down.`,
  });
}

/** Each layout as this window last read or stored it, by its type and scope. As text: pages change the layout that they draw. */
export const asStored: Map<string, string> = new Map();

/** One save after another, so that what was arranged last is what stays. */
let last: Promise<unknown> = Promise.resolve();
let saves = 0;
let savesDone = 0;

/** Reads a layout so that no save which began before the answer came is missed. */
export async function afterSaves<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    const before = saves;
    if (savesDone < saves) await last;
    const answer = await read();
    if (saves === before) return answer;
  }
}

/** Stores a layout, in which covering cards are first moved apart. Fails with a sentence when it could not be stored. */
export async function saveEntityLayout(type: string, layout: LayoutEntry[], scope?: string): Promise<void> {
  try {
    on._ccRegistrySyncFromLayout(layout);
  } catch (error) {
    console.warn('[layout] the custom cards were not noted:', error);
  }
  const moves = on._layoutResolveOverlaps(layout);
  if (moves.length) tellMoved(moves, layout);
  const sent = { type, scope: _zvLayoutScope(scope), layout: structuredClone(layout) };
  saves++;
  const saved = last.then(() => ask(saveLayout, sent));
  last = saved;
  const answer = await saved;
  savesDone++;
  if (!answer.ok) throw new Error(answer.error);
  asStored.set(`${type} ${sent.scope}`, JSON.stringify(sent.layout));
}
