import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, empty, row } from '#core/page/kit.ts';
import { isTableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { type ContactSearch, contactSearch } from '../../shared/contact-search.ts';
import type { Contact } from '../../shared/contact.ts';
import { companyContacts, moveContact } from '../../shared/people-routes.ts';

/** The contacts that are on the record already, while the list to pick from is open. */
export const _ecPickHave: Set<string> = new Set();
/** The number of the latest search: an answer to an earlier one comes too late. */
export let _ecPickSeq = 0;
export let _ecPickT: ReturnType<typeof setTimeout> | undefined;

const typingMs = 180;
const here = '✓ on here';
const free = '+ Add';

type Listed = Contact & { contactId?: string };
const idOf = ({ contactId, id }: Listed): string => contactId || id;

function pickRow(type: string, recordId: string, contact: Listed): Html | undefined {
  const id = idOf(contact);
  if (!id) return undefined;
  const { email = '', jobTitle, company, companyId, partnerId } = contact;
  const name = displayName('contact', contact) || id;
  const has = _ecPickHave.has(id);
  const state = html`<span${attributes({ class: has ? 'ec-pick-state ok' : 'ec-pick-state' })}>${has ? here : free}</span>`;
  const detail = [jobTitle, company, email].filter(Boolean).join(' · ');
  return row({
    title: name,
    detail: html`<span class="cut">${detail}</span>`,
    mark: avatar({ name }),
    actions: state,
    press: call('_ecPickLink', type, recordId, element),
    more: { 'data-cid': id, 'data-from': companyId || partnerId, 'data-name': name },
  });
}

/** The people of the account that a deal, or a record of a type of one's own, belongs to: mostly one of them is meant. */
async function nearest(type: string, recordId: string): Promise<Contact[]> {
  const page = on._entityDetailState;
  const companyId = type !== 'company' && page?.id === recordId ? firstText(page.record, 'companyId') : '';
  const answer = companyId ? await ask(companyContacts, { companyId }) : undefined;
  return answer?.ok ? answer.links.map(({ record }) => record as Contact) : [];
}

async function search(type: string, recordId: string, q: string, own: number): Promise<void> {
  const asked: ContactSearch = { page: 1, pageSize: 60, includePartner: 1, state: '', sort: 'name', q };
  const [answer, near] = await Promise.all([ask(contactSearch, asked), q ? [] : nearest(type, recordId)]);
  const place = document.getElementById('ecPickList');
  if (own !== _ecPickSeq || !place) return;
  const isNear = new Set(near.map(({ id }) => id));
  const others = 'contacts' in answer ? answer.contacts.filter((contact) => !isNear.has(idOf(contact))) : [];
  const rows = [...near, ...others].flatMap((contact) => pickRow(type, recordId, contact) ?? []);
  const none = q ? 'Nobody matches — add them below.' : 'No contacts yet — add one below.';
  place.innerHTML = (rows.length ? html`${rows}` : empty({ text: none })).text;
}

/** Lists the contacts that a query finds; typing is waited for, an empty query is not. */
export function _ecPickSearch(type: string, recordId: string, query: string): void {
  const q = query.trim();
  const own = ++_ecPickSeq;
  clearTimeout(_ecPickT);
  const run = (): void => void search(type, recordId, q, own);
  if (!q) return run();
  _ecPickT = setTimeout(run, typingMs);
}

/** A company's people belong to it; to other records they are linked, and keep their company. */
export async function putOnRecord(type: string, recordId: string, contactId: string): Promise<{ ok: true } | Refused> {
  if (type === 'company') {
    const answer = await ask(moveContact, { contactId, toCompanyId: recordId });
    return answer.ok ? answer : { ok: false, error: answer.error || 'could not move them here' };
  }
  if (!isTableName(type)) return { ok: false, error: `${type} is no record type` };
  return ask(linkRecords, { type, action: 'link', fromId: recordId, toId: contactId });
}

const busy = new WeakSet<Element>();

/** Whoever is put on a company leaves another, or a partner: that is told, and can be taken back. */
function offerWayBack({ cid = '', from, name = '' }: DOMStringMap): void {
  if (from)
    on.showToast({
      kind: 'success',
      title: `${name} was moved here`,
      duration: 8000,
      actionLabel: 'Undo',
      onclickJs: call('_ecPickBack', cid, from),
    });
}

export async function _ecPickBack(contactId: string, accountId: string): Promise<void> {
  const answer = await putOnRecord('company', accountId, contactId);
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not move them back', msg: answer.error });
  _ecPickHave.delete(contactId);
  const state = document.querySelector(`[data-cid="${CSS.escape(contactId)}"] .ec-pick-state`);
  if (state) Object.assign(state, { textContent: free, className: 'ec-pick-state' });
  await on._entityReloadRecord();
}

/** Puts the contact of a pressed row on the record; the list stays open for more. */
export async function _ecPickLink(type: string, recordId: string, pressed: Element): Promise<void> {
  const line = pressed.closest<HTMLElement>('[data-cid]');
  const id = line?.dataset['cid'];
  const state = line?.querySelector<HTMLElement>('.ec-pick-state');
  if (!line || !state || !id || _ecPickHave.has(id) || busy.has(line)) return;
  busy.add(line);
  state.textContent = 'Adding…';
  const answer = await putOnRecord(type, recordId, id);
  busy.delete(line);
  if (!answer.ok) {
    state.textContent = free;
    return void on.showToast({ kind: 'error', title: 'Could not add them', msg: answer.error });
  }
  _ecPickHave.add(id);
  state.textContent = '✓ added';
  state.classList.add('ok');
  if (type === 'company') offerWayBack(line.dataset);
  await on._entityReloadRecord();
}
