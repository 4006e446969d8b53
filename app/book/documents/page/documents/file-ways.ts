import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { openMenu, type MenuEntry } from '#core/page/kit/menu.ts';
import { removeMailFile, type FileEntry } from '../../shared/files.ts';
import { _entityDocsCache } from '../viewer/pane.ts';

/** What a file's row is known by: its document, or the mail it came with and its place there. */
export function _zvFileKey({ docId, emailId = '', idx = 0 }: Pick<FileEntry, 'docId' | 'emailId' | 'idx'>): string {
  return docId ? `d:${docId}` : `m:${emailId}:${idx}`;
}

function fileOf(key: string): Pick<FileEntry, 'docId' | 'emailId' | 'idx'> {
  const at = key.lastIndexOf(':');
  return key.startsWith('d:') ? { docId: key.slice(2) } : { emailId: key.slice(2, at), idx: Number(key.slice(at + 1)) };
}

/** Deletes a document, or what a mail brought along; the mail stays. */
export async function _zvFilesDelete(key: string): Promise<void> {
  const { docId, emailId = '', idx = 0 } = fileOf(key);
  if (docId) return on._docAction('delete', docId);
  if (!(await on.showConfirm('Delete this file?', ['It goes from this computer. The mail it came with stays.'], 'Delete'))) return;
  const answer = await ask(removeMailFile, { emailId, idx });
  on.showToast(answer.ok ? { kind: 'success', title: 'File deleted' } : { kind: 'error', title: 'Delete failed', msg: answer.error });
  await on._zvCardRefresh(['documents']);
}

/** What can be done with the file of a row, at the pointer. */
export function _zvTlDocCtx(press: MouseEvent, key: string): void {
  press.preventDefault();
  const name = (press.currentTarget as Element).querySelector('.cut')?.textContent ?? '';
  const { docId, emailId = '', idx = 0 } = fileOf(key);
  const run = (): unknown =>
    docId ? on._zvTlDocOpen(docId, name, _entityDocsCache[docId]?.mimeType ?? '') : on._mailFileOpen(emailId, idx, name, '');
  const open: MenuEntry = { label: 'Open', icon: 'file', run };
  openMenu(press, [open, 'line', { label: 'Delete', icon: 'trash', danger: true, run: () => _zvFilesDelete(key) }], name);
}
