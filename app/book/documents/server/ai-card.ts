import type { CardContract } from '#ai/models/server/door.ts';
import { appendDocumentsSection } from '../shared/documents-section.ts';

export const documentsCard: CardContract = {
  async aiContext(entityType, entityId, { store }) {
    const lines: string[] = [];
    const documents = await store.find('document', { entityId, entityType });
    // Of many, the latest are the ones that are asked about.
    documents.sort((a, b) => (b.uploadedAt ?? '').localeCompare(a.uploadedAt ?? ''));
    appendDocumentsSection(lines, documents);
    return lines.join('\n').trim();
  },
};
