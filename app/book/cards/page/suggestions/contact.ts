import { suggestAddresses } from '#book/contacts/shared/address-routes.ts';
import type { EmailCandidate } from '#book/contacts/shared/contact.ts';
import { updateContact } from '#book/contacts/shared/contact-routes.ts';
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, openFloat, radio } from '#core/page/kit.ts';
import { _coNameCanon } from '#book/companies/shared/company-name.ts';
import { accountTypes, recordSearch, type RecordHit } from '#book/search/shared/record-search.ts';

const popover = 'guessEmail';
const own = '__own__';
/** More than these are guesses that nobody would pick. */
const most = 5;

function choices(candidates: readonly EmailCandidate[], contactId: string): Html {
  const one = ({ address, label }: EmailCandidate, at: number): Html =>
    html`<div title="${label}">${radio({ label: address, name: popover, value: address, checked: at === 0 })}</div>`;
  return html`<h3>Likely addresses</h3>${candidates.map(one)}
    ${radio({ label: 'Another one', name: popover, value: own, checked: !candidates.length })}
    ${field({ label: 'Address', bare: true, type: 'email', more: { id: 'guessEmailOwn', placeholder: 'name@company.com' } })}
    <div class="acts">${button({ label: 'Save', small: true, kind: 'primary', press: call('_zvGuessEmailSave', contactId) })}</div>`;
}

/** Offers the addresses that a contact probably has; nothing is saved before the user says which. */
export async function _zvGuessEmail(contactId: string, anchor: Element): Promise<void> {
  const answer = await ask(suggestAddresses, { contactId });
  const candidates = answer.ok ? answer.candidates.filter(({ deliverable }) => deliverable !== 'bounced').slice(0, most) : [];
  const place = anchor.isConnected ? anchor : document.body;
  const offer = openFloat(place, { label: 'Likely addresses', content: choices(candidates, contactId) });
  offer.id = popover;
  // Whoever types an address means that one, not the guess that was ticked before.
  offer.querySelector('#guessEmailOwn')?.addEventListener('input', () => {
    const another = offer.querySelector<HTMLInputElement>(`input[value="${own}"]`);
    if (another) another.checked = true;
  });
}

/** The address that was picked, or the one that was typed. */
function picked(): string {
  const place = document.getElementById(popover);
  const choice = place?.querySelector<HTMLInputElement>('input:checked')?.value ?? '';
  return choice === own ? (place?.querySelector<HTMLInputElement>('#guessEmailOwn')?.value ?? '').trim().toLowerCase() : choice;
}

export async function _zvGuessEmailSave(contactId: string): Promise<void> {
  const email = picked();
  if (email.indexOf('@') < 1) return void on.showToast({ kind: 'warning', title: 'Pick or type an address first' });
  const answer = await ask(updateContact, { contactId, updates: { email, emailIsGuess: true, emailGuessed: true } });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not save', msg: answer.error || 'save failed' });
  document.getElementById(popover)?.hidePopover();
  on.showToast({ kind: 'success', title: 'Email saved', msg: `${email} — marked as guessed until a send confirms it.` });
  const record = on._entityDetailState?.record;
  if (record?.id === contactId) record['email'] = email;
  await on._entityDetailRefresh();
}

/** Links a contact to the account that its text names, where there is one. */
export async function _zvLinkCompanyFromText(contactId: string, companyName: string): Promise<void> {
  // "Harlow & Sons, Inc." may well be on file as Harlow and Sons.
  const q = _coNameCanon(companyName).replaceAll(' and ', ' ');
  const found = await ask(recordSearch, { q, type: accountTypes });
  if ('error' in found) return void on.showToast({ kind: 'error', title: 'Search failed', msg: found.error });
  const isNamed = ({ name, label }: RecordHit): boolean => _coNameCanon(name || label) === _coNameCanon(companyName);
  const hit = found.results.find(isNamed) ?? found.results.find(({ entityType }) => entityType === 'company');
  if (!hit) {
    on._edCoCreatePend = { name: companyName, contactId };
    return void on.showToast({
      kind: 'warning',
      title: 'No matching account',
      msg: `Create “${companyName}” from the Companies page, then link.`,
      actionLabel: 'Create and link it',
      onclickJs: call('_edCoCreateGo'),
      duration: 8000,
    });
  }
  const name = hit.name || hit.label;
  if (!(await on.showConfirm(`Link to existing account “${name}”?`, [], 'Link'))) return;
  const answer = await ask(updateContact, { contactId, updates: { companyId: hit.id, company: name } });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not link', msg: answer.error });
  on.showToast({ kind: 'success', title: 'Linked', msg: name });
  await on._entityReloadRecord();
}
