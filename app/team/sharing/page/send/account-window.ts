// The window that makes a shared account: what goes along, to whom, and with which words.
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, checked, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import {
  avatar,
  button,
  checkbox,
  empty,
  field,
  iconButton,
  logoTile,
  onPressBeside,
  row,
  sectionHead,
  select,
  textArea,
} from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped, showConfirm } from '#core/page/questions.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { route, type Route } from '#core/shared/route.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { companyContacts as accountPeople } from '#book/contacts/shared/people-routes.ts';
import { dealPeople } from '#book/deals/shared/deal-routes.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import {
  createRoom,
  previewShare,
  sharedRooms,
  type PreviewSections,
  type Recipient,
  type SharedRoom,
  type ShareRequest,
} from '../../shared/share-routes.ts';
import { box, closeDialog, contactIdOf, contactName, say, showDialog, tellIn, tellUndelivered, typedIn } from '../pieces.ts';
import { _shareRoomWho } from './item.ts';

interface WindowState {
  rootType: string;
  rootId: string;
  rootName: string;
  companyContacts: Contact[];
  includeIds: string[];
  readonly recipientIds: string[];
  recipients: Recipient[];
  partnerCompanyId: string;
  partnerRef: string;
}
interface InviteTemplate {
  label: string;
  body: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _shareModalState: WindowState;
    _inviteTplCache: InviteTemplate[] | null;
  }
}
Object.assign(on, { _shareModalState: null, _inviteTplCache: null });

const messageTemplates: Route<{ category: string }, { ok: true; templates: InviteTemplate[] }> = route('GET', '/api/message-templates');
const builtInTemplates: InviteTemplate[] = [
  { label: 'A teammate', body: 'I have shared {{account}} with you, so that we both see its people, its notes and what happens next.' },
  {
    label: 'A partner',
    body: 'Let’s work {{account}} together. Whatever either of us adds to the shared account, the other sees at once.',
  },
  { label: 'A handover', body: 'I am handing {{account}} over to you. Accept it with your own copy, and ask me anything in its chat.' },
];
const previewHeadings: Record<keyof PreviewSections, string> = {
  context: 'Context — related context (read-only reference)',
  shared: 'Shared — you collaborate on this',
  provisioned: 'Foundation — set up on their instance (becomes theirs)',
};

function _inviteTemplates(name: string): (InviteTemplate & { key: string })[] {
  const filled = (body: string): string => body.replace(/\{\{?\s*(?:account|company)(?:name)?\s*\}\}?/gi, () => name || 'this account');
  return (on._inviteTplCache ?? builtInTemplates).map(({ label, body }, at) => ({ key: `t${at}`, label, body: filled(body) }));
}

function _shareTemplateOptions(name: string): Html {
  return html`<option value="">Start from a template…</option>${_inviteTemplates(name).map(({ key, label }) => html`<option value="${key}">${label}</option>`)}`;
}

function _shareModalChosenRecipHtml(): Html {
  const chosen = on._shareModalState.recipients.map(({ id, label, name, email, invite }) =>
    row({
      mark: avatar({ name: name || email }),
      title: label,
      detail: invite ? 'Gets an invitation by email' : email,
      actions: iconButton({ label: `Remove ${label}`, icon: 'close', small: true, press: call('_shareModalRemoveRecip', id) }),
    }),
  );
  return html`${chosen}`;
}

/** Draws what follows from the state; what is typed stays. */
export function _shareModalRender(): void {
  const { rootId, rootName, companyContacts, includeIds } = on._shareModalState;
  const ticks = companyContacts.map((contact) => {
    const [id, name] = [contactIdOf(contact), contactName(contact)];
    const label = name + phrase(' · ', contact.email !== name && contact.email);
    return checkbox({ label, checked: includeIds.includes(id), change: call('_shareModalInclude', id, checked) });
  });
  const none = rootId ? 'No contacts found for this account.' : 'Pick the account first.';
  drawInto('smTitle', html`Share ${rootName || 'an account'}`);
  drawInto('smIncludeList', ticks.length ? html`${ticks}` : html`<p class="muted">${none}</p>`);
  drawInto('smRecipChosen', _shareModalChosenRecipHtml());
  drawInto('smTemplate', _shareTemplateOptions(rootName));
}

