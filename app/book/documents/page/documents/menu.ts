/** The one menu of a file, wherever files are listed. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { openMenu, type Anchor, type MenuEntry } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _ZV_DOC_CATS } from '../../shared/document-category.ts';
import { kindOf } from '../../shared/file-kind.ts';
import { _zvFileKey, removeMailFile, type FileEntry } from '../../shared/files.ts';
import { tell } from '../tell.ts';
import { _entityDocsCache, _zvDocPaneClose, _zvDocPaneDocId, markedText } from '../viewer/pane.ts';
import {
  _docAction,
  _docReveal,
  _zvDocAddToList,
  _zvDocReextract,
  _zvDocRename,
  _zvFileCatNew,
  _zvFileCatSet,
  showChange,
} from './actions.ts';
import { fileToAccount, moveFiles } from './moving.ts';
import { _zvDocCopyTextById, _zvDocNoteAll, _zvFilesSelSave, noteGoesTo } from './text.ts';

/** The files that the cards of the open record list, by their keys. */
export const cardFiles: Map<string, FileEntry> = new Map();

function placeOf(key: string): Pick<FileEntry, 'docId' | 'emailId' | 'idx'> {
  const at = key.lastIndexOf(':');
  return key.startsWith('d:') ? { docId: key.slice(2) } : { emailId: key.slice(2, at), idx: Number(key.slice(at + 1)) };
}

/** Deletes a document, or what a mail brought along; the mail stays. */
export async function _zvFilesDelete(key: string): Promise<void> {
  const { docId, emailId = '', idx = 0 } = placeOf(key);
  if (docId) return _docAction('delete', docId);
  if (!(await on.showConfirm('Delete this file?', ['It goes from this computer. The email it came with stays.'], 'Delete'))) return;
  const answer = await ask(removeMailFile, { emailId, idx });
  if (answer.ok && _zvDocPaneDocId === `${emailId}/${idx}`) _zvDocPaneClose();
  if (answer.ok) tell.done('File deleted');
  else tell.failed('Delete failed', answer.error);
  await showChange();
}

function categories(docId: string, current?: string): MenuEntry[] {
  const offered = [...new Set([..._ZV_DOC_CATS, ...(current ? [current] : [])])];
  return [
    ...offered.map((label) => ({ label, on: label === current, run: () => _zvFileCatSet(docId, label) })),
    'line',
    { label: '+ New category…', run: () => _zvFileCatNew(docId) },
    { label: 'No category', run: () => _zvFileCatSet(docId, '') },
  ];
}

const anchorOf = (press: MouseEvent): Anchor => (press.type === 'click' ? (press.currentTarget as Element) : press);

export function _zvFileCatMenu(press: MouseEvent, docId: string, current?: string): void {
  press.stopPropagation();
  document.getElementById('zvFileCatPop')?.remove();
  openMenu(anchorOf(press), categories(docId, current), 'Category').id = 'zvFileCatPop';
}

type Offer = MenuEntry | false | '' | undefined;

