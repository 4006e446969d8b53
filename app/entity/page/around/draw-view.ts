import { on } from '#core/page/handlers.ts';
import { neighbours } from '../neighbours.ts';

/** Draws a shared view, and closes the gaps that it shows then. */
export async function drawSharedView(roomId: string, mount?: HTMLElement): Promise<void> {
  await neighbours.loadSharedRoom?.(roomId, mount);
  // A view with gaps is a view all the same.
  await on._roomSettleGaps().catch((error: unknown) => console.warn('[room] gaps stay:', error));
}