function windowHtml(hasRecord: boolean): Html {
  const search = html`${field({ label: 'Account', input: call('_shareModalSearchCompanies'), more: { id: 'smCompanySearch', placeholder: 'Find a company…', 'data-enter': '' } })}<div id="smCompanyResults"></div>`;
  const invites = { 'data-enter': '#smInviteAdd' };
  return html`<div id="shareAccountBox">${!hasRecord && search}
    ${sectionHead({ title: 'Contacts that go along' })}<div id="smIncludeList" class="share-ticks"></div>
    ${sectionHead({ title: 'Share with' })}<div id="smAlready"></div><div id="smRecipChosen"></div>
    ${field({ label: 'On file', input: call('_shareModalSearchPeople'), more: { id: 'smRecipSearch', placeholder: 'Find a person…', 'data-enter': '' } })}<div id="smRecipResults"></div>
    ${field({ label: 'Or invite', more: { id: 'smInviteName', placeholder: 'Their name', ...invites } })}
    ${field({ label: 'Their email', type: 'email', more: { id: 'smInviteEmail', ...invites }, end: button({ label: 'Add', small: true, kind: 'line', press: call('_shareModalAddInvite'), more: { id: 'smInviteAdd' } }) })}
    ${sectionHead({ title: 'Message' })}
    ${select({ label: 'Template', choices: [], change: call('_shareApplyTemplate'), more: { id: 'smTemplate' } })}
    ${textArea({ label: 'Message', bare: true, rows: 3, more: { id: 'smMessage', placeholder: 'A few words for them' } })}
    <div id="smPreview"></div><p id="smMsg" class="share-status" role="status"></p></div>`;
}

export async function openShareAccountModal(rootType = '', rootId = '', rootName = ''): Promise<void> {
  on._shareModalState = {
    rootType: rootType || 'company',
    rootId,
    rootName,
    companyContacts: [],
    includeIds: [],
    recipients: [],
    get recipientIds() {
      return this.recipients.map(({ id }: Recipient) => id);
    },
    partnerCompanyId: '',
    partnerRef: '',
  };
  const actions = button({ label: 'Preview', icon: 'eye', press: call('_shareModalPreview') });
  const options = {
    id: 'shareAccountOverlay',
    titleId: 'smTitle',
    title: 'Share an account',
    width: 560,
    body: windowHtml(Boolean(rootId)),
    actions,
  };
  const dialog = showDialog(options, { label: 'Share', press: call('_shareModalCreate', element) });
  const isTyped = (): boolean => Boolean(typedIn('smMessage')) || on._shareModalState.recipients.length > 0;
  keepsTyped(dialog, isTyped);
  onPressBeside(dialog, () => closeOrAsk(dialog, isTyped()));
  _shareModalRender();
  await Promise.all([_shareInviteLoadOwnerTemplates(), _shareModalLoadContacts()]);
}

export function _shareModalClose(): void {
  closeDialog('shareAccountOverlay');
}

export async function _shareInviteLoadOwnerTemplates(): Promise<void> {
  const answer = await ask(messageTemplates, { category: 'invite' });
  if (!answer.ok || !answer.templates?.length) return;
  on._inviteTplCache = answer.templates;
  drawInto('smTemplate', _shareTemplateOptions(on._shareModalState.rootName));
}

export async function _shareApplyTemplate(): Promise<void> {
  const [picker, message] = [box('smTemplate'), box('smMessage')];
  if (!picker || !message) return;
  const picked = _inviteTemplates(on._shareModalState.rootName).find(({ key }) => key === picker.value);
  picker.value = '';
  if (picked && (!message.value.trim() || (await showConfirm('Replace the current message with this template?', [], 'Replace'))))
    message.value = picked.body;
}

/** Draws what a search field finds. A failed search, and an answer to words that were typed over, change nothing. */
export async function searchInto(fieldId: string, resultsId: string, find: (q: string) => Promise<Html | undefined>): Promise<void> {
  const q = typedIn(fieldId);
  const found = q.length < 2 ? '' : await find(q);
  if (found !== undefined && typedIn(fieldId) === q) drawInto(resultsId, found);
}

export function _shareModalSearchCompanies(): Promise<void> {
  // Whoever types another name no longer means the account that they picked.
  if (typedIn('smCompanySearch') !== on._shareModalState.rootName) pick('', '');
  return searchInto('smCompanySearch', 'smCompanyResults', async (q) => {
    const answer = await ask(recordSearch, { q, type: 'company' });
    if (!answer.ok) return undefined;
    const hits = answer.results.filter(({ entityType }) => entityType === 'company');
    const rows = hits.map(({ id, name, sub }) =>
      row({ mark: logoTile({ name }), title: name, detail: sub, press: call('_shareModalPickCompany', id, name) }),
    );
    return rows.length ? html`${rows}` : empty({ text: 'No companies found.' });
  });
}

