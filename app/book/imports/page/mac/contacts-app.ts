import { counted } from '#core/shared/counted.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { writeToContacts, type Written } from '../../shared/mac.ts';

const notAllowed = 'Contacts did not answer — if macOS asked to allow zovira to control Contacts, allow it and try again.';

/** Whether an account's people go along; it is only asked when there are any. */
async function wantsPeople(id: string, name: string): Promise<boolean> {
  const answer = await ask(companyContacts, { companyId: id });
  const count = 'links' in answer ? answer.links.length : 0;
  if (!count) return false;
  const lines = [
    'The account card goes into the Mac Contacts app.',
    `Also add its ${counted(count, 'person', 'people')} as contacts under it?`,
  ];
  return on.showConfirm(`Add ${name || 'this account'} to Contacts`, lines, 'Add all');
}

function outcome({ created, updated, failed, error }: Written): string {
  const parts = [created && `${created} created`, updated && `${updated} updated`, failed && `${failed} failed`].filter(Boolean);
  return `${parts.join(', ')}${failed && error ? ` (${error})` : ''}`;
}

/** Writes a record into the Contacts app of the Mac. */
export async function _zvToContactsApp(type: string, id: string, name: string, button?: HTMLButtonElement): Promise<void> {
  if (!isTableName(type)) return;
  const people = isAccount(type) && (await wantsPeople(id, name));
  const content = [...(button?.childNodes ?? [])];
  if (button) Object.assign(button, { disabled: true, textContent: 'Writing…' });
  const answer = await ask(writeToContacts, { type, id, people });
  if (answer.ok)
    showToast({ kind: answer.failed ? 'warning' : 'success', title: 'In Contacts', msg: `${name || 'Record'} — ${outcome(answer)}` });
  else showToast({ kind: 'error', title: 'Contacts', msg: answer.error || notAllowed });
  button?.replaceChildren(...content);
  if (button) button.disabled = false;
}
