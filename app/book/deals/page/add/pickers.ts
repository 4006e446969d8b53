/** The account and the person of a deal that is begun outside any record. Typing unlinks; a pick or the exact name links. */
import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { holds } from '#core/shared/searched.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { DealFields } from '../../shared/deal-routes.ts';

const [accountInput, personInput] = ['newOppModalCompany', 'newOppModalContact'];
let account: { companyId: string; company: string } | undefined;
let person: { contactId: string; contactEmail: string; contactName: string } | undefined;

export function accountPicker(): Html {
  [account, person] = [undefined, undefined];
  return on._newEntityPicker('Company', accountInput, 'newOppCompany', call('_newOppCompanyAutocomplete'));
}

export function pickers(): Html {
  return html`${accountPicker()}
    ${on._newEntityPicker('Contact', personInput, 'newOppContact', call('_newOppContactAutocomplete'))}`;
}

const noAccount = 'Pick a company from the dropdown — opportunities must link to an existing company';
const noPerson = 'Pick the contact from the dropdown, or leave it blank';

/** The account of a deal that may do without one, or why it can't be saved. */
export async function pickedAccount(): Promise<DealFields | string> {
  if (!typed(accountInput)) return {};
  // Enter may come sooner than the answer to the last key.
  if (!account) await _newOppCompanyAutocomplete();
  return account ?? 'Pick the company from the dropdown, or leave it blank';
}

/** What the deal is linked to, or why it can't be saved. */
export async function picked(): Promise<DealFields | string> {
  // Enter may come sooner than the answer to the last key.
  if (!account) await _newOppCompanyAutocomplete();
  if (!person) await _newOppContactAutocomplete();
  if (account && (person || !typed(personInput))) return { ...account, ...person };
  // The list to pick from shows while its field has the focus.
  document.getElementById(account ? personInput : accountInput)?.focus();
  return account ? noPerson : noAccount;
}

function put(id: string, text: string): HTMLInputElement | null {
  const input = document.querySelector<HTMLInputElement>(`#${id}`);
  if (input) input.value = text;
  return input;
}

/** Begins with the account whose page is open, or with the person and their account. */
export function beginFromPage(): void {
  const [company, contact] = [on.currentCompany, on.currentContactDetail];
  const companyId = firstText(company ?? contact ?? {}, 'companyId', 'partnerId');
  const name = firstText(company ?? {}, 'name') || firstText(contact ?? {}, 'company');
  if (companyId && name) linkAccount(companyId, name);
  if (!contact?.contactId) return;
  put(personInput, firstText(contact, 'email') || personName(contact));
  link(contact.contactId, firstText(contact, 'email'), personName(contact));
}

function linkAccount(companyId: string, company: string): void {
  account = { companyId, company };
  put(accountInput, company);
  on._newEntitySuggest('newOppCompany', `✓ Linked to "${company}"`);
}

export async function _newOppCompanyAutocomplete(): Promise<void> {
  account = undefined;
  const name = typed(accountInput);
  if (!name) return on._newEntitySuggest('newOppCompany', '');
  const { matches, exact: named } = await on._newEntityAccounts(name);
  if (typed(accountInput) !== name) return;
  // Of two that go by one name, the user says which.
  const exact = matches.some((one) => one.id !== named?.id && one.name === named?.name) ? undefined : named;
  account = exact && { companyId: exact.id, company: exact.name };
  const picks = matches.map(({ id, name: title, sub: detail = '' }) => ({ title, detail, press: call('_pickNewOppCompany', id, title) }));
  on._newEntitySuggest(
    'newOppCompany',
    exact ? `✓ Linked to existing company "${exact.name}"` : noAccount,
    exact && matches.length === 1 ? [] : picks,
  );
}

export async function _pickNewOppCompany(companyId: string, company: string): Promise<void> {
  linkAccount(companyId, company);
  document.getElementById(accountInput)?.focus();
  if (!person) await _newOppContactAutocomplete();
}

async function everybody(q: string): Promise<Contact[]> {
  const answer = await ask(contactSearch, { q, pageSize: 40, includePartner: 1 });
  return 'contacts' in answer ? answer.contacts : [];
}

async function peopleAt(companyId: string): Promise<Contact[]> {
  const answer = await ask(companyContacts, { companyId });
  return answer.ok ? answer.links.map(({ record }) => record) : [];
}

export async function _newOppContactAutocomplete(): Promise<void> {
  person = undefined;
  const words = typed(personInput).toLowerCase();
  if (!words) return on._newEntitySuggest('newOppContact', account ? 'Filtered to contacts at the selected company' : '');
  const found = await everybody(words);
  const pool = account ? await peopleAt(account.companyId) : found.length ? found : await everybody('');
  if (typed(personInput).toLowerCase() !== words) return;
  const named = pool.filter((one) => comparableName(personName(one)) === comparableName(words));
  const exact = found.find(({ email }) => email?.toLowerCase() === words) ?? (named.length === 1 ? named[0] : undefined);
  if (exact) return link(exact.id, exact.email ?? '', personName(exact));
  const matches = pool.filter((one) => holds(`${one.email ?? ''}\n${personName(one)}`, words)).slice(0, 8);
  const picks = matches.map((one) => ({
    title: personName(one) || '(no name)',
    detail: [isInactive(one) && noLongerThere, one.email, one.company].filter(Boolean).join(' · '),
    press: call('_pickNewOppContact', one.id, one.email ?? '', personName(one)),
  }));
  on._newEntitySuggest(
    'newOppContact',
    !matches.length && pool.length ? 'No matching contacts' : 'Pick from dropdown or leave blank',
    picks,
  );
}

function link(contactId: string, contactEmail: string, contactName: string): void {
  person = { contactId, contactEmail, contactName };
  on._newEntitySuggest('newOppContact', `✓ Linked to ${contactName || contactEmail}`);
}

export function _pickNewOppContact(id: string, email: string, name: string): void {
  put(personInput, email || name)?.focus();
  link(id, email, name);
}