function entriesFor(file: FileEntry, surface: 'files' | 'doc', selection: string): MenuEntry[] {
  const { docId, emailId, idx = 0, name, mime, companyId = '' } = file;
  const [key, isFiles] = [_zvFileKey(file), surface === 'files'];
  const open = (): unknown => (docId ? on._zvTlDocOpen(docId, name, mime) : on._mailFileOpen(emailId ?? '', idx, name, mime));
  const groups: Offer[][] = [
    [
      !isFiles && { label: 'Open', icon: 'file', run: open },
      docId && { label: 'Show in Finder', icon: 'folder', run: () => _docReveal(docId) },
      emailId && { label: 'Open the email', icon: 'mail', run: () => on._filesOpenMsg(emailId) },
      !docId && {
        label: 'File it to the account',
        icon: 'import',
        run: () => (isFiles ? on._zvFilesFileToAccount(key) : fileToAccount(file, companyId)),
      },
    ],
    [
      selection && { label: 'Save the selection as a note…', icon: 'note', run: () => _zvFilesSelSave(selection) },
      (isFiles || docId) && {
        label: 'Save the whole text as a note…',
        icon: 'note',
        run: () => (isFiles ? on._zvFilesNoteAll(key) : _zvDocNoteAll(docId!)),
      },
      (isFiles || docId) && {
        label: 'Copy the text',
        icon: 'copy',
        run: () => (isFiles ? on._zvFilesCopyText(null, key) : _zvDocCopyTextById(docId!)),
      },
      docId && !isFiles && { label: 'Show the text', icon: 'text', run: () => _docAction('view', docId) },
      docId && { label: 'Summarize', icon: 'sparkle', run: () => _docAction('summarize', docId) },
      docId && { label: 'Re-extract the text', icon: 'refresh', run: () => _zvDocReextract(docId, isFiles) },
      docId &&
        !isFiles &&
        kindOf(name, mime) === 'sheet' && { label: 'Import its accounts…', icon: 'building', run: () => on._zvAccountsImportOpen(docId) },
    ],
    [
      docId && { label: 'Rename…', icon: 'pencil', run: () => _zvDocRename(docId, name, isFiles) },
      { label: 'Move to…', icon: 'move', run: () => moveFiles([file]) },
      docId && { label: 'Category', icon: 'tag', items: categories(docId, file.docCategory) },
      { label: 'Add to a list…', icon: 'list', run: () => (isFiles ? on._zvFilesAddToList(key) : addToList(file)) },
      (isFiles || docId) && {
        label: 'Share into the shared view',
        icon: 'share',
        run: () => (isFiles ? on._zvFilesShareRoom(key) : _docAction('share', docId!)),
      },
    ],
    [{ label: 'Delete', icon: 'trash', danger: true, run: () => _zvFilesDelete(key) }],
  ];
  const offered = groups.map((group) => group.filter((entry) => Boolean(entry)) as MenuEntry[]).filter((group) => group.length);
  return offered.flatMap((group, at) => (at ? ['line' as const, ...group] : group));
}

export async function addToList({ docId, name }: FileEntry): Promise<void> {
  if (docId) return _zvDocAddToList(docId, name);
  tell.info(
    'File it first',
    'This one is still only an email attachment — there is no document record to put in a list yet. Right-click → File it to the account, then add it.',
  );
}

/** Opens a file's menu at the pointer, or under the button that was pressed. `selection` is the text that the user marked. */
export function _zvDocMenuShow(press: MouseEvent, file: FileEntry, surface: 'files' | 'doc', selection = ''): false {
  press.preventDefault();
  press.stopPropagation();
  noteGoesTo(file);
  openMenu(anchorOf(press), entriesFor(file, surface, selection), file.name).classList.add('et-ctx-menu');
  return false;
}

/** The account of the open record; without one the record itself. */
function openAccount(): Pick<FileEntry, 'companyId' | 'company' | 'recordId' | 'record'> {
  const { type = '', record = { id: '' } } = on._entityDetailState ?? {};
  if (type === 'company' || type === 'partner') return { companyId: record.id, company: displayName(type, record) };
  const companyId = firstText(record, 'companyId', 'partnerId');
  return companyId
    ? { companyId, company: firstText(record, 'company', 'companyName', 'partnerName') }
    : { recordId: record.id, record: displayName(type, record) };
}

/** The menu of a row on a record's page. */
export function _zvTlDocCtx(press: MouseEvent, key: string): false {
  const known = _entityDocsCache[placeOf(key).docId ?? ''];
  const file = cardFiles.get(key) ?? (known && { docId: known.id, name: known.filename, mime: known.mimeType, at: '' });
  if (!file) return false;
  const isShown = _zvDocPaneDocId === (file.docId ?? `${file.emailId}/${file.idx}`);
  return _zvDocMenuShow(press, { ...openAccount(), ...file }, 'doc', isShown ? markedText() : '');
}

export const _zvDocRowCtx = (press: MouseEvent, docId: string): false => _zvTlDocCtx(press, `d:${docId}`);
