/** What the row menu does with the sender, the company and the place of a message. Each is told the message's id. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { setValue } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { snoozeReply } from '#day/briefs/shared/reply-triage.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { readMessage } from '../../shared/routes.ts';
import { assignFolder, type Learn, muteSender } from '../../shared/senders.ts';
import { _zvBareAddr, domainOf } from '../../shared/turns/names.ts';
import { _inboxMsgThreadHash, heldMessage } from '../conversation/context.ts';
import { partyDomain } from '../conversation/firm.ts';
import { _zvMsgPersonOf, accountOfDomain, partsOfPerson } from '../conversation/identity.ts';
import { _inboxCtxIds, clearSelection } from '../lists/selection.ts';
import { inbox } from '../state.ts';
import { _inboxGroupPick, _zvGroupPop } from './folders.ts';
import { leave } from './mailbox.ts';
import { below, closePopover } from './popover.ts';

/** The messages of the row that was pressed last. */
let pressed: string[] = [];
export function notePressed(ids: string[]): void {
  pressed = ids;
}
const idsAt = (id: string): string[] => (pressed.includes(id) ? pressed : _inboxCtxIds(id));

export function _zvCtxMsgById(id: string): InboxMessage | undefined {
  return heldMessage(id) ?? (inbox._inboxOpenMsgObj?.id === id ? inbox._inboxOpenMsgObj : undefined);
}

export async function _zvCtxMsgFetch(id: string): Promise<InboxMessage | undefined> {
  const held = _zvCtxMsgById(id);
  const answer = held ? undefined : await ask(readMessage, { id });
  return held ?? (answer?.ok ? answer.message : undefined);
}

export function _zvCtxSenderBits({ from, addr, contactEmail }: Partial<InboxMessage>): { email: string; domain: string } {
  const email = _zvBareAddr(from) || _zvBareAddr(addr) || _zvBareAddr(contactEmail);
  return { email, domain: domainOf(email) };
}

export { setValue as _zvCtxSetVal };

/** Answers a message in its conversation; one that can't be answered from here is opened. */
export async function _zvCtxReply(id: string, mode: 'reply' | 'replyall' | 'forward', ai = false): Promise<boolean> {
  const message = heldMessage(id);
  try {
    if (!message) throw new Error('it is not in the lists');
    await on._inboxBarCompose(_inboxMsgThreadHash(message), mode, ai);
    return true;
  } catch (error) {
    console.warn('[inbox] the message is opened instead:', error);
    await on._inboxOpenMsg(id);
    return false;
  }
}

/** Answers the open message. */
export function _inboxReply(all: boolean = false): Promise<boolean> {
  return _zvCtxReply(inbox._inboxOpenMsgId, all ? 'replyall' : 'reply');
}

/** The name of an account as the inbox has it, among people by a domain of its own; empty for one without mail. */
export function _zvFiledAcctName({ companyId }: { companyId?: string }): string {
  if (!companyId) return '';
  const [domain = ''] = Object.entries(inbox._inboxDomainCompanyId).find(([, id]) => id === companyId) ?? [];
  return inbox._inboxBuckets.find((bucket) => bucket.companyId === companyId)?.name || inbox._inboxDomainCompany[domain] || '';
}

/** Begins a reply with a draft of the AI. */
export async function _zvRowDraft(id: string): Promise<boolean> {
  _zvCtxClose();
  const isBegun = await _zvCtxReply(id, 'reply', true);
  if (!isBegun) showToast({ kind: 'info', title: 'Opened the message', msg: 'Press AI draft on the reply bar for a draft.' });
  return isBegun;
}

const shortDay = localFormat(undefined, { weekday: 'short', month: 'short', day: 'numeric' });

/** Keeps a message off the list of replies for some days. */
export async function _zvRowSnooze(id: string, days: number = 3): Promise<boolean> {
  _zvCtxClose();
  const answer = await ask(snoozeReply, { action: 'snooze', id, days: Number(days) || 3 });
  if (!answer.ok) {
    showToast({ kind: 'error', title: 'Not snoozed', msg: answer.error });
    return false;
  }
  const until = new Date(answer.until);
  const day = Number.isNaN(until.getTime()) ? '' : ` until ${shortDay.format(until)}`;
  const refresh = (): unknown => on._zvInbLookOn() && on._zvRL.refresh();
  on._replySaySnoozed(id, { title: `Snoozed${day}`, msg: 'Out of Replies until then. The email stays in the inbox.' }, refresh);
  void refresh();
  return true;
}

/** Snoozes each of several picked rows; the first that can't be says why, and ends it. */
export async function snoozeRows(ids: readonly string[], days: number): Promise<void> {
  for (const id of ids) if (!(await _zvRowSnooze(id, days))) return;
}

