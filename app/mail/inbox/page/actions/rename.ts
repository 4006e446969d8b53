/** A label belongs to a mail domain, so one rename relabels all its mail. Among people a bucket is a contact, which is renamed itself. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { updateContact } from '#book/contacts/shared/contact-routes.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import { renameLabel } from '../../shared/routes.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { openAccount } from '../conversation/context.ts';
import { _zvEnrichPeople } from '../conversation/people.ts';
import { domainOfBucket } from '../lists/buckets.ts';
import { labelOf } from '../lists/loaded.ts';
import { inbox } from '../state.ts';
import { closePopover, isTicked, nameForm, openPopover, typedIn } from './popover.ts';

const popId = 'zvLblPop';
/** The account that the open popover may rename. */
let _zvLblRenCid = '';

function open(label: string, content: Html): void {
  openPopover(popId, { clientX: innerWidth / 2 - 165, clientY: innerHeight * 0.32 }, label, content);
}

export function _inboxRenameBucket(key: string, name: string): void {
  if (inbox._inboxBox === 'people' && !key.startsWith('em:')) return _inboxRenameContact(key, name);
  if (!key.startsWith('em:')) return _inboxRenameLabel(domainOfBucket(key), name, key);
  // The label is the firm's, and may rename its account: it never starts as the name of one who writes from there.
  const domain = domainOf(key.slice('em:'.length));
  _inboxRenameLabel(domain, labelOf(domain), key);
}

export function _inboxRenameLabel(domain: string, label: string, companyId = ''): void {
  if (!domain && !companyId) return;
  // An account with a domain of its own isn't renamed after another's, whose mail was filed there by hand.
  const ofBucket = domainOfBucket(openAccount()) ? '' : openAccount();
  _zvLblRenCid = [companyId, inbox._inboxDomainCompanyId[domain], ofBucket].find(isAccountKey) ?? '';
  const more = checkbox({ label: 'Also rename the matching account to this', checked: true, more: { id: 'zvLblRenCo' } });
  const form = nameForm({
    id: 'zvLblInp',
    label: 'Label',
    value: label,
    longest: 80,
    ok: 'Save',
    save: call('_inboxRenameLabelGo', domain),
    more,
  });
  open('Rename label', html`<p>Label for ${domain} <span class="muted">(blank resets to default)</span></p>${form}`);
}

/** The popover stays until the label is saved. */
export async function _inboxRenameLabelGo(domain: string): Promise<void> {
  if (!document.getElementById('zvLblInp')) return;
  const label = typedIn('zvLblInp').slice(0, 80);
  const answer = await ask(renameLabel, { domain, label, renameCompany: isTicked('zvLblRenCo'), companyId: _zvLblRenCid });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Rename failed', msg: answer.error });
  closePopover(popId);
  inbox._zvCfgCache = { ...inbox._zvCfgCache, domainLabels: answer.domainLabels };
  if (answer.company && !answer.company.unchanged) {
    showToast({ kind: 'success', title: 'Account renamed', msg: `The ${answer.company.name || label} account was renamed to match.` });
  }
  await on.loadInboxPage();
  // The head of the open conversation names its account too.
  if (inbox._inboxOpenMsgObj) await on._inboxBubbleRepaint();
}

export function _inboxRenameContact(id: string, name: string): void {
  const form = nameForm({
    id: 'zvCtRenInp',
    label: 'Name',
    value: name,
    longest: 120,
    ok: 'Save',
    save: call('_inboxRenameContactGo', id),
  });
  open('Rename contact', html`<h3>Rename contact</h3>${form}`);
}

export async function _inboxRenameContactGo(id: string): Promise<void> {
  const name = typedIn('zvCtRenInp');
  if (!name) return closePopover(popId);
  const { first: firstName, last: lastName } = splitName(name);
  const answer = await ask(updateContact, { contactId: id, updates: { firstName, lastName } });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Rename failed', msg: answer.error });
  closePopover(popId);
  showToast({ kind: 'success', title: 'Contact renamed', msg: name });
  const theirs = Object.keys(inbox._zvPeopleInfo).filter((address) => inbox._zvPeopleInfo[address]?.contactId === id);
  for (const address of theirs) delete inbox._zvPeopleInfoAt[address];
  await _zvEnrichPeople(theirs);
  await on.loadInboxPage();
}
