import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, icon, row, partHead } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { _formatBytes } from '#book/documents/shared/file-tree.ts';
import { recordFiles } from '#book/documents/shared/files.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { _ddState } from '../state.ts';
import { fill, sayInDetails } from './place.ts';
import { itemRow, must, takeItems, type DeepDiveSection } from './section.ts';

const nameOf = (document: AnyRecord, none: string): string => firstText(document, 'filename', 'name') || none;

const sizeOf = ({ size }: AnyRecord): string => (Number(size) ? _formatBytes(Number(size)) : '');

export function _ddDocsHtml(documents: AnyRecord[]): Html {
  const one = ({ document, at }: (typeof rows)[number]): Html =>
    row({
      mark: icon('paperclip', 's'),
      title: nameOf(document, 'document'),
      detail: sizeOf(document),
      press: call('_ddPick', 'documents', at),
      more: itemRow(at),
    });
  const rows = documents.map((document, at) => ({ document, at }));
  return html`${partHead({ title: `Documents (${documents.length})` })}${documents.length ? lateRows(rows, one, 20) : empty({ text: 'No documents.' })}`;
}

const downloadOf = (id: string): string => `/api/documents/${encodeURIComponent(id)}/download`;

/** Shows a document as the app's viewer does; a mail's file opens over the page. */
async function show(file: AnyRecord, index: number): Promise<void> {
  const docId = firstText(file, 'docId');
  if (!docId) {
    sayInDetails('This file came with an email. It is open over the page.');
    return void on._mailFileOpen(firstText(file, 'emailId'), Number(file['idx'] ?? 0), nameOf(file, 'document'), firstText(file, 'mime'));
  }
  const answer = await ask(oneRecord, { type: 'document' as TableName, id: docId });
  if (_ddState.items[index] !== file || _ddState.item !== index) return;
  const record = answer.ok ? answer.record : { ...file, id: docId };
  const context = { mode: 'entity' as const, type: 'document', scope: 'document', id: docId, record, docs: [] };
  const download = html`<a class="btn small" href="${downloadOf(docId)}" target="_blank" rel="noopener">Download</a>`;
  const shown = on._entitySectionBody('doc_viewer', context) ?? empty({ text: 'There is nothing to read in this file yet.' });
  fill('ddCol4', html`${partHead({ title: nameOf(file, 'Document'), actions: download })}${shown}`);
}

export const documents: DeepDiveSection = {
  key: 'documents',
  label: 'Documents',
  cards: ['documents'],
  async load({ type, id }) {
    const { files } = must(await ask(recordFiles, { type, id }));
    return () => {
      takeItems(files as unknown as AnyRecord[]);
      return _ddDocsHtml(_ddState.items);
    };
  },
  pick: show,
};
