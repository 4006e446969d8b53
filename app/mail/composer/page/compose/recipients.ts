/** Who a mail is from and to: the From picker, suggestions while an address is typed, and the user's team. */
import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { select } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { _inboxAddrsIn } from '#mail/inbox/shared/turns/names.ts';
import { otherSenders } from '#mail/mailbox/shared/senders.ts';
import { orgRoster, type RosterPerson } from '#team/organization/shared/routes.ts';
import { announceInput, byId } from '../editor/dom.ts';
import { composer } from '../state.ts';
import { bring } from './arriving.ts';
import { signAgain } from './signature.ts';

/** The mailboxes that can send, the primary first. */
export function _mailFromOptions(): { email: string; label: string }[] {
  const config = on._zvCfgCache ?? {};
  const [primary] = config.sendsFrom ?? [];
  const others = otherSenders(config).map(({ email, name }) => ({ email, label: name ? `${name} — ${email}` : email }));
  return primary ? [{ email: primary, label: `${primary} (primary)` }, ...others] : [];
}

/** The mailbox that a mail begins with: an answer where the answered mail came in; a new one the mailbox chosen last, else one of the side in view. */
export function mailboxFor(answered?: InboxMessage): string {
  if (answered) return on._zvAnswersFrom([answered]);
  if (on._mailFromSel) return on._mailFromSel;
  const inView = (on._inboxAcct || on._modeAcctCsv()).toLowerCase().split(',');
  return _mailFromOptions().find(({ email }) => inView.includes(email.toLowerCase()))?.email ?? '';
}

/** Nothing while there is no choice. */
export function _mailFromPickerHtml(style = '', wanted: string = mailboxFor()): Html {
  const choices = _mailFromOptions().map(({ email, label }) => ({ value: email, label }));
  if (choices.length < 2) return html``;
  const more = { id: 'inbCmpFrom2', title: 'Which of your mailboxes to send from', style: style || undefined };
  const chosen = choices.find((choice) => choice.value.toLowerCase() === wanted.toLowerCase());
  return select({ label: 'From', choices, value: chosen?.value, change: call('_mailFromPicked', value), more });
}

export function _mailFromPicked(address: string): void {
  on._mailFromSel = address;
  refreshPeople();
  if (composer.writing) void bring(composer.writing.editor, signAgain(composer.writing, address));
}

function refreshPeople(): void {
  if (on._mailCtx) on._zvQuoteRefreshPeople(on._mailCtx.hash);
}

const popup = 'inbEmailACPop';
type Offered = Pick<Contact, 'email' | 'name' | 'company'>;
export let _inbACHits: Offered[] = [];
export let _inbACActive = 0;

/** Contacts first, those of the mail's account before all others; then leads, then the user's team. */
async function findPeople(q: string): Promise<Offered[]> {
  const account = composer.writing?.context.companyId;
  const [known, leads, team] = await Promise.all([
    ask(contactSearch, { q, page: 1, pageSize: 12, includePartner: 1, withEmail: 1, sort: 'name', account }),
    ask(recordSearch, { q, type: 'lead' }),
    _zvOrgPeople(),
  ]);
  const colleagues = team.filter(({ name, email, isSelf }) => !isSelf && holds(`${name} ${email}`, q.trim()));
  return [...('contacts' in known ? known.contacts : []), ...(leads.ok ? leads.results : []), ...colleagues];
}

function offer(people: Offered[]): void {
  _inbEmailACHide();
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement) || field.role !== 'combobox') return;
  const taken = new Set(_inboxAddrsIn(field.value));
  const isNew = ({ email }: Offered): boolean => Boolean(email) && taken.size < taken.add(email!.toLowerCase()).size;
  _inbACHits = people.filter(isNew).slice(0, 8);
  if (!_inbACHits.length) return;
  const row = ({ name, email, company }: Offered, at: number): Html => {
    const own = { id: `${popup}-${at}`, class: 'inbACRow', role: 'option', onclick: call('_inbEmailACPick', field.id, at) };
    return html`<div${attributes(own)}><span class="mid">${name}</span><span class="muted cut grow">${email}</span><span class="muted sm cut">${company}</span></div>`;
  };
  const list = { id: popup, class: 'pop offers', role: 'listbox', 'aria-label': 'People', onmousedown: call('_rteKeepFocus', event) };
  field.insertAdjacentHTML('afterend', html`<div${attributes(list)}>${_inbACHits.map(row)}</div>`.text);
  field.ariaExpanded = 'true';
  _inbEmailACPaintSel();
}

