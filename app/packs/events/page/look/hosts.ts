// Whom the open event's page names as hosts, for its previews.
import { ask } from '#core/page/ask.ts';
import { pageHosts, type PageHosts } from '../../shared/routes.ts';

export let _epHostsNow: PageHosts['hosts'] | undefined;
export let _epHostGroupsNow: PageHosts['hostGroups'] = [];
export let _epHostLogosNow: PageHosts['hostLogos'] = {};
/** The last that were asked for, and when. */
export let _epHostsAt = { rid: '', at: 0 };

const pauseMs = 8000;

/** Reads them at most once in a while, for each drawing of a preview asks; `then` runs once they have come. */
export async function _epHostsLoad(recordId: string, force = false, then?: () => unknown): Promise<void> {
  if (!recordId || (!force && _epHostsAt.rid === recordId && Date.now() - _epHostsAt.at < pauseMs)) return;
  if (_epHostsAt.rid !== recordId) [_epHostsNow, _epHostGroupsNow, _epHostLogosNow] = [undefined, [], {}];
  _epHostsAt = { rid: recordId, at: Date.now() };
  const answer = await ask(pageHosts, { recordId });
  if (!answer.ok || _epHostsAt.rid !== recordId) return;
  [_epHostsNow, _epHostGroupsNow, _epHostLogosNow] = [answer.hosts ?? [], answer.hostGroups ?? [], answer.hostLogos ?? {}];
  then?.();
}
