import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { searched } from '#core/shared/searched.ts';
import { numberIn } from '../../shared/phone-number.ts';
import { displayName } from '../../shared/record-name.ts';
import { isUnspaced, nameInOne } from '#book/search/shared/unspaced.ts';
import { outreachWords } from '#book/contacts/shared/outreach-words.ts';
import { withoutTitle } from '#book/contacts/shared/name-marks.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { _renderSeqNameOnly, _renderSeqStatusPill, isHeld, nameOfSequence, readSequences } from '../cells/sequence-status.ts';
import { _entityRelFilter } from '../grid/state.ts';
import { firstStep, noMatch } from './head.ts';
import { addList, allRows, drawList, loadList } from './list.ts';
import { replaceFilters } from './list-filters.ts';
import { holdsTyped, searchBox } from './search.ts';

/** What the list is narrowed by beside its columns: a text to look for, and a state. */
export const _allContactsParams: { q: string; state: string; sort: string } = { q: '', state: '', sort: 'name' };

/** The people of partners stand with their partner; they are here while the list shows who is related to a record. */
function inList(): (row: AnyRecord) => boolean {
  const isRelated = Boolean(_entityRelFilter['contact']);
  return ({ partnerId }) => isRelated || !partnerId;
}

const writtenState = (row: AnyRecord): string => String(row['personState'] ?? '').trim();
/** Some programs write "CT" for Connecticut. */
const meantState = (written: string): string => stateName(written) ?? written;

function wanted(): (row: AnyRecord) => boolean {
  const words = searched(withoutTitle(_allContactsParams.q.trim()));
  const holds = holdsTyped(words);
  const state = meantState(_allContactsParams.state);
  const isNumber = numberIn(_allContactsParams.q);
  const familyFirst = isUnspaced(words) && words.replace(/\s+/g, '');
  return (row) => {
    if (state && meantState(writtenState(row)) !== state) return false;
    return (
      !holds ||
      (isNumber && (isNumber(row['phone']) || isNumber(row['mobile']))) ||
      (familyFirst && searched(nameInOne({ firstName: row['firstName'], lastName: row['lastName'] })).includes(familyFirst)) ||
      holds(`${displayName('contact', row)}\n${row['email'] ?? ''}\n${row['company'] ?? ''}`)
    );
  };
}

const search = html`${searchBox({ id: 'allContactsSearch', label: 'Search contacts', draw: call('_allContactsNarrow', element) })}
  <select id="allContactsStateFilter" aria-label="State" onchange="${call('_allContactsNarrow', element)}"><option value="">All states</option></select>`;

export function addContacts(): void {
  addList({
    type: 'contact',
    containerId: 'allContactsList',
    loadingMessage: 'Loading contacts…',
    belongs: inList,
    keeps: wanted,
    forget: () => void Object.assign(_allContactsParams, { q: '', state: '' }),
    readBeside: readSequences,
    complete(row) {
      row['contactId'] = row.id;
    },
    usual: { valueOf: (row) => displayName('contact', row) },
    formatters: { status: (_, row) => _renderSeqStatusPill(row), currentSequence: (_, row) => _renderSeqNameOnly(row) },
    editable: ['status'],
    says: outreachWords(nameOfSequence, isHeld),
    tools: search,
    empty: firstStep('contact'),
    noMatch: noMatch('contact'),
  });
}

/** The states that the contacts live in, to choose from. */
function offerStates(): void {
  const select = document.querySelector<HTMLSelectElement>('#allContactsStateFilter');
  if (!select) return;
  // The chosen one stays, also when nobody lives there any more: it is why the list is empty.
  const written = new Set([_allContactsParams.state, ...allRows('contact').map(writtenState)]);
  // One that is only ever abbreviated may be none of the USA: WA is in Australia too.
  const states = new Set([...written].map((state) => (written.has(meantState(state)) ? meantState(state) : state)).filter(Boolean));
  select.innerHTML = html`<option value="">All states</option>${[...states].sort().map((state) => html`<option>${state}</option>`)}`.text;
  const { state } = _allContactsParams;
  select.value = states.has(state) ? state : meantState(state);
}

/** The people whom the mail to many of this list knows, one for each address. */
export function onePerAddress(rows: readonly AnyRecord[]): AnyRecord[] {
  const byAddress = new Map<string, AnyRecord>();
  for (const row of rows) {
    const address = String(row['email'] ?? '');
    if (address && !byAddress.has(address)) byAddress.set(address, row);
  }
  return [...byAddress.values()];
}

/** Reads all contacts again and draws them with the filters as they are. */
export async function fetchAllContacts(): Promise<void> {
  await loadList('contact');
  offerStates();
}

/** Starts the list afresh: with no filters but those that another screen handed over. */
export async function loadAllContacts(): Promise<void> {
  Object.assign(_allContactsParams, { q: '', state: '', sort: 'name' });
  const field = document.querySelector<HTMLInputElement>('#allContactsSearch');
  if (field) field.value = '';
  const pending = on._pendingNavFilters;
  const isOurs = pending?.page === 'contact';
  replaceFilters('contact', isOurs ? { ...pending.filters } : {});
  if (isOurs) on._pendingNavFilters = null;
  await fetchAllContacts();
}

/** The search or the state above the list changed. */
export async function _allContactsNarrow(control: HTMLInputElement | HTMLSelectElement): Promise<void> {
  const param = control.id === 'allContactsSearch' ? 'q' : 'state';
  if (_allContactsParams[param] === control.value) return;
  _allContactsParams[param] = control.value;
  await drawList('contact');
}

/** Opens the contact whose JSON an element carries. */
export function drillAllContact(row: HTMLElement): void {
  try {
    const contact = JSON.parse(row.dataset['c'] ?? '') as AnyRecord;
    on._openEntityPage('contact', String(contact['contactId'] ?? contact.id), contact);
  } catch (error) {
    console.error('[contacts] could not open the contact:', error);
  }
}
