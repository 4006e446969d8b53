import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Call, type Html } from '#core/page/html.ts';
import { iconButton, row, type IconKey } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { extensionOf } from '../../shared/file-kind.ts';
import { _formatBytes } from '../../shared/file-tree.ts';
import { _zvFileKey, type FileEntry } from '../../shared/files.ts';

const kinds: { readonly [extension: string]: string } = { docx: 'DOC', xlsx: 'XLS', pptx: 'PPT', jpeg: 'JPG' };

/** What kind of file it is, by its name. */
export function badge(name: string): string {
  const extension = extensionOf(name) || 'file';
  return kinds[extension] ?? extension.slice(0, 4).toUpperCase();
}

const tiles: readonly [label: string, color: string, mime: RegExp, extension?: RegExp][] = [
  ['PDF', '#dc2626', /pdf/, /^pdf$/],
  ['DOC', '#2563eb', /word/, /^docx?$/],
  ['PPT', '#ea580c', /presentation/, /^pptx?$/],
  ['XLS', '#16a34a', /sheet|excel/, /^(xlsx?|csv)$/],
  ['IMG', '#9333ea', /^image\//],
  ['TXT', '#64748b', /^text\//, /^(txt|md)$/],
];

/** A square in the colour that people know a file's type by. */
export function _docIconSvg(mimeType: string, filename: string): Html {
  const extension = filename.toLowerCase().split('.').at(-1) ?? '';
  const [label, color] = tiles.find(([, , mime, ending]) => mime.test(mimeType.toLowerCase()) || ending?.test(extension)) ?? [
    extension || '?',
    'var(--muted)',
  ];
  return html`<span class="doc-tile" style="background:${color}" aria-hidden="true">${label}</span>`;
}

export function whoOf({ src, dir, from, borrowedFrom }: FileEntry): string {
  if (src === 'filed') return borrowedFrom ? `on ${borrowedFrom}` : '';
  // A colleague's mail went out, too.
  const sender = from === 'you' ? from : on._zvMailHeaderName(from) || from;
  return dir === 'in' ? `from ${sender}` : `sent by ${sender || 'you'}`;
}

/** How a file opens: a document in the card or over the page, what a mail brought over the page. */
function pressOf({ docId, emailId, idx = 0, name, mime }: FileEntry, inCard: boolean): ReturnType<typeof call> | undefined {
  if (docId) return inCard ? call('_zvDocOpenViewer', docId, name, mime, element) : call('_zvTlDocOpen', docId, name, mime);
  return emailId ? call('_mailFileOpen', emailId, idx, name, mime) : undefined;
}

/** On these pages the card stands in the narrow lane, where nothing can be read. */
const narrow: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'lead']);

/** What can be done with a document in its row; reading it again only where that failed. */
function toolsOf({ docId, noText }: FileEntry, key: string, scope: string): Html {
  const tool = (label: string, icon: IconKey, press: Call): Html => iconButton({ label, icon, small: true, press });
  if (!docId) return tool('Delete this file', 'trash', call('_zvFilesDelete', key));
  const [again, remove] =
    scope === 'company'
      ? [call('reextractCompanyDoc', docId), call('deleteCompanyDoc', docId)]
      : scope === 'contact'
        ? [call('reextractContactDoc', docId), call('deleteContactDoc', docId)]
        : [call('_docAction', 'reextract', docId), call('_docAction', 'delete', docId)];
  return html`${noText && tool('Re-extract the text', 'refresh', again)}${tool('Delete this document', 'trash', remove)}`;
}

const namedDay = ({ name, at }: FileEntry): string => `${name.toLowerCase()} ${nearDay(at)}`;

/** The files that share their name and their day with another: only their hour and size tell them apart. */
export function twinsAmong(files: readonly FileEntry[]): ReadonlySet<FileEntry> {
  const groups = Map.groupBy(files, namedDay).values();
  return new Set([...groups].flatMap((group) => (group.length > 1 ? group : [])));
}

const hour = localFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/** A file on the page of a record of type `scope`: its name, what it is and who sent it, and its day; of a twin, its size and hour too. */
export function _renderDocRow(file: FileEntry, scope: string, isTwin: boolean = false): Html {
  const { name, docCategory, subject, at, size, noText } = file;
  const who = whoOf(file);
  const about = [docCategory, who, isTwin && size && _formatBytes(size), noText && 'no text'].filter(Boolean).join(', ') || badge(name);
  const press = pressOf(file, !narrow.has(scope));
  const key = _zvFileKey(file);
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${capital(about)}</span>`,
    detailFigure: [nearDay(at), isTwin && at.length > 10 && hour.format(new Date(at))].filter(Boolean).join(', '),
    more: {
      title: [name, who, subject, noText].filter(Boolean).join(' · '),
      'data-fkey': key,
      oncontextmenu: call('_zvTlDocCtx', event, key),
    },
    actions: html`<span class="tools">${toolsOf(file, key, scope)}</span>`,
    ...(press && { press }),
  });
}

const mostShown = 12;
/** What the card shows at its usual height. */
const inView = 5;

/** The first of many rows, the others behind a line that says how many there are. */
export function folded<Row>(rows: readonly Row[], draw: (row: Row) => Html, shown: number = mostShown): Html {
  const first = lateRows(rows.slice(0, shown), draw, inView);
  if (rows.length <= shown) return first;
  return html`${first}<details class="older"><summary>Show ${counted(rows.length - shown, 'older file')} →</summary>${lateRows(rows.slice(shown), draw, 1)}</details>`;
}
