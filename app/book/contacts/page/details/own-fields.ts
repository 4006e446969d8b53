import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { plainField } from '#book/records/shared/field-key.ts';
import { updateContact } from '../../shared/contact-routes.ts';
import { CONTACT_CORE_FIELDS } from '../../shared/core-fields.ts';

/** The names that a person's fields have, on the card and in the record. */
const taken = (contact: object): string[] => [...CONTACT_CORE_FIELDS.flatMap(({ key, label }) => [key, label]), ...Object.keys(contact)];

/** A refused field is asked for again, as it was typed. */
export async function addCustomField(typed: { [key: string]: string } = {}): Promise<void> {
  const contact = on.currentContactDetail;
  const questions = [
    { key: 'name', label: 'Field name', value: typed['name'], required: true },
    { key: 'value', label: 'Value', value: typed['value'] },
  ];
  const given = contact && (await _zvAskModal('Add a custom field', questions, { ok: 'Add' }));
  const name = given?.['name']?.trim();
  if (!contact || !given || !name) return;
  if (on.isSystemField('contact', name, {})) {
    showToast({ kind: 'warning', title: `zovira keeps “${name}” itself`, msg: 'Give your field another name.' });
    return addCustomField(given);
  }
  // It would replace what stands there.
  const same = taken(contact).find((field) => plainField(field) === plainField(name));
  if (same) {
    showToast({ kind: 'info', title: 'That field is already here', msg: `It is listed as ${labelOf(same)}.` });
    return addCustomField(given);
  }
  const answer = await ask(updateContact, { contactId: contact.id, updates: { [name]: given['value'] ?? '' } });
  if (answer.ok) return on.loadEntity('contact', contact.id);
  showToast({ kind: 'error', title: 'The field was not added', msg: answer.error });
  return addCustomField(given);
}
