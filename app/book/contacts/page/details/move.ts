import { ask } from '#core/page/ask.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field } from '#core/page/kit/field.ts';
import { row } from '#core/page/kit/rows.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { tellWhile } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { accountTypes, recordSearch, type RecordHit } from '#book/search/shared/record-search.ts';
import { moveContact } from '../../shared/people-routes.ts';

/** The domain of the contact's mail and the company name it gives, while the dialog is open. */
export let _ctMoveDom = '';
export let _ctMoveBrand = '';

const dialogId = 'ctMove';
let moved = '';

function show(content: Html): void {
  const list = document.querySelector(`#${dialogId} .found`);
  if (list) list.innerHTML = content.text;
}

function hit({ id, name, sub, entityType, entityLabel }: RecordHit): Html {
  const detail = entityType === 'company' ? sub : [entityLabel, sub].filter(Boolean).join(' · ');
  return row({ title: html`<span class="cut">${name}</span>`, detail, press: call('_ctMoveDo', moved, id) });
}

/** A company made on the spot: one named by hand has no claim on the domain of the contact's mail. */
function newCompany(typed: string): Html {
  const byDomain = !typed || typed === _ctMoveBrand;
  const name = typed || _ctMoveBrand;
  const press = call('_ctMoveCreateFromDomain', moved, ...(byDomain ? ([] as const) : ([typed] as const)));
  return row({
    mark: icon('plus'),
    title: `Create “${name}”`,
    detail: byDomain && _ctMoveDom ? `With the website ${_ctMoveDom}` : 'A new company',
    press,
  });
}

/** `Marsvik Seafood` and `marsvikseafood` are one company. */
function squashed(name: string): string {
  return name.toLowerCase().replace(/[^\p{L}\d]/gu, '');
}

const companies = typedSearch(
  220,
  (q) => ask(recordSearch, { q, type: accountTypes }),
  (answer, text) => {
    const found = answer.ok ? answer.results : [];
    const isKnown = found.some(({ name }) => squashed(name) === squashed(text));
    show(html`${found.length ? found.map(hit) : empty({ text: 'No matching companies.' })}${!isKnown && newCompany(text.trim())}`);
  },
);

export function _ctMoveSearch(typed: string): void {
  companies.cancel();
  if (typed.trim().length >= 2) companies.search(typed);
  else show(_ctMoveBrand ? newCompany('') : empty({ text: 'Type at least 2 characters to search…' }));
}

/** Opens a search for the company that a contact is to be filed under; it begins with the one that their address names. */
export function _ctMoveOpen(contactId: string): void {
  const record = on._entityDetailState?.id === contactId ? on._entityDetailState.record : {};
  const domain = _domainFromEmail(firstText(record, 'email'));
  const isFiled = firstText(record, 'companyId', 'partnerId') !== '';
  const own = domain && !isFiled && !isFreeMail(domain) ? _domainBrand(domain) : undefined;
  moved = contactId;
  _ctMoveDom = own?.dom ?? '';
  _ctMoveBrand = own?.brand ?? '';
  const seed = isFiled ? '' : firstText(record, 'company') || _ctMoveBrand;
  const dialog = openDialog({
    id: dialogId,
    title: 'File under a company',
    width: 460,
    body: html`<p class="muted">The notes about this person move with them.</p>
      ${field({ label: 'Search companies', bare: true, type: 'search', value: seed, input: call('_ctMoveSearch', value), more: { autofocus: true, placeholder: 'Search companies…' } })}
      <div class="wide found" role="status"></div>`,
  });
  // What is typed takes the place of the name that was guessed.
  dialog.querySelector('input')?.select();
  _ctMoveSearch(seed);
}

/** Files a contact, and the notes about them, under a company. */
export async function _ctMoveDo(contactId: string, toCompanyId: string, fromDedup = false): Promise<void> {
  const answer = await tellWhile({ kind: 'info', title: 'Moving contact…' }, ask(moveContact, { contactId, toCompanyId }));
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not move contact' });
  document.querySelector<HTMLDialogElement>(`#${dialogId}`)?.close();
  if (fromDedup) on._roomCloseMini();
  const { company, notesMoved } = answer;
  const notes = notesMoved > 0 ? ` · ${counted(notesMoved, 'note')} moved` : '';
  on.showToast({ kind: 'success', title: `Moved to ${company.name || 'company'}${notes}` });
  await (fromDedup ? on._entityOpenContact(contactId) : on._entityReloadRecord());
}

/** Makes the company that the contact's address names, or one with a typed name, and files the contact there. */
export async function _ctMoveCreateFromDomain(contactId: string, typedName = ''): Promise<void> {
  const name = (typedName || _ctMoveBrand).trim();
  if (!name) return;
  const website = !typedName && _ctMoveDom ? `https://${_ctMoveDom}` : '';
  const answer = await ask(saveRecord, {
    type: 'company',
    record: { name, companyName: name, ...(website && { companyUrl: website, url: website, _namedBySite: true }) },
  });
  const id = answer.ok ? answer.id || answer.record?.id : '';
  if (!id)
    return void on.showToast({
      kind: 'error',
      title: 'Could not create the company',
      msg: (!answer.ok && answer.error) || 'create failed',
    });
  on.showToast({ kind: 'success', title: `Created ${name}`, ...(website && { msg: `Website set to ${_ctMoveDom}` }) });
  await _ctMoveDo(contactId, id);
}
