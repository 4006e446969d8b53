import type { Rectangle } from '../platform.ts';
import type { Browser } from './devtools.ts';

export type Stand = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** Where a window stands and how. */
export interface Place {
  bounds: Rectangle;
  stand: Stand;
  /** The last bounds while it stood normally. */
  normal?: Rectangle;
}

export async function readPlace(browser: Browser, targetId: string, before: Place): Promise<Place> {
  const {
    left: x = 0,
    top: y = 0,
    width = 0,
    height = 0,
    windowState: stand = 'normal',
  } = (await browser.send('Browser.getWindowForTarget', { targetId })).bounds;
  const bounds = stand === 'minimized' ? before.bounds : { x, y, width, height };
  const normal = stand === 'normal' ? bounds : before.normal;
  return { bounds, stand, ...(normal && { normal }) };
}

/** Places a window; absent values stay as they are. */
export async function setPlace(
  browser: Browser,
  targetId: string,
  { x, y, width, height }: Partial<Rectangle>,
  stand: Stand,
): Promise<void> {
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
  // The browser takes either a stand or a place, and a place only in the normal stand.
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  const known = Object.entries({ left: x, top: y, width, height }).filter(([, value]) => value !== undefined);
  if (known.length) await browser.send('Browser.setWindowBounds', { windowId, bounds: Object.fromEntries(known) });
  if (stand !== 'normal') await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: stand } });
}

export function samePlace(a: Place, b: Place): boolean {
  return (
    a.stand === b.stand &&
    a.bounds.x === b.bounds.x &&
    a.bounds.y === b.bounds.y &&
    a.bounds.width === b.bounds.width &&
    a.bounds.height === b.bounds.height
  );
}
