import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { blocksOf, type Block } from '../../shared/custom-card.ts';

/** Changes the blocks of a card in the layout as it is stored now; tells whether that was saved. */
export async function changeBlocks(type: string, cardId: string, edit: (blocks: Block[]) => Block[] | undefined): Promise<boolean> {
  const layout = await on.loadEntityLayout(type);
  const entry = layout.find((one) => one.type === cardId && Array.isArray(one.ccBlocks));
  const blocks = entry && edit(blocksOf(entry));
  if (!blocks) return false;
  entry.ccBlocks = blocks;
  try {
    await on.saveEntityLayout(type, layout);
  } catch (error) {
    showToast({ kind: 'error', title: 'The card was not saved', msg: error instanceof Error ? error.message : '' });
    return false;
  }
  // The page reads all of its cards again, which nobody has to wait for.
  void on._entityDetailRefresh();
  return true;
}
