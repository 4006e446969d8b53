import { on } from '#core/page/handlers.ts';
import type { Hit } from '../shared/memory.ts';

/** Opens a mail in the inbox. One that is gone leads to the account that it was about, where the hit names it. */
export async function _memOpenEmailWhenReady(id: string, hit: Pick<Hit, 'companyId'> | null): Promise<void> {
  await on._inboxShowMessage(id);
  if (!hit?.companyId || !document.querySelector(':is(#inboxMsgPane, #inbReadPane) > [role=alert]')) return;
  await on.openCompanyById(hit.companyId);
  on.showToast({ kind: 'info', title: 'Inbox opened', msg: 'Could not jump straight to that message.' });
}
