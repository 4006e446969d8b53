import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, sectionHead, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { isHeic, isText, kindOf } from '../../shared/file-kind.ts';
import { _entityDocsCache, _zvDocPaneDocId, mayLeave, openPane } from './pane.ts';
import { sheetTable } from './sheet-editor.ts';
import { documentSource, mailSource, readShown, type Source } from './source.ts';

interface Shown {
  body: Html;
  /** Stands in the head, before what can be done with any file. */
  actions?: Html | false | undefined;
}

/** Fails with the server's sentence for a file that it can't show, of which the browser would only draw a broken frame. */
async function checkShown(shown: string): Promise<void> {
  const probe = await fetch(shown, { method: 'HEAD' });
  if (!probe.ok) await readShown(shown);
}

/** The browser's own reader draws it, from an address of the server's: it draws nothing of what a page made. */
async function pdf({ shown, name }: Source, id?: string): Promise<Html> {
  await checkShown(shown);
  return html`<iframe${attributes({ id, title: name, src: `${shown}#navpanes=0&view=FitH` })}></iframe>`;
}

/** The server's answer says what such a page may do: nothing runs, and nothing is loaded. */
async function page({ shown, name }: Source, id?: string): Promise<Html> {
  await checkShown(shown);
  return html`<iframe${attributes({ id, title: name, src: shown })}></iframe>`;
}

async function sheet(source: Source, at: number, inFiles: boolean): Promise<Shown> {
  const answer = await source.sheet(at);
  if (!answer.ok) throw new Error(answer.error);
  const { docId } = source;
  const { body, actions } = sheetTable(source, answer);
  const ofAccounts = docId !== undefined && [
    button({
      label: 'Compare',
      small: true,
      press: call('_zvRosterLoad', docId, at, answer.sheets[at]),
      more: { title: 'Which of its rows are in zovira already' },
    }),
    button({ label: 'Import accounts', small: true, press: call('_zvAccountsImportOpen', docId, at) }),
  ];
  const legend = inFiles && html`<p class="muted sm">${counted(answer.total, 'row')}<span id="zvFilesAccLegend"></span></p>`;
  return { body: html`${body}${legend}`, actions: html`${ofAccounts}${actions}` };
}

/** What a pane shows of a file. The one of the Files page names its parts. */
async function contentOf(source: Source, at: number, inFiles: boolean): Promise<Shown> {
  const { name, mime, docId, shown } = source;
  const kind = kindOf(name, mime);
  const [frameId, textId] = inFiles ? ['zvFilesFrame', 'zvFilesTxt'] : [];
  const edit =
    docId !== undefined && isText(name, mime) && button({ label: 'Edit', small: true, press: call('_zvDocEditOpen', docId, name) });
  const text = async (look?: string): Promise<Html> =>
    html`<pre${attributes({ id: textId, class: look, tabindex: 0 })}>${await (await readShown(shown)).text()}</pre>`;
  if (kind === 'pdf') return { body: await pdf(source, frameId) };
  if (kind === 'page') return { body: await page(source, frameId) };
  if (isHeic(name, mime)) await checkShown(shown);
  if (kind === 'picture' || isHeic(name, mime))
    return { body: html`<img${attributes({ id: frameId, src: shown, alt: name, onclick: call('_zvImgLightbox', shown, name) })} />` };
  if (kind === 'text') return { actions: edit, body: await text() };
  if (kind === 'words')
    return { body: html`${await text('words')}<p class="muted sm">The words alone: save the file to see its pictures and layout.</p>` };
  if (kind !== 'sheet') return { body: empty({ text: 'Files of this kind open in a program of their own. Save it to look inside.' }) };
  const { body, actions } = await sheet(source, at, inFiles);
  return { body, actions: html`${actions}${edit}` };
}

function drawn({ name, saved, docId }: Source, { body, actions }: Shown, inFiles: boolean): Html {
  const ways = inFiles
    ? iconButton({ label: 'More', icon: 'more', small: true, press: call('_zvFilesCtx', event) })
    : html`${docId !== undefined && iconButton({ label: 'More', icon: 'more', small: true, press: call('_zvDocRowCtx', event, docId) })}
      ${docId !== undefined && iconButton({ label: 'Delete this document', icon: 'trash', small: true, press: call('_docAction', 'delete', docId) })}
      ${iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvDocPaneLeave', element) })}`;
  return html`<header>
      <h3 class="cut">${name}</h3><span class="grow"></span>${actions}
      <a${attributes({ class: 'btn small', href: saved, download: name })}>Save file</a>${ways}
    </header>
    <div class="doc-body">${body}</div>`;
}

/** Below a page or a picture stands what was read of it, where words can be marked and saved as a note. */
async function addText(source: Source, body: Element): Promise<void> {
  const text = await source.text();
  if (!text.trim() || !body.isConnected) return;
  const head = sectionHead({
    title: 'Its text',
    count: text.length,
    actions: button({ label: 'Copy', small: true, press: call('_zvFilesCopyText', element) }),
  });
  body.insertAdjacentHTML(
    'beforeend',
    html`<div class="files-read">${head}<pre id="zvFilesTxt" class="words" tabindex="0">${text}</pre></div>`.text,
  );
}

/** The latest look into a file: of two sheets pressed one after the other, the second stays. */
let latest: object | undefined;

export async function show(source: Source, host: Element | null | undefined, sheetIdx: number): Promise<void> {
  const pane = on._zvDocPaneEl(host);
  if (!pane || !(await mayLeave(pane))) return;
  const inFiles = pane.hasAttribute('data-files');
  const own = (latest = {});
  openPane(pane, source.key);
  // What the user marked stays marked for the menu, which can save it as a note.
  pane.onmousedown = (press) => (press.target as Element).closest('[aria-label=More]') && press.preventDefault();
  pane.innerHTML = drawn(source, { body: waitingRows({ rows: 3 }) }, inFiles).text;
  const shown = await contentOf(source, sheetIdx, inFiles).catch((error: Error) => ({ body: empty({ text: error.message, alert: true }) }));
  if (latest !== own || _zvDocPaneDocId !== source.key || pane.classList.contains('editing')) return;
  pane.innerHTML = drawn(source, shown, inFiles).text;
  if (!inFiles) return;
  const table = pane.querySelector('table');
  if (table && source.docId) void on._zvFilesAccHighlight(source.docId, sheetIdx, table);
  else if (!table && !pane.querySelector('pre')) void addText(source, pane.querySelector('.doc-body')!);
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