function pick(rootId: string, rootName: string): void {
  if (on._shareModalState.rootId === rootId) return;
  Object.assign(on._shareModalState, { rootId, rootName, companyContacts: [], includeIds: [] });
  tellIn('smMsg', '');
  drawInto('smAlready', '');
  _shareModalRender();
}

export function _shareModalPickCompany(rootId: string, rootName: string): Promise<void> {
  pick(rootId, rootName);
  Object.assign(box('smCompanySearch') ?? {}, { value: rootName });
  drawInto('smCompanyResults', '');
  return _shareModalLoadContacts();
}

/**
 * Those that the account's own page shows: "Marsvik" may be what a person of Marsvik Inc. has on file. Of whoever only names it,
 * those of another account that goes by the name are none of its people.
 */
async function contactsOfAccount(id: string, name: string): Promise<Contact[]> {
  const [own, named] = await Promise.all([
    ask(accountPeople, { companyId: id, name }),
    ask(contactSearch, { page: 1, pageSize: 500, includePartner: 1, q: name, state: '', sort: 'name' }),
  ]);
  const isThere = ({ companyId, partnerId, company }: Contact): boolean =>
    companyId || partnerId ? [companyId, partnerId].includes(id) : name !== '' && company?.toLowerCase() === name.toLowerCase();
  const people = 'contacts' in named ? named.contacts.filter(isThere) : [];
  const others = own.ok ? own.links.map(({ record }) => record) : [];
  const known = new Set(people.map(contactIdOf));
  return [...people, ...others.filter((contact) => !known.has(contactIdOf(contact)))];
}

async function contactsOfDeal(id: string): Promise<Contact[]> {
  const answer = await ask(dealPeople, { id });
  const people = answer.ok ? answer.people : [];
  return Promise.all(people.map(({ contactId }) => on._fetchEntityRecord('contact', contactId)));
}

/** Those who can go along with a record that is shared. */
export function contactsOf(type: string, id: string, name: string): Promise<Contact[]> {
  return type === 'opportunity' ? contactsOfDeal(id) : contactsOfAccount(id, name);
}

/** Whether a new share of the account goes into this room. */
function isJoined({ rootOriginId, rootType, mine, draft, partnerCompanyId, collaborators }: SharedRoom, state: WindowState): boolean {
  const isSame = rootOriginId === state.rootId && rootType === state.rootType && (partnerCompanyId ?? '') === state.partnerCompanyId;
  return isSame && mine !== false && !draft && Boolean(collaborators?.length);
}

export async function _shareModalLoadContacts(): Promise<void> {
  const state = on._shareModalState;
  const { rootType, rootId, rootName } = state;
  if (!rootId) return;
  const [companyContacts, read] = await Promise.all([contactsOf(rootType, rootId, rootName), ask(sharedRooms, {})]);
  if (state !== on._shareModalState || state.rootId !== rootId) return;
  const shared = read.ok ? read.rooms.findLast((room) => isJoined(room, state)) : undefined;
  const joins = 'Whoever you add joins them, and sees all that is in the shared account: notes and documents too.';
  drawInto('smAlready', shared ? html`<p class="hint">${_shareRoomWho(shared)} already. ${joins}</p>` : '');
  Object.assign(state, { companyContacts, includeIds: companyContacts.map(contactIdOf) });
  _shareModalRender();
}

export function _shareModalInclude(id: string, isTicked: boolean): void {
  const state = on._shareModalState;
  state.includeIds = [...state.includeIds.filter((one) => one !== id), ...(isTicked ? [id] : [])];
}

/** The people on file whom some words find, partners' among them, as rows to press. */
export async function peopleRows(q: string, press: (contact: Contact) => ReturnType<typeof call>): Promise<Html | undefined> {
  const answer = await ask(contactSearch, { page: 1, pageSize: 20, includePartner: 1, q, state: '', sort: 'name' });
  if (!('contacts' in answer)) return undefined;
  const rows = answer.contacts.map((contact) =>
    row({ mark: avatar({ name: contactName(contact) }), title: contactName(contact), detail: contact.email ?? '', press: press(contact) }),
  );
  return rows.length ? html`${rows}` : empty({ text: 'Nobody found.' });
}

export function _shareModalSearchPeople(): Promise<void> {
  return searchInto('smRecipSearch', 'smRecipResults', (q) =>
    peopleRows(q, (contact) => call('_shareModalAddRecip', contactIdOf(contact), contactName(contact), contact.email ?? '')),
  );
}

