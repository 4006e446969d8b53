/** The files that a conversation brought, their way into the account's documents, and what the account holds already. */
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, row, tryAgain } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { type FileEntry, recordFiles } from '#book/documents/shared/files.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fileDocument, fileDocuments } from '../../shared/routes.ts';
import { _inboxAttsFromMsgs, type ListedFile } from '../../shared/turns/attachments.ts';
import { accountBeside, messagesOf, openAccount } from '../conversation/context.ts';
import { _msgDisplayName } from '../conversation/identity.ts';
import { inbox } from '../state.ts';
import { _inboxSecCount } from './sections.ts';
import { readFor } from './work.ts';

/** What was filed in this window, by message id, a colon and the file's place. */
export const _inboxFiledDocs: Record<string, true> = {};

const keyOf = ({ emailId, idx }: Pick<ListedFile, 'emailId' | 'idx'>): string => `${emailId}:${idx}`;
/** The accounts that they went to: the mail may have gone to another since. */
const homes = new Map<string, string>();
function isFiled(file: ListedFile): boolean {
  const [home, here] = [homes.get(keyOf(file)), accountBeside()];
  return file.filed || (_inboxFiledDocs[keyOf(file)] === true && (!home || !here || home === here));
}

function noteFiled(items: readonly Pick<ListedFile, 'emailId' | 'idx'>[], companyId: string): void {
  for (const key of items.map(keyOf)) {
    _inboxFiledDocs[key] = true;
    homes.set(key, companyId);
  }
}
const fileLabel = 'File to account';

export function _inboxDocsColHtml(files: readonly ListedFile[], canFile: boolean, hash: string): Html {
  if (!files.length) return empty({ text: 'No files in this conversation.' });
  const one = (file: ListedFile): Html => {
    const { name, emailId, idx, from, at, hasFile } = file;
    const filing = isFiled(file)
      ? html`<span class="rail-done">✓ in account</span>`
      : canFile &&
        hasFile &&
        html`<button type="button" class="text-link" onclick="${call('_inboxFileDoc', emailId, idx, hash, element)}">${fileLabel}</button>`;
    const sender = from.startsWith('you →') ? 'You' : _msgDisplayName(from);
    return html`<div class="li"><span class="two">
      <span><button type="button" class="cut" title="${name} · ${from}" onclick="${call('_inboxAttOpen', emailId, idx)}">${name}</button></span>
      <span>${filing || html`<span class="cut">${sender}</span>`}<span class="num">${nearDay(at)}</span></span>
    </span></div>`;
  };
  const unfiled = files.filter((file) => file.hasFile && !isFiled(file));
  const all =
    canFile && unfiled.length > 1 && button({ label: 'File all', icon: 'folder', small: true, press: call('_inboxFileAllDocs', hash) });
  return html`${files.toReversed().map(one)}${all && html`<p class="rail-note">${all}</p>`}`;
}

function accountToFileIn(): string {
  const companyId = accountBeside();
  if (!companyId) on.showToast({ kind: 'error', title: 'File this thread to a company first' });
  return companyId;
}

export async function _inboxFileDoc(emailId: string, idx: number, _hash: string, link: HTMLButtonElement): Promise<void> {
  const companyId = accountToFileIn();
  if (!companyId) return;
  Object.assign(link, { textContent: '…', disabled: true });
  const answer = await ask(fileDocument, { emailId, idx, companyId });
  if (!answer.ok) {
    Object.assign(link, { textContent: fileLabel, disabled: false });
    return void on.showToast({ kind: 'error', title: answer.error || 'File failed' });
  }
  noteFiled([{ emailId, idx }], companyId);
  Object.assign(link, { textContent: answer.already ? '✓ in account' : '✓ filed', className: 'rail-done' });
  on.showToast({ kind: 'success', title: answer.already ? 'Already in account documents' : 'Filed to account documents' });
  await _zvRailLoadAcctDocs(companyId);
}