/** Opens the form of a new contact for the sender. */
export async function _zvCtxContactOf(id: string): Promise<void> {
  const message = _zvCtxMsgById(id);
  if (!message) return;
  const { name, email } = _zvMsgPersonOf(message);
  const { first, last } = partsOfPerson(name, email);
  await on.openNewContactModal();
  for (const [field, text] of Object.entries({ First: first, Last: last, Email: email })) setValue(`newContact${field}`, text);
  await on._newContactInfer();
}

const companyOf = (message: InboxMessage): string => message.companyId || accountOfDomain(partyDomain(message));

/** Makes the message's company a partner. */
export async function _zvCtxConvertCompany(id: string): Promise<void> {
  const message = await _zvCtxMsgFetch(id);
  if (!message) return void showToast({ kind: 'error', title: 'Could not load this message' });
  if (!message.companyId) {
    const msg = 'File it under a company first, then convert.';
    return void showToast({ kind: 'warning', title: 'This message has no company', msg });
  }
  await on.convertToPartner(message.companyId, _zvFiledAcctName(message) || 'this company');
}

/** Hides the sender's mail, what is here and what will come. */
export async function _zvCtxMute(id: string): Promise<void> {
  const message = _zvCtxMsgById(id);
  if (!message) return;
  const { email } = _zvCtxSenderBits(message);
  if (!email) return void showToast({ kind: 'warning', title: 'No sender address on this message' });
  const answer = await ask(muteSender, { email });
  if (!answer.ok) return void showToast({ kind: 'error', title: answer.error || 'Mute failed' });
  const msg = `${counted(answer.hidden, 'existing message')} hidden — manage in Settings → Email.`;
  offerUndo({ kind: 'success', title: `Muted ${email}`, msg }, async () => {
    await on._unmuteSender(email);
    await on.loadInboxPage();
  });
  leave([id]);
  await on.loadInboxPage();
}

/** Asks into which folder a row goes, and whether later mail follows. */
export function _zvCtxFolderPick(press: MouseEvent | undefined, id: string): void {
  const message = _zvCtxMsgById(id);
  const { email, domain } = message?.dir === 'in' ? _zvCtxSenderBits(message) : { email: '', domain: '' };
  const choice = (label: string, folder: string, learn: Learn, title?: string): Html =>
    html`<button type="button" class="${learn && 'under'}" title="${title}" onclick="${call('_zvCtxFolderMove', id, folder, learn)}">${label}</button>`;
  const one = ({ id: folder, name }: { id: string; name: string }): Html => html`${choice(`📁 ${name}`, folder, '')}
    ${email && choice('+ this sender', folder, 'sender', 'Also auto-file future mail from this sender here')}
    ${domain && !isFreeMail(domain) && choice(`+ all @${domain}`, folder, 'domain', `Also auto-file future mail from anyone at ${domain}`)}`;
  const { clientX, clientY } = below(press, 200, 140);
  const folders = inbox._inboxFolders;
  const content = html`<div class="inb-choices">${folders.map(one)}${folders.length > 0 && html`<hr />`}
    <button type="button" onclick="${call('_inboxFolderNew', event, id)}">+ New folder…</button></div>`;
  _zvGroupPop(clientX, clientY, 'Move to folder', content);
}

/** Moves a row, or the selection that it is part of. Only the message that was pressed teaches about its sender. */
export async function _zvCtxFolderMove(id: string, folderId: string, learn: Learn = ''): Promise<void> {
  closePopover('zvGroupPop');
  _zvCtxClose();
  let [moved, routed, why] = [0, 0, ''];
  for (const emailId of idsAt(id)) {
    const answer = await ask(assignFolder, { emailId, folderId, learn: emailId === id ? learn : '' });
    if (answer.ok) [moved, routed] = [moved + 1, routed + (answer.routed ?? 0)];
    else why = answer.error || 'Failed';
  }
  clearSelection();
  if (!moved) return void showToast({ kind: 'error', title: why || 'Failed' });
  const more = learn && routed ? ` · ${routed} more filed by rule` : '';
  const left = why && ` · some stayed: ${why}`;
  showToast({ kind: why ? 'warning' : 'success', title: 'Moved to folder', msg: `${counted(moved, 'message')} moved${more}${left}` });
  await on.loadInboxPage();
}

/** Puts the message's company into a group. */
export function _zvCtxGroupFromMsg(press: MouseEvent | undefined, id: string): void {
  const message = _zvCtxMsgById(id);
  const companyId = message && companyOf(message);
  if (companyId) return _inboxGroupPick(press, companyId);
  press?.stopPropagation();
  const msg = 'Groups organize companies — assign this message to a company, then add that company to a group.';
  showToast({ kind: 'warning', title: 'File under a company first', msg });
}
