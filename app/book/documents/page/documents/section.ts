import { ask } from '#core/page/ask.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { roomOf } from '#team/sharing/shared/room-view.ts';
import { _zvFileKey, recordFiles, type FileEntry } from '../../shared/files.ts';
import { _entityDocsCache, keepPane } from '../viewer/pane.ts';
import { addFiles, fileInput, uploads } from './actions.ts';
import { cardFiles } from './menu.ts';
import { roomDocuments } from './room.ts';
import { _renderDocRow, folded, twinsAmong } from './rows.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    files?: FileEntry[];
  }
}

interface Parts {
  /** The ids of the list, of the line in its place when there is nothing to list, of how an upload goes, and of the chooser. */
  list?: string;
  empty?: string;
  status?: string;
  input: string;
  none: string;
}
const onCompany: Parts = {
  list: 'companyDocsList',
  empty: 'companyDocsEmpty',
  status: 'companyDocsUploadStatus',
  input: 'companyDocsFileInput',
  none: 'No documents uploaded yet',
};
const onContact: Parts = {
  list: 'contactDocsList',
  empty: 'contactDocsEmpty',
  status: 'contactDocsUploadStatus',
  input: 'contactDocsFileInput',
  none: 'No documents — drop files above to attach, or upload at the company level to share them here.',
};
const none = 'No documents attached yet.';
const onCustomRecord: Parts = { list: 'ceDvDocsList', status: 'ceDvDocsStatus', input: 'ceDvDocsFileInput', none };
const parts: { readonly [recordType: string]: Parts } = {
  company: onCompany,
  contact: onContact,
  opportunity: { input: 'entityDocUpload', none },
  lead: { input: 'entityDocUpload', none },
};
const partsOn = (type: string): Parts => parts[type] ?? onCustomRecord;

registerSection({
  type: 'documents',
  label: 'Documents',
  desc: 'Files of the record, and those that came and went by mail',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 3 },
  tables: ['document', 'email'],
  async loadEntity({ mode, type, id }) {
    if (mode === 'room') return {};
    const answer = await ask(recordFiles, { type, id });
    if (!answer.ok) return {};
    cardFiles.clear();
    for (const file of answer.files) {
      cardFiles.set(_zvFileKey(file), file);
      if (file.docId) _entityDocsCache[file.docId] = { id: file.docId, filename: file.name, mimeType: file.mime, file };
    }
    return { files: answer.files };
  },
  count: ({ files }) => files?.length || undefined,
  headerActions({ files, type, id, ...context }) {
    if (!files || on._isMirror(context)) return '';
    const add = files.length > 0 && iconButton({ label: 'Add a file', icon: 'plus', small: true, press: call('_docsAdd', element) });
    const going = { id: partsOn(type).status, class: 'muted sm cut', role: 'status', 'data-uploads': id };
    return html`<span${attributes(going)}>${uploads.get(id)}</span>${add}`;
  },
  renderEntity({ files, type, id, ...context }) {
    const room = context.mode === 'room' && roomOf(context);
    if (room) return roomDocuments(room);
    if (!files) return unread('Documents', 'documents');
    const { list, empty: emptyId, none: text, input } = partsOn(type);
    const add = button({ label: 'Add a file', small: true, press: call('_docsAdd', element) });
    const chooser = fileInput(type, id, input);
    if (!files.length) return html`${chooser}<div${attributes({ id: emptyId })}>${empty({ text, action: add })}</div>`;
    const twins = twinsAmong(files);
    const rows = folded(files, (file) => _renderDocRow(file, type, twins.has(file)));
    return html`${chooser}<div class="doc-pane" data-zvdocpane="${id}" hidden></div><div${attributes({ id: list })}>${rows}</div>`;
  },
  renderRoom(context) {
    const room = roomOf(context);
    return room ? roomDocuments(room) : '';
  },
  afterRender({ mode, type, id }, root) {
    keepPane(root, id);
    const card = root.querySelector<HTMLElement>('.card[data-edkey="documents"]');
    if (card && mode !== 'room') takeDropped(card, (files) => addFiles(files, type, id));
  },
});
