import { on } from '#core/page/handlers.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import type { StartZone } from '../../../shared/start-routes.ts';
import { byId } from '../find.ts';
import { emailHtml, readMail, takeAddress } from './email.ts';
import { textLoad, takeNumber, textHtml } from './texts.ts';
import { type Detail, saveDetail, takeInHand, zoneInHand } from './zone.ts';

export { _ztFull, _ztLink, _ztNewMail, _ztOpen, _ztReadMail, _ztReply, _ztSend, _ztTick, _ztTyped } from './email.ts';
export { _ztAllTyped, _ztTextAll, _ztWay } from './texts.ts';
export { _ztDetailTyped } from './zone.ts';

/** Draws the tab that is open, and reads what it shows. */
export function _ztAfter({ Z, tab }: ViewState & { Z: StartZone; tab: string }): void {
  const place = byId('zeBody');
  if (!place) return;
  takeInHand(Z);
  place.innerHTML = (tab === 'email' ? emailHtml(Z) : textHtml(Z)).text;
  void (tab === 'email' ? readMail(Z) : textLoad(Z));
}

/** Saves the address or the number that somebody lacked, and counts them in at once. */
export async function _ztSaveContact(zoneId: string, contactId: string, key: Detail, pressed: HTMLButtonElement): Promise<void> {
  const saved = await saveDetail(contactId, key, pressed);
  const zone = zoneInHand();
  if (saved === undefined || zone?.id !== zoneId) return;
  if (key === 'phone') return takeNumber(zone, contactId);
  takeAddress(zone, contactId, saved);
  on._zvsWizCtx().render();
}