const suggestions = typedSearch(160, findPeople, offer);

/** The address that is being typed, behind the last comma or semicolon. */
const lastAddress = /[^,;]*$/;

/** After each change of a recipient field. */
export function _inbEmailAC(field: HTMLInputElement): void {
  if (field.id !== 'inbCmpBcc2') refreshPeople();
  const begun = lastAddress.exec(field.value)?.[0].trim() ?? '';
  // Enter must not take somebody who was offered for an earlier text.
  _inbEmailACHide();
  if (begun.length >= 2) suggestions.search(begun);
}

export function _inbEmailACHide(): void {
  suggestions.cancel();
  const field = byId(popup)?.previousElementSibling;
  field?.setAttribute('aria-expanded', 'false');
  field?.removeAttribute('aria-activedescendant');
  byId(popup)?.remove();
  _inbACHits = [];
  _inbACActive = 0;
}

export function _inbEmailACPaintSel(): void {
  const list = byId(popup);
  for (const [at, row] of [...(list?.children ?? [])].entries()) row.ariaSelected = String(at === _inbACActive);
  list?.children[_inbACActive]?.scrollIntoView({ block: 'nearest' });
  list?.previousElementSibling?.setAttribute('aria-activedescendant', `${popup}-${_inbACActive}`);
}

/** Ends the address that is being typed, ready for the next. */
export function _inbEmailACCommit(field: HTMLInputElement): void {
  const typed = field.value.trim().replace(/[,;]$/, '');
  field.value = typed && `${typed}, `;
  announceInput(field);
}

/** Whoever presses Enter on a name before anybody was offered gets the address of the one person who goes by it. */
async function commitName(field: HTMLInputElement): Promise<void> {
  const name = lastAddress.exec(field.value)?.[0].trim() ?? '';
  _inbEmailACCommit(field);
  if (name.length < 2 || name.includes('@')) return;
  const committed = field.value;
  const [address, ...others] = new Set((await findPeople(name)).flatMap(({ email }) => email || []));
  if (!address || others.length || !field.value.startsWith(committed)) return;
  field.value = `${committed.slice(0, -`${name}, `.length)}${address}, ${field.value.slice(committed.length)}`;
  announceInput(field);
}

export function _inbEmailACPick(fieldId: string, index: number): void {
  const [field, address] = [byId<HTMLInputElement>(fieldId), _inbACHits[index]?.email];
  if (!field || !address) return;
  field.value = field.value.replace(lastAddress, () => ` ${address}`);
  field.focus();
  _inbEmailACCommit(field);
}

export function _inbEmailACKey(press: KeyboardEvent, field: HTMLInputElement): void {
  const move = (step: number) => (): void => {
    _inbACActive = Math.max(0, Math.min(_inbACHits.length - 1, _inbACActive + step));
    _inbEmailACPaintSel();
  };
  const pick = (): void => _inbEmailACPick(field.id, _inbACActive);
  const keys: { [key: string]: () => void } = _inbACHits.length
    ? { ArrowDown: move(1), ArrowUp: move(-1), Enter: pick, Tab: pick, Escape: _inbEmailACHide }
    : { Enter: () => void commitName(field) };
  const act = keys[press.key];
  if (!act || press.ctrlKey || press.metaKey) return;
  press.preventDefault();
  act();
}

type Teammate = Pick<RosterPerson, 'email' | 'name' | 'role' | 'isSelf'>;
const rosterFreshMs = 5 * 60_000;
export let _zvOrgRoster: Teammate[] = [];
export let _zvOrgByEmail: { [address: string]: Teammate } = {};
export let _zvOrgRosterAt = 0;

/** The user's teammates. A failed read leaves the last ones, and is tried again at the next call. */
export async function _zvOrgPeople(force = false): Promise<Teammate[]> {
  if (!force && Date.now() - _zvOrgRosterAt < rosterFreshMs) return _zvOrgRoster;
  const answer = await ask(orgRoster, {});
  if (!('people' in answer)) return _zvOrgRoster;
  _zvOrgRoster = answer.people.flatMap(({ email, name, role, isSelf = false }) =>
    email?.trim() ? [{ email: email.trim().toLowerCase(), name: name?.trim() ?? '', role: role?.trim() ?? '', isSelf }] : [],
  );
  _zvOrgByEmail = Object.fromEntries(_zvOrgRoster.map((one) => [one.email, one]));
  _zvOrgRosterAt = Date.now();
  return _zvOrgRoster;
}
