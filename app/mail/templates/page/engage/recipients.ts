/** The Engage dialog's recipients: chips, and people who are offered while one types. */
import { ask } from '#core/page/ask.ts';
import { needed, show } from '#core/page/form-lines.ts';
import { call, event, type Handlers, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { iconButton, pill } from '#core/page/kit.ts';
import { shownPanel } from '#core/page/panels.ts';
import { showToast } from '#core/page/toast.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { _emailHeaderAddrs, type HeaderAddress, isFullAddress, withoutAddress } from '#core/shared/header-addresses.ts';
import { holds } from '#core/shared/searched.ts';
import { recipientLine } from '#core/shared/typed-recipients.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { byId, setValue } from '../forms.ts';

export type Person = Handlers['_entityContactObjs'][string];

interface Hit {
  email: string;
  name: string;
  /** A job title, a role or a company. */
  sub: string;
  src: 'account' | 'org' | 'crm';
  contact?: Contact;
}

export let _engRecipientsEdit: string[] = [];
export let _engRecipHits: Hit[] = [];
export let _engRecipActive: number = -1;

const nobody: Person = { email: '', firstName: '', lastName: '', name: '', id: '', jobTitle: '', companyId: '', company: '', url: '' };
const fullName = ({ firstName, lastName }: Partial<Person>): string => [firstName, lastName].filter(Boolean).join(' ');
const nameOf = (person: Partial<Person> | undefined, email: string): string => person?.name || fullName(person ?? {}) || email;
const withAddress = (name: string, email: string): string => (name === email ? email : `${name} <${email}>`);

/** The record page on screen. The last one stays known on the pages that the user goes on to, and is nothing to the mails written there. */
export function pageInView(): Handlers['_entityDetailState'] {
  const page = on._entityDetailState;
  return page?.mountEl?.checkVisibility() === false ? null : page;
}

const divedCompany = (): string => {
  const { entityType, companyId = '' } = on._ddState;
  return shownPanel() === 'deepdive' && entityType === 'company' ? companyId : '';
};

/** Whom the user typed, pasted or found elsewhere: known here by name, but nobody of the account. */
const brought = new WeakSet<Person>();

/** Those of the record on screen, or of the company in the Deep Dive. */
function accountPeople(): Person[] {
  const [known, companyId] = [Object.values(on._entityContactObjs).filter((one) => !brought.has(one)), divedCompany()];
  const isLeft = on._entityDetailState && !pageInView();
  return isLeft ? known.filter((one) => companyId && one.companyId === companyId) : known;
}

export function _engRecipients(): string[] {
  return _engRecipientsEdit;
}

export function _engRecipHave(): Set<string> {
  return new Set(_engRecipientsEdit.map((email) => email.toLowerCase()));
}

export function setRecipients(emails: readonly string[]): void {
  const keys = emails.map((email) => email.toLowerCase());
  _engRecipientsEdit = emails.filter((_, at) => keys.indexOf(keys[at] ?? '') === at);
  _engRenderRecipientChips();
  on._engSchedulePreview();
}

export function _engRenderRecipientChips(): void {
  on._zvEngEnrollLabel(_engRecipientsEdit);
  const chip = (email: string): Html =>
    html`<span class="recipient-chip"><span class="cut">${withAddress(nameOf(on._entityContactObjs[email], email), email)}</span>
      ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_engRemoveRecipient', email) })}</span> `;
  const none = html`<span class="muted">No recipients yet — add one below</span>`;
  const place = byId('engRecipChips');
  if (place) place.innerHTML = html`${_engRecipientsEdit.length ? _engRecipientsEdit.map(chip) : none}`.text;
}

export function _engRemoveRecipient(email: string): void {
  setRecipients(_engRecipientsEdit.filter((one) => one !== email));
}

function add(person: Partial<Person> & { email: string }): void {
  const added = { ...nobody, ...person };
  brought.add(added);
  on._entityContactObjs[person.email] ??= added;
  setValue('engRecipAdd');
  setRecipients([..._engRecipientsEdit, person.email]);
}

/** One address as it was typed, or those of a pasted line or column such as "Ann Lee <ann@…>, bo@…"; none when a part of it is no address. */
function addressesIn(line: string): HeaderAddress[] {
  if (isFullAddress(line)) return [{ email: line, name: '' }];
  const apart = recipientLine(line);
  if (withoutAddress(apart).length) return [];
  const [people, each] = [_emailHeaderAddrs(line), _emailHeaderAddrs(apart)];
  // Taken apart, "Ann Lee ann@…" loses its name.
  return each.length > people.length ? each : people;
}

export function _engAddRecipient(): void {
  const line = needed('engRecipAdd');
  if (!line) return;
  const people = addressesIn(line);
  if (!people.length) return void showToast({ kind: 'error', title: 'Enter a valid email address' });
  for (const { email, name } of people) add({ email, name: name || email, firstName: firstNameOf(name) });
  _engRecipHide();
}

/** The account's people, then, once something is typed, the user's team. */
export function _engRecipLocal(query: string): Hit[] {
  const taken = _engRecipHave();
  const fits = ({ name, email }: Hit): boolean => !taken.has(email.toLowerCase()) && holds(`${name} ${email}`, query);
  const account = accountPeople()
    .filter(({ email }) => email)
    .map((one): Hit => ({ email: one.email, name: nameOf(one, one.email), sub: one.jobTitle || one.company, src: 'account' }))
    .filter(fits)
    .toSorted((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }));
  for (const { email } of account) taken.add(email.toLowerCase());
  const team = query ? on._zvOrgRoster.filter(({ isSelf }) => !isSelf) : [];
  return [...account, ...team.map(({ email, name, role }): Hit => ({ email, name: name || email, sub: role, src: 'org' })).filter(fits)];
}

