import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { convertLead } from '../shared/convert.ts';

/** Makes a contact of the lead that is open, and shows them. */
export async function _leadConvert(leadId: string, pressed: HTMLButtonElement): Promise<void> {
  const rest = atWork(pressed, 'Converting…');
  const answer = await ask(convertLead, { leadId });
  rest();
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'No contact was made', msg: answer.error });
  const msg = answer.companyCreated ? 'Their company is new on file.' : 'Notes, mail and activities went along.';
  on.showToast({ kind: 'success', title: 'A contact now', msg });
  on._openEntityPage('contact', answer.contactId);
}
