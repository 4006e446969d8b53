// Which files of a home its buyers may read.
import type { App } from '#core/server/app.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { nameOf, type Document } from '#book/documents/shared/document.ts';
import { categoryOf } from '#book/documents/shared/document-category.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { isPhoto } from '../../shared/photos.ts';

export const BZ_DOC_ROWS_MAX = 12;
export const BZ_DOC_TEXT_MAX = 6000;

export interface DocumentRow {
  id: string;
  label: string;
  kind: string;
  /** `YYYY-MM-DD`. */
  when: string;
  text?: string;
  /** There is more of it than `text`. */
  more?: boolean;
}

type Named = Pick<Document, 'filename' | 'name' | 'docCategory' | 'docCategorySetBy' | 'mimeType'>;
const words = (document: Named): string =>
  ` ${nameOf(document)
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]+/gu, ' ')} `;

export const _bzDocIsPhoto = (document: Named): boolean => isPhoto(document);
export const _bzDocIsInspection = (document: Named): boolean => /\binspect(?:ion|ions|ed)?\b/.test(words(document));

/** What a home's buyers are given anyway. */
const forBuyers = new RegExp(rawLines`
  \b(?:
    disclosures?|brochure|flyer|floor ?plans?|feature sheet|features|survey|plat|site plan|hoa|cc ?rs?|bylaws|covenants|
    title report|preliminary title|permits?|warranty|warranties|utility|utilities|well|septic|roof|manuals?|appliances?|
    upgrades|improvements|tax(?:es)? (?:record|bill|statement)
  )\b
`);
const notForBuyers = new RegExp(rawLines`
  \b(?:
    private|confidential|internal|draft|listing agreement|commission|net sheet|payoff|mortgage|loan|offers?|counter ?offer|
    seller s? net|cma|comparative market|valuation|appraisal|passport|license|signed|strategy
  )\b
`);

/** A listing's folder also holds its agreement and the offers of others, so only what is known to be for buyers is shown. */
export function _bzDocPrivate(document: Named): boolean {
  const name = words(document);
  const isMarketing = categoryOf(document) === 'Marketing';
  return notForBuyers.test(name) || !(forBuyers.test(name) || isMarketing);
}

export function _bzDocLabel(document: Named): string {
  const plain = nameOf(document)
    .replace(/\.\w{2,5}$/, '')
    .replaceAll(/[_\s]+/g, ' ')
    .trim();
  return plain.slice(0, 100) || 'Document';
}

/** The files on these records, by the record's type, a colon and its id. */
export async function _bzDocIndex({ store }: App, ids: readonly string[]): Promise<Map<string, Document[]>> {
  const filed = ids.length ? await store.findAny('document', { entityId: [...new Set(ids)] }) : [];
  return Map.groupBy(filed, ({ entityType, entityId }) => `${entityType}:${entityId}`);
}

export function _bzDocRows(list: readonly Document[]): DocumentRow[] {
  return list
    .filter((document) => !_bzDocIsPhoto(document) && !_bzDocIsInspection(document) && !_bzDocPrivate(document))
    .slice(0, BZ_DOC_ROWS_MAX)
    .map((document) => {
      const { id, uploadedAt = '', textExtractedAt, extractedText } = document;
      const row = { id, label: _bzDocLabel(document), kind: categoryOf(document).slice(0, 40), when: localDayOf(uploadedAt) };
      const text = (textExtractedAt ? (extractedText ?? '') : '')
        .replaceAll('\r', '')
        .replaceAll(/\n{3,}/g, '\n\n')
        .trim();
      return text.length > 40 ? { ...row, text: text.slice(0, BZ_DOC_TEXT_MAX), more: text.length > BZ_DOC_TEXT_MAX } : row;
    });
}