async function findOthers(q: string): Promise<Contact[]> {
  const answer = await ask(contactSearch, { page: 1, pageSize: 30, includePartner: 1, withEmail: 1, state: '', sort: 'name', q });
  return 'contacts' in answer ? answer.contacts : [];
}

const localHits = (query: string): Hit[] => _engRecipLocal(query).slice(0, 8);

const others = typedSearch(160, findOthers, (contacts, query) => {
  const local = localHits(query);
  const taken = new Set([..._engRecipHave(), ...local.map(({ email }) => email.toLowerCase())]);
  const hits = contacts.flatMap((contact): Hit[] => {
    const { email = '', name, jobTitle, title, company } = contact;
    if (!email || taken.has(email.toLowerCase())) return [];
    taken.add(email.toLowerCase());
    return [{ email, name: fullName(contact) || name || email, sub: jobTitle || title || company || '', src: 'crm', contact }];
  });
  const marked = _engRecipHits[_engRecipActive]?.email;
  _engRecipPaint([...local, ...hits.slice(0, 14)], query);
  // Enter takes whom the user went to, also when the others arrive in between.
  const at = _engRecipHits.findIndex(({ email }) => email === marked);
  if (at > 0) _engRecipHover(at);
});

export function _engRecipLookup(text: string): void {
  if (!byId('engRecipDD')) return;
  const [person, another] = addressesIn(text.trim());
  // Enter takes a pasted line of several people as it is.
  if (another) return _engRecipHide();
  const query = (person?.email ?? text.trim()).toLowerCase();
  _engRecipPaint(localHits(query), query);
  if (query.length < 2) others.cancel();
  else others.search(query);
}

function noHits(query: string): Html {
  if (isFullAddress(query)) return html`<span>Not a contact yet — press Enter to add <b>${query}</b> anyway.</span>`;
  return html`${query ? 'No contact matches that.' : 'No other contacts on this account — type a name or an address.'}`;
}

