/** What is dropped on the window, where no card or field takes it. */
import { call, on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { orgShelf } from '../../shared/document.ts';
import { _emlIsEml } from '../../shared/file-kind.ts';
import { uploadCompanyDocs, uploadContactDocs } from '../documents/actions.ts';
import { tell } from '../tell.ts';
import { fileAll } from './file.ts';
import { _zvFilesPickDest, type Destination } from './picker.ts';

async function _dropUploadTo(files: readonly File[], to: Destination): Promise<void> {
  const { length } = await fileAll(files, to);
  if (!length) return;
  const isFolder = to.entityType === 'folder';
  const where = isFolder ? ` to ${to.name}` : to.entityType === orgShelf.entityType ? ' to the org shelf' : '';
  tell.done(`${counted(length, 'document')} added${where}`, isFolder ? `Filed on your Mac too — zovira/Folders/${to.name}.` : '');
  await on._zvFilesReload();
}

/** Asks where dropped files belong; the pick is final, and no suggestion follows it. */
export async function _dropOpenPicker(files: readonly File[]): Promise<void> {
  if (!files.length) return;
  const to = await _zvFilesPickDest(
    `Add ${files.length > 1 ? `${files.length} documents` : 'document'} to…`,
    files.map(({ name }) => name),
  );
  if (to) await _dropUploadTo(files, to);
}

/** The page of a company or a contact takes a file without a question, while it shows. */
function takenByRecord(): typeof uploadCompanyDocs | undefined {
  if (on.currentCompany) return uploadCompanyDocs;
  return on.currentContactDetail ? uploadContactDocs : undefined;
}

async function takeFiles(dropped: readonly File[]): Promise<void> {
  const { mails = [], files = [] } = Object.groupBy(dropped, ({ name, type }) => (_emlIsEml(name, type) ? 'mails' : 'files'));
  const take = takenByRecord() ?? _dropOpenPicker;
  await Promise.all([files.length && take(files), mails.length && on._emlImportFiles(mails)]);
}

const editors = '[contenteditable]:not([contenteditable=false])';
const fields = `input, textarea, ${editors}`;
let _internalDrag = false;

const _dragHasFiles = ({ dataTransfer }: DragEvent): boolean => Boolean(dataTransfer?.types.includes('Files'));
/** A Mac's mail program promises a file and names no type at all. */
const _dragIsPromise = (drag: DragEvent): boolean => !_internalDrag && drag.dataTransfer?.types.length === 0;

/** A selection is never pulled out from under a field that is being typed in. */
function _dragClearSel(): void {
  if (!document.activeElement?.matches(fields)) getSelection()?.removeAllRanges();
}

function isForWindow(drag: DragEvent): boolean {
  // A plain field, such as the chat's, takes text alone.
  const takers = _dragHasFiles(drag) ? `input[type=file], ${editors}` : fields;
  const isElsewhere = drag.target instanceof Element && drag.target.closest(takers);
  return !_internalDrag && !drag.defaultPrevented && !isElsewhere;
}

export function _zvDropOverlayReset(): void {
  document.getElementById('zvDropOverlay')?.remove();
}

function hold(drag: DragEvent): void {
  if (!isForWindow(drag)) return _zvDropOverlayReset();
  drag.preventDefault();
  if (!_dragHasFiles(drag) || document.getElementById('zvDropOverlay')) return;
  _dragClearSel();
  const overlay = Object.assign(document.createElement('div'), { id: 'zvDropOverlay' });
  overlay.dataset['says'] = takenByRecord() ? 'Drop to add to this record' : 'Drop to choose where it goes';
  document.body.append(overlay);
}

async function drop(drag: DragEvent): Promise<void> {
  if (!isForWindow(drag) || !drag.dataTransfer) return;
  drag.preventDefault();
  if (_dragHasFiles(drag)) return takeFiles([...drag.dataTransfer.files]);
  if (_dragIsPromise(drag))
    return tell.info('Could not import that drag', 'Drag the message to your desktop first, then drop the .eml file in.');
  const [markup, text] = [drag.dataTransfer.getData('text/html'), drag.dataTransfer.getData('text/plain')];
  if (on._dragLooksLikeEmail(markup, text)) await on._emlImportDirect(markup, text);
}

let pasted: File[] = [];

/** A field of plain text has no place for a copied picture, but the documents do. */
function offerPasted(paste: ClipboardEvent): void {
  const { files = [], types = [] } = paste.clipboardData ?? {};
  const isPlainField = paste.target instanceof Element && paste.target.matches('textarea, input:not([type=file])');
  if (!isPlainField || paste.defaultPrevented || !files.length || types.includes('text/plain')) return;
  const now = new Date();
  const stamp = `${localDay(now)} ${now.toTimeString().slice(0, 8).replaceAll(':', '.')}`;
  // Every copied picture has the same name.
  pasted = Array.from(files, (file) => new File([file], file.name.replace(/^image(?=\.\w+$)/, `Pasted ${stamp}`), { type: file.type }));
  const msg = `${takenByRecord() ? 'It can go to the documents of this record' : 'It can go to your documents'} instead.`;
  on.showToast({
    id: 'pastedFile',
    kind: 'info',
    title: 'A picture can’t stand in this field',
    msg,
    actionLabel: 'Add to documents',
    onclickJs: call('_zvPastedFile'),
  });
}

export function _zvPastedFile(): Promise<void> {
  on.dismissToast('pastedFile');
  return takeFiles(pasted);
}

export function _dropInit(): void {
  const begin = (isOwn: boolean) => () => (_internalDrag = isOwn);
  addEventListener('dragstart', begin(true), true);
  // A row that is drawn anew during its drag never hears of the end; the pointer's next move tells it.
  for (const ended of ['dragend', 'pointermove']) addEventListener(ended, begin(false), true);
  addEventListener('dragover', hold);
  addEventListener('dragleave', (drag) => drag.relatedTarget || _zvDropOverlayReset());
  addEventListener('drop', _zvDropOverlayReset, true);
  addEventListener('drop', (drag) => void drop(drag));
  addEventListener('paste', offerPasted);
}
