/** The files that ride along with a mail: from the computer, from the documents, or from the message that is forwarded. */
import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { empty, icon, iconButton, type IconKey } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { request, type Refused } from '#core/shared/route.ts';
import { readDocument } from '#book/documents/shared/document.ts';
import { recordFiles } from '#book/documents/shared/files.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import { readAttachment } from '#mail/inbox/shared/routes.ts';
import { largestFile, largestMail, type MailAttachment } from '../../shared/compose.ts';
import { listFolder, readLocalFile, recipientValues } from '../../shared/routes.ts';
import { announceInput, byId, closePopover, openOneMenu, openPopover } from '../editor/dom.ts';
import { composer, envelopeOf, type Writing } from '../state.ts';
import { bring } from './arriving.ts';

const kilobytes = (size: number): string => `${Math.max(1, Math.round(size / 1024))} KB`;
const sizeOfAll = (files: readonly { size: number }[]): number => files.reduce((sum, { size }) => sum + size, 0);
const notAttached = (msg: string): undefined => void showToast({ kind: 'error', title: 'Could not attach', msg });

/** Whether a file has room beside the others; the user is told why not. */
function fits({ name, size }: { name: string; size: number }, others: readonly { size: number }[], advice = ''): boolean {
  if (size > largestFile) showToast({ kind: 'warning', title: 'Too large', msg: `${name} is over 5 MB${advice}` });
  else if (sizeOfAll(others) + size > largestMail) showToast({ kind: 'warning', title: 'Attachment limit', msg: '10 MB total per email' });
  else return true;
  return false;
}

function drawChips(id: string, files: readonly MailAttachment[], remove: (index: number) => Call): void {
  const row = byId(id);
  if (!row) return;
  const chip = ({ name, size }: MailAttachment, at: number): Html =>
    html`<span class="rte-attach-chip">${icon('paperclip', 'xs')}<span class="cut">${name}</span><span class="num muted">${kilobytes(size)}</span>
      ${iconButton({ label: 'Remove', icon: 'close', small: true, press: remove(at) })}</span>`;
  row.innerHTML = html`${files.map(chip)}`.text;
  row.hidden = !files.length;
  row.classList.add('file-chips');
}

function read(file: File): Promise<MailAttachment | undefined> {
  if (!file.size) return Promise.resolve(notAttached(`${file.name} is empty.`));
  return base64Of(file).then(
    (data) => ({ name: file.name, mime: file.type || 'application/octet-stream', size: file.size, data }),
    () => notAttached(`${file.name} could not be read.`),
  );
}

export function _mailAttList(): MailAttachment[] {
  return on._mailAtts;
}

export function _mailAttRender(): void {
  drawChips('inbCmpAtts', on._mailAtts, (at) => call('_mailAttRemove', at));
}

function attachmentsChanged(): void {
  _mailAttRender();
  announceInput(byId('inbCmpAtts'));
}

/** False when the file was refused. */
export function _mailAttAdd(name: string, mime: string, size: number, data: string): boolean {
  if (!fits({ name, size }, on._mailAtts)) return false;
  on._mailAtts.push({ name, mime: mime || 'application/octet-stream', size, data });
  attachmentsChanged();
  return true;
}

export function _mailAttRemove(index: number): void {
  on._mailAtts.splice(index, 1);
  attachmentsChanged();
}

async function attachAll(writing: Writing, files: readonly File[]): Promise<boolean> {
  let areAllThere = true;
  for (const file of files) {
    const whole = fits(file, on._mailAtts) && (await read(file));
    if (composer.writing !== writing) return true;
    if (!whole || !_mailAttAdd(whole.name, whole.mime, whole.size, whole.data)) areAllThere = false;
  }
  return areAllThere;
}

/** False when one of them was refused or could not be read. */
export async function _mailAttachAll(files: readonly File[]): Promise<boolean> {
  const { writing } = composer;
  return writing !== null && bring(writing.editor, attachAll(writing, files));
}

export function _mailAttachFiles(input: HTMLInputElement): Promise<boolean> {
  const files = [...(input.files ?? [])];
  input.value = '';
  return _mailAttachAll(files);
}

