import { nearDay } from '#book/records/shared/near-day.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { Document } from './document.ts';

const PER_DOC_CAP = 8000;
const TOTAL_CAP = 40_000;

function sizeOf(bytes: number): string {
  if (bytes >= 1024 ** 2) return `${(bytes / 1024 ** 2).toFixed(1)}MB`;
  return bytes >= 1024 ? `${Math.round(bytes / 1024)}KB` : `${bytes}B`;
}

function factsOf({ filename, mimeType, size, pages, slides, sheets, uploadedAt }: Document): string {
  const facts = [
    `filename: ${filename || '?'}`,
    `type: ${mimeType || 'unknown'}`,
    typeof size === 'number' && `size: ${sizeOf(size)}`,
    pages && `${pages} pages`,
    slides && `${slides} slides`,
    sheets && `${sheets} sheets`,
    uploadedAt && `uploaded: ${nearDay(uploadedAt)}`,
  ];
  return facts.filter(Boolean).join(' · ');
}

/** Adds a record's documents to what a model reads, each with as much of its text as there is room for. */
export function appendDocumentsSection(lines: string[], documents: readonly Document[]): void {
  if (!documents.length) return;
  lines.push(`\n=== ATTACHED DOCUMENTS (${documents.length}) ===`);
  let room = TOTAL_CAP;
  for (const document of documents) {
    if (room <= 0) break;
    lines.push(`\n--- DOCUMENT: ${document.filename || '?'} ---`, factsOf(document));
    const text = document.extractedText?.trim() ?? '';
    if (!text) {
      lines.push(`[${phrase('extract error: ', document.extractError) || 'no text extracted'}]`);
      continue;
    }
    const capped = text.length > PER_DOC_CAP ? `${text.slice(0, PER_DOC_CAP)}\n…[truncated ${text.length - PER_DOC_CAP} more chars]` : text;
    lines.push('Content:', capped.length > room ? `${capped.slice(0, room)}\n[further content omitted to fit context budget]` : capped);
    room -= capped.length;
  }
}
