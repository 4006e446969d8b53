import { on } from '#core/page/handlers.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { markArranging } from '../refresh.ts';
import { drawSharedView } from './draw-view.ts';
import { showActivity } from './zone-page.ts';

async function showSharedView(roomId: string, place: HTMLElement): Promise<void> {
  const open = on._entityDetailState;
  if (open?.scope !== 'room') on._edOwnedReturn = open;
  try {
    await drawSharedView(roomId, place);
  } catch (error) {
    place.innerHTML = empty({
      text: `This shared view can’t be shown: ${error instanceof Error ? error.message : String(error)}.`,
      alert: true,
    }).text;
  }
}

/** Fills a page that shows what lives around the record when somebody looks at it. */
export async function lookAt(page: HTMLElement | null): Promise<void> {
  const view = page?.querySelector<HTMLElement>('[data-roomfill]');
  if (view) return showSharedView(view.dataset['roomfill'] ?? '', view);
  if (on._edOwnedReturn) {
    // The record itself is what the page's buttons act on again.
    on._entityDetailState = on._edOwnedReturn;
    on._edOwnedReturn = null;
    on._edInlineEdit = false;
    markArranging();
    on._edShowMissed();
  }
  const zones = page?.querySelector<HTMLElement>('[data-az]');
  if (zones) await on._zvAzFill(zones);
  const hub = page?.querySelector<HTMLElement>('[data-tscorp]');
  if (hub) await on._tsCorpHubFill(hub);
  // Once closed, the list of what readers did stays closed.
  const readers = page?.querySelector<HTMLElement>('[data-zone-activity]:empty');
  if (readers) await showActivity(readers.dataset['zoneActivity'] ?? '', '');
}
