import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, waitingRows } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { documentFile, documentSheet } from '../../shared/document.ts';
import { isText, kindOf } from '../../shared/file-kind.ts';
import { _entityDocsCache, _zvDocPaneDocId, openPane } from './pane.ts';
import { inlineAddress, readShown } from './read-shown.ts';
import { sheetTable } from './sheet-editor.ts';

interface Shown {
  body: Html;
  /** Stands in the head, before what can be done with any file. */
  actions?: Html | false;
}

/** The browser's own reader draws it, from an address of the server's: it draws nothing of what a page made. */
async function pdf(id: string): Promise<Html> {
  const probe = await fetch(inlineAddress(id), { method: 'HEAD' });
  if (!probe.ok) await readShown(id);
  return html`<iframe${attributes({ title: 'Document', src: `${inlineAddress(id)}#navpanes=0&view=FitH` })}></iframe>`;
}

async function sheet(id: string, at: number): Promise<Shown> {
  const answer = await ask(documentSheet, { id, sheet: at });
  if (!answer.ok) throw new Error(answer.error);
  return sheetTable(id, answer);
}

/** What a pane shows of a file. */
async function contentOf(id: string, name: string, mime: string, at: number): Promise<Shown> {
  const kind = kindOf(name, mime);
  const write = isText(name, mime) && button({ label: 'Edit', small: true, press: call('_zvDocEditOpen', id, name) });
  if (kind === 'pdf') return { body: await pdf(id) };
  if (kind === 'picture') return { body: html`<img${attributes({ src: inlineAddress(id), alt: name })} />` };
  if (kind === 'sheet') return { actions: write, ...(await sheet(id, at)) };
  if (kind === 'text') return { actions: write, body: html`<pre tabindex="0">${await (await readShown(id)).text()}</pre>` };
  return { body: empty({ text: 'Files of this kind open in a program of their own. Save it to look inside.' }) };
}

function drawn(id: string, name: string, { body, actions }: Shown): Html {
  const file = { class: 'btn small', href: request(documentFile, { id }).path, download: name };
  return html`<header>
      <h3 class="cut">${name}</h3><span class="grow"></span>${actions}
      <a${attributes(file)}>Save file</a>
      ${iconButton({ label: 'Delete this document', icon: 'trash', small: true, press: call('_docAction', 'delete', id) })}
      ${iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvDocPaneClose', element) })}
    </header>
    <div class="doc-body">${body}</div>`;
}

/** Shows a document in the pane that belongs to `host`; `sheet` is the one of a workbook, from 0. */
export async function _zvDocOpenViewer(docId: string, filename = '', mimeType = '', host?: Element | null, sheetIdx = 0): Promise<void> {
  const pane = on._zvDocPaneEl(host);
  if (!pane) return;
  // Whoever saves the document opens it again by its id alone.
  const known = (_entityDocsCache[docId] ??= { id: docId, filename, mimeType });
  const name = filename || known.filename || 'Document';
  openPane(pane, docId);
  pane.innerHTML = drawn(docId, name, { body: waitingRows({ rows: 3 }) }).text;
  const shown = await contentOf(docId, name, mimeType || known.mimeType, sheetIdx).catch((error: Error) => ({ body: empty({ text: error.message, alert: true }) }));
  if (_zvDocPaneDocId === docId && !pane.classList.contains('editing')) pane.innerHTML = drawn(docId, name, shown).text;
}
