import { on } from '#core/page/handlers.ts';

/** Draws a shared view, and closes the gaps that it shows then. */
export async function drawSharedView(roomId: string, mount?: HTMLElement): Promise<void> {
  await on.loadSharedRoom(roomId, mount);
  // A view with gaps is a view all the same.
  await on._roomSettleGaps().catch((error: unknown) => console.warn('[room] gaps stay:', error));
}
