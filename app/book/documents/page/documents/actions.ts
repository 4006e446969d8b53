import { ask } from '#core/page/ask.ts';
import { base64Of } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, icon, openDialog, row } from '#core/page/kit.ts';
import { offerToShare } from '#core/page/offer-to-share.ts';
import { counted } from '#core/shared/counted.ts';
import { request } from '#core/shared/route.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import * as routes from '../../shared/document.ts';
import { _SHARE_DOC_BYTES_MAX, nameOf, type ListedDocument } from '../../shared/document.ts';
import type { FileEntry } from '../../shared/files.ts';
import { fileAll } from '../drop/file.ts';
import { _docSuggestQueuePush, _docSuggestRun } from '../drop/suggestions.ts';
import { tell, whilePressed, whileSaying } from '../tell.ts';
import { _entityDocsCache, _zvDocPaneClose, _zvDocPaneDocId } from '../viewer/pane.ts';
import { _docShowTextModal, _docSummarize } from './text.ts';

/** Shows what changed wherever documents are listed on screen. */
export async function showChange(): Promise<void> {
  await Promise.all([on._zvCardRefresh(['documents']), on._zvFilesReload()]);
}

/** How far the upload to a record is, by its id. */
export const uploads: Map<string, string> = new Map();

/** Files what was chosen or dropped on a record's page. That page may be the wrong one, so a better company is looked for. */
export async function addFiles(files: readonly File[], entityType: string, entityId: string): Promise<void> {
  const filed = await fileAll(files, { entityType, entityId }, (words) => {
    uploads.set(entityId, words);
    for (const line of document.querySelectorAll(`[data-uploads="${CSS.escape(entityId)}"]`)) line.textContent = words;
  });
  if (!filed.length) return;
  tell.done(`Uploaded ${counted(filed.length, 'document')}`);
  for (const document of filed) {
    if (entityType === 'company' || entityType === 'contact') _docSuggestQueuePush(document, entityType, entityId);
    else
      offerToShare({
        accountId: entityId,
        rootType: entityType,
        kind: 'documents',
        entityType: 'document',
        record: document,
        label: nameOf(document),
      });
  }
  void _docSuggestRun();
  await showChange();
}

/** The same for the record whose page is open. */
export async function _entityUploadDocs(files: Iterable<File>): Promise<void> {
  const page = on._entityDetailState;
  if (page) await addFiles([...files], page.type, page.id);
}

/** The same for the account whose page is on screen. */
export async function uploadCompanyDocs(files: Iterable<File>): Promise<void> {
  const id = on._zvCurCompanyId();
  if (id) await addFiles([...files], 'company', id);
  else tell.failed('Save company first', 'Documents need a saved company record (Edit → Save).');
}

/** The same for the person whose page is on screen. */
export async function uploadContactDocs(files: Iterable<File>): Promise<void> {
  const { contactId } = on.currentContactDetail ?? {};
  if (contactId) await addFiles([...files], 'contact', contactId);
  else tell.failed('Contact not loaded');
}

/** Files what was chosen on a record's card, also when another record has come on screen since. */
export function _docsChosen(type: string, id: string, chooser: HTMLElement): void {
  const input = chooser as HTMLInputElement;
  void addFiles([...(input.files ?? [])], type, id);
  input.value = '';
}

/** The chooser of files that belongs to a card's button. */
export function fileInput(type: string, entityId: string, id?: string): Html {
  const own = {
    id,
    type: 'file',
    multiple: true,
    hidden: true,
    'aria-label': 'Files to add',
    onchange: call('_docsChosen', type, entityId, element),
  };
  return html`<input${attributes(own)} />`;
}

/** Lets the user choose files for the record whose card the button is in. */
export function _docsAdd(control: HTMLElement): void {
  control.closest('[role=tabpanel], .card')?.querySelector<HTMLInputElement>('input[type=file]')?.click();
}

/** Lists the documents of the open record again. */
export async function loadCompanyDocs(): Promise<void> {
  await on._zvCardRefresh(['documents']);
}

/** Deletes a document of the open account, once the user agreed. */
export async function deleteCompanyDoc(docId: string): Promise<void> {
  if (!(await on.showConfirm('Delete this document?', ['Its file is deleted from this computer, too.'], 'Delete'))) return;
  const answer = await ask(routes.removeDocument, { id: docId });
  if (answer.ok && _zvDocPaneDocId === docId) _zvDocPaneClose();
  if (answer.ok) tell.done('Document deleted');
  else tell.failed('Delete failed', answer.error);
  await showChange();
}

async function extractAgain(docId: string, saying: string): Promise<void> {
  const answer = await whileSaying(saying, ask(routes.extractDocument, { id: docId }));
  if (!answer.ok) tell.failed('Extract failed', answer.error);
  else if (answer.error) tell.failed('Extract issue', answer.error);
  else tell.done(`Extracted ${answer.textLength.toLocaleString()} chars (${answer.method})`);
}

export async function _zvDocReextract(docId: string, fromFiles = false): Promise<void> {
  await extractAgain(docId, 'Re-extracting…');
  await (fromFiles ? on._zvFilesReload({ reopen: true }) : loadCompanyDocs());
}

/** Reads the text of a document of the open account again, and lists it with what came of that. */
export async function reextractCompanyDoc(docId: string): Promise<void> {
  await extractAgain(docId, 'Re-extracting text…');
  await loadCompanyDocs();
}

