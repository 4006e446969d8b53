import type { Document } from '../../shared/document.ts';

const mostSearched = 1_000_000;

/** What can be searched of a file that holds plain text. */
export function searchable(text: string): Partial<Document> {
  return {
    extractedText: text.slice(0, mostSearched).replaceAll('\0', ''),
    textExtractedAt: new Date().toISOString(),
    extractMethod: 'text',
  };
}