/** A forward takes the message's files along; each can be taken off again. */
export function attachFilesOf(writing: Writing, message: InboxMessage): Promise<boolean> {
  return bring(writing.editor, attachForwarded(writing, message));
}

async function attachForwarded(writing: Writing, { id, attachments = [] }: InboxMessage): Promise<boolean> {
  let areAllThere = true;
  for (const { idx, name, mime } of attachments.filter(({ hasFile, inline }) => hasFile && !inline)) {
    const answer = await fetch(request(readAttachment, { id, i: idx }).path).catch(() => undefined);
    const content = answer?.ok && (await answer.blob());
    if (composer.writing !== writing) return true;
    if (!content) notAttached(`${name} could not be read.`);
    if (!content || !(await attachAll(writing, [new File([content], name, { type: mime })]))) areAllThere = false;
  }
  return areAllThere;
}

type Reading = Promise<({ ok: true } & MailAttachment) | Refused>;

async function attachRead(reading: Reading, popover: string, row?: HTMLElement): Promise<boolean> {
  const { writing } = composer;
  row?.style.setProperty('opacity', '0.5');
  const file = await reading;
  row?.style.removeProperty('opacity');
  if (!file.ok) notAttached(file.error || 'Could not read file');
  if (composer.writing !== writing) return true;
  if (!file.ok || !_mailAttAdd(file.name, file.mime, file.size, file.data)) return false;
  showToast({ kind: 'success', title: 'Attached', msg: file.name });
  closePopover(popover);
  return true;
}

const bringRead = (...given: Parameters<typeof attachRead>): Promise<boolean> =>
  bring(composer.writing?.editor ?? null, attachRead(...given));

export function _mailDocPick(docId: string, row?: HTMLElement): Promise<boolean> {
  return bringRead(ask(readDocument, { docId }), 'zvDocPickPop', row);
}

export function _mailFsPick(path: string, row?: HTMLElement): Promise<boolean> {
  return bringRead(ask(readLocalFile, { path }), 'zvFsPop', row);
}

function pickRow(mark: IconKey | undefined, name: string, press: Call, more: { size?: number; title?: string } = {}): Html {
  return html`<button${attributes({ type: 'button', title: more.title, onclick: press })}>${mark && icon(mark, 's')}<span class="cut grow">${name}</span>
    ${more.size !== undefined && html`<span class="num muted">${kilobytes(more.size)}</span>`}</button>`;
}

export async function _mailFsLoad(path: string): Promise<void> {
  const list = byId('zvFsList');
  if (!list) return;
  list.dataset['path'] = path;
  list.innerHTML = empty({ text: 'Loading…' }).text;
  const folder = await ask(listFolder, { path });
  if (list.dataset['path'] !== path) return;
  const back = folder.ok ? folder.parent : (byId('zvFsPath')?.textContent ?? '');
  const up = pickRow(undefined, '⬆ ..', call('_mailFsLoad', back));
  if (!folder.ok)
    return void (list.innerHTML = html`${up}<p class="late" role="alert">${folder.error || 'Could not read folder'}</p>`.text);
  byId('zvFsPath')?.replaceChildren(folder.path);
  const within = (name: string): string => `${folder.path}/${name}`;
  const folders = folder.dirs.map((name) => pickRow('folder', name, call('_mailFsLoad', within(name))));
  const files = folder.files.map(({ name, size }) =>
    pickRow('file', name, call('_mailFsPick', within(name), element), { size, title: 'Attach this file' }),
  );
  list.innerHTML = html`${up}${folders}${files}`.text;
  list.querySelector('button')?.focus();
}

function browseFolders(anchor: Element): Promise<void> {
  openPopover(
    'zvFsPop',
    anchor,
    'Folders',
    html`<p id="zvFsPath" class="muted sm cut pick-head"></p><div id="zvFsList" class="attach-picks"></div>`,
  );
  return _mailFsLoad('');
}

