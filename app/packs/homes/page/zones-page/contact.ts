import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { createBuyerZone, zonesForContact } from '../../shared/buyer-zone.ts';

/** Opens a contact's Rudi Zadu, the newest of several; somebody without one gets one. */
export async function _reContactHomeZone(contactId: string, name: string = ''): Promise<void> {
  const fail = (error: string): void => void on.showToast({ kind: 'error', title: 'Rudi Zadu', msg: error || 'could not start the zone' });
  const owned = await ask(zonesForContact, { id: contactId });
  if (!owned.ok) return fail(owned.error);
  const [newest] = owned.zones;
  if (newest) return void (await on._zvsZoneOpen(newest.id));
  const made = await ask(createBuyerZone, { contactIds: [contactId] });
  if (!made.ok) return fail(made.error);
  on.showToast({ kind: 'success', title: made.name, msg: `${name ? `${name} is` : 'They are'} on it. Lay the page out, then Publish.` });
  await on._zvsZoneOpen(made.id, { tab: 'edit' });
}