export function _engRecipPaint(found: Hit[], query: string): void {
  const list = byId('engRecipDD');
  if (!list) return;
  // Who types "ann@…" in full doesn't mean Joann.
  _engRecipHits = isFullAddress(query) ? found.filter(({ email }) => email.toLowerCase().startsWith(query)) : found;
  const hits = _engRecipHits;
  const badges = { account: 'on account', org: 'your team', crm: '' };
  const hitRow = ({ name, email, sub, src }: Hit, at: number): Html => {
    const own = {
      class: 'engRecipHit',
      role: 'option',
      onmousedown: call('_engRecipPick', at, event),
      onmouseenter: call('_engRecipHover', at),
    };
    return html`<div id="engRecipHit${at}"${attributes(own)}><span class="cut grow">${withAddress(name, email)}</span><span class="muted sm cut">${sub}</span>${badges[src] && pill(badges[src], 'muted')}</div>`;
  };
  list.innerHTML = html`${hits.length ? hits.map(hitRow) : html`<div class="muted">${noHits(query)}</div>`}`.text;
  list.hidden = false;
  byId('engRecipAdd')?.setAttribute('aria-expanded', 'true');
  _engRecipHover(hits.length ? 0 : -1);
}

export function _engRecipHide(): void {
  others.cancel();
  show('engRecipDD', false);
  byId('engRecipAdd')?.setAttribute('aria-expanded', 'false');
}

export function _engRecipHighlight(): void {
  for (const [at, row] of document.querySelectorAll('.engRecipHit').entries()) row.ariaSelected = String(at === _engRecipActive);
  const active = byId(`engRecipHit${_engRecipActive}`);
  active?.scrollIntoView({ block: 'nearest' });
  byId('engRecipAdd')?.setAttribute('aria-activedescendant', active?.id ?? '');
}

export function _engRecipHover(index: number): void {
  _engRecipActive = index;
  _engRecipHighlight();
}

export function _engRecipPick(index: number, press?: Event): void {
  press?.preventDefault();
  const hit = _engRecipHits[index];
  if (!hit) return;
  const { email, name, sub, contact } = hit;
  const { id = '', companyId = '', jobTitle, title = '' } = contact ?? { title: sub };
  // With the contact's id, follow-ups can be scheduled for them too.
  add({ email, name, firstName: firstNameOf(name), jobTitle: jobTitle || title, id, companyId });
  byId('engRecipAdd')?.focus();
  _engRecipLookup('');
}

export function _engRecipKey(press: KeyboardEvent): void {
  const isShown = byId('engRecipDD')?.hidden === false;
  const isOpen = isShown && _engRecipHits.length > 0;
  const step = { ArrowDown: 1, ArrowUp: -1 }[press.key];
  if (step && isOpen) _engRecipHover(Math.max(0, Math.min(_engRecipHits.length - 1, _engRecipActive + step)));
  else if (press.key === 'Escape' && isShown) _engRecipHide();
  else if (press.key !== 'Enter') return;
  else if (isOpen) _engRecipPick(_engRecipActive);
  else _engAddRecipient();
  press.preventDefault();
}

/** Learns the account's people where no card has told of them. */
export async function _engRecipPrime(): Promise<void> {
  void on._zvOrgPeople();
  const page = pageInView();
  const companyId = page?.type === 'company' ? page.id : divedCompany();
  if (accountPeople().length || !companyId) return;
  const answer = await ask(companyContacts, { companyId });
  for (const { record, name, entityId } of answer.ok ? answer.links : []) {
    const { firstName = '', lastName = '', jobTitle, title = '', company = '' } = record;
    const email = record.email?.trim();
    const known = { firstName, lastName, company, name: name || record.name || '', jobTitle: jobTitle || title };
    if (email)
      on._entityContactObjs[email] ??= { ...nobody, ...known, email, id: record.id || entityId, companyId: record.companyId || companyId };
  }
}

export async function _engRecipFocus(field: HTMLInputElement): Promise<void> {
  await _engRecipPrime();
  if (document.activeElement === field) _engRecipLookup(field.value);
}
