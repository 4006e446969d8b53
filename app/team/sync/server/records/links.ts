/** What linking or parting two records tells colleagues. */
import type { App } from '#core/server/app.ts';
import type { LinkChange } from '#core/server/store.ts';
import { anyRecords } from '#book/records/server/door.ts';
import type { Audience } from '../../shared/record-sync.ts';
import { _rsCfg, type RecSyncView } from '../view.ts';
import { both, hadBy, leavesFor } from './audience.ts';
import { linkedAt, noteLinkedAt } from './clocks.ts';
import { isHeldBack, partedUnder } from './losses.ts';
import { _rsQueue } from './queue.ts';
import { isOwnTask, isSyncable } from './types.ts';

/** A link goes to those who get both of its records. */
function reachOfLink(app: App, a: string, b: string, view: RecSyncView): Audience {
  const found = app.use(anyRecords).find([a, b]);
  const reachOf = (id: string): Audience => {
    const { type = '', record } = found.get(id) ?? {};
    if (!record || !isSyncable(app, type) || isHeldBack(view, type)) return undefined;
    const aud = leavesFor(app, type, record, view);
    return aud && !isOwnTask(type, record) ? hadBy(app, type, record, view) : aud;
  };
  return both(reachOf(a), reachOf(b));
}

/** Tells of a link. With `since` it has stood from then on, and is only told again. */
export function _rsLinkHook(app: App, { action, a, b }: LinkChange, since?: number): void {
  if (!a || !b) return;
  const view = app.use(_rsCfg)();
  const aud = view.on ? reachOfLink(app, a, b, view) : undefined;
  const known = linkedAt(app, a, b);
  // A colleague's clock may run ahead.
  const t = since ?? Math.max(app.now(), known + 1);
  // Of what colleagues know already, it counts also while nothing leaves.
  if (since === undefined && (aud || known))
    noteLinkedAt(app, a, b, t, action === 'unlink' ? partedUnder(app, [a, b], aud, view) : undefined);
  if (aud) _rsQueue(app, { k: action, a, b, t, aud });
}