export async function _inboxFileAllDocs(hash: string): Promise<void> {
  const companyId = accountToFileIn();
  const items = _inboxAttsFromMsgs(messagesOf(hash)).flatMap(({ emailId, idx, hasFile }) => (hasFile ? { emailId, idx } : []));
  if (!companyId || !items.length) return;
  const answer = await ask(fileDocuments, { companyId, items });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'File failed' });
  const left = new Set(answer.left?.map(keyOf));
  noteFiled(
    items.filter((item) => !left.has(keyOf(item))),
    companyId,
  );
  const title = `Filed ${answer.filed} to account${answer.already ? ` (${answer.already} already there)` : ''}`;
  const msg = `${counted(left.size, 'file is', 'files are')} not kept here any more. Look in your mailbox.`;
  on.showToast(left.size ? { kind: 'warning', title, msg } : { kind: 'success', title });
  if (inbox._inboxRailLastMsg) on._inboxRefreshRail(inbox._inboxRailLastMsg);
  await _zvRailLoadAcctDocs(companyId);
}

/** Two rails for two accounts never fill each other's place. */
const placeOf = (companyId: string): string => `zvRailAcctDocs_${companyId.replace(/[^\w-]/g, '')}`;

/** A place that fills itself with the account's files, once the rail stands. */
export function _zvRailAcctDocsHtml(given = ''): Html {
  const companyId = given || openAccount();
  if (!companyId) return html``;
  setTimeout(() => void _zvRailLoadAcctDocs(companyId));
  return html`<div id="${placeOf(companyId)}"></div>`;
}

export function _inboxDocsCountRefresh(): void {
  _inboxSecCount('wcfiles', inbox._inboxAcctDocN ?? '');
}

const mostListed = 6;

/** Lists what is filed to an account, whether or not a mail brought it. */
export async function _zvRailLoadAcctDocs(companyId: string, placeId: string = placeOf(companyId)): Promise<void> {
  const read = await readFor(placeId, () => ask(recordFiles, { id: companyId, type: 'company' }));
  if (!read) return;
  const filed = read.answer.ok ? read.answer.files.filter(({ docId }) => docId) : undefined;
  filedAt.set(read.slot, filed);
  read.slot.dataset['account'] = companyId;
  drawFiled(read.slot);
}

/** What an account has on file, by the place that lists it; nothing where it could not be read. */
const filedAt = new WeakMap<Element, FileEntry[] | undefined>();

/** A file of the open conversation stands among its files already, and is not listed twice. */
function drawFiled(slot: HTMLElement): void {
  const all = filedAt.get(slot);
  const above = _inboxAttsFromMsgs(messagesOf(inbox._inboxCurThreadHash)).filter(isFiled);
  const isAbove = ({ emailId, idx, name }: FileEntry): boolean =>
    above.some((file) => (emailId ? file.emailId === emailId && file.idx === idx : file.name === name));
  const filed = all?.filter((file) => !isAbove(file));
  const one = ({ docId = '', name, mime, at }: FileEntry): Html =>
    row({ title: name, detail: nearDay(at), press: call('_zvTlDocOpen', docId, name, mime) });
  const text = above.length ? 'Nothing beside the files above.' : 'No documents yet.';
  const again = tryAgain(call('_zvRailLoadAcctDocs', slot.dataset['account'] ?? '', slot.id));
  const none = empty(all ? { text } : { text: 'Could not load the account’s files.', action: again, alert: true });
  slot.innerHTML = (filed?.length ? html`${filed.slice(0, mostListed).map(one)}` : none).text;
  inbox._inboxAcctDocN = filed?.length ?? null;
  _inboxDocsCountRefresh();
}

/** Another conversation is open, with other files. */
export function followFiles(): void {
  for (const slot of document.querySelectorAll<HTMLElement>('#insec_wcfiles > div')) if (filedAt.has(slot)) drawFiled(slot);
}
