/** The forms of a new contact and a new lead. */
import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, textArea } from '#core/page/kit.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { ownName } from '#core/shared/self.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { madeIn } from '#book/records/shared/own-life.ts';
import { oneRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { matchCompany } from '#mail/inbox/shared/routes.ts';
import { moveContact } from '../../shared/people-routes.ts';
import { namedBy } from './pasted.ts';

type Asked = readonly (readonly [field: string, id: string, label: string])[];

const account = 'newContactCompany';
const whoFields = (form: string): Asked => [
  ['firstName', `${form}First`, 'First name'],
  ['lastName', `${form}Last`, 'Last name'],
  ['email', `${form}Email`, 'Email'],
];
const contactFields: Asked = [
  ['jobTitle', 'newContactJobTitle', 'Job title'],
  ['linkedIn', 'newContactLinkedIn', 'LinkedIn'],
  ['phone', 'newContactPhone', 'Phone'],
  ['personState', 'newContactState', 'State'],
];
const leadFields: Asked = [
  ...whoFields('newLead'),
  ['company', 'newLeadCompany', 'Company'],
  ['jobTitle', 'newLeadJobTitle', 'Job title'],
  ['phone', 'newLeadPhone', 'Phone'],
  ['source', 'newLeadSource', 'Source'],
  ['owner', 'newLeadOwner', 'Owner'],
];

interface Account {
  id: string;
  name: string;
}
/** The account or partner that the address's domain belongs to, while its name stands in the field for that reason alone. */
let _newContactInferRec: Account | undefined;
/** The one that was picked from the list, until something else is typed: others may have its name. */
let picked: Account | undefined;

function drawn(fields: Asked): Html[] {
  return fields.map(([key, id, label]) =>
    field({
      label,
      over: true,
      ...(id === 'newContactEmail' && { input: call('_newContactInfer') }),
      more: { id, list: key === 'owner' && 'ownerNames' },
    }),
  );
}

function write(id: string, text: string): void {
  const input = document.querySelector<HTMLInputElement>(`#${id}`);
  if (input) input.value = text;
}

function whyNobody(form: string): string {
  // One that was copied from a mail has the name around it.
  const named = namedBy(typed(`${form}First`), typed(`${form}Last`), typed(`${form}Email`));
  write(`${form}First`, named.first);
  write(`${form}Last`, named.last);
  write(`${form}Email`, typedAddress(typed(`${form}Email`)));
  const [first, last, email] = whoFields(form).map(([, id]) => typed(id));
  if (!first && !last && !email) return 'A name or an email address is needed.';
  return email && !isFullAddress(email) ? 'That is no full email address.' : '';
}

/** Someone of the user's own life is kept from colleagues, unless they are at an account of work. */
const withoutAccount = (): string => (on._zvUiMode() === 'life' ? 'You are in Life: without a company, only you will see them' : '');

const linksTo = (name: string): string => `✓ Will link to existing company "${name}"`;

export async function _newContactCompanyAutocomplete(): Promise<void> {
  _newContactInferRec = picked = undefined;
  const name = typed(account);
  if (!name) return on._newEntitySuggest(account, withoutAccount());
  // A person may work for a partner, too; saving finds either by the name.
  const { matches, exact } = await on._newEntityAccounts(name, 'company,partner');
  if (typed(account) !== name) return;
  const similar = `${matches.length} similar company name(s) — pick from dropdown to link, or keep typing to create new`;
  const hint = exact ? linksTo(exact.name) : matches.length ? similar : `+ Will create new company "${name}"`;
  const picks = matches.map(({ id, name: title, sub: detail = '' }) => ({
    title,
    detail,
    press: call('_pickNewContactCompany', title, id),
  }));
  on._newEntitySuggest(account, hint, exact && matches.length === 1 ? [] : picks);
}

export function _pickNewContactCompany(name: string, id: string): void {
  _newContactInferRec = undefined;
  picked = { id, name };
  write(account, name);
  on._newEntitySuggest(account, linksTo(name));
  document.getElementById(account)?.focus();
}

/** Fills an empty account field from the address, or replaces what it filled itself. */
export async function _newContactInfer(): Promise<void> {
  const from = typed('newContactEmail');
  const address = typedAddress(from);
  const answer = isFullAddress(address) ? await ask(matchCompany, { from: address, to: '', subject: '', direction: 'inbound' }) : undefined;
  if (typed('newContactEmail') !== from || (typed(account) && !_newContactInferRec)) return;
  _newContactInferRec = answer?.ok && answer.companyName ? { id: answer.companyId, name: answer.companyName } : undefined;
  write(account, _newContactInferRec?.name ?? '');
  on._newEntitySuggest(account, _newContactInferRec ? linksTo(_newContactInferRec.name) : withoutAccount());
}

/** Whom the person works for, as far as that is on file. */
async function employer(
  open: Account | undefined,
): Promise<{ company: string; companyId?: string; partnerId?: string; partnerName?: string }> {
  const company = typed(account);
  const linked = picked ?? _newContactInferRec;
  if (linked && !(await ask(oneRecord, { type: 'company', id: linked.id })).ok)
    return { company, partnerId: linked.id, partnerName: company };
  const known = linked ?? (open?.name === company ? open : (await on._newEntityAccounts(company)).exact);
  return known ? { company: known.name, companyId: known.id } : { company };
}

/** The account is made after the person, so that a refused person leaves none behind. */
async function makeAccount(name: string, contactId: string): Promise<void> {
  const made = await ask(saveRecord, { type: 'company', record: { companyName: name, ...madeIn(on._zvUiMode(), 'company') } });
  const toCompanyId = made.ok ? made.id : 'dupe' in made ? made.dupe.id : '';
  const moved = toCompanyId ? await ask(moveContact, { contactId, toCompanyId }) : made;
  if (!moved.ok) on.showToast({ kind: 'warning', title: `The contact is not linked to ${name}`, msg: moved.error });
}

/** Asks for a new person, of the given company or else the one that is open. With `stay` that page stays, and shows them. */
export async function openNewContactModal(prefill = '', stay = false): Promise<void> {
  const page = on.currentCompany;
  const open = page ? { id: page.id, name: firstText(page, 'name') } : undefined;
  const who = whoFields('newContact');
  _newContactInferRec = undefined;
  on._newEntityOpen({
    kind: 'contact',
    subtitle: 'Add a single new contact',
    fields: html`${drawn(who)}${on._newEntityPicker('Company', account, account, call('_newContactCompanyAutocomplete'))}${drawn(contactFields)}
      ${textArea({ label: 'Notes', over: true, full: true, more: { id: 'newContactNotes', rows: 2 } })}`,
    async save() {
      const why = whyNobody('newContact');
      if (why) return why;
      const at = await employer(open);
      const answer = await on._newEntitySave('contact', Object.fromEntries([...who, ...contactFields]), at, 'newContactNotes');
      if (!answer.ok) return answer;
      if (at.company && !firstText(answer.record, 'companyId', 'partnerId')) await makeAccount(at.company, answer.id);
      return () => (stay ? on._entityDetailRefresh() : on._openEntityPage('contact', answer.id));
    },
  });
  write(account, prefill || open?.name || '');
  await _newContactCompanyAutocomplete();
}

export async function _coAddContact(): Promise<void> {
  if (on.currentCompany) return openNewContactModal('', true);
  on.showToast({ kind: 'warning', title: 'Open an account first', msg: 'This adds a contact to the account you are viewing.' });
}

export async function openNewLeadModal(): Promise<void> {
  on._newEntityOpen({
    kind: 'lead',
    subtitle: 'Capture a lead — convert to a contact when it qualifies',
    fields: html`${drawn(leadFields)}<datalist id="ownerNames"></datalist>`,
    async save() {
      const why = whyNobody('newLead');
      if (why) return why;
      const name = `${typed('newLeadFirst')} ${typed('newLeadLast')}`.trim();
      const answer = await on._newEntitySave('lead', Object.fromEntries(leadFields), name ? { name } : {});
      return answer.ok ? () => on._openEntityPage('lead', answer.id, answer.record) : answer;
    },
  });
  on._fillOwnerDatalist();
  const config = await on._zvCfgEnsure();
  if (config && !typed('newLeadOwner')) write('newLeadOwner', ownName(config) || firstText(config, 'userEmail'));
}
