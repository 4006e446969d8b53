import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, openDialog, pill, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { typedAddress } from '#core/shared/typed-recipients.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { contactAddress, type Deliverable, suggestAddresses } from '../../shared/address-routes.ts';
import { allAddresses, type Contact, type EmailCandidate } from '../../shared/contact.ts';

const dialogId = 'contactEmails';

/** The addresses on file, the one in use first and those that bounced last. */
export function addressesOf(contact: Pick<Contact, 'email' | 'altEmail' | 'emailCandidates'>): EmailCandidate[] {
  const own = contact.email?.trim().toLowerCase();
  const place = ({ address, deliverable }: EmailCandidate): number => (deliverable === 'bounced' ? 2 : Number(address !== own));
  return allAddresses(contact).toSorted((a, b) => place(a) - place(b));
}

function addressRow(contactId: string, own: string, { address, label, deliverable }: EmailCandidate): Html {
  const bounced = deliverable === 'bounced';
  const inUse = address === own;
  const mark = bounced ? 'unknown' : 'bounced';
  return row({
    title: html`<span class="${bounced ? 'cut late' : 'cut'}">${address}</span>`,
    detail: html`${inUse && pill('In use', 'green')}${bounced ? 'Mail to it came back' : label || 'Added by hand'}`,
    actions: html`${!inUse && !bounced && button({ label: 'Use it', small: true, press: call('_contactEmailMark', contactId, address, 'makePrimary') })}
      ${button({ label: bounced ? 'It works again' : 'Undeliverable', small: true, kind: 'quiet', press: call('_contactEmailMark', contactId, address, mark) })}`,
  });
}

/** Draws the manager from what the server has on file. */
export async function _contactEmailsRender(contactId: string): Promise<void> {
  const answer = await ask(oneRecord, { type: 'contact', id: contactId });
  const place = document.querySelector(`#${dialogId} .address-list`);
  if (!place) return;
  if (!answer.ok)
    return void (place.innerHTML = empty({
      text: answer.error,
      action: tryAgain(call('_contactEmailsRender', contactId)),
      alert: true,
    }).text);
  const contact = answer.record as Contact;
  const all = addressesOf(contact);
  const own = String(contact.email ?? '')
    .trim()
    .toLowerCase();
  place.innerHTML = (
    all.length ? html`${all.map((one) => addressRow(contactId, own, one))}` : empty({ text: 'No address on file yet.' })
  ).text;
}

export function _contactEmailsClose(): void {
  document.querySelector<HTMLDialogElement>(`#${dialogId}`)?.close();
}

/** Opens the addresses of a contact: which one is in use, which came back, and new ones. */
export async function _contactEmailsModal(contactId: string): Promise<void> {
  _contactEmailsClose();
  const add = button({ label: 'Add', small: true, press: call('_contactEmailAdd', contactId) });
  openDialog({
    id: dialogId,
    title: 'Email addresses',
    width: 520,
    body: html`<div class="address-list wide">${waitingRows({ title: 'Loading…', rows: 2 })}</div>${field({ label: 'New address', type: 'email', end: add, more: { id: 'contactEmailNew' } })}`,
    actions: [
      button({ label: 'Suggest addresses', icon: 'sparkle', press: call('_contactEmailGenerate', contactId) }),
      button({ label: 'Done', kind: 'primary', press: call('_dialogClose', element) }),
    ],
    closed: () => void on._entityReloadRecord(),
  });
  await _contactEmailsRender(contactId);
}

export async function _contactEmailAdd(contactId: string): Promise<void> {
  const typed = document.querySelector<HTMLInputElement>('#contactEmailNew');
  const address = typedAddress(typed?.value ?? '').toLowerCase();
  if (!isFullAddress(address)) {
    return void on.showToast({ kind: 'warning', title: 'Enter a full email address', msg: 'For example dana@marsvik.example' });
  }
  const answer = await ask(contactAddress, { contactId, address, add: true });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not add the address' });
  if (typed) typed.value = '';
  await _contactEmailsRender(contactId);
}

/** Makes an address the one in use, or notes whether mail reaches it. */
export async function _contactEmailMark(contactId: string, address: string, mode: 'makePrimary' | Deliverable): Promise<void> {
  await ask(contactAddress, { contactId, address, ...(mode === 'makePrimary' ? { makePrimary: true } : { deliverable: mode }) });
  await _contactEmailsRender(contactId);
}

/** Puts on file what the address would be by the way the account writes its own. */
export async function _contactEmailGenerate(contactId: string): Promise<void> {
  const answer = await ask(suggestAddresses, { contactId, store: true });
  if (!answer.ok) on.showToast({ kind: 'error', title: answer.error || 'Could not generate emails' });
  await _contactEmailsRender(contactId);
}