// A person's documents are listed, read and deleted like an account's.
export { deleteCompanyDoc as deleteContactDoc, loadCompanyDocs as loadContactDocs, reextractCompanyDoc as reextractContactDoc };

export async function _zvDocRename(docId: string, current: string, fromFiles = false): Promise<void> {
  const hint = 'This renames the real file in the account folder on your Mac, not just the label here.';
  const filename = (await on._zvAskP('Rename this file', current, { ok: 'Rename', hint, required: true }))?.trim();
  if (!filename || filename === current) return;
  const answer = await ask(routes.renameDocument, { id: docId, filename });
  if (!answer.ok) return tell.failed('Not renamed', answer.error);
  if (answer.warnings.length) tell.warning(`Renamed to ${answer.filename}`, answer.warnings.join(' '));
  else tell.done('Renamed on disk', `${current} → ${answer.filename}`);
  delete _entityDocsCache[docId];
  await (fromFiles ? on._zvFilesReload({ reopen: true }) : on._zvCardRefresh(['documents']));
}

export async function _docReveal(docId: string): Promise<void> {
  const answer = await ask(routes.revealDocument, { docId });
  if (!answer.ok) tell.failed('Could not reveal', answer.error);
  else if (!answer.found) tell.warning('File not at its recorded path', 'Opened the documents folder instead.');
}

export async function _zvFileCatSet(docId: string, category: string): Promise<void> {
  const answer = await ask(routes.setCategory, { docId, category });
  if (!answer.ok) return tell.failed('Could not set the category', answer.error);
  tell.done(category ? `Categorized as ${category}` : 'Category cleared');
  await showChange();
}

export async function _zvFileCatNew(docId: string): Promise<void> {
  const category = (await on._zvAskP('New category', '', { ok: 'Set', required: true }))?.trim();
  if (category) await _zvFileCatSet(docId, category);
}

export async function _zvDocAddToList(docId: string, name: string): Promise<void> {
  const answer = await ask(allLists, {});
  if (!answer.ok) return tell.failed('The lists could not be read', answer.error);
  const rows = answer.lists.map((list) =>
    row({
      title: list.name,
      mark: icon('list'),
      actions: button({ label: 'Add', small: true, kind: 'line', press: call('_zvFilesListLink', docId, list.id, element) }),
    }),
  );
  openDialog({
    title: `Add “${name}” to a list`,
    width: 440,
    body: html`<div class="file-choices">${rows.length ? rows : empty({ text: 'There is no list yet.' })}</div>`,
  });
}

export async function _zvFilesListLink(docId: string, listId: string, control: HTMLButtonElement): Promise<void> {
  const answer = await whilePressed(
    control,
    'Adding…',
    ask(linkRecords, { type: 'document', action: 'link', fromId: docId, toId: listId }),
  );
  if (!answer.ok) return tell.failed('Not added', answer.error);
  Object.assign(control, { disabled: true, textContent: '✓ Added' });
  tell.done('Added to the list', 'It appears in that list’s Related Records.');
}

type ShareRecord = Required<Pick<ListedDocument, 'id' | 'filename' | 'mimeType' | 'size' | 'uploadedAt' | 'docCategory'>> & {
  data?: string;
};

/** What a share carries of a document; the bytes ride along while the relay can take them. */
export async function _zvDocShareRecord(given: Partial<ListedDocument> & Partial<FileEntry>): Promise<ShareRecord> {
  const { docId = '', id = docId, mime = '', mimeType = mime, size = 0, at = '', uploadedAt = at, docCategory = '' } = given;
  const record = { id, filename: given.filename || given.name || 'Document', mimeType, size, uploadedAt, docCategory };
  if (!id || size > _SHARE_DOC_BYTES_MAX) return record;
  try {
    const answer = await fetch(request(routes.documentFile, { id }).path);
    if (!answer.ok) return record;
    const bytes = await answer.blob();
    return {
      ...record,
      size: bytes.size,
      ...(bytes.size <= _SHARE_DOC_BYTES_MAX && { mimeType: mimeType || bytes.type, data: await base64Of(bytes) }),
    };
  } catch {
    return record;
  }
}

export async function shareInto(accountId: string, file: FileEntry, rootType: string): Promise<void> {
  const record = await _zvDocShareRecord(file);
  if (record.size > _SHARE_DOC_BYTES_MAX)
    tell.info('Sharing the name only', `${record.filename} is over 4 MB, so the file itself stays here. Email it, or share a link.`);
  void on._maybeShare({
    accountId,
    rootType,
    kind: 'documents',
    entityType: 'document',
    record,
    label: record.filename,
  });
}

/** Shares a document of the open page into that record's shared view. */
export async function _shareEntityDoc(docId: string): Promise<void> {
  const [page, known] = [on._entityDetailState, _entityDocsCache[docId]];
  if (page && known) await shareInto(page.id, known.file ?? { docId, name: known.filename, mime: known.mimeType, at: '' }, page.type);
}

const actions = {
  view: _docShowTextModal,
  summarize: _docSummarize,
  reextract: _zvDocReextract,
  delete: deleteCompanyDoc,
  share: _shareEntityDoc,
};

export function _docAction(action: 'view' | 'summarize' | 'reextract' | 'delete' | 'share', docId: string): Promise<void> {
  return actions[action](docId);
}
