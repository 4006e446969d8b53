import { ask, askWith } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { fileDocument, removeDocument, type Document } from '../../shared/document.ts';
import { _zvDocPaneClose, _zvDocPaneDocId } from '../viewer/pane.ts';

/** Files a file on a record; fails with the server's sentence. */
export async function _zvDocFile(file: File, entityType: string, entityId: string): Promise<{ ok: true; document: Document }> {
  const answer = await askWith(fileDocument, { entityType, entityId, filename: file.name, mimeType: file.type }, file);
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

/** Files what was chosen or dropped, one after another; what fails is told. */
export async function addFiles(files: readonly File[], type: string, id: string): Promise<void> {
  for (const file of files) {
    try {
      await on._zvDocFile(file, type, id);
    } catch (error) {
      on.showToast({ kind: 'error', title: `Could not add ${file.name}`, msg: (error as Error).message });
    }
  }
  await on._zvCardRefresh(['documents']);
}

/** Lets the user choose files and files them on a record. */
export function _docsAdd(type: string, id: string): void {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
  chooser.addEventListener('change', () => void addFiles([...(chooser.files ?? [])], type, id));
  chooser.click();
}

export async function _docAction(_action: 'delete', docId: string): Promise<void> {
  if (!(await on.showConfirm('Delete this document?', ['Its file is deleted from this computer, too.'], 'Delete'))) return;
  const answer = await ask(removeDocument, { id: docId });
  if (answer.ok && _zvDocPaneDocId === docId) _zvDocPaneClose();
  on.showToast(answer.ok ? { kind: 'success', title: 'Document deleted' } : { kind: 'error', title: 'Delete failed', msg: answer.error });
  await on._zvCardRefresh(['documents']);
}
