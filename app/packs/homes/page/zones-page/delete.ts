import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import { route, type Route } from '#core/shared/route.ts';
import { deleteZone } from '#zones/hub/shared/zone.ts';
import { _reZonesLoad } from './page.ts';

const changeBuyerZone: Route<{ id: string; action: 'delete' }, { ok: true }> = route('POST', '/api/entity/buyer_zone');

const sayFailed = (msg: string): void => void on.showToast({ kind: 'error', title: 'Delete failed', msg });

/** Deletes a buyer's page together with its record. */
export async function _reZoneDelete(zoneId: string, roomId: string, given: string): Promise<void> {
  const [name, contacts] = [given || 'this Rudi Zadu', 'The contacts on the zone are not touched.'];
  const lines = roomId
    ? [
        'The hosted page is taken down and its link will never work again — unlike Unpublish, there is no re-publish.',
        `The Rudi Zadu record goes with it. ${contacts}`,
      ]
    : ['The record is removed from Rudi Zadus. No page was ever built for it.', contacts];
  if (!(await showConfirm(`Delete “${name}”?`, lines, 'Delete'))) return;
  const page = roomId && (await ask(deleteZone, { id: roomId }));
  if (page && !page.ok && !/not found/i.test(page.error)) return sayFailed(page.error || 'page delete failed');
  const record = zoneId && (await ask(changeBuyerZone, { id: zoneId, action: 'delete' }));
  if (record && !record.ok && !/not found/i.test(record.error)) return sayFailed(record.error || 'record delete failed');
  on.showToast({ kind: 'success', title: 'Rudi Zadu deleted', msg: name });
  await _reZonesLoad();
}
