/** The three ways to look at a message file that a send left behind. */
import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import { facts, openDialog } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { openEml, readEml, type StoredMessage } from '../shared/routes.ts';
import { paper } from './paper.ts';

export function _showEmlModal(title: string, body: Html): void {
  document.querySelector<HTMLDialogElement>('#emlViewModal')?.close();
  openDialog({ id: 'emlViewModal', title, body, width: 760 }).setAttribute('closedby', 'any');
}

async function read(path: string): Promise<StoredMessage | undefined> {
  const answer = await ask(readEml, { path });
  if (answer.ok) return answer;
  showToast({ kind: 'error', title: 'Could not read .eml', msg: answer.error });
  return undefined;
}

export async function viewEmlSource(path: string): Promise<void> {
  const message = await read(path);
  if (message) _showEmlModal(`Source — ${path}`, html`<pre class="message-source num">${message.content}</pre>`);
}

export async function viewEmlPreview(path: string): Promise<void> {
  const { preview } = (await read(path)) ?? {};
  if (!preview) return;
  const lines = Object.entries({ 'Subject:': preview.subject, 'To:': preview.to, 'Date:': preview.date }).filter(([, value]) => value);
  _showEmlModal(`Preview — ${path}`, html`${facts(lines)}${paper(preview.html)}`);
}

export async function openEmlInMail(path: string): Promise<void> {
  const answer = await ask(openEml, { path });
  if (!answer.ok) showToast({ kind: 'error', title: 'Could not open', msg: answer.error });
}
