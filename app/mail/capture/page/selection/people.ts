/** From a mail to the people and accounts that it names. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { atWork } from '#core/page/at-work.ts';
import { setValue, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { _zvBareAddr } from '#mail/inbox/shared/turns/names.ts';
import { addPhone, type ContactMatch, contactLookup } from '../../shared/mail-clips.ts';
import { _phoneFromText, companyIn, personIn, phonesIn } from '../../shared/person-in-text.ts';
import { _evtCtxSelText, _selCtxAccount, pressedSpeaker } from './pressed.ts';

/** Opens an account's page; one without a record shows in the Deep Dive. */
export async function _inboxGoAccount(companyId: string): Promise<void> {
  const account = await on._resolveCompanyRef({ id: companyId });
  if (account) return on._openEntityPage('company', companyId, account);
  await on._ddOpenFor('company', companyId);
}

async function contactOf(email: string): Promise<ContactMatch | undefined> {
  const answer = await ask(contactLookup, { email });
  return answer.ok ? answer.matches[0] : undefined;
}

export async function _inboxGoContact(address: string): Promise<void> {
  const answer = await ask(contactLookup, { email: address });
  if (!answer.ok) return;
  const [match] = answer.matches;
  if (match) return on._openEntityPage('contact', match.id);
  const { leadId } = on._zvPeopleInfo[address.toLowerCase()] ?? {};
  if (leadId) return on._zvLeadOpen('lead', leadId);
  const msg = `${address} — add them from the People strip or thread bar.`;
  showToast({ kind: 'info', title: 'No contact record yet', msg });
}

/** Saves the selected number on the contact who sent the mail. */
export async function _inboxClipContactPhone(): Promise<void> {
  _zvCtxClose();
  const sender = _zvBareAddr(pressedSpeaker() || on._inboxCurMsgFrom);
  if (!sender) return void showToast({ kind: 'warning', title: 'No person on this email', msg: 'Open a message first.' });
  const phone = _phoneFromText(_evtCtxSelText);
  if (!phone) return void showToast({ kind: 'warning', title: 'No phone number found', msg: 'Highlight the number itself.' });
  const contact = await contactOf(sender);
  if (!contact) {
    const msg = `${sender} — add them from the People rail first, then save the phone.`;
    return void showToast({ kind: 'info', title: 'No contact record yet', msg });
  }
  const answer = await ask(addPhone, { entityType: 'contact', entityId: contact.id, phone });
  if (!answer.ok) showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  else if (answer.already) showToast({ kind: 'info', title: 'Already on the contact', msg: `${phone} was already there.` });
  else showToast({ kind: 'success', title: 'Contact updated', msg: `Phone saved as ${phone}.` });
  on._zvPeopleInfoAt[sender] = 0;
}

/** The numbers that the open window offers, and the account that they are offered for. */
export let _phCands: { display: string }[] = [];
export let _phCid = '';

interface FoundNumbers {
  numbers: readonly string[];
  /** Who wrote them, and the account that they may belong to. */
  from: string;
  companyId: string;
}
const ofSelection = (): FoundNumbers => ({
  numbers: phonesIn(_evtCtxSelText),
  from: pressedSpeaker(),
  companyId: _selCtxAccount()?.id ?? '',
});

/** Offers every number that was found, or else those of the selection, to the account and the sender, each as it may be corrected. */
export async function _phonesOpen({ numbers, from, companyId }: FoundNumbers = ofSelection()): Promise<void> {
  _zvCtxClose();
  _phCands = numbers.map((display) => ({ display }));
  _phCid = companyId;
  const sender = _zvBareAddr(from);
  const contact = sender ? await contactOf(sender) : undefined;
  const one = ({ display }: { display: string }, at: number): Html => html`<div class="phone-line">
    ${field({ label: 'Number', bare: true, value: display, more: { id: `phEdit_${at}` } })}
    ${_phCid && button({ label: 'To the account', small: true, kind: 'line', press: call('_phoneAdd', at, element) })}
    ${contact && button({ label: `To ${contact.name}`, small: true, kind: 'line', press: call('_phoneAddContact', at, contact.id, element) })}
  </div>`;
  const none =
    !_phCid && !contact && html`<p class="hint">File the mail under a company, or add its sender as a contact, to keep a number.</p>`;
  openDialog({ id: 'phoneOffers', title: 'Keep a phone number', width: 480, body: html`${_phCands.map(one)}${none}` });
}

async function addTo(entityType: 'company' | 'contact', entityId: string, index: number, pressed: HTMLButtonElement): Promise<void> {
  const phone = typed(`phEdit_${index}`) || _phCands[index]?.display;
  if (!phone || !entityId) return;
  const undo = atWork(pressed, 'Saving…');
  const answer = await ask(addPhone, { entityType, entityId, phone });
  if (!answer.ok) {
    undo();
    return void showToast({ kind: 'error', title: 'Could not save', msg: answer.error });
  }
  pressed.textContent = answer.already ? '✓ On file' : '✓ Saved';
  const [there, saved, now] =
    entityType === 'company' ? ['account', 'Phone saved', 'Account phone'] : ['contact', 'Phone saved to contact', 'Contact phone'];
  if (answer.already) showToast({ kind: 'info', title: `Already on the ${there}`, msg: `${phone} was already there.` });
  else showToast({ kind: 'success', title: saved, msg: `${now} is now ${answer.phone}.` });
  if (entityType === 'contact') for (const address of Object.keys(on._zvPeopleInfoAt)) delete on._zvPeopleInfoAt[address];
}

export function _phoneAdd(index: number, pressed: HTMLButtonElement): Promise<void> {
  return addTo('company', _phCid, index, pressed);
}
export function _phoneAddContact(index: number, contactId: string, pressed: HTMLButtonElement): Promise<void> {
  return addTo('contact', contactId, index, pressed);
}

/** Opens the form of a new contact, filled from the selection; the user saves it. */
export async function _zvCtxContactFromSel(): Promise<void> {
  _zvCtxClose();
  const { first, last, email, phone } = personIn(_evtCtxSelText);
  await on.openNewContactModal();
  for (const [name, text] of Object.entries({ First: first, Last: last, Email: email, Phone: phone })) setValue(`newContact${name}`, text);
  await on._newContactInfer();
}

/** Opens the form of a new company, filled from the selection; the user saves it. */
export async function _zvCtxAcctFromSel(): Promise<void> {
  _zvCtxClose();
  const { name, site } = companyIn(_evtCtxSelText);
  await on.openNewCompanyModal();
  setValue('newCoName', name);
  setValue('newCoUrl', site);
}

/** Moves a record to the side of work or of life, whatever else it shows of itself. */
export async function _zvMoveEntitySide(type: string, id: string, side: 'life' | 'work'): Promise<void> {
  const answer = await ask(saveFieldValue, { entityType: tableName(type), entityId: id, key: 'space', value: side });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not move it', msg: answer.error || 'save failed' });
  showToast({ kind: 'success', title: 'Moved', msg: `Now lives on the ${side} side.` });
  await on._openEntityPage(type, id);
}
