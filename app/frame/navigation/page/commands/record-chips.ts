import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { avatar, logoTile } from '#core/page/kit/portrait.ts';
import { row } from '#core/page/kit/rows.ts';
import { revealPanel } from '#core/page/panels.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { markPage } from '../travel.ts';
import { closeCmdBar } from './open-bar.ts';

/** Any record as the server gives it. */
export type ChipRecord = Partial<AnyRecord> & { type?: string };
const mostChips = 8;

const text = (value: unknown): string => String(value ?? '').trim();

/** An e-mail is a strong sign: who has one is a person, unless the record says otherwise. */
function isPerson(type: string, email: string): boolean {
  return type === 'contact' || (type !== 'company' && type !== 'opportunity' && email !== '');
}

function chip(record: ChipRecord): Html {
  const email = text(record['email']);
  const person = isPerson(text(record.type), email);
  const first = (...fields: string[]): string => fields.map((field) => text(record[field])).find(Boolean) ?? '';
  const name =
    first('name', 'companyName') || text(`${text(record['firstName'])} ${text(record['lastName'])}`) || email || first('companyUrl', 'url');
  const detail = person ? email : first('industry', 'companyIndustry', 'url', 'companyUrl');
  const [job, account] = person ? [first('jobTitle'), first('company')] : [];
  const label = `${name || '(unnamed record)'}${job ? ` · ${job}` : ''}${account ? ` @ ${account}` : ''}`;
  const type = person ? 'contact' : record.type || 'company';
  const more = {
    'data-rec-type': type,
    'data-rec-id': record.id ?? '',
    'data-rec-name': name,
    'data-rec-email': email,
    'data-rec-company': first('company'),
  };
  const mark = person ? avatar({ name: name || '?' }) : logoTile({ name });
  return row({ title: html`<span class="cut">${label}</span>`, detail, mark, figure: '↗', press: call('_openCmdRecord', element), more });
}

/** Records as rows that open them; nothing for none. */
export function _buildRecordHtml(records: ChipRecord[] | null | undefined): Html {
  return records?.length ? html`${records.slice(0, mostChips).map(chip)}` : html``;
}

/** The contact as a chip alone tells it; an address never becomes a name. */
function contactFromChip({ recId = '', recName = '', recEmail = '', recCompany = '' }: DOMStringMap): object {
  const named = !recName.includes('@');
  const [firstName = '', ...rest] = named ? recName.split(' ') : [];
  return {
    contactId: recId,
    firstName,
    lastName: rest.join(' '),
    email: recEmail || (named ? '' : recName),
    company: recCompany,
    companyId: '',
  };
}

async function findContact({ recId, recName, recEmail }: DOMStringMap): Promise<AnyRecord | undefined> {
  const q = recEmail || recName;
  const answer = q ? await ask(contactSearch, { page: 1, includePartner: 1, q, state: '', sort: 'name' }) : undefined;
  const found = ((answer && 'contacts' in answer && answer.contacts) || []) as unknown as AnyRecord[];
  return (
    found.find((one) => (recId && (one['contactId'] === recId || one.id === recId)) || (recEmail && one['email'] === recEmail)) ?? found[0]
  );
}

export async function _openCmdRecord(pressed: HTMLElement): Promise<void> {
  const { dataset } = pressed.closest<HTMLElement>('[data-rec-type]') ?? pressed;
  const { recType = '', recId = '', recEmail = '' } = dataset;
  closeCmdBar();
  if (recType.toLowerCase() === 'opportunity') return void on._openEntityPage('opportunity', recId);
  if (!isPerson(recType.toLowerCase(), recEmail)) return void on.openCompanyById(recId);
  activateContactsPanel();
  on.openEntity('contact', (await findContact(dataset)) ?? contactFromChip(dataset));
}

/** Puts the page of companies and contacts in view as it was left: what is open there stays. */
export function activateContactsPanel(): void {
  revealPanel('companies');
  markPage();
}

/** Opens the contact with this address among those of the open account. */
export function drillIntoContactByEmail(email: string): void {
  const found = on.currentCompanyContacts?.find((contact) => contact.email === email);
  if (found) on.openEntity('contact', { ...found });
}
