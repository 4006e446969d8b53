import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { row } from '#core/page/kit/rows.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';

/** Opens the composer for a mail to one contact. */
export function _entityComposeContact(contactId: string, email: string, name = '', roomId?: string): void {
  const unknown = { jobTitle: '', companyId: '', company: '', url: '' };
  const { first: firstName, last: lastName } = splitName(name);
  if (email) on._entityContactObjs[email] ??= { ...unknown, email, id: contactId, name, firstName, lastName };
  on._openEntityEngageModal('email', email ? [email] : [], roomId);
}

let latest = 0;

function found(contact: Fields, roomId?: string): Html {
  const id = firstText(contact, 'id', 'contactId');
  const email = firstText(contact, 'email');
  const name = displayName('contact', contact) || id;
  const press = call('_entityComposeContact', id, email, name.replaceAll('"', ''), roomId);
  return row({ title: name, detail: email, actions: button({ label: 'Write', icon: 'mail', small: true, press }) });
}

/** Searches all contacts, not only the record's own, and lists them with a button to write to each. */
export async function _oneoffContactSearch(term: string, resultsId: string, roomId?: string): Promise<void> {
  const search = ++latest;
  const q = term.trim();
  const place = document.getElementById(resultsId);
  if (q.length < 2) return place?.replaceChildren();
  const answer = await ask(contactSearch, { page: 1, pageSize: 12, includePartner: 1, q, state: '', sort: 'name' });
  if (search !== latest || !place) return;
  if ('error' in answer) return place.replaceChildren();
  const people = answer.contacts.slice(0, 12);
  place.innerHTML = (
    people.length ? html`${people.map((one) => found({ ...one }, roomId))}` : empty({ text: 'No matching contacts.' })
  ).text;
}
