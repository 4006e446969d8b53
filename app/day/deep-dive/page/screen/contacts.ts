import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, field, row, partHead } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { showToast } from '#core/page/toast.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { companyContacts, primaryContact } from '#book/contacts/shared/people-routes.ts';
import { recordLinks } from '#book/records/shared/link-routes.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _ddState } from '../state.ts';
import { drawContent, fill } from './place.ts';
import { saveEditor } from './save.ts';
import { itemRow, must, takeItems, type DeepDiveSection } from './section.ts';

/** The person of an item, which may be a link that holds them. */
export function personOf(item: AnyRecord): AnyRecord {
  return (item['record'] as AnyRecord | undefined) ?? item;
}

function star(id: string, isPrimary: boolean): Html {
  const title = isPrimary ? 'The primary contact. Press to clear' : 'Make the primary contact';
  return html`<button type="button" class="dd-star" title="${title}" aria-label="${title}" aria-pressed="${String(isPrimary)}" onclick="${call('_ddSetPrimary', id)}">${isPrimary ? '★' : '☆'}</button>`;
}

export function _ddContactsHtml(items: AnyRecord[]): Html {
  const one = ({ item, at, isPrimary }: (typeof rows)[number]): Html => {
    const person = personOf(item);
    const name = displayName('contact', person) || 'Contact';
    const picture = on._zvContactPicture(person.id) || firstText(person, 'photo', 'photoUrl');
    return row({
      mark: avatar({ name, picture, contact: person.id }),
      title: name,
      detail: firstText(person, 'jobTitle', 'title', 'email'),
      press: call('_ddPick', 'contacts', at),
      actions: star(person.id, isPrimary),
      more: itemRow(at),
    });
  };
  const first = _ddState.record?.['primaryContactId'];
  const rows = items.map((item, at) => ({ item, at, isPrimary: personOf(item).id === first }));
  return html`${partHead({ title: 'Contacts', count: items.length })}${items.length ? lateRows(rows, one, 20) : empty({ text: 'Nobody on this account yet.' })}`;
}

/** Makes a contact the account's first, or clears that. */
export async function _ddSetPrimary(contactId: string): Promise<void> {
  const { companyId = '', record, items } = _ddState;
  const next = record?.['primaryContactId'] === contactId ? '' : contactId;
  const answer = await ask(primaryContact, { companyId, contactId: next });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The primary contact was not changed', msg: answer.error });
  showToast({ kind: 'success', title: next ? 'Primary set' : 'Primary cleared' });
  if (record) record['primaryContactId'] = next;
  if (_ddState.companyId === companyId && _ddState.section === 'contacts') drawContent('contacts', _ddContactsHtml(items));
}

const fields = [
  ['firstName', 'First name'],
  ['lastName', 'Last name'],
  ['jobTitle', 'Title'],
  ['email', 'Email'],
  ['altEmail', 'Other email'],
  ['phone', 'Phone'],
  ['mobile', 'Mobile'],
  ['linkedIn', 'LinkedIn'],
] as const;

function editorHtml(person: AnyRecord): Html {
  const cell = ([key, label]: readonly [string, string]): Html =>
    field({ label, value: firstText(person, key), more: { 'data-cfk': key } });
  return html`${partHead({ title: displayName('contact', person) || 'Contact' })}<div class="dd-form">
    <div id="ddContactFields" data-cid="${person.id}">${fields.map(cell)}</div>
    <p class="dd-acts">${button({ label: 'Open ↗', small: true, press: call('_openEntityPage', 'contact', person.id) })}<span class="grow"></span>
      ${button({ label: 'Save', kind: 'primary', small: true, press: call('_ddContactSave', element) })}</p></div>`;
}

/** Saves what was changed of the picked contact. */
export async function _ddContactSave(pressed: HTMLButtonElement): Promise<void> {
  const id = document.getElementById('ddContactFields')?.dataset['cid'] ?? '';
  const { items } = _ddState;
  await saveEditor(pressed, { editorId: 'ddContactFields', attribute: 'data-cfk', type: 'contact', id }, (stored) => {
    const item = items.find((one) => personOf(one).id === id);
    if (item?.['record']) item['record'] = stored;
    else if (item) Object.assign(item, stored);
    if (_ddState.items !== items) return;
    drawContent('contacts', _ddContactsHtml(items));
    if (document.getElementById('ddContactFields')?.dataset['cid'] === id) fill('ddCol4', editorHtml(stored));
  });
}

/** The people of the chosen account, or those linked to another record, for whoever needs their names. */
export async function peopleHere(): Promise<AnyRecord[]> {
  const { entityType, companyId = '' } = _ddState;
  if (entityType === 'contact') return [];
  const answer = await (entityType === 'company' ? ask(companyContacts, { companyId }) : ask(recordLinks, { id: companyId }));
  const people = answer.ok ? answer.links.filter((one) => one.entityType === 'contact') : [];
  return people.map(({ record }) => record as AnyRecord);
}

export const contacts: DeepDiveSection = {
  key: 'contacts',
  label: 'Contacts',
  companiesOnly: true,
  cards: ['contacts'],
  tools: () => [button({ label: '+ Add contact', small: true, kind: 'line', press: call('_ddOpenRecord') })],
  async load({ id, record }) {
    const { links } = must(await ask(companyContacts, { companyId: id, name: firstText(record, 'companyName', 'name') }));
    return () => {
      const picked = takeItems(links as unknown as AnyRecord[]);
      if (picked && !document.querySelector('#ddCol4 .editing')) fill('ddCol4', editorHtml(personOf(picked)));
      return _ddContactsHtml(_ddState.items);
    };
  },
  pick: (item) => fill('ddCol4', editorHtml(personOf(item))),
};
