/** What one company or contact has of its own: fields that it hides, and fields that were added to it. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { _zvAskModal } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { updateContact } from '../../shared/contact-routes.ts';

/** The fields that the open record hides. */
export function hiddenOnRecord(): ReadonlySet<string> {
  const hidden = on._entityDetailState?.record['hiddenFields'];
  return new Set(Array.isArray(hidden) ? hidden : []);
}

async function saveHidden(hidden: Iterable<string>): Promise<boolean> {
  const { type = '', id = '' } = on._entityDetailState ?? {};
  const answer = await ask(saveFieldValue, { entityType: tableName(type), entityId: id, key: 'hiddenFields', value: [...hidden] });
  if (answer.ok) await on.loadEntity(type, id);
  else showToast({ kind: 'error', title: 'The hidden fields were not changed', msg: answer.error });
  return answer.ok;
}

/** Asks which fields this one record shows. */
export function toggleHideFields(scope: 'company' | 'contact'): void {
  const record = on._entityDetailState?.record;
  if (!record) return;
  const hidden = hiddenOnRecord();
  const fields = scope === 'company' ? on._coFieldsCandidates(record) : on._ctFieldsCandidates(record);
  const boxes = fields.map(({ key, label }) =>
    checkbox({ label: label === key ? labelOf(key) : label, name: key, checked: !hidden.has(key) }),
  );
  openDialog({
    title: 'Show/hide fields',
    width: 480,
    body: html`<p class="muted">What is not ticked is hidden on this ${scope} alone.</p><div class="hide-choices">${boxes}</div>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Save', kind: 'primary', press: call('saveHiddenFields', element) }),
    ],
  });
}

export async function saveHiddenFields(inside: Element): Promise<void> {
  const dialog = inside.closest('dialog');
  const hidden = new Set(hiddenOnRecord());
  for (const { name, checked } of dialog?.querySelectorAll('input') ?? []) hidden[checked ? 'delete' : 'add'](name);
  if (await saveHidden(hidden)) dialog?.close();
}

export async function unhideField(field: string): Promise<void> {
  await saveHidden([...hiddenOnRecord()].filter((key) => key !== field));
}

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
  const answer = await ask(updateContact, { contactId: contact.id, updates: { [name]: given['value'] ?? '' } });
  if (answer.ok) return on.loadEntity('contact', contact.id);
  showToast({ kind: 'error', title: 'The field was not added', msg: answer.error });
  return addCustomField(given);
}