/** Offers the documents of the account that the mail is filed under, or else goes to. */
async function browseDocuments(anchor: Element): Promise<void> {
  const { writing } = composer;
  if (!writing) return;
  const list = openPopover('zvDocPickPop', anchor, 'Documents', html`<div class="attach-picks">${empty({ text: 'Loading…' })}</div>`)
    .children[0];
  const recipient = writing.context.companyId ? writing.context : await ask(recipientValues, { to: envelopeOf(writing).to });
  const id = 'companyId' in recipient ? recipient.companyId : '';
  const answer = id ? await ask(recordFiles, { id, type: 'company' }) : undefined;
  const documents = answer?.ok ? answer.files.filter(({ gone }) => !gone) : [];
  const rows = documents.flatMap(({ docId, name }) => (docId ? [pickRow('file', name, call('_mailDocPick', docId, element))] : []));
  const none = answer
    ? answer.ok
      ? 'This account has no documents yet.'
      : answer.error
    : 'Add a recipient to see their account’s documents.';
  if (list) list.innerHTML = (rows.length ? html`${rows}` : empty({ text: none })).text;
  list?.querySelector('button')?.focus();
}

export function _mailAttachMenu(anchor: HTMLElement): void {
  openOneMenu('zvAttachPop', anchor, 'Attach', [
    { label: 'Choose files…', icon: 'upload', run: () => byId('inbCmpFiles')?.click() },
    { label: 'From the account’s documents', icon: 'file', run: () => browseDocuments(anchor) },
    { label: 'Browse your folders', icon: 'folder', run: () => browseFolders(anchor) },
  ]);
}

/** The files of each quick reply, by its thread's hash. */
export const _msgvAtts: { [hash: string]: MailAttachment[] } = {};

export function _msgvAttList(hash: string): MailAttachment[] {
  return (_msgvAtts[hash] ??= []);
}

export function _msgvAttRender(hash: string): void {
  drawChips(`msgvatts_${hash}`, _msgvAttList(hash), (at) => call('_msgvAttRemove', hash, at));
}

export function _msgvAttRemove(hash: string, index: number): void {
  _msgvAttList(hash).splice(index, 1);
  _msgvAttRender(hash);
}

export function _msgvAttPick(hash: string): void {
  const id = `msgvattfile_${hash}`;
  const own = { id, type: 'file', multiple: true, hidden: true, onchange: call('_msgvAttFiles', hash, element) };
  if (!byId(id)) document.body.insertAdjacentHTML('beforeend', html`<input${attributes(own)} />`.text);
  byId(id)?.click();
}

export function _msgvAttFiles(hash: string, input: HTMLInputElement): Promise<void> {
  const files = [...(input.files ?? [])];
  input.value = '';
  return _msgvAttachAll(hash, files);
}

export async function _msgvAttachAll(hash: string, files: readonly File[]): Promise<void> {
  const accepted: File[] = [];
  for (const file of files) if (fits(file, [..._msgvAttList(hash), ...accepted], ' — share it from Documents instead')) accepted.push(file);
  const areAll = accepted.length === files.length;
  const reading = Promise.all(accepted.map(read)).then((files) => {
    _msgvAttList(hash).push(...files.filter((file) => file !== undefined));
    _msgvAttRender(hash);
    return areAll && files.every(Boolean);
  });
  await bring(byId(`msgv_${hash}`), reading);
}

/** Shows a stored text or HTML file in an element's place, without letting it act. */
export async function _zvShowTextFile(address: string, elementId: string, isHtml: boolean): Promise<void> {
  if (!byId(elementId)) return;
  const text = await fetch(address)
    .then((answer) => (answer.ok ? answer.text() : undefined))
    .catch(() => undefined);
  const place = byId(elementId);
  if (!place) return;
  const shown = text?.slice(0, 2_000_000);
  if (shown === undefined || !isHtml)
    return place.replaceChildren(shown === undefined ? 'Could not read the file.' : shown || '(empty file)');
  const frame = Object.assign(document.createElement('iframe'), { className: 'file-frame', title: 'File', referrerPolicy: 'no-referrer' });
  frame.setAttribute('sandbox', '');
  frame.srcdoc = shown;
  place.replaceWith(frame);
}