function choose(recipient: Recipient, ...emptied: string[]): void {
  const { recipients, recipientIds } = on._shareModalState;
  if (!recipientIds.includes(recipient.id)) recipients.push(recipient);
  for (const id of emptied) Object.assign(box(id) ?? {}, { value: '' });
  tellIn('smMsg', '');
  drawInto('smRecipChosen', _shareModalChosenRecipHtml());
}

export function _shareModalAddRecip(id: string, name: string, email: string): void {
  if (!email) return tellIn('smMsg', `${name} has no email address to share with.`, 'late');
  drawInto('smRecipResults', '');
  choose({ id, label: name, name, email, invite: false }, 'smRecipSearch');
  box('smRecipSearch')?.focus();
}

/** False when the address is none. Mail programs copy it with the name, as in `Ben Smith <ben@harbor.example>`, or several at once. */
export function _shareModalAddInvite(): boolean {
  const typed = { name: typedIn('smInviteName'), email: typedIn('smInviteEmail') };
  const copied = /[<,;]/.test(typed.email) ? _emailHeaderAddrs(typed.email) : [];
  if (typed.email.indexOf('@') < 1 || !typed.email.includes('.')) {
    tellIn('smMsg', 'Enter a valid email to invite.', 'late');
    box('smInviteEmail')?.focus();
    return false;
  }
  for (const person of copied.length ? copied : [typed]) {
    const [name, email] = [(copied.length < 2 && typed.name) || person.name, person.email];
    const label = name ? `${name} <${email}>` : email;
    choose({ id: `invite:${email.toLowerCase()}`, label, email, name, invite: true }, 'smInviteName', 'smInviteEmail');
  }
  return true;
}

export function _shareModalRemoveRecip(id: string): void {
  on._shareModalState.recipients = on._shareModalState.recipients.filter((recipient) => recipient.id !== id);
  drawInto('smRecipChosen', _shareModalChosenRecipHtml());
}

export function _shareModalBody(): ShareRequest {
  const { rootType, rootId, includeIds, recipientIds, recipients, partnerCompanyId, partnerRef } = on._shareModalState;
  return {
    rootType,
    rootId,
    includeContactIds: includeIds,
    recipientContactIds: recipientIds,
    recipientMeta: recipients,
    message: typedIn('smMessage'),
    partnerCompanyId: partnerCompanyId || null,
    partnerRef: partnerRef || null,
  };
}

/** An address that was typed and not added yet is meant too; false when it is none. */
const takesTyped = (): boolean => !typedIn('smInviteEmail') || _shareModalAddInvite();

export async function _shareModalPreview(): Promise<void> {
  if (!takesTyped()) return;
  drawInto('smPreview', html`<p class="share-status muted">Building preview…</p>`);
  const answer = await ask(previewShare, _shareModalBody());
  if (!answer.ok) return drawInto('smPreview', html`<p class="share-status late">${answer.error || 'Preview failed.'}</p>`);
  const parts = Object.entries(previewHeadings).map(([level, title]) => {
    const lines = answer.sections[level as keyof PreviewSections].map(
      ({ entityType, label }) => html`<p><span class="muted">${singularLabel(entityType, on._edtDef(entityType))}</span> ${label}</p>`,
    );
    return html`${sectionHead({ title })}<div class="share-ticks">${lines.length ? lines : html`<p class="muted">None</p>`}</div>`;
  });
  drawInto('smPreview', html`${parts}${answer.warnings.map((warning) => html`<p class="share-status soon">${warning}</p>`)}`);
  document.getElementById('smPreview')?.scrollIntoView({ block: 'nearest' });
}

export async function _shareModalCreate(pressed: HTMLButtonElement): Promise<void> {
  if (!takesTyped()) return;
  const state = on._shareModalState;
  pressed.disabled = true;
  tellIn('smMsg', 'Sharing…');
  const answer = await ask(createRoom, { ..._shareModalBody(), draft: false });
  pressed.disabled = false;
  if (!answer.ok) return pressed.isConnected ? tellIn('smMsg', answer.error, 'late') : say('error', 'Share failed', answer.error);
  if (state === on._shareModalState) _shareModalClose();
  if (answer.sentTo) say('success', 'Shared', `${state.rootName} went to ${counted(answer.sentTo, 'person', 'people')}.`);
  tellUndelivered(answer);
  if (answer.unreachable.length) say('warning', 'Not everybody gets it', answer.unreachable.join(' '));
  await on._saOpenRoom(answer.roomId);
}
