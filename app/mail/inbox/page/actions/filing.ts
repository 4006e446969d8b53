/** Filing mail under a company by hand: from the assign bar, and from the popover of a row. */
import { ask } from '#core/page/ask.ts';
import { setValue } from '#core/page/form-lines.ts';
import { call, event, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, field } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import { shownAddress } from '#book/records/shared/web-address.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { fileMessages, findAccounts, type Filed } from '../../shared/routes.ts';
import { domainOf } from '../../shared/turns/names.ts';
import { firmIn, partyDomain } from '../conversation/firm.ts';
import { isOwnDomain } from '../conversation/identity.ts';
import { byId } from '../lists/frame.ts';
import { _inboxCtxIds } from '../lists/selection.ts';
import { inbox } from '../state.ts';
import { _inboxResolveCompany } from './company-lookup.ts';
import { _zvLeadFromMail, leadPersonOf } from './lead-from-mail.ts';
import { _zvCtxMsgById, _zvCtxMsgFetch } from './row-acts.ts';
import { _inboxBulkRefresh, leave, tickedOrRefuse } from './mailbox.ts';
import { below, closePopover, isTicked, openPopover } from './popover.ts';

const popId = 'zvSetThisPop';
/** What the open popover files, as it was when the popover opened. */
let _zvSetThisIds: string[] | null = null;
let searches = 0;

async function finish(ids: string[], { partnerDomains }: Filed): Promise<void> {
  const msg = 'That is a partner’s domain. A partner writes about many accounts, so each of its emails is filed by who else is on it.';
  if (partnerDomains.length) showToast({ kind: 'info', title: `Not remembered: ${partnerDomains.join(', ')}`, msg, duration: 8000 });
  // What one person wrote stays with them, wherever it is filed.
  if (byId('inboxThread') && inbox._inboxBox !== 'people') leave(ids);
  void on._zvInbAToFileReload();
  await _inboxBulkRefresh();
}

const wentAlong = ({ alsoFiled }: Filed): string => (alsoFiled ? `${counted(alsoFiled, 'other email')} went along.` : '');

/** Files these messages, or the ticked ones, under the company in the box. */
export async function _inboxAssign(given?: string[]): Promise<void> {
  const companyId = _inboxResolveCompany();
  if (!companyId) return void showToast({ kind: 'error', title: 'Find and pick a company in the box first' });
  const messageIds = tickedOrRefuse(given);
  if (!messageIds.length) return;
  const learnDomain = isTicked('inbAssignLearn');
  const answer = await ask(fileMessages, { messageIds, companyId, learnDomain });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Assign failed', msg: answer.error });
  const learned = learnDomain && answer.learned ? ` · learned ${counted(answer.learned, 'sender')}` : '';
  const title = `Filed ${counted(answer.updated || messageIds.length, 'email')}${learned}`;
  const isPersonal = learnDomain && !answer.learned && !answer.partnerDomains.length;
  showToast({ kind: 'success', title, msg: isPersonal ? neverLearned : wentAlong(answer) });
  await finish(messageIds, answer);
}

/** Asks under which company a row goes, with the selection that it is part of. */
export function _inboxSetThis(press: MouseEvent | undefined, id: string): void {
  _inboxFileIds(press, _inboxCtxIds(id));
}

const neverLearned = 'Personal addresses are never learned as a company rule.';
const senderOf = (id: string): string => _zvCtxMsgById(id)?.addr ?? '';

export function _inboxFileIds(
  press: MouseEvent | undefined,
  ids: readonly string[],
  remembers = false,
  senders: readonly string[] = ids.map(senderOf),
): void {
  _zvSetThisIds = [...ids];
  const remember = senders.every((address) => isFreeMail(domainOf(address)))
    ? html`<p class="muted sm">${neverLearned}</p>`
    : checkbox({ label: 'Remember this sender', checked: remembers, more: { id: 'zvSetThisLearn' } });
  const title = ids.length > 1 ? `File ${grouped(ids.length)} emails under` : 'File under';
  const more = { placeholder: 'Type to find a company…', onkeydown: call('_inboxSetThisKey', event) };
  const content = html`<h3>${title}</h3>${field({ label: 'Company', bare: true, input: call('_inboxSetThisFind', value), more })}
    ${remember}
    <div id="zvSetThisList" class="inb-choices"></div>
    <p class="row"><span class="muted grow">Or create new</span>
      ${button({ label: '+ Company', small: true, press: call('_inboxFileNew', 'company') })}
      ${button({ label: '+ Lead', small: true, press: call('_inboxFileNew', 'lead'), more: { title: 'Make the person on this email a lead' } })}</p>`;
  openPopover(popId, below(press, 300, 140), title, content);
}

