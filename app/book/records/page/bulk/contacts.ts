import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { retryBounced } from '../../shared/bulk-routes.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { fetchAllContacts } from '../lists/contacts.ts';

const tickedContacts = (): string[] =>
  _getSelectionForType('contact')
    .items.map((item) => String(item['contactId'] ?? item.id ?? ''))
    .filter(Boolean);

/** Invites the ticked contacts to an event. */
export function _contactInvite(): Promise<void> {
  return on._zvInviteToEvent(tickedContacts());
}

/** Sends the last mail of the ticked contacts again, each to the next address it may have. */
export async function _contactRetryBounced(): Promise<void> {
  const contactIds = tickedContacts();
  if (!contactIds.length)
    return void showToast({ kind: 'error', title: 'No contacts selected', msg: 'Select the undeliverable contacts first.' });
  showToast({ kind: 'info', title: 'Reproducing last email…', msg: `${contactIds.length} contact(s)` });
  const answer = await ask(retryBounced, { contactIds });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Retry failed', msg: answer.error });
  const exhausted = answer.results.filter((result) => result.exhausted).length;
  const retried = answer.results.filter((result) => result.ok && !result.exhausted).length;
  const msg = exhausted ? `${exhausted} out of guesses — no valid address` : 'Sent to the next guessed address; sequence resumes';
  showToast({ kind: 'success', title: `Re-queued ${retried}`, msg });
  await fetchAllContacts();
}
