import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { hideOnTimeline } from '../../shared/note-routes.ts';

/**
 * Takes a thread of mails off the timeline of the open record, or puts it back; `encoded` is its key as part of an address.
 * Its undo may be pressed once another record is open.
 */
export async function _zvTlMailHide(
  encoded: string,
  undo = false,
  type: string = on._entityDetailState?.type ?? '',
  id: string = on._entityDetailState?.id ?? '',
): Promise<void> {
  if (!type || !id || !encoded) return;
  const answer = await ask(hideOnTimeline, { type, id, key: decodeURIComponent(encoded), undo });
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: undo ? 'Could not put it back' : 'Could not remove it', msg: answer.error });
    return;
  }
  if (undo) on.showToast({ kind: 'success', title: 'Back on the timeline' });
  else {
    const back = { label: 'Undo', js: call('_zvTlMailHide', encoded, true, type, id) };
    on.showToast({ kind: 'success', title: 'Taken off this timeline', msg: 'The emails are still in your inbox.', actions: [back] });
  }
  await on._zvCardRefresh(['notes']);
}