/**
 * Opens the form of a new company, filled from whom the mail is with, where that domain is a company's. A name that was typed
 * holds. Once it is made, the mail is filed there, and so is all that comes from its own site.
 */
export async function _zvCtxNewAccount(
  id: string,
  ids: readonly string[] = [id],
  { name = '', learnDomain = false }: { name?: string; learnDomain?: boolean } = {},
): Promise<void> {
  const message = await _zvCtxMsgFetch(id);
  if (!message) return void showToast({ kind: 'error', title: 'Could not load this message' });
  const domain = partyDomain(message);
  const { dom } = _domainBrand(domain);
  await on.openNewCompanyModal((companyId, website) =>
    fileUnder(ids, { companyId, learnDomain: learnDomain || shownAddress(website) === dom }),
  );
  if (name) setValue('newCoName', name);
  if (!domain || isFreeMail(domain) || isOwnDomain(domain)) {
    if (name) return;
    const where = domain ? `at ${domain}` : 'not at the new account';
    const msg = `The sender is ${where}, so fill in the account yourself.`;
    return void showToast({ kind: 'info', title: 'Name and website left empty', msg });
  }
  if (!name) setValue('newCoName', firmIn([message, ...ids.flatMap((one) => _zvCtxMsgById(one) ?? [])], dom));
  setValue('newCoUrl', dom);
}

/** Opens the form of what the open popover did not find, for the person of the mail that is being filed. A new company gets the mail. */
export async function _inboxFileNew(what: 'company' | 'lead'): Promise<void> {
  const ids = _zvSetThisIds ?? [];
  const id = ids[0] ?? '';
  const learnDomain = isTicked('zvSetThisLearn');
  const company = document.querySelector<HTMLInputElement>('#zvSetThisPop input')?.value.trim() ?? '';
  closePopover(popId);
  if (what === 'company') return _zvCtxNewAccount(id, ids, { name: company, learnDomain });
  const mail = await _zvCtxMsgFetch(id);
  await _zvLeadFromMail({ email: '', ...leadPersonOf(mail), company, mail });
}

export async function _inboxSetThisFind(text: string): Promise<void> {
  const search = ++searches;
  const answer = await ask(findAccounts, { q: text.trim() });
  const list = byId('zvSetThisList');
  if (!list || search !== searches) return;
  list.dataset['for'] = text;
  const choices = (answer.ok ? answer.companies : []).map(
    ({ id, name, partner = false }) =>
      html`<button type="button" onclick="${call('_inboxTagOneGo', _zvSetThisIds?.[0] ?? '', id, partner)}"><span class="cut grow">${name}</span>${partner && html`<span class="muted sm">Partner</span>`}</button>`,
  );
  list.innerHTML =
    html`${choices.length || !text.trim() ? choices : html`<p class="muted">${answer.ok ? 'No match' : answer.error}</p>`}`.text;
}

export function _inboxSetThisKey(press: KeyboardEvent): void {
  const first = document.querySelector<HTMLElement>('#zvSetThisList button');
  // What answers an earlier text is not what is meant.
  const isCurrent = byId('zvSetThisList')?.dataset['for'] === (press.target as HTMLInputElement).value;
  if (press.key === 'Enter') void (isCurrent && first?.click());
  else if (press.key === 'ArrowDown') first?.focus();
}

export async function _inboxTagOneGo(id: string, companyId: string, partner = false): Promise<void> {
  const learnDomain = isTicked('zvSetThisLearn');
  closePopover(popId);
  const messageIds = _zvSetThisIds?.length ? _zvSetThisIds : [id];
  _zvSetThisIds = null;
  await fileUnder(messageIds, { companyId, learnDomain, partner });
}

async function fileUnder(
  given: readonly string[],
  { learnDomain, ...where }: { companyId: string; learnDomain: boolean; partner?: boolean },
): Promise<void> {
  const messageIds = [...given];
  const answer = await ask(fileMessages, { messageIds, learnDomain, ...where });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Filing failed', msg: answer.error });
  const learned = learnDomain && answer.learned ? `Learned ${counted(answer.learned, 'sender')}` : '';
  const title = `Filed ${answer.updated || messageIds.length}${messageIds.length > 1 ? ' emails' : ''}`;
  showToast({ kind: 'success', title, msg: [learned, wentAlong(answer)].filter(Boolean).join(' · ') });
  await finish(messageIds, answer);
}

/** Waiting mail is placed by the rules at every read, so reading it again sorts it again. */
export async function _inboxResort(pressed: HTMLButtonElement): Promise<void> {
  pressed.disabled = true;
  await on.loadInboxPage();
  pressed.disabled = false;
}
