import type { CardContract } from '#ai/models/server/door.ts';
import { appendDocumentsSection } from '../shared/documents-section.ts';

export const documentsCard: CardContract = {
  async aiContext(entityType, entityId, { store }) {
    const lines: string[] = [];
    appendDocumentsSection(lines, await store.find('document', { entityId, entityType }));
    return lines.join('\n').trim();
  },
};
