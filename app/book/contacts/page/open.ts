import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';

/** Opens the page of a person as a list or a chip tells of them: what it tells shows at once. */
export async function openEntity(type: string, told: Partial<AnyRecord>): Promise<void> {
  const id = told['contactId'] || told.id || told['email'];
  if (id) await on._openEntityPage(type, String(id), told);
}

/** Asks for a new person, of the given company or else the one that is open. */
export async function openNewContactModal(company = ''): Promise<void> {
  const page = on._entityDetailState;
  const open =
    page?.type === 'company' && document.querySelector('#viewEntityDetail')?.checkVisibility()
      ? String(page.record['companyName'] ?? '')
      : '';
  await on._etNewRecord('contact', { company: company || open });
}
