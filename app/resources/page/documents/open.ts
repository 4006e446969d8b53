import { download } from '#core/page/download.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openDialog } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { mailFile } from '../../shared/files.ts';
import { neighbours } from '../neighbours.ts';

/** Opens a document over the page; it closes with its viewer. */
export function _zvTlDocOpen(docId: string, name: string, mime: string): void {
  const earlier = document.querySelector<HTMLDialogElement>('#zvTlDoc');
  earlier?.close();
  earlier?.remove();
  const opened = openDialog({ id: 'zvTlDoc', title: name, width: 980, body: html`<div id="zvTlDocHost"></div>` });
  const host = opened.querySelector<HTMLElement>('#zvTlDocHost');
  opened.addEventListener('click', (press) => press.target === opened && opened.close());
  try {
    if (!host || !neighbours._zvDocOpenViewer) throw new Error('there is no viewer');
    neighbours._zvDocOpenViewer(docId, name, mime, host);
    const gone = new MutationObserver(() => !host.firstElementChild?.checkVisibility() && opened.close());
    gone.observe(host, { childList: true, subtree: true, attributes: true });
    opened.addEventListener('close', () => gone.disconnect());
  } catch (error) {
    console.error('[documents]', error);
    opened.close();
  }
}

/** Saves a file that came with a mail, or says why it can't be. */
export async function _mailFileSave(emailId: string, idx: number, name: string): Promise<void> {
  const answer = await fetch(request(mailFile, { emailId, idx: String(idx) }).path).catch(() => undefined);
  if (answer?.ok) return download(name, await answer.blob());
  const refused = (await answer?.json().catch(() => undefined)) as { error?: string } | undefined;
  on.showToast({ kind: 'info', title: `Could not open ${name}`, msg: refused?.error });
}
