import { ask } from '#core/page/ask.ts';
import { takeDropped } from '#core/page/dropped-files.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { roomOf } from '#team/sharing/shared/room-view.ts';
import { _zvFileKey, recordFiles, type FileEntry } from '../../shared/files.ts';
import { _entityDocsCache, keepPane } from '../viewer/pane.ts';
import { addFiles } from './actions.ts';
import { cardFiles } from './menu.ts';
import { roomDocuments } from './room.ts';
import { docRow, folded } from './rows.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    files?: FileEntry[];
  }
}

/** On these pages the card stands in the narrow lane, where nothing can be read. */
const narrow: ReadonlySet<string> = new Set(['company', 'contact', 'opportunity', 'lead']);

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
  headerActions: ({ files, type, id, ...context }) =>
    files?.length && !on._isMirror(context)
      ? iconButton({ label: 'Add a file', icon: 'plus', small: true, press: call('_docsAdd', type, id) })
      : '',
  renderEntity({ files, type, id, ...context }) {
    const room = context.mode === 'room' && roomOf(context);
    if (room) return roomDocuments(room);
    if (!files) return unread('Documents', 'documents');
    if (!files.length)
      return empty({ text: 'No files yet.', action: button({ label: 'Add a file', small: true, press: call('_docsAdd', type, id) }) });
    return html`<div class="doc-pane" data-zvdocpane="${id}" hidden></div>${folded(files, (file) => docRow(file, !narrow.has(type)))}`;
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
