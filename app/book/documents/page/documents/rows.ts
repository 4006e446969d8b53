import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { iconButton, row } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import { capital } from '#core/shared/capital.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _zvFileKey, type FileEntry } from '../../shared/files.ts';

const kinds: { readonly [extension: string]: string } = { docx: 'DOC', xlsx: 'XLS', pptx: 'PPT', jpeg: 'JPG' };

/** What kind of file it is, by its name. */
export function badge(name: string): string {
  const extension = name.includes('.') ? (name.toLowerCase().split('.').at(-1) ?? '') : 'file';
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
  return dir === 'in' ? `from ${on._zvMailHeaderName(from) || from}` : 'sent by you';
}

/** How a file opens: a document in the card or over the page, what a mail brought over the page. */
function pressOf({ docId, emailId, idx = 0, name, mime }: FileEntry, inCard: boolean): ReturnType<typeof call> | undefined {
  if (docId) return inCard ? call('_zvDocOpenViewer', docId, name, mime, element) : call('_zvTlDocOpen', docId, name, mime);
  return emailId ? call('_mailFileOpen', emailId, idx, name, mime) : undefined;
}

/** A file: its name, what it is and who sent it, and its day. */
export function docRow(file: FileEntry, inCard = false): Html {
  const { name, docCategory, subject, at } = file;
  const who = whoOf(file);
  const about = [docCategory, who].filter(Boolean).join(', ') || badge(name);
  const press = pressOf(file, inCard);
  const key = _zvFileKey(file);
  const remove = iconButton({
    label: file.docId ? 'Delete this document' : 'Delete this file',
    icon: 'trash',
    small: true,
    press: call('_zvFilesDelete', key),
  });
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: html`<span class="cut">${capital(about)}</span>`,
    detailFigure: nearDay(at),
    more: { title: [name, who, subject].filter(Boolean).join(' · '), 'data-fkey': key, oncontextmenu: call('_zvTlDocCtx', event, key) },
    actions: html`<span class="tools">${remove}</span>`,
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
  return html`${first}<details class="older"><summary>Show ${rows.length - shown} older files →</summary>${lateRows(rows.slice(shown), draw, 1)}</details>`;
}
