import { ask } from '#core/page/ask.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { recordFiles, type FileEntry } from '../../shared/files.ts';
import { docRow, folded } from './rows.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    files?: FileEntry[];
  }
}

registerSection({
  type: 'documents',
  label: 'Documents',
  desc: 'Files of the record, and those that came and went by mail',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 3, h: 3 },
  tables: ['document', 'email'],
  async loadEntity({ type, id }) {
    const answer = await ask(recordFiles, { type, id });
    return answer.ok ? { files: answer.files } : {};
  },
  count: ({ files }) => files?.length || undefined,
  renderEntity({ files }) {
    if (!files) return unread('Documents', 'documents');
    return files.length ? folded(files.map(docRow)) : empty({ text: 'Files that come by mail will stand here.' });
  },
});
