import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast, tellWhile } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { grouped } from '#core/shared/counted.ts';
import { retryBounced } from '../../shared/bulk-routes.ts';
import { _getSelectionForType } from '../grid/selection.ts';
import { fetchAllContacts } from '../lists/contacts.ts';
import { _etWhichFailed, failureOf } from './failures.ts';

const idOf = (row: AnyRecord): string => String(row['contactId'] ?? row.id ?? '');
const tickedContacts = (): AnyRecord[] => _getSelectionForType('contact').items.filter(idOf);

/** Invites the ticked contacts to an event. */
export function _contactInvite(): Promise<void> {
  return on._zvInviteToEvent(tickedContacts().map(idOf));
}

/** Sends the last mail of the ticked contacts again, each to the next address it may have. */
export async function _contactRetryBounced(): Promise<void> {
  const people = tickedContacts();
  const contactIds = people.map(idOf);
  if (!contactIds.length)
    return void showToast({ kind: 'error', title: 'No contacts selected', msg: 'Select the undeliverable contacts first.' });
  const answer = await tellWhile(
    { kind: 'info', title: 'Reproducing last email…', msg: `${grouped(contactIds.length)} contact(s)` },
    ask(retryBounced, { contactIds }),
  );
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Retry failed', msg: answer.error });
  const { results } = answer;
  const exhausted = results.filter((result) => result.exhausted).length;
  const retried = results.filter((result) => result.ok && !result.exhausted).length;
  const failures = results.flatMap(({ ok, error }, at) => (ok ? [] : failureOf('contact', people[at], contactIds[at], error)));
  const msg = [
    exhausted && `${exhausted} out of guesses — no valid address`,
    failures.length && `${failures.length} left as they were`,
    !exhausted && !failures.length && 'Sent to the next guessed address; sequence resumes',
  ];
  showToast({
    kind: retried ? 'success' : 'warning',
    title: `Re-queued ${retried}`,
    msg: msg.filter(Boolean).join(' · '),
    ..._etWhichFailed(failures),
  });
  await fetchAllContacts();
}
