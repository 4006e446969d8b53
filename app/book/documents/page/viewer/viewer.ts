import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, waitingRows } from '#core/page/kit.ts';
import { isText, kindOf } from '../../shared/file-kind.ts';
import { _entityDocsCache, _zvDocPaneDocId, openPane } from './pane.ts';
import { sheetTable } from './sheet-editor.ts';
import { documentSource, mailSource, readShown, type Source } from './source.ts';

interface Shown {
  body: Html;
  /** Stands in the head, before what can be done with any file. */
  actions?: Html | false | undefined;
}

/** The browser's own reader draws it, from an address of the server's: it draws nothing of what a page made. */
async function pdf({ shown, name }: Source): Promise<Html> {
  const probe = await fetch(shown, { method: 'HEAD' });
  if (!probe.ok) await readShown(shown);
  return html`<iframe${attributes({ title: name, src: `${shown}#navpanes=0&view=FitH` })}></iframe>`;
}

async function sheet(source: Source, at: number): Promise<Shown> {
  const answer = await source.sheet(at);
  if (!answer.ok) throw new Error(answer.error);
  return sheetTable(source, answer);
}

/** What a pane shows of a file. */
async function contentOf(source: Source, at: number): Promise<Shown> {
  const { name, mime, docId, shown } = source;
  const kind = kindOf(name, mime);
  const actions =
    docId !== undefined && isText(name, mime) && button({ label: 'Edit', small: true, press: call('_zvDocEditOpen', docId, name) });
  if (kind === 'pdf') return { body: await pdf(source) };
  if (kind === 'picture') return { body: html`<img${attributes({ src: shown, alt: name })} />` };
  if (kind === 'sheet') return { actions, ...(await sheet(source, at)) };
  if (kind === 'text') return { actions, body: html`<pre tabindex="0">${await (await readShown(shown)).text()}</pre>` };
  if (kind === 'words')
    return {
      body: html`<pre class="words" tabindex="0">${await (await readShown(shown)).text()}</pre><p class="muted sm">The words alone: save the file to see its pictures and layout.</p>`,
    };
  return { body: empty({ text: 'Files of this kind open in a program of their own. Save it to look inside.' }) };
}

function drawn({ name, saved, docId }: Source, { body, actions }: Shown): Html {
  return html`<header>
      <h3 class="cut">${name}</h3><span class="grow"></span>${actions}
      <a${attributes({ class: 'btn small', href: saved, download: name })}>Save file</a>
      ${docId !== undefined && iconButton({ label: 'Delete this document', icon: 'trash', small: true, press: call('_docAction', 'delete', docId) })}
      ${iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvDocPaneClose', element) })}
    </header>
    <div class="doc-body">${body}</div>`;
}

async function show(source: Source, host: Element | null | undefined, sheetIdx: number): Promise<void> {
  const pane = on._zvDocPaneEl(host);
  if (!pane) return;
  openPane(pane, source.key);
  pane.innerHTML = drawn(source, { body: waitingRows({ rows: 3 }) }).text;
  const shown = await contentOf(source, sheetIdx).catch((error: Error) => ({ body: empty({ text: error.message, alert: true }) }));
  if (_zvDocPaneDocId === source.key && !pane.classList.contains('editing')) pane.innerHTML = drawn(source, shown).text;
}

/** Shows a document in the pane that belongs to `host`; `sheetIdx` is the sheet of a workbook, from 0. */
export function _zvDocOpenViewer(docId: string, filename = '', mimeType = '', host?: Element | null, sheetIdx = 0): Promise<void> {
  // Whoever saves the document opens it again by its id alone.
  const known = (_entityDocsCache[docId] ??= { id: docId, filename, mimeType });
  return show(documentSource(docId, filename || known.filename || 'Document', mimeType || known.mimeType), host, sheetIdx);
}

/** Shows a file that came with a mail, in the same way. */
export function _mailFileShow(
  emailId: string,
  idx: number,
  name: string,
  mime: string,
  host?: Element | null,
  sheetIdx = 0,
): Promise<void> {
  return show(mailSource(emailId, idx, name, mime), host, sheetIdx);
}
