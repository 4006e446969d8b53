import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { request } from '#core/shared/route.ts';
import { mailFile } from '../../shared/files.ts';
import { viewerCard } from '../viewer/pane.ts';
import { readShown } from '../viewer/source.ts';

type Show = (host?: Element) => Promise<void>;

/** Shows a file over the page, or in the page's own viewer where it has one; it closes with its viewer. */
function openOver(name: string, show: Show): void {
  const earlier = document.querySelector<HTMLDialogElement>('#zvTlDoc');
  earlier?.close();
  earlier?.remove();
  const viewer = viewerCard();
  if (viewer) {
    void show();
    return viewer.closest('.card')?.scrollIntoView({ block: 'nearest' });
  }
  const opened = openDialog({ id: 'zvTlDoc', title: name, width: 980, body: html`<div class="doc-pane" data-zvdocpane="" hidden></div>` });
  const pane = opened.querySelector<HTMLElement>('[data-zvdocpane]')!;
  const isWriting = (): boolean => pane.classList.contains('editing');
  keepsTyped(opened, isWriting);
  opened.addEventListener('click', (press) => press.target === opened && !isWriting() && opened.close());
  void show(pane);
  new MutationObserver(() => pane.hidden && opened.close()).observe(pane, { attributes: true });
}

export function _zvTlDocOpen(docId: string, name: string, mime: string): void {
  openOver(name, (host) => on._zvDocOpenViewer(docId, name, mime, host));
}

/** Shows a file that came with a mail, or says why it can't be. */
export async function _mailFileOpen(emailId: string, idx: number, name: string, mime: string): Promise<void> {
  const { path } = request(mailFile, { emailId, idx: String(idx) });
  if ((await fetch(path, { method: 'HEAD' }).catch(() => undefined))?.ok)
    return openOver(name, (host) => on._mailFileShow(emailId, idx, name, mime, host));
  const why = await readShown(path).catch((error: Error) => error);
  on.showToast({ kind: 'info', title: `Could not open ${name}`, ...(why instanceof Error && { msg: why.message }) });
}
