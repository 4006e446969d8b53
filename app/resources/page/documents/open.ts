import { download } from '#core/page/download.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { mailFile } from '../../shared/files.ts';
import { viewerCard } from '../viewer/pane.ts';

/** Opens a document over the page, or in the page's own viewer where it has one; it closes with its viewer. */
export function _zvTlDocOpen(docId: string, name: string, mime: string): void {
  const earlier = document.querySelector<HTMLDialogElement>('#zvTlDoc');
  earlier?.close();
  earlier?.remove();
  if (viewerCard()) return void on._zvDocOpenViewer(docId, name, mime);
  const opened = openDialog({ id: 'zvTlDoc', title: name, width: 980, body: html`<div id="zvTlDocHost"><div class="doc-pane" data-zvdocpane="" hidden></div></div>` });
  const pane = opened.querySelector<HTMLElement>('[data-zvdocpane]')!;
  const isWriting = (): boolean => pane.classList.contains('editing');
  // What is being written goes only by Cancel or Save.
  opened.addEventListener('cancel', (event) => isWriting() && event.preventDefault());
  opened.addEventListener('click', (press) => press.target === opened && !isWriting() && opened.close());
  void on._zvDocOpenViewer(docId, name, mime, pane);
  new MutationObserver(() => pane.hidden && opened.close()).observe(pane, { attributes: true });
}

/** Saves a file that came with a mail, or says why it can't be. */
export async function _mailFileSave(emailId: string, idx: number, name: string): Promise<void> {
  const answer = await fetch(request(mailFile, { emailId, idx: String(idx) }).path).catch(() => undefined);
  if (answer?.ok) return download(name, await answer.blob());
  const refused = (await answer?.json().catch(() => undefined)) as { error?: string } | undefined;
  on.showToast({ kind: 'info', title: `Could not open ${name}`, msg: refused?.error });
}
